/*
 * Resizes 300 blocks at random through reallocateSmall, which here allocates, moves and frees,
 * depending on the two sizes.
 */
#include "engine/core/small_allocator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

using namespace engine;

TEST(SmallAllocator, KeepsTheContentsOfBlocksThatGrowAndShrink) {
    struct Block {
        void* place = nullptr;
        size_t size = 0;
    };
    std::vector<Block> blocks(300);
    std::mt19937 random(1);
    for (int turn = 0; turn < 20000; ++turn) {
        size_t i = random() % blocks.size(),
               size = random() % 10 ? random() % 100 : random() % 5000; // empty, small and heap-allocated blocks
        Block& block = blocks[i];
        void* place = reallocateSmall(block.place, block.size, size);
        ASSERT_EQ(place != nullptr, size > 0);
        // A block that shrinks keeps its first bytes, and one that grows has defined contents only
        // up to its old size, so the smaller size limits the check.
        for (size_t k = 0; k < std::min(size, block.size); ++k)
            ASSERT_EQ(static_cast<unsigned char*>(place)[k], i % 251);
        if (place) std::memset(place, int(i % 251), size);
        block = {place, size};
    }
    for (Block& block : blocks) reallocateSmall(block.place, block.size, 0);
}
