#include "tests/engine/physics/scenes.h"

using namespace engine;

namespace {
constexpr JointMotion Locked = JointMotion::Locked, Limited = JointMotion::Limited, Free = JointMotion::Free;

// What a player presses: it travels 4 mm along y and springs back.
struct Button {
    explicit Button(PhysicsWorld& world) : cap(world.box({0.02f, 0.01f, 0.02f}, {0, 1, 0}, 0.1f, "Button")), joint(cap.add<ConfigurableJoint>()) {
        bodyOf(cap).setUsesGravity(false);
        joint.setMotions(Locked, Locked);
        joint.yMotion = Limited;
        joint.linearLimit = {0.004f, 0.1f, 0};
        joint.yDrive = {40, 8, 100};
    }
    float travel() const { return 1 - bodyOf(cap).simulatedPose().position.y; }
    SceneObject& cap;
    ConfigurableJoint& joint;
};
}

TEST(Joints, AButtonTravelsFourMillimetresAndComesBack) {
    PhysicsWorld world;
    Button button(world);
    world.run(0.5);
    EXPECT_NEAR(button.travel(), 0, 1e-5);

    SceneObject& finger = world.ball(0.008f, {0, 1.02f, 0}, 1, "Finger");
    Body& body = bodyOf(finger);
    body.setKinematic(true);
    float deepest = 0, aside = 0;
    auto follow = [&](float from, float to, int steps) {
        for (int i = 1; i <= steps; ++i) {
            body.moveTo({0, lerp(from, to, float(i) / float(steps)), 0});
            world.frames(1);
            deepest = std::max(deepest, button.travel());
            Vector3 at = bodyOf(button.cap).simulatedPose().position;
            aside = std::max(aside, length(Vector3(at.x, 0, at.z)));
        }
    };
    follow(1.02f, 1.013f, 10); // touches
    EXPECT_NEAR(button.travel(), 0, 2e-4);
    follow(1.013f, 1.011f, 10); // half way
    EXPECT_NEAR(button.travel(), 0.002f, 3e-4);
    follow(1.011f, 1.009f, 10);
    world.run(0.3);
    EXPECT_NEAR(button.travel(), 0.004f, 3e-4);
    EXPECT_LT(deepest, 0.0045f);
    EXPECT_LT(aside, 2e-4f);
    follow(1.009f, 1.02f, 5);
    world.run(1);
    EXPECT_NEAR(button.travel(), 0, 2e-4);
}

TEST(Joints, AHandHoldsLightAndHeavyThingsSoftAndRigid) {
    for (float mass : {0.1f, 10.0f}) {
        SCOPED_TRACE(mass);
        PhysicsWorld world;
        SceneObject& hand = world.weigh(world.at({0, 1, 0}, "Hand"), 1);
        bodyOf(hand).setKinematic(true);
        SceneObject& item = world.box({0.1f, 0.1f, 0.1f}, {0, 1, 0}, mass, "Item");
        auto& joint = hand.add<ConfigurableJoint>();
        joint.rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        joint.setConnectedBody(&bodyOf(item));
        auto soft = [&] {
            joint.setMotions(Free, Free);
            joint.setLinearDrives(3000, 5);
            joint.slerpDrive = {500, 5};
        };
        auto rigid = [&] {
            joint.setMotions(Limited, Limited);
            joint.setLinearDrives(3000, 10);
            joint.slerpDrive = {500, 10};
        };
        soft();
        world.run(4);
        Body& body = bodyOf(item);
        EXPECT_NEAR(1 - body.simulatedPose().position.y, mass * 9.81f / 3000, mass * 2e-4f + 1e-5f);
        EXPECT_LT(length(body.velocity()), 1e-3f);

        // 5 cm off, then rigid: it comes home without overshooting.
        body.moveTo({0.05f, 1, 0});
        world.frames(1);
        item.setPosition({0.05f, 1, 0});
        body.setVelocity(Vector3(0));
        rigid();
        float fastest = 0, beyond = 0;
        for (int i = 0; i < 50; ++i) {
            world.frames(1);
            fastest = std::max(fastest, length(body.velocity()));
            beyond = std::max(beyond, -body.simulatedPose().position.x);
        }
        EXPECT_LT(fastest, 1.0f);
        EXPECT_LT(beyond, 1e-3f);
        EXPECT_NEAR(distance(body.simulatedPose().position, {0, 1, 0}), 0, 2e-4f);

        // It goes where the hand goes, without lagging behind.
        for (int i = 1; i <= 25; ++i) {
            hand.setPosition({0.02f * float(i), 1, 0});
            world.frames(1);
        }
        EXPECT_NEAR(body.simulatedPose().position.x, 0.5f, 2e-3f);

        soft();
        world.run(4);
        EXPECT_NEAR(1 - body.simulatedPose().position.y, mass * 9.81f / 3000, mass * 2e-4f + 1e-5f);
    }
}

TEST(Joints, AChainOfTwelveHangsStill) {
    PhysicsWorld world;
    std::vector<SceneObject*> links;
    for (int i = 0; i < 12; ++i) {
        SceneObject& link = world.box({0.02f, 0.05f, 0.02f}, {0, 2 - 0.05f * float(i), 0}, 0.1f, "Link");
        auto& joint = link.add<ConfigurableJoint>();
        joint.setMotions(Locked, Free);
        joint.setAnchor({0, 0.025f, 0});
        if (i) joint.setConnectedBody(links.back()->get<Body>());
        links.push_back(&link);
    }
    world.run(3);
    for (int i = 0; i < 12; ++i) {
        Body& body = bodyOf(*links[size_t(i)]);
        EXPECT_NEAR(distance(body.simulatedPose().position, {0, 2 - 0.05f * float(i), 0}), 0, 5e-4f) << i;
        EXPECT_LT(length(body.velocity()), 1e-3f) << i;
    }
    bodyOf(*links.back()).addForce({0.3f, 0, 0}, ForceMode::Impulse); // swings, and hangs again
    world.run(1);
    float stretch = 0;
    for (int i = 1; i < 12; ++i)
        stretch = std::max(stretch, std::abs(distance(links[size_t(i)]->toWorld({0, 0.025f, 0}), links[size_t(i - 1)]->toWorld({0, -0.025f, 0}))));
    EXPECT_LT(stretch, 0.002f);
}
