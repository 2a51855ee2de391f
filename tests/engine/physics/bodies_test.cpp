/*
 * Tests rigid bodies in small scenes: a test builds a PhysicsWorld, places boxes, balls or meshes,
 * lets time pass, and compares the outcome with a formula or with plain geometry. A box given mass
 * 0 gets no body and stays fixed. Time passes in rendered frames with `run` and `frames`, which
 * divide it into steps of 0.02 s unless set otherwise, or in single steps with `simulate`.
 * `simulatedPose` gives the state after the last step, while an object's `position` may lie
 * between two steps, so checks that need the exact state use the former.
 */
#include "engine/physics/passing.h"
#include "tests/engine/physics/scenes.h"

#include <bit>

using namespace engine;

TEST(Bodies, FallAndComeToRestOnTheFloorExactly) {
    PhysicsWorld world;
    world.floor();
    SceneObject& crate = world.box({0.4f, 0.4f, 0.4f}, {0, 1, 0}, 5);
    SceneObject& ball = world.ball(0.1f, {1, 1, 0}, 0.3f);
    SceneObject& pill = world.at({2, 0.5f, 0});
    auto& capsule = pill.add<CapsuleCollider>();
    capsule.setRadius(0.01f);
    capsule.setHeight(0.05f);
    // Direction 0 lays the capsule along x, so it comes to rest at its radius, 0.01, and not at
    // half its height.
    capsule.setDirection(0);
    world.addBody(pill, 0.01f);
    world.run(3);
    // Resting heights are half the box's height and the radii of the round shapes, here to within
    // half a millimetre.
    EXPECT_NEAR(crate.position().y, 0.2f, 5e-4f);
    EXPECT_NEAR(ball.position().y, 0.1f, 5e-4f);
    EXPECT_NEAR(pill.position().y, 0.01f, 5e-4f);
    EXPECT_TRUE(bodyOf(crate).isSleeping());
    EXPECT_TRUE(bodyOf(pill).isSleeping());
    EXPECT_LT(angle(crate.up(), up), 0.1f);
}

TEST(Bodies, StackSleepsAndFallsWhenItsTableIsRemoved) {
    PhysicsWorld world;
    world.floor();
    SceneObject& table = world.box({1, 0.5f, 1}, {0, 0.25f, 0}, 0, "Table");
    std::vector<SceneObject*> stack;
    // The table's top is at 0.5, so the centres lie at 0.6, 0.8 and so on up to 1.6. The boxes
    // touch from the start.
    for (int i = 0; i < 6; ++i) stack.push_back(&world.box({0.2f, 0.2f, 0.2f}, {0, 0.6f + 0.2f * float(i), 0}));
    world.run(4);
    EXPECT_EQ(world.physics.awakeCount(), 0u);
    EXPECT_NEAR(stack.back()->position().y, 1.6f, 3e-3f);
    // The whole stack is asleep at this moment, so removing the support has to wake it.
    table.destroy();
    world.run(4);
    EXPECT_NEAR(stack.front()->position().y, 0.1f, 2e-3f);
}

TEST(Bodies, SleepingBodyFallsWhenItsKinematicSupportIsMoved) {
    PhysicsWorld world;
    world.floor();
    // The tray's top is at 0.95 + 0.05 = 1, which puts the crate's centre at 1.1.
    SceneObject& tray = world.box({1, 0.1f, 1}, {0, 0.95f, 0}, 1, "Tray");
    bodyOf(tray).setKinematic(true);
    SceneObject& crate = world.box({0.2f, 0.2f, 0.2f}, {0, 1.1f, 0});
    world.run(4);
    ASSERT_TRUE(bodyOf(crate).isSleeping());
    tray.setPosition({5, 0.95f, 0});
    world.run(4);
    EXPECT_NEAR(crate.position().y, 0.1f, 2e-3f);
}

TEST(Bodies, WakeWhenTheirSurroundingsChange) {
    struct {
        const char* what;
        std::function<void(PhysicsWorld&, SceneObject& shelf)> change;
        float height; // of the crate on the shelf, two seconds later
    } cases[] = {
        {"gravity",
         [](PhysicsWorld& world, SceneObject&) {
             // Upwards, so the crate rises: 1.1 + 2 / 2 * 2² = 5.1 after two seconds.
             world.physics.gravity = {0, 2, 0};
         },
         5.1f},
        {"smaller collider",
         [](PhysicsWorld&, SceneObject& shelf) { shelf.get<BoxCollider>()->setSize(Vector3(0.1f)); }, 0.1f},
        {"smaller scale",
         [](PhysicsWorld&, SceneObject& shelf) {
             shelf.setLocalScale({0.1f, 1, 0.1f});
         },
         0.1f},
        {"thicker collider",
         [](PhysicsWorld&, SceneObject& shelf) {
             // The top rises from 1.0 to 0.95 + 0.15 = 1.1, and the crate has to be pushed out to
             // 1.2.
             shelf.get<BoxCollider>()->setSize({1, 0.3f, 1});
         },
         1.2f},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        PhysicsWorld world;
        world.floor();
        // The crate stands off centre and covers x from 0.2 to 0.4. A shelf shrunk to a width of
        // 0.1 ends at 0.05, so the crate loses its support and falls to 0.1.
        SceneObject &shelf = world.box({1, 0.1f, 1}, {0, 0.95f, 0}, 0, "Shelf"),
                    &crate = world.box(Vector3(0.2f), {0.3f, 1.1f, 0});
        world.run(3);
        ASSERT_TRUE(bodyOf(crate).isSleeping());
        c.change(world, shelf);
        world.run(2);
        EXPECT_NEAR(bodyOf(crate).simulatedPose().position.y, c.height, 0.05f);
    }
}

TEST(Bodies, PassingBodiesNeitherPushNorCarryOthers) {
    PhysicsWorld world;
    world.floor();
    SceneObject& tray = world.box({1, 0.1f, 1}, {0, 0.95f, 0}, 1, "Tray");
    // Has a body of its own although it becomes a child of the tray. `setPassing` is called for
    // the tray alone, so the test also shows that the setting covers such children.
    SceneObject& knob = world.addBody(world.box({0.1f, 0.4f, 0.1f}, {0, 0.7f, 0}, 0, "Knob"), 0.1f);
    knob.setParent(&tray);
    for (SceneObject* part : {&tray, &knob}) bodyOf(*part).setKinematic(true);
    SceneObject& lying = world.box({0.2f, 0.2f, 0.2f}, {0.3f, 1.1f, 0});
    SceneObject& inTheWay = world.box({0.2f, 0.2f, 0.2f}, {0, 0.1f, 1});
    world.run(4);
    ASSERT_NEAR(lying.position().y, 1.1f, 2e-3f);
    setPassing(bodyOf(tray), true);
    world.run(2);
    EXPECT_NEAR(lying.position().y, 0.1f, 2e-3f);
    for (int i = 0; i < 100; ++i) {
        // At this height the tray covers y from 0.15 to 0.25 and overlaps the upper 5 cm of the
        // crate in its way, which it passes as it moves to z = 1.98.
        tray.setPosition({0, 0.2f, 0.02f * float(i)});
        world.frames(1);
    }
    EXPECT_LT(distance(inTheWay.position(), {0, 0.1f, 1}), 2e-3f);
    // The tray has left the crate behind by now: it covers z from 1.48 on, and the crate ends at
    // 1.1. So the way back starts without overlap, and this time the crate must be pushed.
    setPassing(bodyOf(tray), false);
    for (int i = 100; i > 0; --i) {
        tray.setPosition({0, 0.2f, 0.02f * float(i)});
        world.frames(1);
    }
    EXPECT_GT(distance(inTheWay.position(), {0, 0.1f, 1}), 0.3f);
}

TEST(Bodies, SlideStraightInAnyDirection) {
    for (float direction : {0.0f, 20.0f, 45.0f, 70.0f}) {
        SCOPED_TRACE(direction);
        PhysicsWorld world;
        world.floor();
        SceneObject& book = world.box({0.3f, 0.02f, 0.1f}, {0, 0.01f, 0});
        // Lets the book settle, so that friction acts on it from the first moment of the slide.
        world.frames(5);
        Quaternion turn = euler(0, direction, 0);
        bodyOf(book).setVelocity(turn * Vector3(0, 0, 4));
        world.run(2);
        // Turned back into the direction of the throw, so z is the distance covered and x the
        // deviation to the side.
        Vector3 path = inverse(turn) * book.position();
        // Friction stops a body after v² / (2 μ g) = 16 / (2 * 0.6 * 9.81) = 1.36 m.
        EXPECT_NEAR(path.z, 4 * 4 / (2 * 0.6f * 9.81f), 0.05f);
        EXPECT_NEAR(path.x, 0, 0.01f);
    }
}

TEST(Bodies, ThrownBallsBounceWithoutTunnelling) {
    // At 60 m/s the ball moves 1.2 m in a step, while the wall is 2 cm thick.
    for (float speed : {3.0f, 15.0f, 60.0f}) {
        SCOPED_TRACE(speed);
        PhysicsWorld world;
        SceneObject& wall = world.box({4, 4, 0.02f}, {0, 0, 2}, 0, "Wall");
        auto rubber = make<PhysicsMaterial>();
        rubber->bounciness = 0.8f;
        // The larger bounciness of the two materials counts, so the wall's own material can't
        // weaken the bounce.
        rubber->bounceCombine = PhysicsMaterial::Combine::Maximum;
        SceneObject& ball = world.ball(0.03f, {0, 0, 0}, 0.1f);
        ball.get<SphereCollider>()->setMaterial(rubber);
        bodyOf(ball).setUsesGravity(false);
        bodyOf(ball).setVelocity({0, 0, speed});
        float nearest = 0;
        for (int i = 0; i < 100; ++i) {
            world.frames(1);
            // Records the farthest position after any step, since the final one wouldn't tell
            // whether the ball had been behind the wall's middle for a moment.
            nearest = std::max(nearest, bodyOf(ball).simulatedPose().position.z);
        }
        EXPECT_LT(nearest, wall.position().z);
        EXPECT_NEAR(bodyOf(ball).velocity().z, -0.8f * speed, 0.05f * speed);
    }
}

// Balls move up to 10 cm in a step, so most of them would pass or overlap each other at the end of one.
TEST(Bodies, BilliardBallsPartAlongTheLineBetweenTheirCentres) {
    constexpr float radius = 0.0286f;
    auto smooth = make<PhysicsMaterial>();
    // Without friction the impact acts along the line between the centres and nowhere else, which
    // makes the expected angle exact.
    smooth->friction = smooth->staticFriction = 0;
    for (float speed : {0.5f, 2.0f, 5.0f})
        for (float cut : {30.0f, 60.0f, 75.0f}) // degrees between the path and that line
            for (float start : {-0.3f, -0.31f, -0.32f, -0.33f}) {
                SCOPED_TRACE(format("{0} m/s, {1} degrees, from {2} m", speed, cut, start));
                PhysicsWorld world;
                world.physics.gravity = Vector3(0);
                // At the moment of contact the centres are 2 * radius apart. A sideways offset of
                // 2 r sin(cut) tilts the line between them by `cut`: for 30 degrees the offset
                // equals one radius.
                float aside = 2 * radius * std::sin(cut * toRadians);
                SceneObject &cue = world.ball(radius, {aside, 0, start}, 0.17f), &ball = world.ball(radius, {}, 0.17f);
                for (SceneObject* one : {&cue, &ball}) one->get<SphereCollider>()->setMaterial(smooth);
                bodyOf(cue).setVelocity({0, 0, speed});
                // Enough for the cue ball to cover 0.6 m, about twice the way to the other ball,
                // at any of the speeds. The various starting points move the contact to different
                // moments within a step.
                world.run(0.6f / speed);
                Vector3 velocity = bodyOf(ball).velocity();
                // The cue ball comes from the side of positive x, so the other one leaves towards
                // negative x; hence the sign.
                EXPECT_NEAR(std::atan2(-velocity.x, velocity.z) * toDegrees, cut, 2);
            }
}

// As in Newton's cradle, as many balls leave a row as hit it.
TEST(Bodies, PassAnImpactOnThroughARow) {
    auto elastic = make<PhysicsMaterial>();
    elastic->bounciness = 1;
    for (float gap : {0.0f, 0.001f}) // metres
        for (int count : {1, 2}) {
            SCOPED_TRACE(format("{0} balls, gaps of {1} m", count, gap));
            PhysicsWorld world;
            world.physics.gravity = Vector3(0);
            std::vector<Body*> row;
            for (int i = 0; i < 5; ++i) {
                // The balls are one diameter plus the gap apart. The first `count` of them start
                // 0.2 m further back and need 0.1 s to reach the row at 2 m/s.
                SceneObject& ball = world.ball(0.03f, {(0.06f + gap) * float(i) - (i < count ? 0.2f : 0), 0, 0}, 0.2f);
                ball.get<Collider>()->setMaterial(elastic);
                row.push_back(&bodyOf(ball));
                if (i < count) row.back()->setVelocity({2, 0, 0});
            }
            world.run(0.3);
            // The speed must appear at the far end: with two balls thrown, numbers 3 and 4 move at
            // 2 m/s and the first three stand still.
            for (int i = 0; i < 5; ++i) EXPECT_NEAR(row[size_t(i)]->velocity().x, i < 5 - count ? 0 : 2, 0.1f) << i;
        }
}

// A ball whose mass centre is low swings about its lowest point until it stands upright.
TEST(Bodies, RolyPolysComeToRestUpright) {
    for (float radius : {0.03f, 0.3f}) {
        SCOPED_TRACE(radius);
        PhysicsWorld world;
        world.floor();
        SceneObject& toy = world.ball(radius, {0, radius, 0}, 0.2f);
        // With the mass centre a third of the radius below the middle, upright is the one stable
        // position.
        bodyOf(toy).setCenterOfMass({0, -radius / 3, 0});
        toy.setRotation(euler(0, 0, 25));
        // The body may fall asleep only after it has swung out. Falling asleep at a turning point,
        // where it is slow for a moment, would leave it tilted.
        ASSERT_TRUE(world.runUntil([&] { return bodyOf(toy).isSleeping(); }));
        EXPECT_LT(angle(toy.up(), up), 2);
    }
}

TEST(Bodies, BounceToTheSameHeightInShortAndLongSteps) {
    struct Case {
        float step, radius;
    };
    // Small balls move further than their radius in a step. The last step is that of slow motion.
    for (auto [step, radius] : {Case{0.02f, 0.1f}, {0.02f, 0.03f}, {1 / 90.0f, 0.1f}, {0.004f, 0.1f}}) {
        SCOPED_TRACE(std::to_string(step) + " seconds, radius " + std::to_string(radius));
        PhysicsWorld world;
        world.clock.step = step;
        world.floor();
        // The lowest point of the ball is 1 m above the floor, whatever its radius.
        SceneObject& ball = world.ball(radius, {0, 1 + radius, 0});
        auto rubber = make<PhysicsMaterial>();
        rubber->bounciness = 0.8f;
        rubber->bounceCombine = PhysicsMaterial::Combine::Maximum;
        ball.get<SphereCollider>()->setMaterial(rubber);
        // The first wait ends after the bounce, the second just after the highest point, so the
        // position read next is the height reached.
        ASSERT_TRUE(world.runUntil([&] { return bodyOf(ball).velocity().y > 0; }, 10, step));
        ASSERT_TRUE(world.runUntil([&] { return bodyOf(ball).velocity().y < 0; }, 10, step));
        // The speed is multiplied by 0.8 at the bounce, and the height grows with its square: 0.64
        // of 1 m.
        EXPECT_NEAR(ball.position().y - radius, 0.8f * 0.8f, 0.02f);
    }
}

TEST(Bodies, FlyEquallyFarInShortAndLongSteps) {
    for (float step : {1 / 15.0f, 0.02f, 1 / 144.0f, 0.004f}) {
        SCOPED_TRACE(step);
        PhysicsWorld world;
        Body& ball = bodyOf(world.ball(0.05f, {0, 0, 0}));
        ball.setVelocity({3, 5, 0});
        // The division is cut to a whole number of steps, so the time compared below is computed
        // from the steps and needn't be exactly 1 s.
        int steps = int(1 / step);
        for (int i = 0; i < steps; ++i) world.simulate(step);
        float time = float(steps) * step;
        // The exact parabola. Using the new velocity for a whole step would miss it by g * t *
        // step / 2, which is 0.33 m for steps of 1/15 s, far more than the 2 mm allowed.
        EXPECT_LT(distance(ball.simulatedPose().position, {3 * time, 5 * time - 9.81f / 2 * time * time, 0}), 2e-3f);
    }
}

TEST(Bodies, HardlySinkIntoTheFloorWhenTheyFall) {
    // A fall from 1.2 m ends at 4.9 m/s, which is 16 cm in a step of 1/30 s, four times the width
    // of the smallest crate.
    for (float step : {1 / 30.0f, 0.02f, 1 / 72.0f})
        for (float size : {0.04f, 0.1f, 0.4f})
            for (float height : {0.1f, 0.4f, 1.0f, 1.2f}) {
                SCOPED_TRACE(std::to_string(size) + " m wide, from " + std::to_string(height) + " m");
                PhysicsWorld world;
                world.floor();
                SceneObject& crate = world.box(Vector3(size), {0, height + size / 2, 0});
                float lowest = height;
                for (float time = 0; time < 1; time += step) {
                    world.simulate(step);
                    // Follows the underside of the crate after each step, because a crate that
                    // sinks in and is pushed out again would look right at the end.
                    lowest = std::min(lowest, bodyOf(crate).simulatedPose().position.y - size / 2);
                }
                EXPECT_GT(lowest, -0.01f);
            }
}

// A bouncy block that lands on a corner starts to spin, but it never has more energy than before.
TEST(Bodies, GainNoEnergyWhenTheyBounce) {
    auto rubber = make<PhysicsMaterial>();
    rubber->bounciness = 1;
    rubber->bounceCombine = PhysicsMaterial::Combine::Maximum;
    for (float step : {0.02f, 1 / 72.0f})
        for (float turn = 0; turn < 360; turn += 20) {
            SCOPED_TRACE(std::to_string(turn) + " degrees");
            PhysicsWorld world;
            world.floor();
            // `sides` holds the squares of the edge lengths. With a mass of 12 the factor m / 12
            // is 1, so the moments of inertia are plain sums of two squares.
            Vector3 size(0.1f, 0.2f, 0.15f), sides = size * size;
            SceneObject& block = world.box(size, {0, 1, 0}, 12);
            block.setRotation(euler(turn, 30, 2 * turn));
            block.get<Collider>()->setMaterial(rubber);
            Body& body = bodyOf(block);
            // Raises the limit so far that it doesn't cut the spin, which would take energy away
            // and could hide a gain.
            body.setMaxAngularVelocity(1000);
            body.setVelocity({1, 0, 0});
            Vector3 inertia(sides.y + sides.z, sides.x + sides.z, sides.x + sides.y);
            auto energy = [&] {
                Pose pose = body.simulatedPose();
                // The inertia is given along the block's own axes, so the spin is turned into them
                // first.
                Vector3 spin = inverse(pose.rotation) * body.angularVelocity();
                // Half the mass is 6, hence 6 v²; then follow the energy of rotation and that of
                // height.
                return 6 * dot(body.velocity(), body.velocity()) + dot(inertia * spin, spin) / 2 +
                       12 * 9.81f * pose.position.y;
            };
            float before = energy(), lowest = before, largestGain = 0;
            for (float time = 0; time < 2; time += step) {
                world.simulate(step);
                // Compares with the lowest energy so far, not with the start. Otherwise energy
                // lost in one bounce could hide a gain in a later one. The gain must be computed
                // before `lowest` takes in the new value.
                largestGain = std::max(largestGain, energy() - lowest);
                lowest = std::min(lowest, energy());
            }
            EXPECT_LT(largestGain, 0.01f * before);
        }
}

// A top on a table precesses at m g r / (I w), and doesn't fall.
TEST(Bodies, TopsPrecessOnATable) {
    for (float spin : {60.0f, 100.0f}) {
        SCOPED_TRACE(spin);
        PhysicsWorld world;
        world.floor();
        SceneObject &top = world.at(Vector3(0), "Top"), &disc = world.at({0, 0.08f, 0}, "Disc", &top),
                    &tip = world.at({0, 0.01f, 0}, "Tip", &top);
        // The disc holds nearly all the volume and so nearly all the mass; the small ball gives
        // the top a round tip to stand on.
        disc.add<BoxCollider>().setSize({0.16f, 0.02f, 0.16f});
        tip.add<SphereCollider>().setRadius(0.01f);
        Body& body = bodyOf(world.addBody(top, 1));
        // Damping would slow the spin and thereby speed up the precession.
        body.setAngularDamping(0);
        body.setMaxAngularVelocity(1000);
        top.setRotation(euler(0, 0, 10));
        // The arm runs from the tip's centre at 0.01 to the disc at 0.08. The inertia is that of a
        // square plate of 1 kg about its axis, a² / 6. For a spin of 60 the rate is 0.687 /
        // (0.00427 * 60) = 2.7 radians per second.
        float arm = 0.07f, inertia = 0.16f * 0.16f / 6, rate = 9.81f * arm / (inertia * spin);
        auto axis = [&] { return body.simulatedPose().rotation * up; };
        // Comes after the rotation, as the spin must point along the tilted axis.
        body.setAngularVelocity(axis() * spin);
        Vector3 last = axis();
        float turned = 0; // radians
        for (int i = 0; i < 100; ++i) {
            world.frames(1);
            Vector3 now = axis();
            // The angle about the vertical between the last two directions of the axis. Adding up
            // small angles gives the right sum even if the top goes round more than once.
            turned += std::atan2(last.z * now.x - last.x * now.z, last.x * now.x + last.z * now.z);
            last = now;
        }
        // 100 frames last 2 seconds, hence the division by 2.
        EXPECT_NEAR(turned / 2, rate, 0.2f * rate);
        EXPECT_LT(angle(axis(), up), 20);
    }
}

// A body with three different moments of inertia tumbles, but its angular momentum and energy stay the same.
TEST(Bodies, TumbleWithoutLosingMomentumOrEnergy) {
    for (float step : {0.02f, 0.004f})
        for (Vector3 spin : {Vector3(0.3f, 12, 0), Vector3(8, 3, -6)}) {
            SCOPED_TRACE(std::to_string(step) + " seconds, " + std::to_string(spin.y) + " radians per second");
            PhysicsWorld world;
            world.clock.step = step;
            Vector3 size(0.3f, 0.2f, 0.03f), sides = size * size;
            Body& book = bodyOf(world.box(size, {0, 0, 0}, 12));
            book.setUsesGravity(false);
            book.setAngularDamping(0);
            book.setAngularVelocity(spin);
            Vector3 inertia(sides.y + sides.z, sides.x + sides.z, sides.x + sides.y);
            // Angular momentum is constant in the world, while the inertia is fixed in the body:
            // the velocity is turned into the body, multiplied there and turned back.
            auto momentum = [&] {
                Quaternion turn = book.simulatedPose().rotation;
                return turn * (inertia * (inverse(turn) * book.angularVelocity()));
            };
            Vector3 before = momentum();
            // The product of momentum and spin is twice the energy of rotation. The book isn't
            // rotated yet, so `spin` is the velocity in both frames.
            float energy = dot(before, spin);
            world.run(5, step);
            EXPECT_LT(distance(momentum(), before), 0.01f * length(before));
            EXPECT_NEAR(dot(momentum(), book.angularVelocity()), energy, 0.01f * energy);
            // Makes sure that the book has tumbled at all, since a body that keeps its orientation
            // would pass the checks above trivially.
            EXPECT_GT(angle(book.object().up(), up), 1);
        }
}

TEST(Bodies, RotateOnlyAboutAxesThatAreNotFrozen) {
    for (int frozen : {16, 32, 64, 16 | 32, 32 | 64, 16 | 64}) {
        SCOPED_TRACE(frozen);
        PhysicsWorld world;
        world.floor();
        SceneObject& rod = world.box({1, 0.05f, 0.05f}, {0, 1, 0});
        rod.setRotation(euler(20, 10, 45));
        Body& body = bodyOf(rod);
        body.setConstraints(Freeze(frozen));
        body.setAngularVelocity({3, 3, 3});
        // Read back after the constraints are set, because these remove the frozen parts of the
        // spin.
        Vector3 spin = body.angularVelocity();
        world.frames(5); // in the air
        EXPECT_LT(distance(body.angularVelocity(), spin), 0.3f);
        world.run(4);
        // The shift comes before the `&`, so the bits are 16, 32 and 64 for x, y and z. A frozen
        // axis must have a velocity of exactly 0, and the others may have any.
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(body.angularVelocity()[i] == 0 || !(frozen & 16 << i));
        EXPECT_LT(length(body.velocity()), 1);
        EXPECT_LT(rod.position().y, 0.5f);
    }
}

TEST(Bodies, FlatSheetsLieOnTheFloor) {
    PhysicsWorld world;
    world.floor();
    SceneObject& sheet = world.at({0, 0.2f, 0}, "Sheet");
    // The four corners lie in one plane, so the shape has no volume from which mass or inertia
    // could be derived, and its thickness is 0.
    sheet.add<MeshCollider>().setMesh(make<PointSurface>(
        std::vector<Vector3>{{-0.1f, 0, -0.15f}, {-0.1f, 0, 0.15f}, {0.1f, 0, -0.15f}, {0.1f, 0, 0.15f}},
        std::vector<uint32_t>{0, 1, 2, 2, 1, 3}));
    sheet.add<Body>();
    world.run(2);
    EXPECT_NEAR(sheet.position().y, 0, 2e-3f);
    EXPECT_TRUE(bodyOf(sheet).isSleeping());
}

// A mesh with many corners gets a hull with fewer, which must not be larger than the mesh.
TEST(Bodies, FinelyModelledMugStandsOnTheFloor) {
    PhysicsWorld world;
    world.floor();
    auto mesh = make<PointSurface>();
    for (int i = 0; i < 96; ++i) {
        // i / 2 is an integer division, so two successive corners share an angle, one at the
        // bottom and one at the top. This makes 48 columns, 7.5 degrees apart.
        float angle = float(i / 2) * pi / 24;
        mesh->corners.push_back({0.04f * std::cos(angle), i % 2 ? 0.1f : 0, 0.04f * std::sin(angle)});
        mesh->indices.push_back(uint32_t(i));
    }
    SceneObject& mug = world.at({0, 0.1f, 0}, "Mug");
    mug.add<MeshCollider>().setMesh(mesh);
    mug.add<Body>();
    world.run(2);
    // The mesh begins at y = 0 of its object, so the mug stands at height 0. A hull that reached
    // beyond the mesh would hold it higher.
    EXPECT_NEAR(mug.position().y, 0, 2e-3f);
}

TEST(Bodies, QueriesSeeWrittenPositionsImmediately) {
    PhysicsWorld world;
    SceneObject& cart = world.at({0, 0, 0}, "Cart");
    SceneObject& crate = world.box({1, 1, 1}, {0, 0, 5}, 1, "Crate");
    bodyOf(crate).setUsesGravity(false);
    crate.setParent(&cart);
    SceneObject& shelf = world.box({1, 1, 1}, {0, 0, 9}, 0, "Shelf");
    world.frames(3);
    // Looks along z at the given x. No frame passes between writing a position and this question,
    // so the physics must take over new positions by itself.
    auto seen = [&](float x) { return world.physics.ray({x, 0, 0}, forward).object(); };
    EXPECT_EQ(seen(0), &crate);
    crate.setPosition({3, 0, 5});
    EXPECT_EQ(seen(3), &crate);
    // The shelf stands behind the crate and becomes visible when the crate has moved aside.
    EXPECT_EQ(seen(0), &shelf);
    // The crate was at x = 3 and is a child of the cart, so it is expected at 5, although its own
    // position wasn't written.
    cart.setPosition({2, 0, 0}); // a moved parent carries the bodies of its children
    EXPECT_EQ(seen(5), &crate);
    shelf.setPosition({0, 5, 9});
    EXPECT_EQ(seen(0), nullptr);
    world.frames(3);
    // The steps must go on from the written position instead of putting the crate back to where it
    // was simulated before.
    EXPECT_NEAR(crate.position().x, 5, 1e-4f);
    cart.setActive(false);
    EXPECT_EQ(seen(5), nullptr);
}

// With 50 steps and 72 frames a second, a ball at constant speed must move evenly from frame to frame, also while its
// parent moves.
TEST(Bodies, AreDisplayedBetweenTheirSteps) {
    for (bool onCart : {false, true}) {
        SCOPED_TRACE(onCart);
        PhysicsWorld world;
        SceneObject& cart = world.at({0, 0, 0}, "Cart");
        SceneObject& ball = world.ball(0.05f, {0, 1, 0});
        if (onCart) ball.setParent(&cart);
        bodyOf(ball).setUsesGravity(false);
        bodyOf(ball).setVelocity({2, 0, 0});
        bodyOf(ball).setDamping(0);
        // Lets a few steps pass first, so that there are two states to display between.
        world.run(0.2, 1 / 72.0f);
        float last = ball.position().x, least = 1, most = 0;
        for (int i = 0; i < 72; ++i) {
            // The cart moves sideways by 1 cm a frame and must take the ball along without
            // disturbing its motion in x. The last value is 0.01 * 71 = 0.71, which is checked
            // below.
            cart.setPosition({0, 0, 0.01f * float(i)});
            world.frames(1, 1 / 72.0f);
            float now = ball.position().x;
            // A step moves the ball 4 cm, but a frame should show 2 / 72 m = 2.8 cm. Showing the
            // last step directly would give 4 cm in some frames and 0 in others, so both extremes
            // are checked.
            least = std::min(least, now - last);
            most = std::max(most, now - last);
            last = now;
        }
        EXPECT_NEAR(least, 2 / 72.0f, 1e-3f);
        EXPECT_NEAR(most, 2 / 72.0f, 1e-3f);
        EXPECT_NEAR(bodyOf(ball).velocity().x, 2, 1e-3f);
        EXPECT_NEAR(ball.position().z, onCart ? 0.71f : 0, 1e-3f);
    }
}

TEST(Bodies, KeepFlyingWhenTheirParentChanges) {
    PhysicsWorld world;
    SceneObject* carts[] = {&world.at({0, 0, 0}, "One"), &world.at({3, 1, 2}, "Other")};
    SceneObject& ball = world.ball(0.05f, {0, 1, 0});
    bodyOf(ball).setUsesGravity(false);
    bodyOf(ball).setVelocity({2, 0, 0});
    for (int i = 0; i < 72; ++i) {
        // The carts stand at different places, so the ball's local position changes in every
        // frame. Neither its place in the world nor its velocity may jump.
        ball.setParent(carts[i % 2]);
        world.frames(1, 1 / 72.0f);
    }
    EXPECT_NEAR(bodyOf(ball).simulatedPose().position.x, 2, 0.05f);
    EXPECT_NEAR(bodyOf(ball).simulatedPose().position.y, 1, 1e-3f);
}

TEST(Bodies, FastWallsPushObjectsAlongAtAnyFrameRate) {
    for (float rate : {15.0f, 30.0f, 72.0f, 144.0f})
        for (bool isRequested : {false, true})
            for (int count : {1, 3}) { // tins in a row, which sleep until the wall hits the first one
                SCOPED_TRACE(format("{0} at {1}, {2} tins", isRequested ? "moveTo" : "setPosition", rate, count));
                PhysicsWorld world;
                world.floor();
                // The wall's lower edge is at 0.05, so it hits the upper half of the tin and
                // doesn't scrape along the floor.
                SceneObject &wall = world.box({0.05f, 1, 1}, {-0.5f, 0.55f, 0}, 5, "Wall"),
                            &tin = world.box(Vector3(0.1f), {0, 0.05f, 0});
                for (int i = 1; i < count; ++i) world.box(Vector3(0.1f), {0.1f * float(i), 0.05f, 0});
                bodyOf(wall).setKinematic(true);
                world.run(1);
                Vector3 place = wall.position();
                float maxSpeed = 0;
                for (float time = 0; time < 0.6f; time += 1 / rate) {
                    // 5 m/s at any rate; at 15 frames a second that is 0.33 m at once, more than
                    // three tins wide.
                    place.x += 5 / rate;
                    if (isRequested) bodyOf(wall).moveTo(place);
                    else wall.setPosition(place);
                    world.frames(1, 1 / rate);
                    maxSpeed = std::max(maxSpeed, bodyOf(tin).velocity().x);
                }
                // The tin should get the speed of the wall and not more, whether the wall is moved
                // by request or by writing its position.
                EXPECT_NEAR(maxSpeed, 5, 0.3f);
                // Half the wall and half the tin are 0.075 m together. A smaller distance would
                // mean that the wall has gone into or through the tin.
                EXPECT_GT(bodyOf(tin).simulatedPose().position.x, bodyOf(wall).simulatedPose().position.x + 0.07f);
            }
}

TEST(Bodies, DominoesToppleEachOtherAfterTheyCameToRest) {
    for (float height : {0.05f, 0.2f}) {
        SCOPED_TRACE(height);
        PhysicsWorld world;
        world.floor();
        std::vector<SceneObject*> dominoes;
        // All sizes grow with the height. Between two dominoes there is a gap of 0.24 heights, so
        // a falling one reaches the next long before it lies flat.
        for (int i = 0; i < 8; ++i)
            dominoes.push_back(
                &world.box(height * Vector3(0.16f, 1, 0.5f), height * Vector3(0.4f * float(i), 0.5f, 0)));
        world.run(2);
        Body& first = bodyOf(*dominoes[0]);
        ASSERT_TRUE(first.isSleeping());
        // The push acts at the upper edge, so it tips the first domino over instead of shifting
        // it. The others sleep and have to be woken by the impact.
        first.addForceAt({0.3f, 0, 0}, first.object().position() + Vector3(0, height / 2, 0), ForceMode::Impulse);
        world.run(4);
        for (SceneObject* domino : dominoes) EXPECT_GT(angle(domino->up(), up), 60);
    }
}

// A hand waves a thin tray with pens, which rises by more than its thickness in a step.
TEST(Bodies, StayOnATrayThatIsWaved) {
    struct Case {
        float rate;
        bool isJoined;
    };
    for (auto [rate, isJoined] : {Case{72, false}, {90, false}, {30, true}, {72, true}}) {
        SCOPED_TRACE(format("{0}, {1} frames per second", isJoined ? "joined to the hand" : "kinematic", rate));
        PhysicsWorld world;
        // When the tray isn't joined, `hand` is the tray itself. Otherwise it is an object of its
        // own, and the tray hangs on it as an ordinary body.
        SceneObject &tray = world.box({0.4f, 0.012f, 0.3f}, {0, 1, 0}, 1.5f, "Tray"),
                    &hand = isJoined ? world.addBody(world.at({0, 1, 0}, "Hand"), 1) : tray;
        // Adds four rims, 12 cm high, to the thin plate, one pair for x and one for z, so that
        // pens can't simply roll off.
        for (int side : {-1, 1}) {
            auto &end = tray.add<BoxCollider>(), &edge = tray.add<BoxCollider>();
            end.setSize({0.012f, 0.12f, 0.3f});
            end.setCenter({0.2f * float(side), 0.06f, 0});
            edge.setSize({0.4f, 0.12f, 0.012f});
            edge.setCenter({0, 0.06f, 0.15f * float(side)});
        }
        bodyOf(hand).setKinematic(true);
        if (isJoined) hand.add<FixedJoint>().setConnectedBody(&bodyOf(tray));
        std::vector<SceneObject*> pens;
        for (int i = 0; i < 8; ++i) {
            SceneObject& pen = world.at({-0.14f + 0.04f * float(i), 1.02f, i % 2 ? 0.06f : -0.06f}, "Pen");
            auto& shape = pen.add<CapsuleCollider>();
            shape.setRadius(0.006f);
            shape.setHeight(0.09f);
            shape.setDirection(2);
            pens.push_back(&world.addBody(pen, 0.02f));
        }
        world.run(0.5);
        for (float time = 0; time < 6; time += 1 / rate) {
            // Lets the motion grow over the first second, because a sudden start would throw the
            // pens.
            float swing = std::min(time, 1.0f);
            // The height changes at up to 0.15 * 5 = 0.75 m/s, which is 1.5 cm in a step of 0.02 s
            // and more than the plate's 1.2 cm.
            hand.setPosition(Vector3(0, 1, 0) + swing * Vector3(0.2f * std::sin(time * 3), 0.15f * std::sin(time * 5),
                                                                0.2f * std::sin(time * 2)));
            hand.setRotation(
                euler(8 * swing * std::sin(time * 4), 40 * swing * std::sin(time * 2), 8 * swing * std::sin(time * 3)));
            world.frames(1, 1 / rate);
        }
        // The tray's corners are 0.25 m from its centre. There is no floor below, so a lost pen
        // would be much further away.
        for (SceneObject* pen : pens)
            EXPECT_LT(distance(bodyOf(*pen).simulatedPose().position, bodyOf(tray).simulatedPose().position), 0.3f);
    }
}

TEST(Bodies, KinematicBodiesPushOthersAndFollowTheirParents) {
    PhysicsWorld world;
    world.floor();
    SceneObject& crate = world.box({0.2f, 0.2f, 0.2f}, {0, 0.1f, 0}, 1, "Crate");
    SceneObject& plate = world.box({0.2f, 0.2f, 0.02f}, {0, 0.15f, -0.3f}, 1, "Plate");
    bodyOf(plate).setKinematic(true);
    for (int i = 0; i < 50; ++i) {
        bodyOf(plate).moveTo({0, 0.15f, -0.3f + 0.01f * float(i + 1)});
        world.frames(1);
    }
    // The plate ends at z = 0.2. Half its thickness and half the crate make 0.01 + 0.1, the
    // distance between the centres.
    EXPECT_NEAR(crate.position().z, 0.2f + 0.11f, 0.02f);

    // Removed at once, so that it doesn't touch the crate when that jumps.
    plate.destroyNow();
    EXPECT_LT(angle(crate.up(), up), 2);
    SceneObject& label = world.box({0.02f, 0.02f, 0.02f}, {0, 0, 0}, 0.1f, "Label");
    bodyOf(label).setKinematic(true);
    label.setParent(&crate, false);
    label.setLocalPosition({0, 0.12f, 0});
    bodyOf(crate).addForce({0, 3, 0}, ForceMode::VelocityChange);
    world.run(0.2);
    // The label is kinematic, so no force moves it; it has to follow its parent while that is
    // moved by the simulation.
    EXPECT_NEAR(distance(label.localPosition(), {0, 0.12f, 0}), 0, 1e-4f);
    Vector3 top = bodyOf(label).simulatedPose().position + Vector3(0, 0.5f, 0);
    // The label covers 0.11 to 0.13 above the crate's centre, and the crate ends at 0.1. Hitting
    // the label first shows that its body has moved along, and not just the object.
    EXPECT_EQ(world.physics.ray(top, -up, 1).object()->name(), "Label");
}

TEST(Bodies, CompoundsUpdateTheirMassWhenTheirPartsChange) {
    PhysicsWorld world;
    SceneObject& tool = world.at({0, 1, 0}, "Tool");
    Body& body = tool.add<Body>();
    body.setUsesGravity(false);
    body.setMass(2);
    // Two equal cubes share the 2 kg, so the mass centre lies midway between them, or in the left
    // one when the right one doesn't count.
    auto part = [&](float x) -> SceneObject& {
        SceneObject& object = world.at({x, 1, 0}, "Part", &tool);
        object.setPosition({x, 1, 0});
        object.add<BoxCollider>().setSize({0.1f, 0.1f, 0.1f});
        return object;
    };
    SceneObject &left = part(-0.2f), &right = part(0.2f);
    EXPECT_NEAR(body.centerOfMass().x, 0, 1e-6f);
    right.setActive(false);
    EXPECT_NEAR(body.centerOfMass().x, -0.2f, 1e-6f);
    right.setActive(true);
    right.get<BoxCollider>()->setTrigger(true); // triggers have no mass
    EXPECT_NEAR(body.centerOfMass().x, -0.2f, 1e-6f);
    right.get<BoxCollider>()->setTrigger(false);
    // Ends with a state different from the one checked below, so the mass centre must be computed
    // anew from the final parts and not adjusted little by little.
    for (int i = 0; i < 50; ++i) { // moves the right part, and switches the left collider off and on
        right.setLocalPosition({0.2f + 0.1f * float(i % 2), 0, 0});
        left.get<BoxCollider>()->setEnabled(i % 3);
        world.frames(1);
    }
    left.get<BoxCollider>()->setEnabled(true);
    right.setLocalPosition({0.2f, 0, 0});
    EXPECT_NEAR(body.centerOfMass().x, 0, 1e-6f);
    // The mass centre moved many times, but the object itself must not have been shifted by that.
    EXPECT_NEAR(distance(tool.position(), {0, 1, 0}), 0, 1e-5f);
    // The inertia of 1 kg at each end of a rod, 0.2 m from its middle, plus that of the ends themselves.
    body.addTorque({0, 0.1f, 0}, ForceMode::Impulse);
    // 0.08 for the distances plus 0.0033 for the cubes themselves makes 0.0833 kg m², so the
    // impulse of 0.1 gives 1.2 radians per second.
    EXPECT_NEAR(body.angularVelocity().y, 0.1f / (2 * 0.04f + 2 * 0.01f / 6), 1e-2f);
}

TEST(Bodies, NonFiniteValuesAreRefused) {
    PhysicsWorld world;
    world.floor();
    SceneObject& crate = world.box({0.2f, 0.2f, 0.2f}, {0, 0.1f, 0}, 2);
    Body& body = bodyOf(crate);
    auto& joint = crate.add<ConfigurableJoint>();
    float notANumber = std::numeric_limits<float>::quiet_NaN(), infinite = std::numeric_limits<float>::infinity();
    // The setters throw and leave the old value in place, as the mass of 2 shows afterwards.
    EXPECT_THROW(body.setMass(0), Error);
    EXPECT_THROW(body.setMass(notANumber), Error);
    EXPECT_THROW(body.setVelocity({notANumber, 0, 0}), Error);
    EXPECT_THROW(body.addForce({infinite, 0, 0}), Error);
    EXPECT_THROW(crate.setPosition({notANumber, 0, 0}), Error);
    EXPECT_THROW(crate.get<BoxCollider>()->setSize({notANumber, 1, 1}), Error);
    EXPECT_EQ(body.mass(), 2);
    // A valid value and a frame in which it is used, so that there is something to return to.
    joint.slerpDrive.spring = 5;
    world.frames(1);
    // These are plain fields, which can't refuse a value when it is written. They are checked when
    // the world uses them.
    world.physics.gravity.x = notANumber;
    joint.slerpDrive.spring = notANumber;
    crate.setLocalScale({0, 0, 0});
    world.frames(5);
    EXPECT_EQ(joint.slerpDrive.spring, 5);
    // Five frames pass, but the message may appear only once.
    EXPECT_EQ(world.logged("are invalid; it keeps the old ones"), 1u);
    crate.setLocalScale({1, 1, 1});
    crate.setPosition({0, 0.1f, 0});
    body.setVelocity(Vector3(0));
    world.run(1);
    // `gravity.x` still isn't a number here, so the crate's rest also shows that the value doesn't
    // reach the bodies.
    EXPECT_NEAR(crate.position().y, 0.1f, 1e-3f);
}

// 1e30 is finite, but its square isn't.
TEST(Bodies, HugeValuesAreRefusedAndHugeObjectsTouchNothing) {
    PhysicsWorld world;
    world.floor();
    // The three lower corners lie at y = 0, so a pyramid that stands on the floor has its object
    // at height 0.
    auto pyramid = [](float size) {
        return make<PointSurface>(std::vector<Vector3>{{0, size, 0}, {size, 0, size}, {-size, 0, size}, {0, 0, -size}},
                                  std::vector<uint32_t>{0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2});
    };
    SceneObject& rock = world.at({0, 0.1f, 0}, "Rock");
    auto& hull = rock.add<MeshCollider>();
    hull.setConvex(true);
    hull.setMesh(pyramid(0.2f));
    rock.add<Body>();
    SceneObject &crate = world.box(Vector3(0.2f), {0, 3, 0}, 0, "Crate"), &part = world.at({0, 3, 0}, "Part", &crate);
    auto& box = *crate.get<BoxCollider>();
    auto& other = part.add<MeshCollider>();
    other.setConvex(true);
    EXPECT_THROW(other.setMesh(pyramid(1e30f)), Error);
    EXPECT_THROW(box.setCenter(Vector3(1e30f)), Error);
    // Sets a valid centre again after the refusal, so that the size below is tested on its own.
    box.setCenter(Vector3(0));
    EXPECT_THROW(box.setSize(Vector3(1e30f)), Error);
    box.setSize(Vector3(0.2f));
    world.run(0.5f);
    crate.setLocalScale(Vector3(1e30f));
    part.setLocalScale(Vector3(1e30f));
    // The parent's scale times this position would be 1e60, far beyond the range of a float, and
    // still the results must be finite.
    part.setLocalPosition(Vector3(1e30f));
    EXPECT_TRUE(isFinite(part.position()) && isFinite(part.worldScale()));
    world.run(0.5f);
    EXPECT_NEAR(rock.position().y, 0, 2e-3f);
}

TEST(Bodies, ForcesAndExplosionsUseRealUnits) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    SceneObject& near = world.box({0.1f, 0.1f, 0.1f}, {1, 0, 0}, 2);
    SceneObject& far = world.box({0.1f, 0.1f, 0.1f}, {5, 0, 0}, 2);
    for (SceneObject* o : {&near, &far}) bodyOf(*o).addExplosionForce(10, Vector3(0), 2, 0, ForceMode::Impulse);
    // 10 N s give 2 kg a speed of 5 m/s at the centre of the explosion. It decreases linearly to 0
    // at the radius of 2 and is measured at the nearest point of the box: 5 * (1 - 0.475) = 2.6.
    EXPECT_NEAR(bodyOf(near).velocity().x, 5 * (1 - 0.95f / 2), 1e-3f);
    EXPECT_EQ(bodyOf(far).velocity().x, 0);
    bodyOf(far).addForce({0, 4, 0});
    world.frames(1);
    // A plain force acts during one step: 4 / 2 * 0.02 = 0.04 m/s.
    EXPECT_NEAR(bodyOf(far).velocity().y, 4 / 2.0f * 0.02f, 1e-5f);
    bodyOf(far).setConstraints(Freeze::PositionY);
    // Freezing an axis takes its velocity away at once, without waiting for a step.
    EXPECT_EQ(bodyOf(far).velocity().y, 0);
    bodyOf(far).addForce({0, 100, 0});
    world.frames(5);
    // The distance covered in the one step before the freeze, 0.4 mm. The force of 100 must add
    // nothing to it.
    EXPECT_NEAR(bodyOf(far).simulatedPose().position.y, 4 / 2.0f * 0.02f * 0.02f / 2, 1e-4f);
}

TEST(Bodies, StepOnlyOnRequestWhenTheWorldDoesNotSimulateByItself) {
    PhysicsWorld world;
    SceneObject& ball = world.ball(0.1f, {0, 10, 0});
    // 5 * 0.013 s = 0.065 s, which is three steps and a remainder of 5 ms. That remainder must not
    // be made up for later.
    world.frames(5, 0.013f); // the last frame ends between two steps
    world.simulatesByItself = false;
    world.simulate(0.003f);
    float height = bodyOf(ball).simulatedPose().position.y, speed = -bodyOf(ball).velocity().y;
    world.frames(5);
    EXPECT_EQ(bodyOf(ball).simulatedPose().position.y, height);
    // Without automatic steps the object shows the simulated state itself, not a place between two
    // steps.
    EXPECT_EQ(ball.position().y, height);
    world.simulate(0.003f);
    // One step of 3 ms: the way at the present speed plus g / 2 * t².
    EXPECT_NEAR(height - ball.position().y, speed * 0.003f + 9.81f / 2 * 0.003f * 0.003f, 1e-5f);
}

// A flat square of triangles, with `count` cells along each side.
static Keep<PointSurface> triangleGrid(uint32_t count, float cell) {
    auto mesh = make<PointSurface>();
    // There is one more row and column of corners than of cells, so the last ones add no
    // triangles. The corners are numbered row by row, and the grid is centred on the origin.
    for (uint32_t z = 0; z <= count; ++z)
        for (uint32_t x = 0; x <= count; ++x) {
            mesh->corners.push_back(Vector3(float(x) - float(count) / 2, 0, float(z) - float(count) / 2) * cell);
            // `next` is the corner one row further. With count = 2, the corner x = 1, z = 1 gives
            // i = 4 and next = 7, hence the triangles 4, 7, 5 and 5, 7, 8, whose normals point up.
            uint32_t i = z * (count + 1) + x, next = i + count + 1;
            if (x < count && z < count)
                mesh->indices.insert(mesh->indices.end(), {i, next, i + 1, i + 1, next, next + 1});
        }
    return mesh;
}

TEST(Bodies, SlideOverTheEdgesOfTriangleMeshes) {
    // Starts at 5 degrees, so that no path runs exactly along the edges of the grid.
    for (float direction = 5; direction < 360; direction += 40) {
        SCOPED_TRACE(direction);
        PhysicsWorld world;
        world.at({0, 0, 0}, "Ground").add<MeshCollider>().setMesh(triangleGrid(40, 0.25f));
        auto round = make<PointSurface>();
        for (float y : {-0.03f, 0.03f})
            for (int i = 0; i < 12; ++i)
                round->corners.push_back({0.1f * std::cos(float(i) * pi / 6), y, 0.1f * std::sin(float(i) * pi / 6)});
        round->indices = {0, 4, 8, 12, 16, 20};
        // Starts 1 mm above the ground, off the grid's corners.
        SceneObject& tin = world.at({0.03f, 0.031f, 0.07f}, "Tin");
        tin.add<MeshCollider>().setMesh(round);
        Quaternion turn = euler(0, direction, 0);
        bodyOf(world.addBody(tin, 0.5f)).setVelocity(turn * Vector3(0, 0, 5));
        Vector3 start = tin.position();
        world.run(2);
        Vector3 path = inverse(turn) * (tin.position() - start);
        // 25 / (2 * 0.6 * 9.81) = 2.1 m, which crosses at least eight cells of 0.25 m. Catching on
        // an edge would shorten the path or bend it sideways.
        EXPECT_NEAR(path.z, 5 * 5 / (2 * 0.6f * 9.81f), 0.2f);
        EXPECT_NEAR(path.x, 0, 0.1f);
    }
}

// Without friction or hops, nothing distinguishes a row of flush boxes from a single one.
TEST(Bodies, SlideAndRollOverFlushBoxes) {
    for (float tileMass : {0.0f, 20.0f}) // static boxes, and heavy ones on a floor
        for (float speed : {1.0f, 6.0f})
            for (bool isBall : {false, true}) {
                SCOPED_TRACE(format("{0} at {1} m/s, tiles of {2} kg", isBall ? "ball" : "crate", speed, tileMass));
                PhysicsWorld world;
                world.box({40, 1, 10}, {10, -1, 0}, 0, "Floor");
                // The tiles touch without a gap, and their tops form the plane y = 0. Their
                // undersides at -0.5 lie on the floor's top, which carries the heavy ones. The row
                // ends at 14.75, beyond the 12 m that the fastest object covers.
                for (int i = 0; i < 30; ++i) world.box({0.5f, 0.5f, 3}, {float(i) * 0.5f, -0.25f, 0}, tileMass, "Tile");
                SceneObject& object =
                    isBall ? world.ball(0.1f, {0.07f, 0.1f, 0}) : world.box(Vector3(0.2f), {0.07f, 0.1f, 0});
                auto smooth = make<PhysicsMaterial>();
                smooth->friction = smooth->staticFriction = 0;
                // Includes the floor and the tiles, so friction can't be the reason for a loss of
                // speed.
                for (Collider* collider : world.all<Collider>()) collider->setMaterial(smooth);
                bodyOf(object).setVelocity({speed, 0, 0});
                float highest = 0;
                for (int i = 0; i < 100; ++i) {
                    world.frames(1);
                    highest = std::max(highest, object.position().y);
                }
                // The centre runs at 0.1, so this allows a hop of less than 1 mm.
                EXPECT_LT(highest, 0.101f);
                EXPECT_NEAR(bodyOf(object).simulatedPose().position.x, 0.07f + 2 * speed, 0.01f * speed);
            }
}

TEST(Bodies, NeitherSinkIntoNorPassThroughMeshesOfSmallTriangles) {
    for (float cell : {0.005f, 0.02f}) {
        SCOPED_TRACE(cell);
        PhysicsWorld world;
        auto surface = triangleGrid(60, cell);
        std::vector<SceneObject*> boxes;
        for (int i = 0; i < 12; ++i) {
            Vector3 place(0, 0, float(i)); // each box has its own ground and wall
            world.at(place, "Ground").add<MeshCollider>().setMesh(surface);
            // The places and heights differ a little from box to box, so that they meet the
            // triangles in different ways.
            boxes.push_back(&world.box({0.04f, 0.02f, 0.03f},
                                       place + Vector3(0.0013f * float(i), 0.1f + 0.004f * float(i), 0), 0.05f));
            SceneObject& wall = world.at(place + Vector3(5, 0, 0), "Wall");
            wall.setEulerAngles({0, 0, 90}); // faces -x
            wall.add<MeshCollider>().setMesh(surface);
            // The box's farthest corner is 0.094 m from its centre, so however it is turned, it
            // starts clear of the wall 0.1 m away. At 6 m/s it moves 0.12 m in a step.
            SceneObject& thrown = world.box({0.05f, 0.15f, 0.1f}, place + Vector3(4.9f, 0, 0.003f * float(i)), 0.5f);
            thrown.setEulerAngles({float(i) * 30, float(i) * 50, 0});
            bodyOf(thrown).setUsesGravity(false);
            bodyOf(thrown).setVelocity({6, 0.3f * float(i), 0});
            boxes.push_back(&thrown);
        }
        world.run(2);
        // The list alternates between a dropped box at even places and a thrown one at odd places,
        // hence the steps of two.
        for (size_t i = 0; i < boxes.size(); i += 2) {
            EXPECT_NEAR(boxes[i]->position().y, 0.01f, 0.001f) << i;
            EXPECT_TRUE(bodyOf(*boxes[i]).isSleeping()) << i;
            EXPECT_LT(boxes[i + 1]->position().x, 5) << i;
        }
    }
}

TEST(Bodies, RestAndRollOnTriangleMeshes) {
    PhysicsWorld world;
    world.at({0, 0, 0}, "Ground").add<MeshCollider>().setMesh(triangleGrid(10, 1));
    SceneObject& die = world.box({0.03f, 0.03f, 0.03f}, {0.02f, 0.1f, 0.01f}, 0.02f);
    // Starts in contact with the ground, so any rise beyond the radius of 0.05 comes from an edge
    // in the mesh.
    SceneObject& ball = world.ball(0.05f, {-3, 0.05f, 0.3f}, 0.2f);
    bodyOf(ball).setVelocity({3, 0, 0});
    float highest = 0;
    for (int i = 0; i < 75; ++i) {
        world.frames(1);
        highest = std::max(highest, ball.position().y);
    }
    EXPECT_LT(highest, 0.053f); // the ball doesn't bump against the edges between triangles
    EXPECT_GT(ball.position().x, -1);
    world.run(1);
    EXPECT_NEAR(die.position().y, 0.015f, 1.2e-3f);
    EXPECT_TRUE(bodyOf(die).isSleeping());
}

// The inertia is that of a box: m (a² + b²) / 12 about each axis.
TEST(Bodies, RotateAboutTheirMassCentreWithTheInertiaOfTheirParts) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    SceneObject& tool = world.addBody(world.at(Vector3(0)), 12);
    SceneObject& handle = world.at({0.5f, 0, 0}, "Handle", &tool); // one metre long, across its own object
    // Turns the handle's long side from its own z to x, so it reaches from the tool's origin to x
    // = 1.
    handle.setRotation(euler(0, 90, 0));
    handle.add<BoxCollider>().setSize({0.1f, 0.1f, 1});
    Body& body = bodyOf(tool);
    body.setAngularDamping(0);
    // The mass is 12, so the formula leaves the sum of the two squared edge lengths.
    float along = 0.01f + 0.01f, across = 1 + 0.01f; // kg m²
    EXPECT_LT(distance(body.worldCenterOfMass(), {0.5f, 0, 0}), 1e-5f);
    body.addTorque({0.1f, 0, 0}, ForceMode::Impulse);
    EXPECT_NEAR(body.angularVelocity().x, 0.1f / along, 0.01f);
    body.setAngularVelocity(Vector3(0));
    body.addForceAt({0, 0, 6}, {0.5f, 0, 0}, ForceMode::Impulse); // at the mass centre
    EXPECT_LT(length(body.angularVelocity()), 1e-4f);
    // 6 N s on 12 kg. Acting at the mass centre, the impulse must not cause any spin.
    EXPECT_NEAR(body.velocity().z, 0.5f, 1e-4f);
    body.addForceAt({0, 0, 6}, {1, 0, 0}, ForceMode::Impulse); // at the tip
    // The arm is 0.5 m, so the impulse of 6 gives a turning impulse of 3, negative about y.
    EXPECT_NEAR(body.angularVelocity().y, -3 / across, 0.01f);
    EXPECT_NEAR(body.velocityAt({0, 0, 0}).z, 1 - 0.5f * 3 / across, 0.01f) << "the other end hardly moves";

    // A new mass centre changes neither the rotation nor the velocity of any point.
    Vector3 tip = body.velocityAt({1, 0, 0});
    body.setCenterOfMass({0.2f, 0, 0});
    body.worldCenterOfMass();
    EXPECT_LT(distance(body.velocityAt({1, 0, 0}), tip), 1e-4f);

    SceneObject& top = world.box(Vector3(1), {5, 0, 0});
    top.setRotation(euler(0, 0, 90)); // applies at once
    // The box's own up axis points to -x after the rotation, so both relative calls must act along
    // -x in the world.
    bodyOf(top).addRelativeTorque(up, ForceMode::VelocityChange);
    bodyOf(top).addRelativeForce(up, ForceMode::VelocityChange);
    EXPECT_LT(distance(bodyOf(top).angularVelocity(), -right), 1e-4f);
    EXPECT_LT(distance(bodyOf(top).velocity(), -right), 1e-4f);
    // A radius of 0 means full strength at any distance. Seen from 5 m lower, the direction is (0,
    // 5, 2), of which 5 / 5.39 = 0.93 points up.
    bodyOf(top).addExplosionForce(1, {5, 0, -2}, 0, 5, ForceMode::VelocityChange); // as if from 5 m below
    EXPECT_GT(bodyOf(top).velocity().y, 0.9f);
}

TEST(Bodies, StopOnlyOnTheirFrozenAxes) {
    for (int bit = 2; bit <= 64; bit *= 2) {
        PhysicsWorld world;
        world.physics.gravity = Vector3(0);
        Body& body = bodyOf(world.ball(0.1f, Vector3(0)));
        body.setDamping(0), body.setAngularDamping(0);
        body.setVelocity({1, 2, 3}), body.setAngularVelocity({4, 5, 6});
        body.setConstraints(Freeze(bit));
        float expected[6] = {1, 2, 3, 4, 5, 6};
        // The bits 2, 4 and 8 freeze movement, and 16, 32 and 64 rotation. Counting the zeros
        // turns them into places in the list: 2 gives 0, and 16 gives 3.
        expected[std::countr_zero(unsigned(bit)) - 1] = 0;
        // The first round checks that freezing stops a motion already there, the second that a new
        // velocity and a step don't bring it back.
        for (int round = 0; round < 2; ++round) {
            Vector3 moves = body.velocity(), turns = body.angularVelocity();
            for (int i = 0; i < 3; ++i) {
                EXPECT_NEAR(moves[i], expected[i], 1e-4f) << bit;
                EXPECT_NEAR(turns[i], expected[i + 3], 1e-4f) << bit;
            }
            body.setVelocity({1, 2, 3}), body.setAngularVelocity({4, 5, 6}); // stays frozen
            world.frames(1);
        }
    }
}

TEST(Bodies, TeleportedObjectsPushNothingOnTheirWay) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    SceneObject &bar = world.box({0.1f, 1, 2}, {-1, 0, 0}, 1, "Bar"), &ball = world.ball(0.1f, {0, 0, 0});
    bodyOf(bar).setKinematic(true);
    world.frames(3);
    // 2 m within a frame is a jump and not a push, although a kinematic body that is moved in
    // small distances does push others.
    bar.setPosition({1, 0, 0}); // to the other side of the ball
    world.frames(3);
    bar.setPose({0.5f, 0, 0}, euler(0, 10, 0));
    world.frames(3);
    EXPECT_EQ(ball.position(), Vector3(0));
    // Within reach of the bar, which is 1 m long on each side of its centre at 0.5, but clear of
    // it at 10 and at 170 degrees.
    ball.setPosition({1.3f, 0, 0}), bodyOf(ball).setVelocity(Vector3(0));
    world.frames(3);
    bar.setRotation(euler(0, 170, 0)); // passes the ball at 90 degrees
    world.frames(3);
    EXPECT_LT(distance(ball.position(), {1.3f, 0, 0}), 1e-4f);
}

TEST(Bodies, StrongDampingStopsThemWithoutReversal) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    Body& body = bodyOf(world.ball(0.1f, Vector3(0)));
    // 80 * 0.02 = 1.6, so subtracting that share of the velocity would leave -0.6 of it. The
    // result must stop at 0.
    body.setDamping(80); // per second, more than one for each step
    body.setVelocity({1, 0, 0});
    world.frames(1);
    EXPECT_EQ(body.velocity().x, 0);
    world.run(3);
    ASSERT_TRUE(body.isSleeping());
    world.physics.gravity = {0, -9.81f, 0};
    // The body is asleep and ignores gravity from here on, so the gravity just switched on must
    // not set it in motion.
    body.setUsesGravity(false);
    world.run(3);
    ASSERT_TRUE(body.isSleeping());
    // With the strong damping still in place, the body would hardly fall.
    body.setDamping(0);
    body.setUsesGravity(true); // wakes it
    world.run(0.5);
    // Half a second of free fall is 9.81 / 2 * 0.25 = 1.2 m.
    EXPECT_LT(body.simulatedPose().position.y, -1);
}
