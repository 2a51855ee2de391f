/*
 * Checks splines as plain values and as a component of an object. A spline works in its own space
 * and the component adds the pose of its object. Knots can be changed directly, and the length has
 * to keep up with them.
 */
#include "engine/animation/spline.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(Spline, PositionsAreEvenlySpacedAlongItsLength) {
    TestWorld world;
    SceneObject& object = world.create("Path");
    object.setPosition({0, 1, 0});
    Spline& spline = object.add<SplineContainer>().spline;
    // A straight spline. Its tangents would crowd the points at the start if these weren't spaced by length.
    spline.knots = {{.position = {0, 0, 0}, .tangentOut = {0.1f, 0, 0}},
                    {.position = {3, 0, 0}, .tangentIn = {-2, 0, 0}}};
    EXPECT_NEAR(spline.length(), 3, 1e-3);
    for (float t : {0.0f, 0.2f, 0.5f, 0.9f, 1.0f})
        EXPECT_NEAR(distance(object.get<SplineContainer>()->position(t), {3 * t, 1, 0}), 0, 0.01) << t;
    spline.knots[1].position = {6, 0, 0}; // the length follows changes to the knots
    EXPECT_NEAR(spline.length(), 6, 0.01);
    // The way back to the first knot adds about another 6 m, and position 1 is then the start
    // again. It has a height of 0 since the spline itself ignores the object's position.
    spline.closed = true;
    EXPECT_GT(spline.length(), 11);
    EXPECT_NEAR(distance(spline.position(1), {0, 0, 0}), 0, 1e-4);
}

TEST(Spline, TangentModesAdjustTheOtherTangent) {
    Spline spline;
    spline.knots.resize(3);
    spline.setKnot(1, {.tangentIn = {5, 0, 0}, .tangentOut = {1, 0, 0}, .mode = TangentMode::Mirrored});
    EXPECT_EQ(spline.knots[1].tangentIn, Vector3(-1, 0, 0));
    // Mirrored, as above, takes the outgoing tangent with the opposite sign. Continuous takes just
    // its direction and keeps the length of 5.
    spline.setKnot(1, {.tangentIn = {0, 5, 0}, .tangentOut = {1, 0, 0}, .mode = TangentMode::Continuous});
    EXPECT_EQ(spline.knots[1].tangentIn, Vector3(-5, 0, 0));
    spline.setKnot(1, {.tangentIn = {0, 5, 0}, .tangentOut = {1, 0, 0}});
    EXPECT_EQ(spline.knots[1].tangentIn, Vector3(0, 5, 0));
    EXPECT_THROW(spline.setKnot(3, {}), Error);
}

TEST(Spline, LoadsFromContentWithNamedData) {
    TestWorld world;
    SceneObject& path = Template::parse(R"({"components": [{"type": "engine.SplineContainer", "spline": {
        "knots": [{"position": [0, 0, 0]}, {"position": [1, 0, 0]}],
        "data": {"DestinationDirection": {"defaultValue": [0, 0, -1, 0]},
                 "width": {"points": [{"at": 0, "value": [1, 0, 0, 0]}, {"at": 1, "value": [3, 0, 0, 0]}]}}}}]})",
                                        "path")
                            ->instantiate(world);
    const Spline& spline = path.get<SplineContainer>()->spline;
    ASSERT_TRUE(spline.find("DestinationDirection"));
    EXPECT_EQ(spline.find("DestinationDirection")->defaultValue.z, -1);
    // A quarter of the way between the two points: 1 + 0.25 * (3 - 1) = 1.5.
    EXPECT_FLOAT_EQ(spline.dataAt("width", 0.25f).x, 1.5f);
    EXPECT_FALSE(spline.find("speed"));
}
