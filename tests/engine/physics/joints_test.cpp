/*
 * Tests how joints hold, drive, limit, stretch and break in a simulated world. Each test builds
 * its own PhysicsWorld, so no state passes from one to the next. It adds bodies and joints,
 * advances the world with run (seconds), frames (a count) or simulate (one step), and compares
 * poses, speeds or forces with values from mechanics or with bounds. A frame lasts 0.02 s unless a
 * test passes another length, so 100 frames are two seconds. Tests that look for overshoot or
 * jerks sample after every frame and keep the maximum, because a check at the end would miss them.
 */
#include "tests/engine/physics/scenes.h"

using namespace engine;

namespace {
constexpr JointMotion Locked = JointMotion::Locked, Limited = JointMotion::Limited, Free = JointMotion::Free;

// A push button that travels 4 mm along y and springs back.
struct Button {
    // The joint has no connected body, so it holds the cap to a point in the world.
    explicit Button(PhysicsWorld& world)
        : cap(world.box({0.02f, 0.01f, 0.02f}, {0, 1, 0}, 0.1f, "Button")), joint(cap.add<ConfigurableJoint>()) {
        // With gravity, a spring of 40 N/m would sag by 0.1 * 9.81 / 40 = 0.025 m, far beyond the
        // 4 mm limit, and the button would never rest at the top.
        bodyOf(cap).setUsesGravity(false);
        joint.setMotions(Locked, Locked);
        // Must follow setMotions, which locks all the axes; y alone is then released up to the
        // limit.
        joint.yMotion = Limited;
        joint.linearLimit = {0.004f, 0.1f, 0};
        joint.yDrive = {40, 8, 100};
    }
    // Counts downwards from the starting height of 1, so a pressed button has a positive travel.
    float travel() const { return 1 - bodyOf(cap).simulatedPose().position.y; }
    // Must stay declared before the joint: members are initialised in this order, and the joint is
    // added to the cap.
    SceneObject& cap;
    ConfigurableJoint& joint;
};
}

TEST(Joints, ButtonsTravelFourMillimetresAndSpringBack) {
    PhysicsWorld world;
    Button button(world);
    world.run(0.5);
    EXPECT_NEAR(button.travel(), 0, 1e-5);

    // The cap's top is at 1.005 and the finger's radius is 0.008, so they touch when the finger's
    // centre is at 1.013. Each millimetre below that is a millimetre of travel: 1.011 gives 2 mm
    // and 1.009 the full 4 mm.
    SceneObject& finger = world.ball(0.008f, {0, 1.02f, 0}, 1, "Finger");
    Body& body = bodyOf(finger);
    // A kinematic finger goes exactly where it is told, so the button's resistance can't distort
    // the expected travel.
    body.setKinematic(true);
    float deepest = 0, aside = 0;
    // Moves the finger evenly, one frame per step. Counting from 1 makes the first frame move
    // already and the last one end exactly at the target. The maxima are kept over all the calls,
    // so the checks below cover the whole press.
    auto follow = [&](float from, float to, int steps) {
        for (int i = 1; i <= steps; ++i) {
            body.moveTo({0, lerp(from, to, float(i) / float(steps)), 0});
            world.frames(1);
            deepest = std::max(deepest, button.travel());
            Vector3 at = bodyOf(button.cap).simulatedPose().position;
            aside = std::max(aside, length(Vector3(at.x, 0, at.z)));
        }
    };
    follow(1.02f, 1.013f, 10); // the finger touches the button
    EXPECT_NEAR(button.travel(), 0, 2e-4);
    follow(1.013f, 1.011f, 10); // presses the button half way
    EXPECT_NEAR(button.travel(), 0.002f, 3e-4);
    follow(1.011f, 1.009f, 10);
    world.run(0.3);
    EXPECT_NEAR(button.travel(), 0.004f, 3e-4);
    // The limit may give way by at most half a millimetre while the finger pushes, and the locked
    // axes by 0.2 mm.
    EXPECT_LT(deepest, 0.0045f);
    EXPECT_LT(aside, 2e-4f);
    follow(1.009f, 1.02f, 5);
    world.run(1);
    EXPECT_NEAR(button.travel(), 0, 2e-4);
}

// Switches one joint between two modes, as a grabbing hand does, and checks each mode for an item
// of 0.1 kg and one of 10 kg. The soft mode is entered twice, to show that the rigid phase leaves
// nothing behind.
TEST(Joints, HandsHoldLightAndHeavyItemsSoftlyAndRigidly) {
    for (float mass : {0.1f, 10.0f}) {
        SCOPED_TRACE(mass);
        PhysicsWorld world;
        SceneObject& hand = world.addBody(world.at({0, 1, 0}, "Hand"), 1);
        bodyOf(hand).setKinematic(true);
        SceneObject& item = world.box({0.1f, 0.1f, 0.1f}, {0, 1, 0}, mass, "Item");
        auto& joint = hand.add<ConfigurableJoint>();
        // Selects the single slerpDrive for rotation, which both modes set below.
        joint.rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        joint.setConnectedBody(&bodyOf(item));
        // Free motions leave the drives alone to carry the item, so it sags by its weight divided
        // by the stiffness.
        auto soft = [&] {
            joint.setMotions(Free, Free);
            joint.setLinearDrives(3000, 5);
            joint.slerpDrive = {500, 5};
        };
        // Limited motions, without a limit being set, hold the item at the hand itself; the drives
        // stay on.
        auto rigid = [&] {
            joint.setMotions(Limited, Limited);
            joint.setLinearDrives(3000, 10);
            joint.slerpDrive = {500, 10};
        };
        soft();
        world.run(4);
        Body& body = bodyOf(item);
        // The sag is 0.33 mm for 0.1 kg and 32.7 mm for 10 kg. The tolerance grows with the mass,
        // as the sag does.
        EXPECT_NEAR(1 - body.simulatedPose().position.y, mass * 9.81f / 3000, mass * 2e-4f + 1e-5f);
        EXPECT_LT(length(body.velocity()), 1e-3f);

        // From 5 cm away, a rigid joint pulls the item back without overshooting.
        body.moveTo({0.05f, 1, 0});
        world.frames(1);
        item.setPosition({0.05f, 1, 0});
        // Removes what the move left behind, so that the measured speed comes from the joint
        // alone.
        body.setVelocity(Vector3(0));
        rigid();
        float fastest = 0, beyond = 0;
        for (int i = 0; i < 50; ++i) {
            world.frames(1);
            fastest = std::max(fastest, length(body.velocity()));
            // The item starts at positive x and the hand is at 0, so a negative x is an overshoot.
            beyond = std::max(beyond, -body.simulatedPose().position.x);
        }
        EXPECT_LT(fastest, 1.0f);
        EXPECT_LT(beyond, 1e-3f);
        EXPECT_NEAR(distance(body.simulatedPose().position, {0, 1, 0}), 0, 2e-4f);

        // The item follows the hand without lag.
        for (int i = 1; i <= 25; ++i) {
            // 2 cm per frame is 1 m/s. After 25 frames the hand is at 0.5, and an item that lagged
            // by a single frame would miss the 2 mm tolerance by far.
            hand.setPosition({0.02f * float(i), 1, 0});
            world.frames(1);
        }
        EXPECT_NEAR(body.simulatedPose().position.x, 0.5f, 2e-3f);

        soft();
        world.run(4);
        EXPECT_NEAR(1 - body.simulatedPose().position.y, mass * 9.81f / 3000, mass * 2e-4f + 1e-5f);
    }
}

// Links of 5 cm hang below each other, each one held at its top by a ball joint. Small errors
// would add up along the chain, so each link is compared with its starting place, not with its
// neighbour.
TEST(Joints, ChainOfTwelveLinksHangsStill) {
    PhysicsWorld world;
    std::vector<SceneObject*> links;
    for (int i = 0; i < 12; ++i) {
        SceneObject& link = world.box({0.02f, 0.05f, 0.02f}, {0, 2 - 0.05f * float(i), 0}, 0.1f, "Link");
        auto& joint = link.add<ConfigurableJoint>();
        joint.setMotions(Locked, Free);
        joint.setAnchor({0, 0.025f, 0});
        // The first link has no connected body and thus hangs from the world.
        if (i) joint.setConnectedBody(links.back()->get<Body>());
        links.push_back(&link);
    }
    world.run(3);
    for (int i = 0; i < 12; ++i) {
        Body& body = bodyOf(*links[size_t(i)]);
        EXPECT_NEAR(distance(body.simulatedPose().position, {0, 2 - 0.05f * float(i), 0}), 0, 5e-4f) << i;
        EXPECT_LT(length(body.velocity()), 1e-3f) << i;
    }
    // 0.3 N s would give a free link of 0.1 kg a speed of 3 m/s, a hard jerk at the light end of
    // the chain.
    bodyOf(*links.back()).addForce({0.3f, 0, 0}, ForceMode::Impulse); // swings and comes to rest again
    world.run(1);
    float stretch = 0;
    // Compares the top of each link with the bottom of the one above it; these points coincide in
    // an unstretched chain. It starts at 1 because the first link has none above it.
    for (int i = 1; i < 12; ++i)
        stretch = std::max(stretch, std::abs(distance(links[size_t(i)]->toWorld({0, 0.025f, 0}),
                                                      links[size_t(i - 1)]->toWorld({0, -0.025f, 0}))));
    EXPECT_LT(stretch, 0.005f);
}

TEST(Joints, DoorsSwingWithinTheirLimitsAndSpringBack) {
    PhysicsWorld world;
    SceneObject& door = world.box({0.9f, 2, 0.04f}, {0.45f, 1, 0}, 20, "Door");
    auto& hinge = door.add<HingeJoint>();
    // The door is 0.9 m wide and centred at x = 0.45, so this puts the hinge on its edge at x = 0.
    hinge.setAnchor({-0.45f, 0, 0});
    hinge.setAxis(up);
    hinge.useLimits = true;
    hinge.minLimit = -10;
    hinge.maxLimit = 90;
    // The impulse acts 0.9 m from the hinge: 54 N m s on an inertia of 20 * 0.9² / 3 = 5.4 kg m²
    // gives about 10 rad/s. The door hits its upper limit after less than 0.2 s, at considerable
    // speed.
    bodyOf(door).addForceAt({0, 0, -60}, {0.9f, 1, 0}, ForceMode::Impulse); // turns the door to the right
    float most = 0;
    for (int i = 0; i < 100; ++i) {
        world.frames(1);
        most = std::max(most, hinge.angle());
        // Also holds at the moment of the impact, when the limit must stop the door without
        // tearing the hinge off its place.
        EXPECT_NEAR(distance(door.toWorld({-0.45f, 0, 0}), {0, 1, 0}), 0, 0.01f);
    }
    EXPECT_NEAR(most, 90, 1.5f);
    // No target angle is set, and the spring pulls the door to 0, its angle at the start. The
    // damper lets the swing fade with a time constant of about half a second, so six seconds
    // suffice.
    hinge.useSpring = true;
    hinge.spring = 40;
    hinge.damper = 20;
    world.run(6);
    EXPECT_NEAR(hinge.angle(), 0, 0.5f);
    EXPECT_NEAR(door.position().y, 1, 1e-3f);
}

// The ball starts level with its pivot at height 0 and must come back to that height after 14
// seconds, less 5 % of the length. This bounds the energy that the solver may lose or add.
TEST(Joints, PendulumsKeepSwinging) {
    for (float length : {0.3f, 1.0f}) {
        SCOPED_TRACE(length);
        PhysicsWorld world;
        SceneObject& ball = world.ball(0.05f, {length, 0, 0});
        auto& hinge = ball.add<HingeJoint>();
        hinge.setAnchor({-length, 0, 0});
        hinge.setAxis(forward);
        // Damping would take energy away and hide what the joint itself loses.
        bodyOf(ball).setAngularDamping(0);
        world.run(14);
        // Starts at the lowest point of the swing. The two seconds below contain at least one
        // turning point: the longer pendulum, released from the horizontal, reaches one about
        // every 1.2 s.
        float highest = -length;
        for (int i = 0; i < 100; ++i) {
            world.frames(1);
            highest = std::max(highest, bodyOf(ball).simulatedPose().position.y);
        }
        EXPECT_NEAR(highest, 0, 0.05f * length);
    }
}

// A chain of four rods keeps its energy, so it swings as far after ten seconds as at the beginning.
TEST(Joints, ChainsKeepSwinging) {
    PhysicsWorld world;
    constexpr float length = 0.25f;
    // The direction from one joint to the next, and the place of the first joint. Each rod's
    // centre lies half a length further on, and its turned upper end meets the end of the rod
    // before.
    Vector3 along = euler(0, 0, 30) * -up, end(0, 2, 0);
    std::vector<SceneObject*> rods;
    for (int i = 0; i < 4; ++i, end += along * length) {
        SceneObject& rod = world.box({0.02f, length, 0.02f}, end + along * (length / 2), 0.5f);
        rod.setRotation(euler(0, 0, 30));
        bodyOf(rod).setAngularDamping(0);
        auto& joint = rod.add<ConfigurableJoint>();
        joint.setMotions(Locked, Free);
        joint.setAnchor({0, length / 2, 0});
        if (!rods.empty()) joint.setConnectedBody(rods.back()->get<Body>());
        rods.push_back(&rod);
    }
    auto highest = [&] { // of the mass centre within two seconds, metres above its lowest position
        float most = 0;
        for (int i = 0; i < 100; ++i) {
            world.frames(1);
            float height = 0;
            // The rods weigh the same, so the mean of their heights is that of the mass centre.
            // Hanging straight down, it is two lengths below the pivot, at 1.5; at the start it is
            // 0.5 * (1 - cos 30°) = 0.067 m higher.
            for (SceneObject* rod : rods) height += bodyOf(*rod).simulatedPose().position.y / float(rods.size());
            most = std::max(most, height - (2 - 2 * length));
        }
        return most;
    };
    // This window includes the start, and the next one runs from the tenth to the twelfth second.
    // Each call advances the world, so their order matters.
    float before = highest();
    world.run(8);
    EXPECT_NEAR(highest(), before, 0.08f * before);
}

// A joint between falling bodies of different mass must not slow or speed their fall, whatever the
// length of the step.
TEST(Joints, JoinedBodiesFallLikeFreeOnes) {
    for (float step : {1 / 30.0f, 0.02f, 1 / 72.0f}) {
        PhysicsWorld world;
        SceneObject &one = world.ball(0.1f, Vector3(0), 1), &other = world.ball(0.1f, {0.3f, 0, 0}, 5);
        other.add<FixedJoint>().setConnectedBody(&bodyOf(one));
        int steps = int(1 / step);
        for (int i = 0; i < steps; ++i) world.simulate(step);
        // The division above may lose a step to rounding, so the time comes from the steps really
        // taken.
        float time = float(steps) * step;
        // About 4.9 m after a second, to within 2 mm. Adding gravity to the speed and then moving
        // by the new speed would fall too far by g * t * step / 2, which is 0.16 m at 30 steps a
        // second.
        EXPECT_NEAR(bodyOf(one).simulatedPose().position.y, -9.81f / 2 * time * time, 2e-3f) << step;
    }
}

// A spinning disc on a ball joint precesses at m g r / (I w).
TEST(Joints, TopsPrecess) {
    for (float size : {0.05f, 0.2f}) {
        SCOPED_TRACE(size);
        PhysicsWorld world;
        // A square plate of 1 kg has the inertia size² / 6 about its axis. The size 0.05 gives a
        // rate of about 4.7 rad/s and 0.2 about 1.2 rad/s.
        float arm = size / 10, spin = 25, inertia = size * size / 6, rate = 9.81f * arm / (inertia * spin); // for 1 kg
        SceneObject& disc = world.box({size, size / 5, size}, {arm, 1, 0});
        // Lays the spin axis along x. The anchor, an arm's length down the disc's own axis, then
        // lies at the world's {0, 1, 0}.
        disc.setRotation(fromTo(up, right));
        auto& joint = disc.add<ConfigurableJoint>();
        joint.setMotions(Locked, Free);
        joint.setAnchor({0, -arm, 0});
        Body& body = bodyOf(disc);
        body.setAngularDamping(0);
        // The disc spins at 25 rad/s; a lower maximum would cap the spin and change the rate.
        body.setMaxAngularVelocity(100);
        // The disc starts with its precession already under way, and its centre with the matching
        // speed around the pivot. Starting with the spin alone would make the axis nod.
        body.setAngularVelocity({spin, rate, 0});
        body.setVelocity({0, 0, -rate * arm});
        // The time of a quarter turn, after which the axis has gone from right to -forward.
        world.run(pi / 2 / rate);
        EXPECT_LT(angle(body.simulatedPose().rotation * up, -forward), 8); // a quarter turn
    }
}

// The load must hang at its weight divided by the stiffness: 13.1 mm for 2 kg and 32.7 mm for 5
// kg. Changes of spring and mass during the simulation must take effect and leave the spring's
// rest point at height 1.
TEST(Joints, SpringsStretchInRealUnits) {
    PhysicsWorld world;
    SceneObject& load = world.box({0.1f, 0.1f, 0.1f}, {0, 1, 0}, 2);
    auto& spring = load.add<SpringJoint>();
    spring.spring = 1500;
    spring.damper = 40;
    world.run(4);
    EXPECT_NEAR(1 - load.position().y, 2 * 9.81f / 1500, 1e-4f);
    spring.spring = 0; // the spring is switched off and on while the load hangs on it
    world.run(0.1);
    spring.spring = 1500;
    world.run(4);
    EXPECT_NEAR(1 - load.position().y, 2 * 9.81f / 1500, 1e-4f);
    bodyOf(load).setMass(5);
    world.run(4);
    EXPECT_NEAR(1 - load.position().y, 5 * 9.81f / 1500, 1e-4f);
}

TEST(Joints, UndampedSpringsKeepSwinging) {
    PhysicsWorld world;
    SceneObject &toy = world.ball(0.1f, {0, -0.1f, 0}), &door = world.box({0.9f, 2, 0.04f}, {3, 0, 0}, 20);
    // 160 N/m on 1 kg is 12.6 rad/s, which is two swings a second.
    auto& spring = toy.add<SpringJoint>(); // two swings per second
    // Otherwise the anchor would be computed from the toy's place. The anchor at y = 1 and a
    // distance of exactly 1 make y = 0 the rest position, so the toy starts with an amplitude of
    // 0.1 m.
    spring.setAutomaticAnchor(false);
    spring.setConnectedAnchor({0, 1, 0});
    spring.minDistance = spring.maxDistance = 1;
    spring.spring = 160;
    spring.damper = 0;
    auto& hinge = door.add<HingeJoint>(); // a swing in two seconds
    hinge.setAnchor({-0.45f, 0, 0});
    hinge.setAxis(up);
    hinge.useSpring = true;
    // The door's inertia is 5.4 kg m² as above, so 54 N m per radian gives 3.16 rad/s, a period of
    // two seconds. A start at 1 rad/s then swings about 18 degrees to either side.
    hinge.spring = 54;
    hinge.damper = 0;
    for (SceneObject* one : {&toy, &door}) bodyOf(*one).setUsesGravity(false), bodyOf(*one).setAngularDamping(0);
    bodyOf(door).setAngularVelocity({0, 1, 0});
    auto farthest = [&] { // metres and degrees within two seconds
        Vector2 most(0);
        for (int i = 0; i < 100; ++i) {
            world.frames(1);
            most = glm::max(most, Vector2(std::abs(toy.position().y), std::abs(hinge.angle())));
        }
        return most;
    };
    Vector2 before = farthest();
    world.run(6);
    Vector2 after = farthest();
    // The faster toy has only some 25 steps per swing and may lose more than the door, which has
    // about 100.
    EXPECT_NEAR(after.x, before.x, 0.5f * before.x);
    EXPECT_NEAR(after.y, before.y, 0.2f * before.y);
}

// A load of 70 kg stretches this spring by 2.29 m. The result must not depend on the length of the
// step, so the same bound applies to both.
TEST(Joints, SoftSpringsHoldHeavyLoads) {
    for (float step : {0.02f, 0.004f}) { // the second one is that of slow motion
        PhysicsWorld world;
        world.clock.step = step;
        SceneObject& load = world.ball(0.1f, Vector3(0), 70);
        bodyOf(load).setDamping(1);
        load.add<SpringJoint>().spring = 300;
        // Passes the step as the length of the frame too, so that each frame makes one step.
        world.run(15, step);
        EXPECT_NEAR(load.position().y, -70 * 9.81f / 300, 0.02f) << step;
    }
}

TEST(Joints, ComputeTheirAnchorImmediatelyAndEndWithTheirBody) {
    PhysicsWorld world;
    SceneObject& needle = world.box({0.01f, 0.2f, 0.01f}, {1, 2, 3}, 0.1f, "Needle");
    SceneObject& helper = world.addBody(world.at({1, 2.1f, 3}, "Helper"), 1);
    auto& joint = helper.add<ConfigurableJoint>();
    joint.setConnectedBody(&bodyOf(needle));
    // Read before any step has run: the helper is 0.1 above the needle's centre, so connecting
    // them must compute the anchor at once.
    EXPECT_NEAR(distance(joint.connectedAnchor(), {0, 0.1f, 0}), 0, 1e-6f);
    joint.setMotions(Locked, Locked);
    joint.setAutomaticAnchor(false);
    // The anchor moves down by 5 cm, and the helper must follow it while the needle stays.
    joint.setConnectedAnchor({0, 0.05f, 0});
    joint.connectedMassScale = 0.0001f; // the helper doesn't drag the needle along
    bodyOf(needle).setUsesGravity(false);
    bodyOf(helper).setUsesGravity(false);
    world.run(1);
    EXPECT_NEAR(distance(helper.position(), {1, 2.05f, 3}), 0, 2e-3f);
    EXPECT_NEAR(distance(needle.position(), {1, 2, 3}), 0, 1e-3f);
    needle.destroyNow();
    bodyOf(helper).setVelocity({1, 0, 0});
    world.run(0.5);
    EXPECT_NEAR(helper.position().x, 1.48f, 0.03f); // the destroyed needle no longer holds the helper
}

// The lamp is turned by 90 degrees after the joint was made but before it is activated. The joint
// must take the pose at activation as its rest pose; with the earlier one it would turn the lamp
// back.
TEST(Joints, HoldInactiveBodiesWhereTheyAreActivated) {
    PhysicsWorld world;
    SceneObject &lamp = world.box({0.1f, 0.1f, 0.1f}, {1, 2, 3}, 1, "Lamp"),
                &hook = world.addBody(world.at({1, 2.2f, 3}, "Hook"), 1);
    bodyOf(hook).setKinematic(true);
    lamp.setActive(false);
    hook.add<FixedJoint>().setConnectedBody(&bodyOf(lamp));
    world.run(0.1);
    lamp.setRotation(euler(0, 90, 0));
    lamp.setActive(true);
    world.run(1);
    EXPECT_LT(distance(lamp.position(), {1, 2, 3}), 0.01f);
    EXPECT_LT(angle(lamp.rotation(), euler(0, 90, 0)), 1);
}

// With 72 tracked frames and 50 steps a second, the tool must stay in the displayed hand, whether that is the tracked
// hand or a body that follows it.
TEST(Joints, HeldItemsAreDisplayedInTheHand) {
    for (bool isPhysical : {false, true}) {
        SCOPED_TRACE(isPhysical);
        PhysicsWorld world;
        SceneObject& hand = world.ball(0.05f, {0, 1, 0}, 1, "Hand");
        bodyOf(hand).setUsesGravity(false);
        bodyOf(hand).setKinematic(!isPhysical);
        SceneObject& grabber = world.addBody(world.at({0, 1, 0}, "Grabber", &hand), 1);
        grabber.setPosition({0, 1, 0});
        bodyOf(grabber).setKinematic(true);
        SceneObject& tool = world.box({0.05f, 0.05f, 0.3f}, {0.1f, 1, 0.1f}, 2, "Tool");
        // Contacts with the hand would push the tool and mix with what the joint does.
        tool.get<Collider>()->ignore(*hand.get<Collider>());
        auto& joint = grabber.add<ConfigurableJoint>();
        joint.setConnectedBody(&bodyOf(tool));
        joint.setMotions(Limited, Limited);
        world.frames(5);
        float off = 0;
        for (int i = 0; i < 144; ++i) {
            float t = float(i) / 72;
            // The integral of sin(4t) is 0.25 - 0.25 cos(4t), so both kinds of hand follow the
            // same path, one by its velocity and the other by its position.
            if (isPhysical) bodyOf(hand).setVelocity({std::sin(t * 4), 0, 1});
            else hand.setPosition({0.25f - 0.25f * std::cos(t * 4), 1, t});
            world.frames(1, 1 / 72.0f);
            // Compares the displayed positions, not the simulated ones. At 1 m/s a hand moves 2 cm
            // within a step, so showing hand and tool at different moments would exceed the 3 mm.
            off = std::max(off, distance(tool.position() - hand.position(), {0.1f, 0, 0.1f}));
        }
        EXPECT_LT(off, 3e-3f);
    }
}

namespace {
struct Feeler : Component {
    // -1 means that nothing has been touched yet, so the joint starts out rigid.
    double last = -1; // time of the latest contact
    void onContactStay(const Contact&) override { last = world().clock.time; }
};
}
DESCRIBE(Feeler, Component) {}

// Like a grabber, the test makes the joint soft while the item touches something, and rigid 0.1 s later.
TEST(Joints, HeldItemsStopAtWallsAndReturnToTheHand) {
    for (float mass : {0.1f, 5.0f}) {
        SCOPED_TRACE(mass);
        PhysicsWorld world;
        world.box({2, 2, 0.1f}, {0, 1, 0.55f}, 0, "Wall");
        SceneObject& hand = world.addBody(world.at({0, 1, 0}, "Hand"), 1);
        bodyOf(hand).setKinematic(true);
        SceneObject& item = world.box({0.1f, 0.1f, 0.2f}, {0, 1, 0}, mass, "Item");
        Feeler& feeler = item.add<Feeler>();
        auto& joint = hand.add<ConfigurableJoint>();
        joint.rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        joint.setConnectedBody(&bodyOf(item));
        float deepest = 0, fastest = 0;
        for (int i = 0; i < 300; ++i) {
            // A half wave of 200 frames. The item's front is 0.1 ahead of the hand and the wall
            // begins at 0.5, so they meet when the hand passes 0.4; the hand goes on to 0.7,
            // leaves the wall and ends on the other side near -0.7.
            hand.setPosition({0, 1, 0.7f * std::sin(float(i) * pi / 200)}); // into the wall, and back
            bool soft = feeler.last >= 0 && world.clock.time - feeler.last < 0.1;
            joint.setMotions(soft ? Free : Limited, soft ? Free : Limited);
            joint.setLinearDrives(3000, soft ? 5 : 10);
            joint.slerpDrive = {500, soft ? 5.0f : 10.0f};
            world.frames(1);
            // The depth of the item's front face behind the wall's.
            deepest = std::max(deepest, bodyOf(item).simulatedPose().position.z + 0.1f - 0.5f);
            fastest = std::max(fastest, length(bodyOf(item).velocity()));
        }
        EXPECT_LT(deepest, 0.01f);
        EXPECT_LT(fastest, 6);
        EXPECT_LT(distance(bodyOf(item).simulatedPose().position, hand.position()), 0.015f);
    }
}

// A hand that moves an item against its frozen axes, or against another joint, must not hurl it around.
TEST(Joints, StayGentleWhenTheyContradictEachOther) {
    struct Case {
        const char* what;
        Freeze frozen;
        bool isHinged; // to the world
    };
    for (auto& c : std::vector<Case>{{"slides along x", Freeze::PositionY | Freeze::PositionZ, false},
                                     {"slides on a plane", Freeze::PositionY, false},
                                     {"rotates on the spot", Freeze::Position, false},
                                     {"rotates about one axis", Freeze::RotationX | Freeze::RotationZ, false},
                                     {"on a hinge", Freeze::None, true}}) {
        SCOPED_TRACE(c.what);
        PhysicsWorld world;
        // Without gravity, all motion of the item comes from the joints and the hand.
        world.physics.gravity = Vector3(0);
        SceneObject &hand = world.addBody(world.at({0, 1, 0}, "Hand"), 1),
                    &item = world.box({0.1f, 0.05f, 0.3f}, {0, 1, 0.1f}, 0.5f, "Item");
        bodyOf(hand).setKinematic(true);
        bodyOf(item).setConstraints(c.frozen);
        if (c.isHinged) item.add<HingeJoint>().setAxis(up);
        auto& grip = hand.add<FixedJoint>();
        grip.setConnectedBody(&bodyOf(item));
        float fastest = 0;
        auto run = [&](int steps) {
            for (int i = 0; i < steps; ++i) {
                // Each call starts the path anew, so the second one puts the hand back at its
                // beginning; the grip is off by then.
                float t = float(i) * 0.02f;
                hand.setPosition({0.3f * std::sin(t * 3), 1 + 0.2f * std::sin(t * 2), 0.2f * std::sin(t * 4)});
                hand.setRotation(euler(40 * std::sin(t * 3), 60 * std::sin(t * 2), 30 * std::sin(t * 5)));
                world.frames(1);
                // Metres and radians per second share one bound. The hand itself starts with about
                // 1.3 m/s and 4 rad/s, so 8 leaves room for the conflict but not for a throw.
                fastest = std::max({fastest, length(bodyOf(item).velocity()), length(bodyOf(item).angularVelocity())});
            }
        };
        run(200);
        // Frames after the release show whether pent-up force or speed throws the item away.
        grip.setEnabled(false);
        run(10);
        EXPECT_LT(fastest, 8);
    }
}

// When a script or a teleport moves one of two joined bodies away, the joint must not hurl them back.
TEST(Joints, PullBodiesTogetherGentlyAfterATeleport) {
    struct {
        const char* name;
        std::function<void(SceneObject&, Body&)> join;
    } cases[] = {
        {"fixed", [](SceneObject& object, Body& other) { object.add<FixedJoint>().setConnectedBody(&other); }},
        {"hinge", [](SceneObject& object, Body& other) { object.add<HingeJoint>().setConnectedBody(&other); }},
        {"spring",
         [](SceneObject& object, Body& other) {
             auto& joint = object.add<SpringJoint>();
             joint.spring = 20000, joint.damper = 10;
             joint.setConnectedBody(&other);
         }},
        {"driven",
         [](SceneObject& object, Body& other) {
             auto& joint = object.add<ConfigurableJoint>();
             joint.setLinearDrives(40000, 100);
             joint.setConnectedBody(&other);
         }},
        {"soft limit",
         [](SceneObject& object, Body& other) {
             auto& joint = object.add<ConfigurableJoint>();
             joint.setMotions(JointMotion::Limited, JointMotion::Free);
             joint.linearLimit.limit = 0.1f;
             joint.linearLimitSpring = {20000, 10};
             joint.setConnectedBody(&other);
         }},
    };
    for (auto& c : cases) {
        PhysicsWorld world;
        SceneObject &one = world.box(Vector3(0.1f), {0, 1, 0}, 0.5f),
                    &other = world.box(Vector3(0.1f), {0.2f, 1, 0}, 0.5f);
        for (SceneObject* o : {&one, &other}) bodyOf(*o).setUsesGravity(false);
        c.join(one, bodyOf(other));
        // Lets the joints act on the bodies in their proper places before one is moved.
        world.frames(3);
        other.setPosition({5, 3, 0});
        float fastest = 0;
        for (int i = 0; i < 300; ++i) {
            world.frames(1);
            for (SceneObject* o : {&one, &other}) fastest = std::max(fastest, length(bodyOf(*o).velocity()));
        }
        EXPECT_LT(fastest, 35) << c.name;
        EXPECT_LT(distance(one.position(), other.position()), 0.6f) << c.name;
    }
}

TEST(Joints, BodiesSleepOnTheGroundButNotWhileSwingingOrCreeping) {
    PhysicsWorld world;
    world.floor();
    // Adds a hinge about z, to the world if no other body is given.
    auto hang = [](SceneObject& object, Vector3 anchor, SceneObject* on = nullptr) -> HingeJoint& {
        auto& hinge = object.add<HingeJoint>();
        if (on) hinge.setConnectedBody(&bodyOf(*on));
        hinge.setAnchor(anchor);
        hinge.setAxis(forward);
        return hinge;
    };
    // Two links on the floor, a pendulum of 4 m at its turning point, another one on a stand, and a lever with a weak
    // spring.
    SceneObject &link = world.box({0.2f, 0.05f, 0.05f}, {-3, 0.1f, 0}),
                &next = world.box({0.2f, 0.05f, 0.05f}, {-2.8f, 0.1f, 0});
    hang(next, {-0.1f, 0, 0}, &link);
    // The pivot is 4 m above the ball and 0.1 m to the side. The ball thus barely moves around its
    // turning points, where a test of speed alone would let it fall asleep.
    SceneObject& pendulum = world.ball(0.1f, {0.1f, 2, 0});
    hang(pendulum, {-0.1f, 4, 0});
    SceneObject &stand = world.box({0.5f, 0.2f, 0.5f}, {3, 0.1f, 0}, 20), &swing = world.ball(0.05f, {3.1f, 1, 1});
    hang(swing, {-0.1f, 0.9f, 0}, &stand);
    SceneObject &base = world.box({0.5f, 0.2f, 0.5f}, {6, 0.1f, 0}, 20),
                &lever = world.box({0.4f, 0.05f, 0.05f}, {6, 1, 0}, 0.1f);
    auto& weak = hang(lever, Vector3(0), &base);
    weak.useSpring = true;
    weak.spring = 0.02f;
    // Damper divided by spring is a time constant of 20 s, so the lever creeps at about one degree
    // per second at first. The 100 s in total are five time constants, which leave about 0.13 of
    // the 20 degrees.
    weak.damper = 0.4f; // the lever needs more than a minute to reach its target
    weak.targetAngle = 20;
    for (int i = 0; i < 500; ++i) {
        world.frames(1);
        EXPECT_FALSE(bodyOf(pendulum).isSleeping() || bodyOf(swing).isSleeping() || bodyOf(lever).isSleeping()) << i;
        // One failure is enough; the other frames would repeat the message.
        if (HasFailure()) break;
    }
    EXPECT_TRUE(bodyOf(link).isSleeping() && bodyOf(next).isSleeping());
    world.run(90);
    EXPECT_NEAR(weak.angle(), 20, 0.5f);
}

// A strongly pulled body gets a higher inertia, which keeps the simulation stable but must end with the pull.
TEST(Joints, ReleasedBodiesHaveTheirOriginalInertia) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    // The second pen is never pulled and serves as the reference.
    SceneObject &held = world.box({0.02f, 0.2f, 0.02f}, {0, 1, 0}, 0.05f, "Pen"),
                &other = world.box({0.02f, 0.2f, 0.02f}, {1, 1, 0}, 0.05f, "Pen");
    auto& joint = held.add<ConfigurableJoint>();
    joint.setMotions(JointMotion::Locked, JointMotion::Free);
    joint.setAnchor({0, 0.1f, 0});
    for (int i = 0; i < 10; ++i) {
        bodyOf(held).addForce({0, -200, 0});
        world.frames(1);
    }
    joint.setEnabled(false);
    world.frames(2);
    for (SceneObject* pen : {&held, &other}) {
        // Both pens start from rest, so the same impulse gives them the same speed only if their
        // inertias are equal.
        bodyOf(*pen).setAngularVelocity(Vector3(0));
        bodyOf(*pen).addTorque({1e-4f, 0, 0}, ForceMode::Impulse);
    }
    EXPECT_NEAR(bodyOf(held).angularVelocity().x, bodyOf(other).angularVelocity().x, 1e-3f);
    // Makes sure that the comparison above isn't one of two pens that don't turn at all.
    EXPECT_GT(bodyOf(other).angularVelocity().x, 0.1f);
}

// A body that is a hundred times as heavy as its feet, and leans against the limits of its ankles.
TEST(Joints, LightFeetCarryAHeavyBody) {
    PhysicsWorld world;
    world.floor();
    SceneObject& body = world.box({0.5f, 0.4f, 0.3f}, {0, 0.6f, 0}, 60);
    std::vector<SceneObject*> feet;
    for (float side : {-0.2f, 0.2f}) {
        SceneObject& leg = world.box({0.1f, 0.3f, 0.1f}, {side, 0.25f, 0}, 2);
        SceneObject& foot = world.box({0.1f, 0.06f, 0.5f}, {side, 0.03f, 0}, 0.6f);
        auto& hip = leg.add<ConfigurableJoint>();
        // With locked hips, the body and the legs tilt as one, so the body's angle shows that of
        // the ankles.
        hip.setMotions(JointMotion::Locked, JointMotion::Locked);
        hip.setAnchor({0, 0.15f, 0});
        hip.setConnectedBody(body.get<Body>());
        auto& ankle = foot.add<HingeJoint>();
        ankle.setAnchor({0, 0.06f, 0});
        ankle.setConnectedBody(leg.get<Body>());
        ankle.useLimits = true, ankle.minLimit = -5, ankle.maxLimit = 5;
        feet.push_back(&foot);
    }
    float fastest = 0;
    for (int i = 0; i < 300; ++i) {
        // A sleeping body has no speed and would pass the test without the joints being solved.
        bodyOf(body).wake();
        world.frames(1);
        if (i < 200) continue; // until the body leans against the limits
        for (SceneObject* part : {&body, feet[0], feet[1]})
            fastest = std::max(fastest, length(bodyOf(*part).velocity()));
    }
    EXPECT_LT(fastest, 1e-3f);
    // The weight rests against the limit of 5 degrees, which may give way by no more than a tenth.
    EXPECT_NEAR(angle(body.rotation(), noRotation), 5, 0.1f);
}

// A kinematic hand that moves into the floor has unlimited force, but must not tear the held tool off.
TEST(Joints, ToolsCanBePressedAgainstTheFloor) {
    PhysicsWorld world;
    world.floor();
    SceneObject& hand = world.addBody(world.at({0, 0.5f, 0}, "Hand"), 1);
    bodyOf(hand).setKinematic(true);
    SceneObject& handle = world.box({0.05f, 0.3f, 0.05f}, {0, 0.5f, 0}, 0.3f);
    auto& held = handle.add<ConfigurableJoint>();
    held.setMotions(JointMotion::Locked, JointMotion::Locked);
    held.setConnectedBody(hand.get<Body>());
    SceneObject& tip = world.box({0.04f, 0.1f, 0.04f}, {0, 0.3f, 0}, 0.1f);
    auto& hinge = tip.add<HingeJoint>();
    hinge.setAnchor({0, 0.05f, 0});
    hinge.setConnectedBody(handle.get<Body>());
    float most = 0;
    for (int i = 0; i < 200; ++i) {
        // The hand sinks 2 mm per frame for 150 frames. The tip starts 0.25 above the floor and
        // arrives after 125 of them, so the last 5 cm press against it, while the hand keeps
        // dragging the tool sideways.
        hand.setPosition({0, 0.5f - 0.002f * float(std::min(i, 150)), 0.001f * float(i)});
        world.frames(1);
        most = std::max(most, length(held.currentForce()));
    }
    EXPECT_GT(tip.position().y, 0);
    EXPECT_LT(most, 20000) << "newtons";
}

// Four ball joints hold one board, more than its balance needs, so the solver has to find the even
// share of 49 N each. The forces must still be reported when sleep has ended the solving.
TEST(Joints, ShareALoadAlsoWhileItSleeps) {
    PhysicsWorld world;
    SceneObject& board = world.box({1, 0.05f, 1}, {0, 1, 0}, 20);
    std::vector<Joint*> corners;
    for (float x : {-0.5f, 0.5f})
        for (float z : {-0.5f, 0.5f}) {
            auto& joint = board.add<ConfigurableJoint>();
            joint.setMotions(JointMotion::Locked, JointMotion::Free);
            joint.setAnchor({x, 0, z});
            corners.push_back(&joint);
        }
    auto expectForces = [&] {
        for (Joint* joint : corners) EXPECT_NEAR(joint->currentForce().y, 20 * 9.81f / 4, 0.1f);
    };
    world.run(0.3);
    expectForces();
    world.run(3);
    // Without sleep the second check would merely repeat the first, so the test stops here.
    ASSERT_TRUE(bodyOf(board).isSleeping());
    expectForces();
}

TEST(Joints, BreakWhenAWeightFallsOnTheirBody) {
    for (int i = 0; i < 10; ++i) { // hits the plate at different times within a step
        PhysicsWorld world;
        auto& joint = world.box({0.3f, 0.02f, 0.3f}, {0, 1, 0}, 0.5f).add<FixedJoint>();
        // The plate weighs 4.9 N, and 14.7 N with the ball lying on it, so only the impact can
        // exceed the limit.
        joint.breakForce = 60;
        bool isBroken = false;
        joint.onBreak.add([&](float) { isBroken = true; });
        // The ball falls 0.44 to 0.485 m to the plate, which takes 0.30 to 0.31 s. The joint must
        // thus be whole at 0.2 s and broken at 0.5 s.
        world.ball(0.05f, {0, 1.5f + 0.005f * float(i), 0});
        world.run(0.2);
        EXPECT_FALSE(isBroken) << i;
        world.run(0.3);
        EXPECT_TRUE(isBroken) << i;
    }
}

TEST(Joints, BodiesSleepWhileTheirOtherBodyIsSwitchedOff) {
    PhysicsWorld world;
    world.floor();
    SceneObject &crate = world.box({0.2f, 0.2f, 0.2f}, {0, 0.1f, 0}), &lamp = world.ball(0.1f, {1, 0.1f, 0});
    auto& spring = crate.add<SpringJoint>();
    // A spring without force keeps the bodies joined but leaves the crate free to come to rest.
    spring.spring = 0;
    // A computed anchor would lie at the crate itself, and the spring would have nothing to pull
    // later.
    spring.setAutomaticAnchor(false);
    spring.setConnectedBody(&bodyOf(lamp));
    world.frames(2);
    lamp.setActive(false);
    world.run(4);
    EXPECT_TRUE(bodyOf(crate).isSleeping());
    lamp.setActive(true); // connects them again
    spring.spring = 100;
    world.run(2);
    // They start 1 m apart, so the spring must have worked again after the lamp came back.
    EXPECT_LT(distance(crate.position(), lamp.position()), 0.7f);
}

// A rod that sticks out of a wall: the joint at its end carries its weight and the torque of its lever.
TEST(Joints, BreakAboveTheirLimitOfForceOrTorque) {
    // 19.6 N and 9.81 N m, since the mass centre is half a metre from the wall. The cases set
    // limits 20 % above or below these; none is too high to matter, so that only the other limit
    // can break the joint.
    constexpr float weight = 2 * 9.81f, torque = weight * 0.5f, none = 1e9f; // N, N·m
    struct {
        float breakForce, breakTorque;
        bool breaks;
    } cases[] = {{1.2f * weight, 1.2f * torque, false}, {0.8f * weight, none, true}, {none, 0.8f * torque, true}};
    for (auto& c : cases) {
        PhysicsWorld world;
        SceneObject& rod = world.box({1, 0.05f, 0.05f}, {0.5f, 1, 0}, 2);
        auto& joint = rod.add<FixedJoint>();
        joint.setAnchor({-0.5f, 0, 0});
        joint.breakForce = c.breakForce, joint.breakTorque = c.breakTorque;
        world.run(1);
        // A broken joint is removed from its object, so it is looked up here and not used through
        // the reference.
        EXPECT_EQ(!rod.get<FixedJoint>(), c.breaks) << c.breakForce << " " << c.breakTorque;
    }
}

// A lid and the table below it turn at different speeds, and neither looks along the world's axes.
TEST(Joints, HingesMeasureTheRotationBetweenTheirBodies) {
    PhysicsWorld world;
    SceneObject &table = world.box({1, 0.1f, 1}, {0, 0, 0}, 5, "Table"),
                &lid = world.box({0.5f, 0.1f, 0.5f}, {0, 1, 0}, 1, "Lid");
    // Turned before the hinge is made: the 70 degrees between them become its zero, as the first
    // check shows.
    table.setRotation(euler(0, 40, 0)), lid.setRotation(euler(0, 110, 0));
    for (SceneObject* one : {&table, &lid}) bodyOf(*one).setUsesGravity(false), bodyOf(*one).setAngularDamping(0);
    auto& hinge = lid.add<HingeJoint>();
    hinge.setAxis(up);
    hinge.setConnectedBody(&bodyOf(table));
    EXPECT_NEAR(hinge.angle(), 0, 0.01f);
    bodyOf(lid).setAngularVelocity({0, 1.5f, 0}), bodyOf(table).setAngularVelocity({0, 0.5f, 0});
    world.run(1);
    // The lid gains 1 rad/s on the table, so after a second the hinge has turned by 57.3 degrees.
    // Measured against the world it would be 86.
    EXPECT_NEAR(hinge.velocity(), 1 * toDegrees, 0.5f);
    EXPECT_NEAR(hinge.angle(), 1 * toDegrees, 1);
}

TEST(Joints, FollowTheirConnectedAnchorOnScaledBodies) {
    PhysicsWorld world;
    SceneObject &shelf = world.box(Vector3(0.1f), {1, 2, 3}, 1, "Shelf"),
                &lamp = world.box(Vector3(0.1f), {1.5f, 1.5f, 3.2f}, 1, "Lamp");
    shelf.setLocalScale({2, 4, 1}), shelf.setRotation(euler(0, 90, 0));
    bodyOf(shelf).setKinematic(true), bodyOf(lamp).setUsesGravity(false);
    auto& joint = lamp.add<ConfigurableJoint>();
    joint.setMotions(Locked, Locked);
    joint.setConnectedBody(&bodyOf(shelf));
    // The anchor is in the shelf's scaled space: the lamp is 0.5 below the shelf, which the scale
    // of 4 turns into -0.125. Only toWorld, which applies scale and rotation, leads back to the
    // lamp.
    EXPECT_LT(distance(shelf.toWorld(joint.connectedAnchor()), lamp.position()), 1e-5f);
    world.run(1);
    // Put to sleep on purpose, so that the change of the anchor has to wake the lamp.
    bodyOf(lamp).sleep();
    joint.setAutomaticAnchor(false);
    joint.setConnectedAnchor({0.1f, 0.1f, 0.1f});
    world.run(2);
    EXPECT_LT(distance(lamp.position(), shelf.toWorld({0.1f, 0.1f, 0.1f})), 2e-3f) << "a sleeping body wakes";
    lamp.setPosition({1, 1, 1});
    // Switching it on again computes the anchor from the lamp's new place at once, without a step
    // in between.
    joint.setAutomaticAnchor(true);
    EXPECT_LT(distance(shelf.toWorld(joint.connectedAnchor()), {1, 1, 1}), 1e-4f);
}
