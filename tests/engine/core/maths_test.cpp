#include "engine/core/maths.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace engine;

TEST(Maths, LookRotationsFaceTheirDirectionWhateverIsUp) {
    Random random(1);
    for (int i = 0; i < 100000; ++i) {
        // Some are nearly parallel or opposite, and of any length.
        Vector3 direction = random.onSphere(), upwards = random.onSphere() * std::pow(10.0f, random.range(-7.0f, 0.0f));
        if (i % 2) upwards += i % 4 == 1 ? direction : -direction;
        upwards = normalized(upwards) * std::pow(10.0f, random.range(-3.0f, 3.0f));
        ASSERT_LT(distance(lookRotation(direction, upwards) * forward, direction), 0.02f) << i;
    }
}
