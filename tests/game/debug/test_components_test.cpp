/*
 * Runs small scenes frame by frame and checks how bodies, ropes and balls respond to the mouse, to
 * keys and to scripts. A shared scene fixes the screen at 800 by 600, tags the main camera and
 * leaves the pointer in the middle, so a ray through it runs along the camera's axis. Reported
 * input takes effect in the frames that run afterwards, which is why time is advanced before
 * results are read.
 */
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/script/vm.h"
#include "game/debug/test_components.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct TestScene : TestWorld {
    Input& input = part<Input>();
    Camera& camera = create("MainCamera").add<Camera>();
    TestScene() {
        setScreenSize(800, 600);
        camera.object().setTag("MainCamera");
        input.moveMouse({400, 300});
        frames(1);
    }
    // Runs a frame after the change, so a press and a release in a row are seen as two states.
    void press(bool down) {
        input.report(MouseButton::Left, down);
        frames(1);
    }
};
}

TEST(TestComponents, TheMouseDragsABodyWithinTheForceLimit) {
    TestScene world;
    SceneObject& arm = world.create("Arm");
    arm.setPosition({0, 0, 5});
    arm.setLayer(27);
    arm.add<BoxCollider>();
    arm.add<Body>().setUsesGravity(false);
    auto& drag = world.create("Drag").add<RagdollMouseDrag>();
    drag.maxForce = 2;
    world.press(true);
    EXPECT_TRUE(drag.isDragging);
    world.input.moveMouse({800, 300});
    float greatest = 0;
    // The peak is kept because the force may fall again as the arm catches up. It has to come
    // within 0.01 of 2 * 500 * 0.02 = 20, so a drag that stays below its limit fails as well.
    for (int i = 0; i < 25; ++i) {
        world.frames(1);
        greatest = std::max(greatest, drag.dragForce);
    }
    EXPECT_GT(arm.position().x, 0.5f);
    EXPECT_NEAR(greatest, 2 * 500 * 0.02f, 0.01f);
    EXPECT_LE(distance(drag.targetPosition, arm.position()), 3.1f);
    world.press(false);
    EXPECT_FALSE(drag.isDragging);
}

TEST(TestComponents, KeysLengthenAndShortenARope) {
    TestScene world;
    SceneObject& hook = world.create("Hook");
    hook.setPosition({0, 3, 0});
    auto& rope = hook.add<Rope>();
    world.run(1);
    float hangs = 3 - rope.links.back()->object().position().y;
    EXPECT_NEAR(hangs, 1, 0.05f);
    rope.canResize = true;
    rope.maxLinks = 15;
    auto& controller = hook.add<RopeController>();
    controller.acceleration = 10;
    rope.links.back()->setKinematic(false);
    world.input.report(Key::UpArrow, true);
    world.run(2);
    EXPECT_EQ(rope.links.size(), 15u);
    EXPECT_NEAR(3 - rope.links.back()->object().position().y, 1.5f, 0.1f);
    world.input.report(Key::UpArrow, false);
    world.input.report(Key::DownArrow, true);
    world.run(5);
    // Two seconds were enough to reach the maximum of 15, and five seconds of shortening stop at 3
    // links although the key is still down.
    EXPECT_EQ(rope.links.size(), 3u);
    EXPECT_LT(3 - rope.links.back()->object().position().y, 0.4f);

    SceneObject& ring = world.create("Ring");
    ring.add<Rope>().isLoop = true;
    // No frame runs in between, so isLoop must be set before the controller is added.
    EXPECT_FALSE(ring.add<RopeController>().isEnabled());
}

TEST(TestComponents, ScriptsHangABoxOnARope) {
    TestScene world;
    Vm vm;
    // The box hangs from the last link, links[#links], and starts 1.2 below the hook. It must
    // still be there after two seconds, so the joint has to keep the offset it was created with.
    vm.run(R"(
        local hook, box = engine.Create("Hook"), engine.Create("Box")
        hook.position, box.position = engine.Vector3(0, 3, 0), engine.Vector3(0, 1.8, 0)
        local links = hook:AddComponent(Rope).links
        box:AddComponent("engine.BoxCollider").size = engine.Vector3(0.2, 0.2, 0.2)
        box:AddComponent("engine.FixedJoint").connectedBody = links[#links])");
    world.run(2);
    EXPECT_NEAR(world.find("Box")->position().y, 1.8f, 0.02f);
}

TEST(TestComponents, ARopeCarriesAHeavySwingingLoad) {
    TestScene world;
    SceneObject& hook = world.create("Hook");
    hook.setPosition({0, 3, 0});
    auto& rope = hook.add<Rope>();
    SceneObject& load = world.create("Load");
    // The load starts exactly at the last link, so the locked joint has no gap to close.
    load.setPosition(rope.links.back()->object().position());
    auto& joint = load.add<ConfigurableJoint>();
    joint.setMotions(JointMotion::Locked, JointMotion::Free);
    joint.setConnectedBody(rope.links.back());
    // The body came with the joint; none is added here.
    auto& weight = *load.get<Body>();
    weight.setMass(10);
    weight.setVelocity({3, 0, 0});
    for (int i = 0; i < 200; ++i) {
        world.frames(1);
        ASSERT_LT(distance(weight.simulatedPose().position, hook.position()), rope.length() + 0.01f);
    }
}

TEST(TestComponents, BallsFlyWhereTheMousePoints) {
    TestScene world;
    auto& shooter = world.create("Shooter").add<RaycastShooter>();
    world.press(true);
    world.press(false);
    EXPECT_EQ(world.logged("没有设置球体预制体！"), 1u);
    shooter.ballPrefab = Template::parse(
        R"({"name": "Ball", "components": [{"type": "SphereCollider"}, {"type": "Body", "isKinematic": true}, {"type": "KinematicRigidController"}]})",
        "Ball");
    world.press(true);
    world.run(1);
    EXPECT_NEAR(world.find("Ball(Clone)")->position().z, 5, 0.2f);
    world.create("Fields").add<Varnholt::ObjectStateManager::FieldListTest>();
    world.frames(1);
    EXPECT_EQ(world.logged("testFloat: 0.0, is public: True"), 1u);
}
