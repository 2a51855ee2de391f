/*
 * Tests a capsule-shaped character, trigger boxes and wheels in small simulated worlds. A walking
 * person is moved frame by frame, first horizontally and then a little downwards in place of
 * gravity, and the object's position is then compared with a value that follows from the sizes in
 * the scene. Many tests repeat this at several frame rates and speeds, because these decide how
 * long a single move is and so how an obstacle is met. The trigger box tests read their results
 * from a static list, which outlives a test and has to be emptied first. The wheel test is one
 * continuous run whose later checks build on the cart's earlier motion.
 */
#include "engine/physics/trigger_box.h"
#include "engine/physics/wheel.h"
#include "tests/engine/physics/scenes.h"

using namespace engine;

namespace {
// The capsule's centre is half its height above the object, 0.8 of 1.6 m, so the object's position
// is where the feet are. Many expected values below also count on the radius of 0.2 m.
CharacterCapsule& person(PhysicsWorld& world, Vector3 feet) {
    auto& capsule = world.at(feet, "Player").add<CharacterCapsule>();
    capsule.setRadius(0.2f);
    capsule.setHeight(1.6f);
    capsule.setCenter({0, 0.8f, 0});
    return capsule;
}
// Makes 50 rounds for a second of walking, so 2.5 s are 125 rounds, and a fraction of a round is
// dropped. The move down follows the one ahead, so that the feet return to the ground before the
// frame is simulated.
void walk(PhysicsWorld& world, CharacterCapsule& capsule, Vector3 speed, double seconds) {
    for (int i = int(seconds * 50); i > 0; --i) {
        capsule.move(speed * 0.02f);
        capsule.move({0, -0.05f, 0}); // gravity
        world.frames(1);
    }
}
}

TEST(Characters, ClimbLowStepsAndGentleSlopesOnly) {
    struct Case {
        const char* what;
        Vector3 size, position;
        float slope, height; // degrees; final height of the feet
    };
    // A height of 0 marks obstacles that stop the person. Both steps and the wall begin at z =
    // 0.5, and the tops of the steps are at 0.1 and 0.12 m, so the limit has to lie between the
    // two. The negative angles make the slopes rise ahead of the person. The 1.2 m are a lower
    // bound, not the exact end of the climb.
    for (auto& c : std::vector<Case>{{"a step of 0.1 m", {4, 0.1f, 4}, {0, 0.05f, 2.5f}, 0, 0.1f},
                                     {"a step of 0.12 m", {4, 0.12f, 4}, {0, 0.06f, 2.5f}, 0, 0},
                                     {"a wall", {4, 4, 1}, {0, 2, 1}, 0, 0},
                                     {"a slope of 40 degrees", {4, 0.2f, 8}, {0, 0, 0.3f}, -40, 1.2f},
                                     {"a slope of 50 degrees", {4, 0.2f, 8}, {0, 0, 0.3f}, -50, 0}}) {
        SCOPED_TRACE(c.what);
        PhysicsWorld world;
        world.floor();
        world.box(c.size, c.position, 0).setEulerAngles({c.slope, 0, 0});
        CharacterCapsule& capsule = person(world, {0, 0.01f, -0.5f});
        // The 125 rounds of 0.006 m aside add up to the 0.75 m that are checked below, even where
        // the way ahead is blocked.
        walk(world, capsule, {0.3f, 0, 1}, 2.5);
        EXPECT_TRUE(capsule.isGrounded());
        if (c.height == 0) EXPECT_LT(capsule.object().position().y, 0.08f);
        else EXPECT_GT(capsule.object().position().y, c.height - 0.005f);
        EXPECT_NEAR(capsule.object().position().x, 0.75f, 0.08f); // slides along obstacles too high or steep
    }
}

// At high frame rates, players who walked slowly or at an angle were stuck on the edge of a step.
TEST(Characters, ClimbStairsAtAnySpeedAndFrameRate) {
    for (float rate : {15.0f, 90.0f, 144.0f})
        for (float speed : {0.3f, 1.4f})
            for (float aside : {0.0f, 2.0f}) {
                SCOPED_TRACE(format("{0} frames a second, {1} m/s, {2} m aside per metre", rate, speed, aside));
                PhysicsWorld world;
                world.floor();
                // The boxes stand on the floor inside one another. Their fronts are at z = 0.3,
                // 0.6 and 0.9 and their tops at 0.09, 0.18 and 0.27 m, which makes three equal
                // steps.
                for (int i = 1; i <= 3; ++i) world.box({20, 0.09f * i, 2}, {0, 0.045f * i, 1 + 0.3f * i}, 0);
                CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
                // Counts the metres ahead, not those aside. No frame is simulated in this loop, so
                // the moves alone have to do the climbing, in pieces from 0.3 / 144 (2 mm) to 1.4
                // / 15 (93 mm).
                for (float way = 0; way < 1.3f; way += speed / rate) {
                    capsule.move(Vector3(aside, 0, 1) * (speed / rate));
                    capsule.move({0, -0.05f, 0});
                }
                EXPECT_NEAR(capsule.object().position().y, 0.27f, 0.01f);
                EXPECT_NEAR(capsule.object().position().z, 1.3f, 0.1f);
            }
}

TEST(Characters, ClimbEachStepUpToTheirStepOffset) {
    for (float offset : {0.1f, 0.3f})
        for (float radius : {0.05f, 0.16f})
            for (float rate : {15.0f, 144.0f})
                for (float speed : {0.3f, 2.4f})
                    for (float height : {0.4f * offset, offset - 0.01f, offset + 0.015f}) {
                        // For an offset of 0.1 m the steps are 0.04, 0.09 and 0.115 m high, for
                        // 0.3 m they are 0.12, 0.29 and 0.315 m: far below the limit, just below
                        // it and just above it.
                        SCOPED_TRACE(format("offset {0}, radius {1}, {2} frames a second, {3} m/s, a step of {4} m",
                                            offset, radius, rate, speed, height));
                        PhysicsWorld world;
                        world.floor();
                        world.box({4, height, 4}, {0, height / 2, 2.3f}, 0);
                        CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
                        capsule.setRadius(radius);
                        capsule.stepOffset = offset;
                        // The step begins at z = 0.3, so 0.6 m bring the centre 0.3 m past its
                        // edge, more than either radius. A capsule that merely hangs on the edge
                        // can't pass for one that has climbed.
                        for (float way = 0; way < 0.6f; way += speed / rate) {
                            capsule.move({0, 0, speed / rate});
                            capsule.move({0, -0.05f, 0});
                        }
                        EXPECT_NEAR(capsule.object().position().y, height < offset ? height : 0, 0.01f);
                    }
}

// A player who grazes a table leg slides past it at any frame rate.
TEST(Characters, SlidePastObstaclesThatTheyGraze) {
    // The radii add up to 0.2 + 0.015 = 0.215 m, so the capsule touches the post at all of these
    // distances. The odd increment tries about 40 of them, from nearly head-on to a light touch.
    for (float rate : {15.0f, 60.0f, 144.0f})
        for (float aside = 0.05f; aside < 0.2f; aside += 0.0037f) {
            SCOPED_TRACE(format("{0} frames a second, {1} m beside a post", rate, aside));
            PhysicsWorld world;
            world.floor();
            auto& post = world.at({aside, 0.5f, 0.3f}).add<CapsuleCollider>();
            post.setRadius(0.015f);
            post.setHeight(1);
            CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
            // In 0.8 s the capsule would cover 1 m without the post. It is clear of the post from
            // z = 0.3 + 0.215 = 0.515 on, so reaching 0.6 m proves that it got past and still
            // allows for some delay.
            for (float t = 0; t < 0.8f; t += 1 / rate) {
                capsule.move({0, 0, 1.25f / rate});
                capsule.move({0, -0.05f, 0});
                world.frame(1 / rate);
            }
            EXPECT_GT(capsule.object().position().z, 0.6f);
        }
}

TEST(Characters, SlideAlongWallsAtAnyAngle) {
    PhysicsWorld world;
    world.floor();
    // The wall's face is at z = 0.7 - 0.5 = 0.2, exactly one radius ahead of the capsule. They
    // touch from the start, so all progress must come from sliding.
    world.at({0, 1, 0.7f}).add<BoxCollider>().setSize({20, 2, 1});
    CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
    for (float rate : {15.0f, 144.0f})
        for (float angle : {0.0f, 1.0f, 5.0f, 20.0f, 80.0f}) { // degrees between the motion and the wall's normal
            SCOPED_TRACE(format("{0} frames a second, {1} degrees", rate, angle));
            capsule.object().setPosition({-2, 0.01f, 0});
            Vector3 speed = angleAxis(angle, up) * Vector3(0, 0, 1.25f); // metres per second
            for (float t = 0; t < 1; t += 1 / rate) capsule.move(speed / rate);
            // The part of the speed along the wall has to remain. At 20 degrees this is 1.25 * sin
            // 20, or 0.43 m in one second; at 0 degrees a drift of 2 mm is tolerated.
            EXPECT_NEAR(capsule.object().position().x + 2, speed.x, 0.1f * speed.x + 0.002f);
        }
}

// A capsule that was held back by a patient's knee catches up with the player's head in one long move.
TEST(Characters, RiseNoHigherThanTheObstacle) {
    for (float way : {0.05f, 0.2f, 0.4f, 0.8f})
        for (float radius : {0.04f, 0.07f, 0.1f, 0.15f}) {
            SCOPED_TRACE(format("{0} m towards a limb of {1} m", way, radius));
            PhysicsWorld world;
            world.floor();
            auto& limb = world.at({0, radius, 0.4f}).add<CapsuleCollider>();
            limb.setRadius(radius);
            limb.setHeight(1);
            limb.setDirection(0);
            CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
            float highest = 0;
            for (int i = 0; i < 20; ++i) {
                // The rise is measured for one move at a time, from the height just before it, so
                // the result is the largest single hop and not the greatest height.
                float before = capsule.object().position().y;
                capsule.move({0, 0, way});
                highest = std::max(highest, capsule.object().position().y - before);
                capsule.move({0, -0.05f, 0});
                world.frames(1);
            }
            // Limbs far higher than the step offset must not be climbed at all; on others the hop
            // may reach the top of the limb, which is at twice its radius. With an offset of 0.1
            // m, for example, limbs 0.08 and 0.14 m high may be climbed, but not those of 0.2 and
            // 0.3 m.
            EXPECT_LE(highest, 2 * radius > 1.5f * capsule.stepOffset ? 0.005f : 2 * radius + 0.005f);
        }
}

TEST(Characters, KickLightItemsAlongButStopAtHeavyOnes) {
    // Two seconds at 1 m/s are 2 m, so the tolerance of 0.21 m lets light items cost up to 0.41 m.
    // The near face of the heavy one is at z = 0.65, which stops the capsule a radius earlier, at
    // 0.45 m.
    for (auto [mass, ahead] : {std::pair(0.1f, 1.8f), {2, 1.8f}, {20, 0.45f}}) { // kilograms, metres
        SCOPED_TRACE(mass);
        PhysicsWorld world;
        world.floor();
        SceneObject& tin = world.box({0.1f, 0.14f, 0.1f}, {0.03f, 0.07f, 0.7f}, mass);
        CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
        walk(world, capsule, {0, 0, 1}, 2);
        EXPECT_NEAR(capsule.object().position().z, ahead, 0.21f);
        EXPECT_LT(capsule.object().position().y, 0.02f);
        EXPECT_LT(tin.position().z, 2.6f);
    }
}

TEST(Characters, WalkOverSmallItemsWithoutStoppingOrRising) {
    for (float rate : {15.0f, 72.0f})
        for (Vector3 size : {Vector3(0.02f, 0.02f, 0.14f), Vector3(0.08f), Vector3(0.3f, 0.05f, 0.2f)})
            for (float aside : {0.0f, 0.1f}) {
                SCOPED_TRACE(format("{0} m high, {1} m aside, {2} frames a second", size.y, aside, rate));
                PhysicsWorld world;
                world.floor();
                SceneObject& item = world.box(size, {aside, size.y / 2, 0.7f}, 0.2f);
                CharacterCapsule& capsule = person(world, {0, 0.001f, 0});
                for (float way = 0; way < 1.2f; way += 1.25f / rate) {
                    capsule.move({0, 0, 1.25f / rate});
                    capsule.move({0, -0.05f, 0});
                    // The loop adds to way after the round, so the move just made is added here.
                    // If an item held the person back by more than 0.1 mm, this would fail.
                    ASSERT_NEAR(capsule.object().position().z, way + 1.25f / rate, 1e-4f);
                    // The items are 0.02 to 0.08 m high, so they could be climbed like a low step.
                    // The feet must stay down nevertheless, from their start at 1 mm.
                    ASSERT_LT(capsule.object().position().y, 0.002f);
                    world.frame(1 / rate);
                }
                EXPECT_GT(item.position().z, aside == 0 ? 1.2f : 0.69f) << "it is kicked along";
                EXPECT_NEAR(item.position().y, size.y / 2, 0.005f);
            }
}

TEST(Characters, WalkOverAFreeChainButNotOverOneThatIsFixedToTheWorld) {
    for (bool isFixed : {false, true}) {
        SCOPED_TRACE(isFixed);
        PhysicsWorld world;
        world.floor();
        Body* previous = nullptr;
        for (int i = 0; i < 9; ++i) {
            SceneObject& link = world.box({0.06f, 0.03f, 0.03f}, {float(i - 4) * 0.07f, 0.015f, 0.7f}, 0.015f);
            // The first link has no predecessor. If the chain is fixed, this link still gets a
            // joint, with null as the connected body, which ties that end to the world. The other
            // links are joined to their predecessors in both cases.
            if (previous || isFixed) {
                auto& joint = link.add<ConfigurableJoint>();
                joint.setAnchor({-0.035f, 0, 0});
                joint.setMotions(JointMotion::Locked, JointMotion::Free);
                joint.setConnectedBody(previous);
            }
            previous = &bodyOf(link);
        }
        CharacterCapsule& capsule = person(world, {0, 0.001f, 0});
        float highest = 0;
        for (int i = 0; i < 72; ++i) {
            capsule.move({0, 0, 1.25f / 72});
            capsule.move({0, -0.05f, 0});
            world.frame(1 / 72.0f);
            highest = std::max(highest, capsule.object().position().y);
        }
        EXPECT_NEAR(highest, isFixed ? 0.03f : 0.001f, 0.002f);
        EXPECT_NEAR(capsule.object().position().z, 1.25f, 0.01f);
    }
}

// Otherwise it would slide away from the hand that reaches for it.
TEST(Characters, LeaveAnItemAtATablesEdgeWhereItLies) {
    PhysicsWorld world;
    world.floor();
    world.at({0, 0.8f, 1}).add<BoxCollider>().setSize({1, 0.04f, 1});
    // The table's top is at 0.82 m and its edge at z = 0.5. The tweezers reach from z = 0.49 to
    // 0.63, so they stick out by 1 cm and the capsule meets them before the table. Being light,
    // they could be kicked away.
    SceneObject& tweezers = world.box({0.02f, 0.01f, 0.14f}, {0, 0.826f, 0.56f}, 0.05f);
    CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
    walk(world, capsule, {0, 0, 1}, 1);
    EXPECT_LT(capsule.object().position().z, 0.5f) << "the table stops the person";
    EXPECT_NEAR(tweezers.position().z, 0.56f, 0.001f);
}

// A player who leans over a patient must not hop on and off the patient's toes: the view and both hands would hop, too.
TEST(Characters, DoNotStepOnFeet) {
    for (float aside : {0.0f, 0.05f, 0.12f, 0.2f}) {
        SCOPED_TRACE(aside);
        PhysicsWorld world;
        world.floor();
        auto& foot = world.at({aside, 0.04f, 0.5f}).add<CapsuleCollider>();
        foot.setRadius(0.04f);
        foot.setHeight(0.25f);
        foot.setDirection(2);
        foot.object().setLayer(5);
        CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
        // Makes the foot's layer count as a wall. The foot is 0.08 m high, which a person could
        // otherwise climb like a low step.
        capsule.wallLayers = 1u << 5;
        for (int i = 0; i < 40; ++i) {
            capsule.move({0, 0, 0.2f});
            capsule.move({0, -0.05f, 0});
            world.frames(1);
            ASSERT_LT(capsule.object().position().y, 0.011f);
        }
    }
}

TEST(Characters, AreLiftedByARisingFloor) {
    for (auto [speed, rate, isSunkInFloor] :
         {std::tuple(1.0f, 15.0f, true), {1, 72, true}, {5, 15, false}, {5, 72, true}}) {
        SCOPED_TRACE(format("{0} m/s, {1} frames a second", speed, rate));
        PhysicsWorld world;
        if (isSunkInFloor) world.floor();
        SceneObject& lift = world.box({2, 0.2f, 2}, {0, -0.1f, 0}, 1);
        bodyOf(lift).setKinematic(true);
        CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
        for (float t = 0; t < 2; t += 1 / rate) {
            // The lift's top starts at y = 0. At 5 m/s and 15 frames a second it rises by 0.33 m
            // in a frame, while the capsule's own move leads 0.01 m down, so the whole rise has to
            // come from the lift.
            bodyOf(lift).moveTo({0, -0.1f + speed * t, 0});
            world.frame(1 / rate);
            capsule.move({0, -0.01f, 0});
            ASSERT_NEAR(capsule.object().position().y, lift.position().y + 0.1f, 0.03f + speed * world.clock.step);
        }
        EXPECT_TRUE(capsule.isGrounded());
    }
}

TEST(Characters, StandAsideForALiftUnlessTheyAreOnIt) {
    // The lift covers x from 0 to 2 and its neighbour from -2 to 0. With the centre of the feet
    // beside the lift, the person is pushed off and stays down; with the centre above it, the
    // person rides up. In the last case the neighbour rises at the same speed, so the person rides
    // although x is negative.
    for (auto [x, floorSpeed, height] : {std::tuple(-0.02f, 0.0f, 0.0f), // metres, metres per second, metres
                                         {-0.12f, 0, 0},
                                         {0.02f, 0, 1.5f},
                                         {-0.02f, 1, 1.5f}})
        for (float rate : {15.0f, 72.0f}) {
            SCOPED_TRACE(format("{0} m, neighbour {1} m/s, {2} frames a second", x, floorSpeed, rate));
            PhysicsWorld world;
            world.floor();
            // A resting neighbour has its top at -0.06 + 0.05 = -0.01, just below the floor. A
            // rising one starts level with the lift, with both tops at 0.04 m.
            float start = floorSpeed ? -0.01f : -0.06f;
            SceneObject &lift = world.box({2, 0.1f, 2}, {1, -0.01f, 0}, 1),
                        &neighbour = world.box({2, 0.1f, 2}, {-1, start, 0}, 1);
            bodyOf(lift).setKinematic(true);
            bodyOf(neighbour).setKinematic(true);
            CharacterCapsule& capsule = person(world, {x, 0.05f, 0});
            for (float t = 0; t < 1.5f; t += 1 / rate) {
                bodyOf(lift).moveTo({1, -0.01f + t, 0});
                bodyOf(neighbour).moveTo({-1, start + floorSpeed * t, 0});
                world.frame(1 / rate);
                capsule.move({0, -0.05f, 0});
            }
            EXPECT_NEAR(capsule.object().position().y, height, 0.06f);
            EXPECT_NEAR(capsule.object().position().x, height ? x : -0.2f, 0.01f);
        }
}

TEST(Characters, ArePushedByWallsAndDoors) {
    for (bool isDoor : {false, true})
        for (float speed : {0.3f, 1.5f}) // metres or radians per second
            for (float rate : {15.0f, 72.0f, 144.0f}) {
                SCOPED_TRACE(format("door {0}, speed {1}, {2} frames a second", isDoor, speed, rate));
                PhysicsWorld world;
                world.floor();
                SceneObject& wall = world.at({0, 0, 0});
                auto& shape = wall.add<BoxCollider>();
                shape.setSize({1, 2, 0.06f});
                shape.setCenter({0.5f, 1.01f, 0}); // hinged at the origin
                wall.add<Body>().setKinematic(true);
                CharacterCapsule& capsule = person(world, {0.5f, 0.001f, 0.3f});
                for (float moved = 0; moved < 1; moved += speed / rate) {
                    if (isDoor) bodyOf(wall).turnTo(euler(0, -moved * toDegrees, 0));
                    else bodyOf(wall).moveTo({0, 0, moved});
                    world.frame(1 / rate);
                    capsule.move({0, -0.01f, 0});
                    // The capsule's radius and half the wall's thickness make 0.2 + 0.03 m.
                    // Measuring in the wall's own space makes this limit valid for the turned door
                    // as well.
                    ASSERT_GT(wall.toLocal(capsule.object().position()).z, 0.23f - 0.001f);
                    ASSERT_LT(capsule.object().position().y, 0.005f);
                }
            }
}

// A player who kneels beside a low shelf gets smaller, and the feet must stay on the floor.
TEST(Characters, StayOnTheFloorWhenKneelingBesideAShelf) {
    for (float speed : {0.2f, 0.3f, 0.6f, 1.2f}) // metres per second, downwards
        for (float way : {0.0f, 0.2f, 0.6f})     // metres per second, towards the shelf
            for (float rate : {15.0f, 72.0f, 120.0f}) {
                SCOPED_TRACE(format("{0} m/s down, {1} m/s ahead, {2} frames a second", speed, way, rate));
                PhysicsWorld world;
                world.floor();
                world.box({0.62f, 0.016f, 0.42f}, {0, 0.266f, 0}, 0);
                CharacterCapsule& capsule = person(world, {0.1f, 0.01f, -0.4f});
                capsule.setRadius(0.16f);
                float fall = 0, lowest = 1;
                for (float eyes = 1.6f, t = 0; t < 8; t += 1 / rate) {
                    eyes = std::max(0.3f, eyes - speed / rate);
                    // With the eyes at 1.6 m the capsule is 1.574 m high, and its lower end is 0.8
                    // - 0.787 = 0.013 m above the object. When both limits of 0.4 m apply, it is
                    // 0.2 - 0.2 = 0. So the lower end shifts against the object while the person
                    // kneels.
                    capsule.setHeight(std::max(eyes - 0.026f, 0.4f));
                    capsule.setCenter({0, std::max(eyes, 0.4f) / 2, 0});
                    capsule.move({way * 0.3f / rate, 0, way / rate});
                    fall -= 9.81f / rate;
                    capsule.move({0, fall / rate, 0});
                    // The speed starts again from zero only when the floor is noticed. Otherwise
                    // the moves down would get longer from frame to frame.
                    if (capsule.isGrounded()) fall = 0;
                    world.frame(1 / rate);
                    lowest = std::min(lowest, capsule.object().position().y);
                }
                EXPECT_GT(lowest, -0.03f);
            }
}

TEST(Characters, BlockBodiesAndAreFoundByRays) {
    PhysicsWorld world;
    world.floor();
    CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
    SceneObject& ball = world.ball(0.1f, {0, 1, -2}, 0.5f);
    bodyOf(ball).setUsesGravity(false);
    // Without the person the ball would fly 5 m, to z = 3. The capsule's surface is at z = -0.2,
    // so the ball's centre has to stop one ball radius before it, near -0.3.
    bodyOf(ball).setVelocity({0, 0, 5});
    world.run(1);
    EXPECT_LT(ball.position().z, -0.29f);
    capsule.object().setPosition({5, 0.01f, 0}); // queries see the new position immediately
    EXPECT_EQ(world.physics.ray({5, 1, -3}, forward).object(), &capsule.object());
    EXPECT_FALSE(world.physics.ray({5, 1, 0}, -up, 0.5f)); // a ray that starts inside the player doesn't hit them
    EXPECT_EQ(capsule.move({0, 0, 0.5f}), 0);
    EXPECT_NEAR(capsule.object().position().z, 0.5f, 1e-4f);
}

namespace {
struct Latch : TriggerCondition {
    bool holds = false;
    int resets = 0;
    bool ExecuteAction() override { return holds; }
    void ResetComponent() override { ++resets; }
};
// All greetings write to one static list, which shows their order across components.
struct Greeting : TriggerResponse {
    static inline std::vector<std::string> said;
    std::string word;
    bool ExecuteAction(SceneObject* visitor) override {
        said.push_back(word + " " + visitor->name());
        return true;
    }
};
}
DESCRIBE(Latch, TriggerCondition) {}
DESCRIBE(Greeting, TriggerResponse) { field<&Greeting::word>("word"); }

TEST(TriggerBoxes, RespondInOrderWhileOccupiedAndAllConditionsHold) {
    PhysicsWorld world;
    world.floor();
    SceneObject& seat = world.box({1, 1, 1}, {0, 0.5f, 0}, 0, "Seat");
    seat.get<BoxCollider>()->setTrigger(true);
    Latch &one = seat.add<Latch>(), &other = seat.add<Latch>();
    seat.add<Greeting>().word = "hello";
    seat.add<Greeting>().word = "sit";
    seat.add<TriggerBox>();
    auto said = [] { return std::exchange(Greeting::said, {}); };
    using Lines = std::vector<std::string>;
    said();
    one.holds = other.holds = true;
    world.frames(3);
    EXPECT_EQ(said(), Lines{}); // the floor doesn't count as a visitor
    other.holds = false;
    CharacterCapsule& capsule = person(world, {0, 0.01f, 0});
    world.frames(3);
    EXPECT_EQ(said(), Lines{});
    other.holds = true;
    world.frames(2);
    EXPECT_EQ(said(), (Lines{"hello Player", "sit Player", "hello Player", "sit Player"}));
    // The two rounds of responses reset the condition once each. The six frames before, without a
    // response, didn't reset it.
    EXPECT_EQ(one.resets, 2);
    capsule.object().setPosition({3, 0, 0});
    world.frames(2);
    EXPECT_LE(said().size(), 2u);
    world.frames(2);
    EXPECT_EQ(said(), Lines{});
}

TEST(TriggerBoxes, RespondOnceToAnObjectUntilAllItsCollidersHaveLeft) {
    PhysicsWorld world;
    SceneObject& zone = world.box({1, 1, 1}, {0, 0, 0}, 0, "Zone");
    zone.get<BoxCollider>()->setTrigger(true);
    zone.add<Greeting>().word = "hello";
    zone.add<TriggerBox>().onlyOnce = true;
    SceneObject& bar = world.box({0.2f, 0.2f, 0.2f}, {-0.3f, 0, 0}, 1, "Bar");
    bodyOf(bar).setUsesGravity(false);
    SceneObject& end = world.create("End", &bar);
    end.setLocalPosition({0.6f, 0, 0});
    end.add<BoxCollider>().setSize({0.2f, 0.2f, 0.2f});
    Greeting::said.clear();
    // The zone reaches from -0.5 to 0.5, and the end is 0.6 m to the right of the bar. At -0.3
    // both are inside. At -0.9 the end is still inside at -0.3, so the visit goes on. At -3 both
    // have left, so the return to 0 is a new visit with a second greeting.
    for (auto [x, times] : {std::pair(-0.3f, 1u), {-0.9f, 1u}, {-3, 1u}, {0, 2u}}) { // -0.9: only the end is inside
        bar.setPosition({x, 0, 0});
        world.frames(5);
        EXPECT_EQ(Greeting::said.size(), times) << x;
    }
    zone.setActive(false);
    EXPECT_TRUE(zone.get<TriggerBox>()->inside().empty());
}

TEST(Wheels, CarryDriveAndBrakeACart) {
    PhysicsWorld world;
    world.box({200, 1, 200}, {0, -0.5f, 0}, 0, "Road");
    SceneObject& cart = world.box({0.8f, 0.2f, 1.4f}, {0, 0.6f, 0}, 100, "Cart");
    std::vector<WheelCollider*> wheels;
    for (int i = 0; i < 4; ++i) {
        auto& wheel = world.create("Wheel", &cart).add<WheelCollider>();
        // Bit 0 of i selects the side and bit 1 the axle, so wheels 2 and 3 are the front ones,
        // which steer later.
        wheel.center = {i & 1 ? 0.4f : -0.4f, 0, i & 2 ? 0.6f : -0.6f};
        wheel.radius = 0.2f;
        wheel.suspensionDistance = 0.2f;
        wheel.suspensionSpring = 5000;
        wheel.suspensionDamper = 500;
        wheel.mass = 5;
        wheels.push_back(&wheel);
    }
    world.run(3);
    EXPECT_LT(length(bodyOf(cart).velocity()), 0.02f);
    EXPECT_GT(cart.position().y, 0.25f);
    for (auto* wheel : wheels) {
        EXPECT_TRUE(wheel->isGrounded());
        EXPECT_NEAR(wheel->worldPose().position.y, 0.2f, 0.01f);
        wheel->motorTorque = 5;
    }
    world.run(2);
    // Four torques of 5 Nm at a radius of 0.2 m push with 100 N. This accelerates 100 kg by 1 m/s
    // per second, so 2 m/s are expected after 2 s.
    EXPECT_NEAR(bodyOf(cart).velocity().z, 2 * 4 * 5 / 0.2f / 100, 0.5f);
    EXPECT_NEAR(wheels[0]->rpm(), bodyOf(cart).velocity().z / 0.2f * 60 / (2 * pi), 12);
    wheels[2]->steerAngle = wheels[3]->steerAngle = 15;
    world.run(0.5);
    EXPECT_GT(bodyOf(cart).angularVelocity().y, 0.1f); // the cart turns to the right
    // The infinite torque lasts for one frame, after which the cart must still brake to a stop. If
    // its velocity had become infinite or not a number, the last comparison would fail.
    for (auto* wheel : wheels) wheel->motorTorque = std::numeric_limits<float>::infinity(); // such as power / speed
    world.frames(1);
    for (auto* wheel : wheels) wheel->motorTorque = 0, wheel->brakeTorque = 200;
    world.run(3);
    EXPECT_LT(length(bodyOf(cart).velocity()), 0.05f);
}
