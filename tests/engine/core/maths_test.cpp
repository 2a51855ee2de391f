/*
 * Checks the maths helpers in two ways: random inputs are tested for a property that must hold,
 * such as where a rotation sends forward, and tables hold results worked out beforehand. The
 * generators are seeded with 1, and a failed check prints its index, angle or pitch. Results are
 * floats, so most comparisons have a tolerance.
 */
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
        // With i = 1 the up vector lies almost along the direction, with i = 3 almost against it,
        // off by as little as 1e-7. Their cross product then nearly vanishes.
        if (i % 2) upwards += i % 4 == 1 ? direction : -direction;
        upwards = normalized(upwards) * std::pow(10.0f, random.range(-3.0f, 3.0f));
        ASSERT_LT(distance(lookRotation(direction, upwards) * forward, direction), 0.02f) << i;
    }
}

TEST(Maths, SmallAnglesAreMeasuredExactly) {
    Random random(1);
    for (float degrees : {0.002f, 0.01f, 0.1f, 1.0f, 90.0f, 179.9f}) {
        SCOPED_TRACE(degrees);
        // The side is perpendicular to the axis, so it sweeps the full angle; a slanted vector
        // would sweep less.
        Vector3 axis = random.onSphere(), side = normalized(cross(axis, random.onSphere())), measuredAxis;
        Quaternion turn = angleAxis(degrees, axis);
        float measured;
        toAngleAxis(turn, measured, measuredAxis);
        // The tolerance is relative. At 0.002 degrees the half angle's cosine is about 1 -
        // 1.5e-10, which a float stores as 1, so an arc cosine would give 0.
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
        // Near a pitch of 90, many yaw and roll pairs describe one rotation, so the rotations are
        // compared and not the angles.
        toAngleAxis(turn * inverse(euler(eulerAngles(turn))), degrees, axis);
        ASSERT_LT(std::abs(deltaAngle(0, degrees)), 0.01f) << pitch;
    }
}

TEST(Maths, AnglesColoursCurvesAndBoxesHaveTheirKnownValues) {
    for (auto [from, to, change] : {std::tuple(350.0f, 10.0f, 20.0f), {10, 350, -20}, {0, 180, 180}, {90, -180, 90}})
        EXPECT_NEAR(deltaAngle(from, to), change, 1e-3f) << from;
    EXPECT_NEAR(signedAngle(forward, right, up), 90, 1e-3f);
    EXPECT_NEAR(signedAngle(right, forward, up), -90, 1e-3f);
    for (const Vector3& way : {right, up, forward, -right, -up, -forward}) // half a turn has no single axis
        EXPECT_LT(distance(fromTo(way, -way) * way, -way), 1e-5f);
    EXPECT_LT(angle(slerp(euler(0, 10, 0), -euler(0, 50, 0), 0.25f), euler(0, 20, 0)), 0.1f); // q and -q are equal

    for (auto [linear, gamma] : {std::pair(0.002f, 0.02584f), {0.2140f, 0.5f}, {1, 1}}) { // of the sRGB standard
        EXPECT_NEAR(toGamma(Color{linear, 0, 0, 1}).r, gamma, 1e-4f);
        EXPECT_NEAR(toLinear(Color{gamma, 0, 0, 1}).r, linear, 1e-4f);
    }
    // An infinite tangent at either end of the segment holds the first key's value until the
    // second key.
    constexpr float step = std::numeric_limits<float>::infinity();
    for (const Curve& curve : {Curve({{0, 1, 0, step}, {1, 5, 0, 0}}), Curve({{0, 1, 0, 0}, {1, 5, step, 0}})})
        EXPECT_EQ(curve.evaluate(0.9f), 1);

    Bounds turned = Bounds{{1, 0, 0}, {1, 2, 3}}.transformed(placement({0, 0, 5}, euler(0, 90, 0), Vector3(1)));
    EXPECT_LT(distance(turned.center, {0, 0, 4}), 1e-5f);
    EXPECT_LT(distance(turned.extents, {3, 2, 1}), 1e-5f);

    float speed = 0, place = 0; // a limited speed applies to each second, not to each frame
    for (int i = 0; i < 50; ++i) place = smoothDamp(place, 100, speed, 0.1f, 0.02f, 3);
    EXPECT_NEAR(place, 3, 0.4f);
}

TEST(Text, NumbersAreRoundedLikeDecimalOnes) {
    // The double nearest to 1.005 is slightly smaller, so plain rounding would give 1.00.
    for (auto [value, decimals, text] :
         {std::tuple(1.005, 2, "1.01"), {-0.004, 2, "0.00"}, {57537073800.0, 4, "57537073800.0000"}})
        EXPECT_EQ(numberText(value, decimals), text);
}
