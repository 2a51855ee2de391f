/*
 * Checks rays, sweeps and overlap queries against scenes whose results can be worked out by hand.
 * The tests build their own worlds, so the order in which they run does not matter. Several query
 * right after creating, moving or destroying objects, without a frame in between, and so also
 * check that queries see such changes at once. Others cover filters, result buffers, allocations
 * and meshes that are replaced later.
 */
#include "engine/core/thread.h"
#include "engine/physics/async_shapes.h"
#include "engine/physics/selective_queries.h"
#include "tests/engine/physics/scenes.h"
#include "tests/support/allocations.h"

using namespace engine;

// Bits 0, 1 and 2 of a corner's index choose its side in x, y and z, and half the size is then
// subtracted to centre the cube. With size 0.4, corner 5 (binary 101) is at (0.2, -0.2, 0.2). The
// corners of each triangle are ordered so that (b - a) x (c - a) points outwards; keep this when
// editing the indices.
static Keep<PointSurface> cube(float size) {
    std::vector<Vector3> points;
    for (int i = 0; i < 8; ++i) points.push_back(Vector3(i & 1, i >> 1 & 1, i >> 2) * size - Vector3(size / 2));
    return make<PointSurface>(points, std::vector<uint32_t>{0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                                            2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5});
}

// Rays, spheres and capsules hit each shape from outside, but not from inside.
TEST(Queries, HitEachShapeFromOutsideOnly) {
    for (std::string shape : {"box", "sphere", "capsule", "hull", "mesh"}) {
        SCOPED_TRACE(shape);
        PhysicsWorld world;
        SceneObject& object = world.at({1, 2, 3}, shape);
        // Halves each size below, so the same numbers hold for all shapes: the box, hull and mesh
        // reach 0.4 / 2 * 0.5 = 0.1 from the centre, and the radius of 0.2 also becomes 0.1. The
        // front is thus at z = 3 - 0.1 = 2.9.
        object.setLocalScale({0.5f, 0.5f, 0.5f});
        if (shape == "box") object.add<BoxCollider>().setSize({0.4f, 0.4f, 0.4f});
        if (shape == "sphere") object.add<SphereCollider>().setRadius(0.2f);
        if (shape == "capsule") {
            auto& capsule = object.add<CapsuleCollider>();
            capsule.setRadius(0.2f);
            capsule.setHeight(1);
        }
        if (shape == "hull" || shape == "mesh") {
            auto& mesh = object.add<MeshCollider>();
            mesh.setConvex(shape == "hull");
            mesh.setMesh(cube(0.4f));
        }
        Physics& physics = world.physics;
        // The direction is 7 long, yet the distance must come out in metres and not in multiples
        // of the direction.
        Hit hit = physics.ray({1, 2, 0}, forward * 7.0f);
        ASSERT_TRUE(hit);
        EXPECT_EQ(hit.object(), &object);
        EXPECT_NEAR(hit.distance, 2.9f, 1e-4f);
        EXPECT_NEAR(distance(hit.normal, -forward), 0, 1e-4f);
        EXPECT_FALSE(physics.ray({1, 2, 0}, forward, 2.8f));
        EXPECT_FALSE(physics.ray({1, 2, 3.02f}, forward)); // from inside
        // Passes 0.7 above the centre, which clears even the capsule: its scaled height of 0.5
        // reaches only 0.25 up.
        EXPECT_FALSE(physics.ray({1, 2.7f, 0}, forward));
        EXPECT_NEAR(physics.ray({1, 2, -200}, forward).distance, 202.9f, 1e-3f);
        // Still exact after 200 metres: 0.09 beside the centre is within the half width of 0.1,
        // and 0.11 is not.
        EXPECT_TRUE(physics.ray({1.09f, 2, -200}, forward));
        EXPECT_FALSE(physics.ray({1.11f, 2, -200}, forward));
        // The distance is how far the sphere's centre travels, 2.9 - 0.05 = 2.85, while the point
        // lies on the surface that was hit, at 2.9.
        Hit swept = physics.sphereCast({1, 2, 0}, 0.05f, forward);
        ASSERT_TRUE(swept);
        EXPECT_NEAR(swept.distance, 2.85f, 5e-4f);
        EXPECT_NEAR(swept.point.z, 2.9f, 2e-3f);
        swept = physics.capsuleCast({1, 1.95f, 0}, {1, 2.05f, 0}, 0.05f, forward, 10);
        EXPECT_NEAR(swept.distance, 2.85f, 5e-4f);
        EXPECT_NEAR(swept.normal.z, -1, 1e-2f);
        // The surface is 0.02 from this centre, so the two radii lie just above and just below the
        // limit.
        EXPECT_TRUE(physics.checkSphere({1, 2, 2.88f}, 0.021f));
        EXPECT_FALSE(physics.checkSphere({1, 2, 2.88f}, 0.019f));
        EXPECT_NEAR(distance(object.get<Collider>()->closestPoint({1, 2, 0}), {1, 2, 2.9f}), 0, 1e-3f);
    }
}

TEST(Queries, RespectLayersTriggersAndTheBufferSize) {
    PhysicsWorld world;
    // Box i has its centre at z = i + 1 and is 0.1 thick, so a ray from the origin meets it at i +
    // 0.95.
    for (int i = 0; i < 5; ++i) world.box({1, 1, 0.1f}, {0, 0, float(i + 1)}, 0, std::to_string(i));
    world.find("0")->setLayer(2);
    world.find("1")->get<BoxCollider>()->setTrigger(true);
    world.find("2")->setLayer(9);
    // Only for rays that must hit something, because the name is read without a check for a miss.
    auto first = [&](uint32_t layers, Triggers triggers) {
        return world.physics.ray(Vector3(0), forward, unlimited, layers, triggers).object()->name();
    };
    EXPECT_EQ(first(allLayers, Triggers::Default), "0");
    // Layer 2 is not among the default layers, which hides box 0, whereas layer 9 is, so box 2 is
    // found below until its bit is cleared.
    EXPECT_EQ(first(defaultLayers, Triggers::Default), "1");
    EXPECT_EQ(first(defaultLayers, Triggers::Ignore), "2");
    EXPECT_EQ(first(defaultLayers & ~(1u << 9), Triggers::Ignore), "3");
    world.find("3")->setLayer(9); // as when an item is taken into a hand
    EXPECT_EQ(first(defaultLayers & ~(1u << 9), Triggers::Ignore), "4");
    // Triggers::Default follows this flag, but Ignore and Include do not: the rayAll with Include
    // still finds all five boxes.
    world.physics.queriesHitTriggers = false;
    EXPECT_EQ(first(defaultLayers, Triggers::Default), "2");
    Hit hits[10];
    EXPECT_EQ(world.physics.rayAll(Vector3(0), forward, hits, unlimited, allLayers, Triggers::Include), 5u);
    // Boxes 2, 3 and 4 would match, but the span has room for two, and the count must not exceed
    // it.
    EXPECT_EQ(world.physics.rayAll(Vector3(0), forward, std::span(hits, 2)), 2u);
    EXPECT_EQ(world.physics.rayAll(Vector3(0), forward * 7.0f, hits, 3.5f), 1u);
    EXPECT_LT(distance(hits[0].point, {0, 0, 2.95f}), 1e-4f);
    Ref<Collider> found[3];
    // Reaches from z = 2.9 to 4.1 and so touches the boxes at 3 and 4.
    EXPECT_EQ(world.physics.overlapSphere({0, 0, 3.5f}, 0.6f, found), 2u);
    // The long side covers the boxes at 3, 4 and 5. Turned by 90 degrees about y it points along
    // x, and only the box at 4 is left.
    EXPECT_EQ(world.physics.overlapBox({0, 0, 4}, {0.1f, 0.1f, 2}, noRotation, found), 3u);
    EXPECT_EQ(world.physics.overlapBox({0, 0, 4}, {0.1f, 0.1f, 2}, euler(0, 90, 0), found), 1u);
    // Only the second query can hit: the first has a length of 0, the third starts beside the
    // boxes, which end at x = 0.5, and the last has no direction.
    RayQuery queries[] = {
        {Vector3(0), forward, 0}, {Vector3(0), forward}, {{5, 0, 0}, forward}, {Vector3(0), Vector3(0)}};
    // Result i belongs to query i. The earlier rayAll calls left hits in this array, so a miss
    // must overwrite its slot.
    world.physics.rays(queries, hits);
    EXPECT_FALSE(hits[0] || hits[2] || hits[3]);
    EXPECT_EQ(hits[1].object()->name(), "2");
}

// Boxes in a long row must all be found after some were moved and others removed.
TEST(Queries, FindEachBoxInALongRow) {
    PhysicsWorld world;
    constexpr int count = 600;
    std::vector<SceneObject*> row;
    for (int i = 0; i < count; ++i) row.push_back(&world.box(Vector3(0.5f), {float(i), 0, 0}, 0, std::to_string(i)));
    // The ray runs from 1 above the place to 1 below it, too short to confuse the rows at heights
    // 0 and 5.
    auto at = [&](Vector3 place) {
        SceneObject* found = world.physics.ray(place + Vector3(0, 1, 0), {0, -1, 0}, 2).object();
        return found ? found->name() : "";
    };
    auto expectAt = [&](float height, auto isThere) {
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(at({float(i), height, 0}), isThere(i) ? std::to_string(i) : "") << height;
    };
    expectAt(0, [](int) { return true; });
    world.frames(4); // until the boxes are at rest
    expectAt(0, [](int) { return true; });
    for (int i = 0; i < count; i += 2) row[size_t(i)]->setPosition({float(i), 5, 0});
    // Removes 1, 5, 9 and so on. With the even ones moved up, 3, 7, 11 and so on stay at height 0.
    for (int i = 1; i < count; i += 4) row[size_t(i)]->destroyNow();
    expectAt(5, [](int i) { return i % 2 == 0; });
    expectAt(0, [](int i) { return i % 4 == 3; });
    world.frames(4);
    expectAt(5, [](int i) { return i % 2 == 0; });
    expectAt(0, [](int i) { return i % 4 == 3; });
}

TEST(Queries, FindAnAcceptedColliderBehindManyOthers) {
    PhysicsWorld world;
    for (int i = 0; i < 50; ++i) world.ball(0.1f, {0, 0, 0.3f * float(i)}, 1);
    SceneObject& wall = world.box(Vector3(1), {0, 0, 20}, 0);
    // Accepts only colliders without a body. The balls have a mass and therefore a body, so all 50
    // must be passed over to reach the wall.
    auto isStatic = [](Collider& c) { return !c.body(); };
    EXPECT_EQ(nearestHit({0, 0, -1}, {0, 0, 30}, defaultLayers, isStatic).object(), &wall);
    // Ends before the wall's front at z = 20 - 0.5 = 19.5, so only balls are in reach and none is
    // accepted.
    EXPECT_FALSE(nearestHit({0, 0, -1}, {0, 0, 18}, defaultLayers, isStatic));
    EXPECT_TRUE(isAnyInCapsule({0, 0, 0}, {0, 0, 20}, 0.2f, defaultLayers, isStatic));
    EXPECT_FALSE(isAnyInCapsule({0, 0, 0}, {0, 0, 18}, 0.2f, defaultLayers, isStatic));
}

TEST(Queries, DoNotAllocate) {
    PhysicsWorld world;
    for (int i = 0; i < 200; ++i) world.ball(0.1f, {float(i % 20), 0, float(i / 20)}, i % 2 ? 1 : 0);
    auto& mesh = world.at({0, 0, 20}).add<MeshCollider>();
    mesh.setMesh(cube(3));
    Ref<Collider> found[8];
    Hit hits[8];
    auto all = [&] {
        for (int i = 0; i < 50; ++i) {
            Vector3 from(0.4f * float(i), 0, -1);
            world.physics.ray(from, forward);
            world.physics.rayAll(from, forward, hits);
            world.physics.sphereCast(from, 0.1f, forward, 30);
            world.physics.overlapSphere(from + forward * 2.0f, 1, found);
            world.physics.checkSphere(from, 0.02f);
            nearestHit(from, forward, 30, defaultLayers, [&](Collider& c) { return c.body() || &c == found[0]; });
        }
    };
    // The first pass may still allocate memory that is kept for later; only the second one is
    // measured.
    all();
    size_t before = allocations();
    all();
    EXPECT_EQ(allocations(), before);
}

TEST(Queries, MeshesOnDynamicBodiesUseTheirConvexHull) {
    PhysicsWorld world;
    world.floor();
    SceneObject& object = world.at({0, 0.5f, 0});
    auto& mesh = object.add<MeshCollider>();
    mesh.setMesh(cube(0.04f));
    world.addBody(object, 0.1f);
    world.run(2);
    // Half the cube's height of 0.04, as it rests on the floor at 0.
    EXPECT_NEAR(object.position().y, 0.02f, 1.2e-3f);
    EXPECT_TRUE(bodyOf(object).isSleeping());
    auto taller = cube(0.04f);
    for (Vector3& point : taller->corners) point.y *= 2;
    // The body sleeps at this point, and the new shape must still lift it: the height is now 0.08,
    // so the centre has to rise from 0.02 to 0.04.
    mesh.setMesh(taller);
    world.run(2);
    EXPECT_NEAR(object.position().y, 0.04f, 1.2e-3f);
}

// A sculpture may be hidden, and its mesh replaced, while another thread still builds the shape of an earlier mesh.
TEST(Queries, SeeTheLatestMeshWhenAnEarlierOneIsFinishedAfterwards) {
    PhysicsWorld world;
    auto& collider = world.at({0, 0, 0}, "Sculpture").add<MeshCollider>();
    // The ray starts at x = -10 and meets a centred cube of width w after 10 - w / 2, so 20 - 2 *
    // distance gives w. For w = 2 the distance is 9.
    auto width = [&] { return 20 - 2 * world.physics.ray({-10, 0.1f, 0.2f}, right).distance; };
    auto waitForOtherThreads = [&] {
        for (int i = 0; i < 20; ++i) mainThread().drainWithin(std::chrono::milliseconds(10));
    };
    setMeshAsync(collider, cube(1));
    collider.setEnabled(false);
    // Given while the collider is disabled. The shape of the first cube may be finished later than
    // this call, but must not replace the newer mesh.
    setMeshAsync(collider, cube(2));
    collider.setEnabled(true);
    waitForOtherThreads();
    EXPECT_NEAR(width(), 2, 0.01f);
    setMeshAsync(collider, cube(3)); // the next ones arrive as usual
    setMeshAsync(collider, cube(4));
    waitForOtherThreads();
    EXPECT_NEAR(width(), 4, 0.01f);
}
