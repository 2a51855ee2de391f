#include "engine/core/maths.h"
#include "engine/core/text.h"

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

TEST(Maths, SmallAnglesAreMeasuredExactly) {
    Random random(1);
    for (float degrees : {0.002f, 0.01f, 0.1f, 1.0f, 90.0f, 179.9f}) {
        SCOPED_TRACE(degrees);
        Vector3 axis = random.onSphere(), side = normalized(cross(axis, random.onSphere())), measuredAxis;
        Quaternion turn = angleAxis(degrees, axis);
        float measured;
        toAngleAxis(turn, measured, measuredAxis);
        EXPECT_NEAR(measured, degrees, 0.001f * degrees);
        EXPECT_LT(distance(measuredAxis, axis), 1e-3f);
        EXPECT_NEAR(angle(side, turn * side), degrees, 0.005f * degrees);
    }
}

TEST(Maths, EulerAnglesKeepTheRotationNearStraightUp) {
    Random random(1);
    for (int i = 0; i < 100000; ++i) {
        float pitch = 90 + random.range(-0.03f, 0.03f);
        Quaternion turn = euler(pitch, random.range(0.0f, 360.0f), random.range(0.0f, 360.0f));
        float degrees;
        Vector3 axis;
        toAngleAxis(turn * inverse(euler(eulerAngles(turn))), degrees, axis);
        ASSERT_LT(std::abs(deltaAngle(0, degrees)), 0.01f) << pitch;
    }
}

TEST(Text, NumbersAreRoundedLikeDecimalOnes) {
    for (auto [value, decimals, text] :
         {std::tuple(1.005, 2, "1.01"), {-0.004, 2, "0.00"}, {57537073800.0, 4, "57537073800.0000"}})
        EXPECT_EQ(numberText(value, decimals), text);
}
