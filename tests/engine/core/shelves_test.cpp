/*
 * Changes the sizes of 300 places at random through changePlace and checks that the bytes common
 * to the old and new size survive.
 */
#include "engine/core/shelves.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

using namespace engine;

TEST(Shelves, KeepEachThingsBytesWhileItGrowsAndShrinks) {
    struct Thing {
        void* place = nullptr;
        size_t size = 0;
    };
    std::vector<Thing> things(300);
    std::mt19937 random(1);
    for (int turn = 0; turn < 20000; ++turn) {
        // Nine sizes in ten are below 100, the others below 5000.
        size_t i = random() % things.size(),
               size = random() % 10 ? random() % 100 : random() % 5000; // none, small ones, and those of the heap
        Thing& thing = things[i];
        void* place = changePlace(thing.place, thing.size, size);
        ASSERT_EQ(place != nullptr, size > 0);
        // thing.size is still the old size here; it is updated after the check.
        for (size_t k = 0; k < std::min(size, thing.size); ++k)
            ASSERT_EQ(static_cast<unsigned char*>(place)[k], i % 251);
        if (place) std::memset(place, int(i % 251), size);
        thing = {place, size};
    }
    // Size 0 gives a place back.
    for (Thing& thing : things) changePlace(thing.place, thing.size, 0);
}
