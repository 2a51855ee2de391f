/*
 * Moves a complete player rig through small scenes made of boxes and compares where it ends with
 * simple arithmetic on speed, time and gravity. Tests set the sticks as members of the fixture; a
 * listener copies them into the input bridge at each update, and the rig's own components then
 * walk, turn, jump or teleport. Many tests repeat their case at several frame lengths, because the
 * results must not depend on the frame rate. In the teleport tests, holding the stick aims and
 * letting it go starts the teleport, so time has to run after the release before the position is
 * read.
 */
#include "engine/graphics/camera.h"
#include "engine/platform/platform.h"
#include "engine/scene/template.h"
#include "engine/script/vm.h"
#include "engine/ui/event_system.h"
#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"
#include "game/player/locomotion_manager.h"
#include "game/player/player_rotation.h"
#include "game/sculpt/shape_bounds.h"
#include "tests/support/player.h"
#include "tests/support/rigid_player.h"

using namespace engine;
using namespace Hestan;

namespace {
// A player on a floor. The test sets the thumbsticks.
struct Rig : testing::Test {
    Rig() {
        // The box is 1 high and centred at -0.5, so its top is at zero and the player's y is the
        // height above the floor.
        world.box("Floor", {0, -0.5f, 0}, {40, 1, 40});
        body = content().load<Template>("player/rig")->instantiate(world);
        world.part<Input>().hasKeyboard = false;
        world.run(0.5, frame);
        // The sticks are written after the bridge has read its devices, so these values win. The
        // instance is looked up at each call, which keeps the listener working when a test
        // replaces the rig.
        InputBridge::OnInputsUpdated->add([this] {
            InputBridge::Instance().LeftThumbstickAxis = left;
            InputBridge::Instance().RightThumbstickAxis = right;
            InputBridge::Instance().LeftThumbstick = click;
        });
    }
    // The stick is centred only after the last frame, so the components notice the release in the
    // next frame that the caller runs.
    void walk(Vector2 stick, double duration) {
        left = stick;
        world.run(duration, frame);
        left = Vector2(0);
    }
    // Reuses the headset if one is connected. The short run lets the rig adapt to the new height
    // before the test goes on.
    void wearHeadset(float height) {
        Input& input = world.part<Input>();
        InputDevice* headset = input.device(InputDevice::Head);
        (headset ? *headset : input.connect(InputDevice::Head, "headset")).set(Pose{{0, height, 0}});
        world.run(0.3, frame);
    }
    // Searches the current body at each call, so it also works after the body was replaced. The
    // part has to exist, as the result is dereferenced unchecked.
    template <class T> T& part() { return *body->inChildren<T>(true); }
    Vector3 place() { return body->position(); }

    GameWorld world;
    Ref<SceneObject> body;
    Vector2 left{0}, right{0};
    bool click = false;
    float frame = 1 / 72.0f;
};
}

TEST_F(Rig, WalksAtItsSpeedAndStopsAtWalls) {
    for (float length : {1 / 30.0f, 1 / 72.0f, 1 / 120.0f}) {
        frame = length;
        click = false;
        body->setPosition({0, 0, 0});
        walk({0, 1}, 1);
        EXPECT_NEAR(place().z, 1.25f, 0.05f);
        click = true;
        walk({0, 1}, 1);
        EXPECT_NEAR(place().z, 1.25f + 2.4f, 0.1f);
        click = false;
        // The wall's front is at 6 - 0.05 = 5.95. The body keeps 0.16 away from it, so it has to
        // stop at 5.79.
        SceneObject& wall = world.box("Wall", {0, 1, 6}, {20, 2, 0.1f});
        float last = place().z;
        // The sideways share of the stick makes the player push along the wall as well as into it.
        // Four seconds are ample for the 2.1 that are left at 1.25 a second.
        left = {0.3f, 1};
        for (int i = 0; i < 4 / length; ++i) {
            world.frame(length);
            // No frame may carry the player farther than walking speed allows, so a sudden push by
            // the wall or the floor fails here even if the final place is right.
            ASSERT_LT(place().z - last, 1.25f * length + 0.001f);
            ASSERT_LT(place().z, 5.95f - 0.16f + 0.001f);
            ASSERT_NEAR(place().y, 0, 0.03f) << "the player neither sinks into the floor nor climbs the wall";
            last = place().z;
        }
        left = Vector2(0);
        EXPECT_NEAR(last, 5.79f, 0.01f) << "the player slides along the wall";
        wall.destroyNow();
    }
}

TEST_F(Rig, ClimbsAStepJumpsAndFalls) {
    // The step's top is at 0.08 and it reaches from z = 1 to 3. The walk of 1.5 seconds ends on
    // it, at about 1.9.
    world.box("Step", {0, 0.04f, 2}, {2, 0.08f, 2});
    walk({0, 1}, 1.5);
    EXPECT_NEAR(place().y, 0.08f, 0.03f);
    float top = 0;
    part<SmoothLocomotion>().JumpInput = {ControllerBinding::AButton};
    int frames = 0;
    // The button is down for the first update only; the counter makes later updates release it
    // again.
    InputBridge::OnInputsUpdated->add([&] { InputBridge::Instance().AButton = frames++ == 0; });
    for (int i = 0; i < 100; ++i) {
        world.frame(frame);
        top = std::max(top, place().y - 0.08f);
    }
    // A jump that starts with speed v rises by v² / 2g: 9 / 19.62 = 0.46.
    EXPECT_NEAR(top, 3 * 3 / (2 * 9.81f), 0.08f);
    EXPECT_NEAR(place().y, 0.08f, 0.03f);
    walk({0, 1}, 2);
    EXPECT_NEAR(place().y, 0, 0.03f);
}

TEST_F(Rig, JumpsEquallyHighAtAnyFrameRateAlsoOntoALedge) {
    // The ledge starts at z = 2 and is 0.35 high. The two near starts are 0.35 and 0.25 in front
    // of it, so the player reaches it while in the air.
    world.box("Ledge", {0, 0.175f, 3}, {2, 0.35f, 2});
    auto& locomotion = part<SmoothLocomotion>();
    locomotion.JumpInput = {ControllerBinding::AButton};
    bool jumps = false;
    // The exchange hands out the press once and clears it, so each case gets one jump from a
    // single listener.
    InputBridge::OnInputsUpdated->add([&] { InputBridge::Instance().AButton = std::exchange(jumps, false); });
    for (float rate : {15.0f, 30.0f, 72.0f, 144.0f})
        for (float start : {-5.0f, 1.65f, 1.75f}) { // far from the ledge, and close to it
            frame = 1 / rate;
            body->setPosition({0, 0, start});
            world.run(0.3, frame);
            float ground = place().y, top = 0;
            jumps = true;
            left = {0, 1};
            for (float t = 0; t < 0.8f; t += frame) {
                world.frame(frame);
                top = std::max(top, place().y - ground);
            }
            left = Vector2(0);
            // The tight tolerance is what tests the frame rate. Adding gravity once a frame in the
            // plain way would miss the height by about v · dt / 2, which is 3 · 0.067 / 2 = 0.1 at
            // 15 frames a second.
            EXPECT_NEAR(top, locomotion.JumpForce * locomotion.JumpForce / (2 * 9.81f), start > 0 ? 0.05f : 0.01f)
                << rate << " " << start;
            EXPECT_NEAR(place().y - ground, start > 0 ? 0.35f : 0, 0.01f) << rate << " " << start;
        }
}

TEST_F(Rig, JumpsOntoTheSameLedgesAtAnyFrameRate) {
    // At 0.6, the couch is higher than the 0.46 of a jump. With the button held down, no start and
    // no frame rate may bring the player past its front at z = 2.
    world.box("Couch", {0, 0.3f, 3}, {2, 0.6f, 2});
    part<SmoothLocomotion>().JumpInput = {ControllerBinding::AButton};
    InputBridge::OnInputsUpdated->add([] { InputBridge::Instance().AButton = true; });
    for (float rate : {15.0f, 30.0f, 72.0f, 144.0f})
        for (float start : {1.0f, 1.3f, 1.6f, 1.8f}) {
            SCOPED_TRACE(format("{0} frames a second, from {1}", rate, start));
            frame = 1 / rate;
            body->setPosition({0, 0, start});
            walk({0, 1}, 3);
            EXPECT_LT(place().z, 2);
        }
}

TEST_F(Rig, StaysOnTheGroundWhenWalkingDownASlope) {
    SceneObject& ramp = world.box("Ramp", {0, 0, 5}, {4, 0.2f, 8});
    ramp.setEulerAngles({20, 0, 0});
    for (float length : {1 / 20.0f, 1 / 60.0f, 1 / 72.0f}) {
        frame = length;
        // The ramp descends along +z, so the player starts near its upper end. A local height of
        // 0.1 is the surface of the 0.2 thick box.
        body->setPosition(ramp.toWorld({0, 0.1f, -3}));
        world.run(0.5, frame);
        left = {0, 1};
        for (float t = 0; t < 2; t += length) {
            world.frame(length);
            // At 20 frames a second, a step of 0.06 forwards needs about 0.02 downwards on this
            // slope. Without following the ground, the player would float and land again and
            // again.
            ASSERT_TRUE(part<CharacterCapsule>().isGrounded()) << length << " after " << t;
        }
        left = Vector2(0);
        Vector3 before = place();
        EXPECT_NEAR(ramp.toLocal(before).y, 0.1f, 0.01f);
        // With the stick centred, the player must not slide down the slope.
        world.run(1, frame);
        EXPECT_LT(distance(place(), before), 0.001f);
    }
}

TEST_F(Rig, FallsFromALedgeAlsoAfterALongStep) {
    SceneObject& ledge = world.box("Ledge", {0, 1, 0}, {2, 2, 2});
    body->setPosition({0, 2, 0});
    world.run(0.5, frame);
    // The ledge ends at x = 1, so this puts the player in the air 2 above the floor.
    body->setPosition({4, 2, 0});
    world.frame(frame);
    // One frame of falling takes only millimetres. A lower place would mean that the player was
    // pulled to the floor instead of falling, which takes about 0.64 seconds.
    EXPECT_GT(place().y, 1.5f);
    world.run(1, frame);
    EXPECT_NEAR(place().y, 0, 0.03f);
    ledge.destroyNow();
}

TEST_F(Rig, FitsBelowATableOnlyWhenCrouchingAndStopsJumpsAtTheCeiling) {
    // The underside of the table is at 1.05 - 0.05 = 1, which is the limit for the eyes while the
    // player stands below it.
    SceneObject& table = world.box("Table", {0, 1.05f, 0}, {2, 0.1f, 2});
    float& height = part<HestanPlayerController>().ElevateCameraHeight;
    height = 0.8f;
    world.part<Input>().hasKeyboard = true;
    world.part<Input>().report(Key::PageUp, true);
    world.run(1, frame);
    EXPECT_LT(height, 1) << "keys must not lift the eyes through the table";
    // The key is still held. Once the table is out of the way, the same key has to lift the eyes.
    table.setPosition({0, 1.05f, 2});
    world.run(1, frame);
    EXPECT_GT(height, 1.5f);
    world.part<Input>().report(Key::PageUp, false);

    wearHeadset(0.8f);
    // 1.6 seconds at 1.25 lead to z = 2, the middle of the table, which reaches from 1 to 3.
    walk({0, 1}, 1.6);
    EXPECT_NEAR(place().z, 2, 0.1f);
    Vector3 below = place();
    wearHeadset(1.7f); // the real head passes through the table, but the body stays
    EXPECT_LT(distance(place(), below), 0.001f);
    // Standing up below the table must not trap the player: walking out is still possible, while
    // walking in again from outside is not.
    walk({0, 1}, 1.6);
    EXPECT_NEAR(place().z, 4, 0.1f);
    walk({0, 1}, 0.5);
    // Three seconds would lead far past the table. The body has to stop at its edge, at about 3 +
    // 0.16.
    walk({0, -1}, 3);
    EXPECT_GT(place().z, 3.1f) << "the player is too tall to fit below the table";
    table.setPosition({0, 2.03f, 4});
    part<SmoothLocomotion>().JumpInput = {ControllerBinding::AButton};
    int frames = 0;
    InputBridge::OnInputsUpdated->add([&] { InputBridge::Instance().AButton = frames++ == 0; });
    ASSERT_TRUE(world.runUntil([&] { return place().y > 0.08f; }, 0.2, frame));
    // A free jump at a speed of 3 lasts 6 / 9.81 = 0.61 seconds, so landing this early is possible
    // only if the upward speed was lost at the ceiling.
    EXPECT_TRUE(world.runUntil([&] { return place().y < 0; }, 0.35, frame)) << "the ceiling ends the jump";
}

TEST_F(Rig, MovesHandsAndHeldItemsAlong) {
    wearHeadset(1.7f);
    world.part<Input>().connect(InputDevice::LeftHand, "left").set(Pose{{-0.2f, 1.2f, 0.4f}});
    world.run(0.5, frame);
    HandPhysics& hand = *part<HestanPlayerController>().leftHandPhysics;
    Grabber& grabber = *hand.ThisGrabber;
    SceneObject& target = *body->descendant("LeftControllerAnchor");
    Grabbable& item = world.item("Item", target.toWorld({0, 0, 0.05f}), Vector3(0.04f));
    // The grip stays closed from here on, so the item can leave the hand only through a fault in
    // how it is carried.
    InputBridge::OnInputsUpdated->add([] { InputBridge::Instance().LeftGrip = 1; });
    ASSERT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
    world.run(0.5, frame);
    // The item's place relative to the controller's anchor is the reference for all later checks;
    // it must survive walks, turns and teleports.
    Vector3 held = target.toLocal(item.object().position());
    // Checks each frame and not just the end, since a hand that lags for one frame would catch up
    // unnoticed. A failed assertion leaves only this lambda, and the test goes on with the next
    // movement.
    auto expectItemsInHands = [&](const char* during, double seconds) {
        for (double t = 0; t < seconds; t += frame) {
            world.frame(frame);
            ASSERT_LT(distance(hand.object().position(), target.position()), 0.003f) << during << ' ' << 1 / frame;
            ASSERT_LT(distance(target.toLocal(item.object().position()), held), 0.01f) << during << ' ' << 1 / frame;
        }
    };
    for (float length : {1 / 20.0f, 1 / 60.0f, 1 / 72.0f}) {
        frame = length;
        left = {0, 1};
        expectItemsInHands("a walk", 0.5);
        left = {0, 0};
        right = {1, 0};
        part<PlayerRotation>().RotationType = RotationMechanic::Snap;
        expectItemsInHands("a snap turn", 0.05);
        // A snap turn moves the hand a long way in a single frame. That jump must not enter the
        // averaged speed that a release would give to the item.
        EXPECT_LT(engine::length(grabber.GetGrabberAveragedVelocity()), 1) << "an item released now would be thrown";
        expectItemsInHands("a snap turn", 0.15);
        part<PlayerRotation>().RotationType = RotationMechanic::Smooth;
        expectItemsInHands("a steady turn", 0.5);
        right = {0, 0};
        part<PlayerTeleport>().TeleportPlayer({3, 0, 3}, euler(0, 90, 0));
        expectItemsInHands("a teleport", 0.5);
        EXPECT_NEAR(place().x, 3, 0.01f);
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        expectItemsInHands("a teleport", 0.5);
    }
    EXPECT_TRUE(grabber.HoldingItem());

    // The teleport arc ignores the held item, and the stick sets the new direction.
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    item.object().get<BoxCollider>()->setSize(Vector3(0.3f));
    part<PlayerTeleport>().TeleportBeginTransform->setLocalPose({0, 0, -0.3f}, euler(35, 0, 0));
    // The stick points right while the arc points ahead: the player has to land in front, turned
    // by the stick's 90 degrees.
    walk({1, 0}, 0.2);
    world.run(0.5, frame);
    EXPECT_GT(place().z, 0.5f);
    EXPECT_NEAR(body->eulerAngles().y, 90, 1);
}

TEST_F(Rig, HandsFollowTheirControllersWhileThePlayerWalks) {
    wearHeadset(1.7f);
    InputDevice& controller = world.part<Input>().connect(InputDevice::LeftHand, "left");
    // One or two frames for each physics step.
    for (float length : {1 / 50.0f, 1 / 72.0f, 1 / 100.0f, 1 / 120.0f}) {
        frame = length;
        controller.set(Pose{{-0.2f, 1, 0.4f}});
        world.run(0.5, frame);
        SceneObject& hand = part<HestanPlayerController>().leftHandPhysics->object();
        left = {0, 1};
        for (float raised = 0; raised < 0.5f; raised += frame) { // at 1 m/s
            controller.set(Pose{{-0.2f, 1 + raised, 0.4f}});
            world.frame(frame);
            // Walking at 1.25 and rising at 1 move the anchor at about 1.6 a second, so 0.06
            // allows the hand to lag by less than 0.04 seconds.
            ASSERT_LT(distance(hand.position(), body->descendant("LeftControllerAnchor")->position()), 0.06f)
                << 1 / frame;
        }
        left = {0, 0};
    }
}

TEST_F(Rig, TeleportArcIgnoresThePlayersHands) {
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    body->descendant("TrackingSpace")->setLocalEulerAngles({35, 0, 0}); // the hands point where the player looks
    world.run(0.5, frame);
    walk({0, 1}, 0.2);
    world.run(0.5, frame);
    EXPECT_GT(place().z, 1);
}

TEST_F(Rig, BodyFollowsTheHeadWithoutMovingTheView) {
    SceneObject& eye = *body->descendant("CenterEyeAnchor");
    eye.setLocalPosition(eye.localPosition() + Vector3(0.3f, 0, 0));
    // Taken after the head has moved but before the body follows. The body then has to move below
    // the head while the view stays where it is.
    Vector3 seen = eye.position();
    world.frames(2, frame);
    EXPECT_NEAR(place().x, 0.3f, 0.002f);
    EXPECT_LT(distance(eye.position(), seen), 0.002f);
    world.box("Wall", {0.8f, 1, 0}, {0.1f, 2, 4});
    // The head ends at x = 1.1, beyond the wall whose face is at 0.75. The body may follow only up
    // to 0.16 before that face.
    eye.setLocalPosition(eye.localPosition() + Vector3(0.8f, 0, 0));
    world.frames(3, frame);
    EXPECT_NEAR(place().x, 0.75f - 0.16f, 0.01f);
}

TEST_F(Rig, StepsLiftThePlayerOnlyTemporarily) {
    world.box("Step", {0, 0.05f, 1}, {2, 0.1f, 0.5f});
    wearHeadset(1.6f);
    InputDevice& headset = *world.part<Input>().device(InputDevice::Head);
    SceneObject& eye = part<Camera>().object();
    float height = eye.position().y;
    for (int i = 0; i <= 150; ++i) {
        // The real head walks 0.013 a frame at a constant height. In frame 75 it is at 0.975,
        // above the step that reaches from 0.75 to 1.25; after the last frame it is past the step.
        headset.set(Pose{{0, 1.6f, float(i) * 0.013f}});
        world.frame(frame);
        if (i != 75) continue;
        EXPECT_NEAR(eye.position().y, height + 0.1f, 0.03f);
    }
    world.run(0.5, frame);
    EXPECT_NEAR(eye.position().y, height, 0.01f);
}

TEST_F(Rig, ClimbingKeepsTheGravityOfTheRoom) {
    auto& gravity = *body->inChildren<PlayerGravity>(true);
    gravity.Gravity = {0, -1.6f, 0}; // a room on the moon
    // Switching gravity off stores the current value, and switching it on brings that value back,
    // so a room's own gravity isn't replaced by a default.
    gravity.ToggleGravity(false);
    EXPECT_EQ(gravity.Gravity, Vector3{0});
    gravity.ToggleGravity(true);
    EXPECT_EQ(gravity.Gravity.y, -1.6f);
}

TEST_F(Rig, RidesOnAPlatform) {
    for (auto method : {MovingPlatformMethod::PositionDifference, MovingPlatformMethod::ParentToPlatform}) {
        // Each method starts with a free body, because one of them makes the player a child of the
        // platform.
        body->setParent(nullptr);
        body->setPosition({0, 1.2f, 0});
        SceneObject& platform = world.box("Platform", {0, 0.5f, 0}, {2, 0.2f, 2}, 1);
        platform.add<MovingPlatform>().MovementMethod = method;
        auto& mover = platform.add<MoveToWaypoint>();
        SceneObject& goal = world.create("Goal");
        goal.setPosition({0, 0.5f, 3});
        mover.Destination = goal.add<Waypoint>();
        mover.MoveInFixedUpdate = method == MovingPlatformMethod::PositionDifference;
        // The delay leaves 0.9 seconds in which the player drops onto the resting platform, whose
        // top is at 0.6, before the ride begins.
        mover.StartDelay = 1;
        world.run(0.9, frame);
        EXPECT_NEAR(place().y, 0.6f, 0.03f) << int(method);
        world.run(4, frame);
        EXPECT_NEAR(place().z, 3, 0.1f) << int(method);
        // About 1.9 to the side is enough to pass the platform's edge at x = 1. Leaving it also
        // has to undo the parenting.
        walk({1, 0}, 1.5);
        world.run(0.5, frame);
        EXPECT_NEAR(place().y, 0, 0.03f) << "the player walks off the platform and falls to the floor";
        EXPECT_FALSE(body->parent());
        platform.destroyNow();
        goal.destroyNow();
    }
}

TEST_F(Rig, StaysOnALiftAndSurvivesItsDestruction) {
    for (auto method : {MovingPlatformMethod::PositionDifference, MovingPlatformMethod::ParentToPlatform})
        for (float length : {1 / 20.0f, 1 / 60.0f, 1 / 72.0f}) {
            frame = length;
            body->setPosition({0, 0.62f, 0});
            SceneObject& lift = world.box("Lift", {0, 0.5f, 0}, {2, 0.2f, 2}, 1);
            lift.add<MovingPlatform>().MovementMethod = method;
            auto& mover = lift.add<MoveToWaypoint>();
            SceneObject &top = world.create("Top"), &ground = world.create("Ground");
            top.setPosition({1, 2.5f, 0});
            ground.setPosition({0, 0.5f, 0});
            mover.Destination = top.add<Waypoint>();
            // The waypoints form a chain: the lift rises sideways to the upper one and then
            // returns to the ground, so both directions are covered.
            top.get<Waypoint>()->Destination = ground.add<Waypoint>();
            mover.StartDelay = 0.5f;
            float highest = 0;
            for (double t = 0; t < 6; t += length) {
                world.frame(length);
                highest = std::max(highest, place().y);
                // The player's feet belong at the middle of the lift's top, 0.1 above its centre.
                // The check runs each frame, so a short hop or a slow drift fails as well.
                ASSERT_LT(distance(place(), lift.position() + Vector3(0, 0.1f, 0)), 0.05f)
                    << int(method) << ' ' << 1 / length << " after " << t;
            }
            EXPECT_GT(highest, 2.5f);
            // The player may be a child of the lift at this moment. It has to be let go before the
            // lift is destroyed, or it would be destroyed with it.
            lift.destroyNow();
            ASSERT_TRUE(body);
            world.run(0.7, frame);
            EXPECT_NEAR(place().y, 0, 0.03f);
        }
}

TEST_F(Rig, TurnsOnceForEachPushOfTheStick) {
    float start = body->eulerAngles().y;
    for (int push = 1; push <= 2; ++push) {
        // The stick is held for five frames but may turn the player only once, by 45 degrees. The
        // two frames at zero below arm the next turn.
        right = {0.8f, 0};
        world.frames(5, frame);
        EXPECT_NEAR(deltaAngle(start, body->eulerAngles().y), 45 * push, 0.1f);
        right = {0, 0};
        world.frames(2, frame);
    }
    float last = body->eulerAngles().y;
    for (float scale : {0.0f, 1.0f}) { // pushed in a pause menu, and still held when it closes
        world.clock.scale = scale;
        // The stick isn't centred between the two passes, so the second one sees an old push and
        // must not turn either.
        right = {0.8f, 0};
        world.frames(3, frame);
        EXPECT_NEAR(deltaAngle(last, body->eulerAngles().y), 0, 0.1f) << scale;
    }
    part<PlayerRotation>().RotationType = RotationMechanic::Smooth;
    start = body->eulerAngles().y;
    // A full push to the left turns by 40 degrees in one second.
    right = {-1, 0};
    world.run(1, frame);
    EXPECT_NEAR(deltaAngle(start, body->eulerAngles().y), -40, 1);
}

TEST_F(Rig, TeleportsOnlyToValidTargets) {
    // The second argument stores the choice in the settings, which the last line of this test
    // reads back.
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, true);
    EXPECT_FALSE(part<SmoothLocomotion>().isEnabled());
    PlayerTeleport& teleport = part<PlayerTeleport>();
    teleport.SimulationVelocity = 500; // makes the arc nearly straight
    SceneObject& aim = *teleport.TeleportBeginTransform;
    std::string events;
    PlayerTeleport::OnBeforeTeleportFade->add([&] { events += "fade "; });
    PlayerMovement::beforeTeleport->add([&] { events += "before "; });
    PlayerMovement::afterTeleport->add([&] { events += "after "; });

    SceneObject& target = world.box("Target", {0, 0.1f, 2}, {1, 0.2f, 1});
    Ref<TeleportDestination> aimedAt;
    // Puts the player back, aims for six frames, lets go and tells whether the player has moved.
    // From 1.4 high and 35 degrees down, a straight ray meets the target's top at 0.3 + 1.2 / 0.7
    // = 2.0, the middle of the target.
    auto aimAndGo = [&] {
        events.clear();
        body->setPosition({0, 0, 0});
        body->setEulerAngles({0, 0, 0});
        world.frames(3, frame);
        aim.setPose({0, 1.4f, 0.3f}, euler(35, 0, 0));
        left = {0, 1};
        world.frames(6, frame);
        // The destination is noted while the stick is still held, since it has to be known during
        // aiming and not just after landing.
        aimedAt = teleport.DestinationObject;
        left = {0, 0};
        world.run(0.5, frame);
        return length(Vector3(place().x, 0, place().z)) > 0.5f;
    };
    EXPECT_TRUE(aimAndGo());
    EXPECT_EQ(events, "fade before after ");
    EXPECT_NEAR(place().z, 2, 0.45f);
    EXPECT_NEAR(place().y, 0.2f, 0.03f);

    // A width of 0.25 is less than the player's own, so the middle of the target is hit but
    // doesn't offer enough ground.
    target.setLocalScale({0.25f, 1, 1});
    EXPECT_FALSE(aimAndGo()) << "half of the player would stand in the air";
    target.setLocalScale(Vector3(1));

    // The trigger fills the space from 0.2 to 0.6 right above the target. The arc has to pass
    // through it and land on the solid top.
    SceneObject& zone = world.box("Zone", {0, 0.4f, 2}, {1, 0.4f, 1});
    zone.get<BoxCollider>()->setTrigger(true);
    EXPECT_TRUE(aimAndGo());
    EXPECT_NEAR(place().y, 0.2f, 0.03f) << "the player would stand on an invisible trigger";
    zone.destroy();

    SceneObject& desk = world.create("Desk");
    desk.add<InvalidTeleportArea>();
    // The target itself carries no mark. Being below an invalid area in the hierarchy has to be
    // enough, and not even the fade may start.
    target.setParent(&desk);
    EXPECT_FALSE(aimAndGo());
    EXPECT_EQ(events, "");
    target.setParent(nullptr);
    SceneObject& ladder = world.create("Ladder");
    ladder.add<Grabbable>();
    target.setParent(&ladder);
    EXPECT_FALSE(aimAndGo()) << "the player would stand on a rung";
    target.setParent(nullptr);
    // At 61 degrees the surface is too steep to stand on.
    target.setEulerAngles({-61, 0, 0});
    EXPECT_FALSE(aimAndGo());
    target.setEulerAngles({0, 0, 0});
    SceneObject& spot = world.create("Spot");
    // The spot hangs 1 above the floor, yet the player has to end on the floor below it, with the
    // spot's rotation.
    spot.setPose({5, 1, 5}, euler(0, 90, 0));
    auto& destination = target.add<TeleportDestination>();
    destination.DestinationTransform = spot;
    destination.ForcePlayerRotation = true;
    int arrivals = 0;
    destination.OnPlayerTeleported.add([&] { ++arrivals; });
    EXPECT_TRUE(aimAndGo());
    EXPECT_LT(distance(place(), {5, 0, 5}), 0.05f);
    EXPECT_NEAR(body->eulerAngles().y, 90, 0.5f);
    EXPECT_EQ(aimedAt, &destination);
    EXPECT_EQ(teleport.DestinationObject, &destination);
    // A direct teleport has to forget the aimed destination; otherwise that destination would
    // report a second arrival.
    teleport.TeleportPlayer({1, 0, 1}, noRotation);
    world.run(0.5, frame);
    EXPECT_EQ(arrivals, 1) << "a teleport elsewhere doesn't count";
    EXPECT_FALSE(teleport.DestinationObject);
    EXPECT_EQ(world.settings->whole("LocomotionSelection", -1), 0);
}

TEST(Locomotion, StartsWithTheStoredType) {
    // -1 means that nothing is stored, which gives the same result as a stored 0.
    for (auto [stored, type] : {std::pair(-1, LocomotionType::Teleport),
                                {0, LocomotionType::Teleport},
                                {5, LocomotionType::SmoothLocomotion}}) {
        TestWorld world;
        if (stored >= 0) world.settings->set("LocomotionSelection", int64_t(stored));
        auto& manager = world.create("Rig").add<LocomotionManager>();
        // Set after the component is added but before the first frame, which is when the stored
        // type is read.
        manager.LoadLocomotionFromPrefs = true;
        world.frames(1);
        EXPECT_EQ(manager.SelectedLocomotion(), type) << stored;
    }
}

TEST_F(Rig, StandsStillAgainstTwoKnees) {
    // The gap between the spheres reaches from -0.05 to 0.06 and is too narrow for the player.
    // Being pushed from one knee to the other must not show as trembling, even though the gap
    // isn't centred.
    for (float x : {-0.12f, 0.13f}) {
        SceneObject& knee = world.create("Knee");
        knee.setPosition({x, 0.5f, 1});
        knee.add<SphereCollider>().setRadius(0.07f);
    }
    left = {0, 1};
    world.run(1, frame);
    for (int i = 0; i < 20; ++i) {
        Vector3 before = place();
        world.frame(frame);
        ASSERT_LT(distance(place(), before), 0.0002f);
    }
}

TEST_F(Rig, TeleportsBesidePeopleButNotIntoThem) {
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    PlayerTeleport& teleport = part<PlayerTeleport>();
    teleport.SimulationVelocity = 500;                                        // makes the arc nearly straight
    SceneObject& person = world.box("Person", {5, 0.5f, 2}, {0.2f, 1, 0.2f}); // as tall as a seated patient
    person.setLayer(Layers::number("Ragdoll"));
    // Aims at the same place each time and moves only the person sideways, so the result depends
    // on that distance alone.
    auto lands = [&](float beside) {
        body->setPose(Vector3(0), noRotation);
        person.setPosition({beside, 0.5f, 2.14f});
        world.frames(3, frame);
        teleport.TeleportBeginTransform->setPose({0, 1.4f, 0.3f}, euler(35, 0, 0));
        walk({0, 1}, 0.1);
        world.run(0.5, frame);
        return place().z > 1;
    };
    EXPECT_TRUE(lands(5));
    float where = place().z;
    EXPECT_NEAR(where, 2.14f, 0.05f) << "the player must land where the next cases put the person";
    EXPECT_FALSE(lands(0));
    // The person is 0.2 wide and the body needs about 0.16 to its side. At 0.2 only 0.1 is free,
    // which is too little; at 0.4 it is 0.3.
    EXPECT_FALSE(lands(0.2f)) << "the arc passes the person, but the player's shoulders don't";
    EXPECT_TRUE(lands(0.4f));
}

TEST_F(Rig, DoesNotTeleportWhenTheHandReachesThroughAWall) {
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    PlayerTeleport& teleport = part<PlayerTeleport>();
    teleport.SimulationVelocity = 500; // makes the arc nearly straight
    // The wall lies between the body and the hand at z = 0.7, so the arc starts behind it and
    // doesn't touch it. The way from the player to the hand has to be checked as well.
    SceneObject& wall = world.box("Wall", {0, 1.5f, 0.5f}, {4, 3, 0.1f});
    // The pass without the wall proves that the same aim is valid. It comes second because a
    // refused teleport leaves the player at the start.
    for (bool isThere : {true, false}) {
        wall.setActive(isThere);
        world.frames(3, frame);
        teleport.TeleportBeginTransform->setPose({0, 1.4f, 0.7f}, euler(35, 0, 0));
        walk({0, 1}, 0.1);
        world.run(0.5, frame);
        EXPECT_EQ(place().z > 1, !isThere) << place().z;
    }
}

TEST_F(Rig, DoesNotTeleportAfterTheStickWasPushedInAPauseMenu) {
    wearHeadset(1.7f); // without a headset, the stick walks too
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    part<PlayerTeleport>().TeleportBeginTransform->setPose({0, 1.4f, 0.3f}, euler(35, 0, 0));
    for (float scale : {0.0f, 1.0f}) {
        world.clock.scale = scale;
        walk({0, 1}, 0.2);
        // The stick was centred after the last frame, so the state read here is still that of the
        // push.
        EXPECT_EQ(part<PlayerTeleport>().AimingTeleport(), scale > 0);
        world.frames(3, frame);
        // Time runs again only after the release. A push remembered from the pause would start a
        // teleport now.
        world.clock.scale = 1;
        world.run(0.5, frame);
        EXPECT_EQ(place().z > 1, scale > 0) << place().z;
    }
}

TEST_F(Rig, TeleportArcIsAsLongInSlowMotion) {
    wearHeadset(1.7f); // without a headset, the stick walks too
    part<LocomotionManager>().ChangeLocomotion(LocomotionType::Teleport, false);
    PlayerTeleport& teleport = part<PlayerTeleport>();
    // The usual speed and a flat angle give a curved arc, so its end would shift if gravity were
    // applied over scaled time but speed over real time.
    teleport.TeleportBeginTransform->setPose({0, 1.4f, 0.3f}, euler(10, 0, 0));
    left = {0, 1};
    world.frames(6, frame);
    Vector3 usual = teleport.TeleportMarker->position();
    EXPECT_GT(usual.z, 2);
    world.clock.scale = 0.5f; // like items that slow down time
    // The physics step shrinks together with the time scale, so the number of steps in a real
    // second stays the same.
    world.clock.step *= 0.5f;
    world.frames(6, frame);
    EXPECT_LT(distance(teleport.TeleportMarker->position(), usual), 0.02f);
}

TEST_F(Rig, AimActionStartsAtThreeQuartersAndEndsAtAQuarter) {
    part<LocomotionManager>().ChangeLocomotionType(LocomotionType::Teleport);
    PlayerTeleport& teleport = part<PlayerTeleport>();
    // Without a control type, the action alone starts and ends the aiming.
    teleport.ControlType = TeleportControls::None;
    teleport.InitiateTeleportAction = make<InputAction>("aim", "<XRController>{LeftHand}/{primary2DAxis}", true);
    teleport.InitiateTeleportAction->enable();
    InputDevice& stick = world.part<Input>().connect(InputDevice::LeftHand, "left");
    // The order matters: 0.3 keeps an aim that has begun but doesn't begin one. The gap between
    // both limits stops a trembling thumb from switching the aim on and off.
    for (auto [out, aims] : {std::pair(0.74f, false), {0.75f, true}, {0.3f, true}, {0.2f, false}, {0.3f, false}}) {
        stick.set(Control::Primary2DAxis, Vector2(0, out));
        world.frames(2, frame);
        EXPECT_EQ(teleport.AimingTeleport(), aims) << out;
    }
}

TEST_F(Rig, DoorsCanTeleportThePlayer) {
    SceneObject& door = world.box("Door", {0, 1, 1}, {1, 2, 0.2f});
    door.get<BoxCollider>()->setTrigger(true);
    SceneObject& goal = world.create("Goal");
    goal.setPose({5, 0, 5}, euler(0, 90, 0));
    door.add<TeleportPlayerOnEnter>().TeleportDestination = goal;
    // An unusual value, so that restoring a fixed default instead of the previous speed would be
    // noticed.
    part<ScreenFader>().FadeInSpeed = 10;
    // The trigger begins at z = 0.9 and the walk covers up to 1.1, enough to enter it.
    walk({0, 1}, 0.9);
    world.run(0.5, frame);
    EXPECT_LT(length(Vector3(place().x - 5, 0, place().z - 5)), 0.3f);
    EXPECT_NEAR(body->eulerAngles().y, 90, 0.5f);
    EXPECT_EQ(part<ScreenFader>().FadeInSpeed, 10) << "the door must restore the fade speed";
}

TEST_F(Rig, ScriptsCanReplaceMovementMethods) {
    Vm vm;
    // The third replacement stands for a routine that runs over time, so it returns a function
    // instead of acting at once. The checks after the run show that the replaced bodies had no
    // effect: movement stays on and the player stays in place.
    vm.run(R"(calls = ""
        hotfix(Hestan.HestanPlayerController, "OnClimbingChange", function() calls = calls .. "climbing " end)
        hotfix(Hestan.SmoothLocomotion, "DisableMovement", function() calls = calls .. "walk " end)
        hotfix(Hestan.PlayerTeleport, "doTeleport", function(_, place) return function() calls = calls .. place.x end end))");
    part<HestanPlayerController>().OnClimbingChange();
    part<SmoothLocomotion>().DisableMovement();
    part<PlayerTeleport>().TeleportPlayer({3, 0, 0}, noRotation);
    world.run(0.5, frame);
    EXPECT_EQ(vm.global("calls").text(), "climbing walk 3.0");
    EXPECT_TRUE(part<SmoothLocomotion>().UpdateMovement);
    EXPECT_NEAR(place().x, 0, 0.01f);
}

TEST_F(Rig, SteersInTheAirAsMuchAsIsAllowed) {
    auto& locomotion = part<SmoothLocomotion>();
    for (auto [mayMove, speed] : {std::pair{true, 1.0f}, {true, 0.3f}, {false, 1.0f}}) {
        locomotion.AirControl = mayMove;
        locomotion.AirControlSpeed = speed;
        // From a height of 50, half a second of falling takes only about 1.2, so the player is in
        // the air during the whole walk.
        body->setPosition({0, 50, 0});
        world.frames(3, frame);
        float start = place().z;
        walk({0, 1}, 0.5);
        // With full control, 0.5 seconds at 1.25 give 0.63; a factor of 0.3 leaves 0.19.
        EXPECT_NEAR(place().z - start, mayMove ? 0.5f * locomotion.WalkSpeed * speed : 0, 0.05f) << speed;
    }
}

TEST_F(Rig, WalksAndJumpsAsARigidBody) {
    for (float length : {1 / 30.0f, 1 / 72.0f}) {
        frame = length;
        body->destroyNow();
        // A new body in each pass also drops the settings changed below, such as the fall limit.
        body = rigidPlayer()->instantiate(world);
        world.run(0.5, frame);
        EXPECT_NEAR(place().y, 0, 0.01f);
        walk({0, 1}, 1);
        EXPECT_NEAR(place().z, 1.1f, 0.15f);
        click = true;
        walk({0, 1}, 1);
        click = false;
        EXPECT_NEAR(place().z, 1.1f + 2.3f, 0.2f);
        float top = 0;
        part<SmoothLocomotion>().JumpInput = {ControllerBinding::AButton};
        // The counter lives in the lambda, because the listener stays registered after this pass
        // has ended.
        InputBridge::OnInputsUpdated->add([frames = 0]() mutable { InputBridge::Instance().AButton = frames++ < 3; });
        for (float t = 0; t < 1.5f; t += length) {
            world.frame(length);
            top = std::max(top, place().y);
        }
        EXPECT_NEAR(top, 0.4f, 0.1f) << "the player jumps once, however long the button is held";
        part<SmoothLocomotion>().MaxVerticalVelocity = 2;
        body->setPosition(place() + Vector3(0, 3, 0));
        world.run(1, frame);
        // The fall reaches its limit of 2 after 0.2 seconds and 0.2 of height, then loses 1.6 in
        // the other 0.8 seconds: 3 - 1.8 = 1.2.
        EXPECT_NEAR(place().y, 1.2f, 0.25f) << "the speed of a fall is limited";
        world.run(1, frame);

        InputDevice& headset = world.part<Input>().connect(InputDevice::Head, "headset");
        headset.set(Pose{{0, 1.7f, 0}});
        world.run(0.1, frame);
        // Looking to the right turns the stick's forward direction to +x, so the distance is
        // measured along x from here on.
        headset.set(Pose{{0, 1.7f, 0}, euler(0, 90, 0)});
        world.run(0.5, frame);
        Vector3 start = place();
        walk({0, 1}, 1);
        EXPECT_NEAR(place().x - start.x, 1.1f, 0.15f) << "the player walks where the head looks";
        world.run(0.5, frame);
        start = place();
        // The wall's face is 0.45 ahead, while the headset jumps to 0.9, well beyond it.
        SceneObject& wall = world.box("Wall", start + Vector3(0.5f, 1, 0), {0.1f, 2, 4});
        headset.set(Pose{{0.9f, 1.7f, 0}, euler(0, 90, 0)});
        for (int i = 0; i < 30; ++i) {
            world.frame(length);
            ASSERT_LT(place().x - start.x, 0.36f) << "the head may enter a wall, but the body stays in front of it";
        }
        wall.destroyNow();
        // The next pass begins without a headset again and connects its own.
        world.part<Input>().disconnect(headset);
    }
}

TEST_F(Rig, StaysWithinItsBounds) {
    SceneObject& area = world.create("Area");
    auto& bound = area.add<Plastrel_MonoBoxBound>();
    part<SmoothLocomotion>().BoxBound = bound;
    walk({0, 1}, 1);
    EXPECT_NEAR(place().z, 1.25f, 0.05f) << "an unassigned bound has no effect";
    // A box of size 4 around the origin ends at z = 2, where the player has to stop even though
    // the stick pushes on.
    bound.BoxBound = make<BoxBound>(Vector3(0), Vector3(4));
    walk({0.5f, 1}, 3);
    EXPECT_NEAR(place().z, 2, 0.01f);

    wearHeadset(1.7f);
    SceneObject& eye = *world.find("CenterEyeAnchor");
    for (float ahead = 0; ahead < 1; ahead += frame) {
        float before = eye.position().z;
        world.part<Input>().device(InputDevice::Head)->set(Pose{{0, 1.7f, ahead}});
        world.frame(frame);
        // The head moves about 0.014 a frame. The view has to follow it smoothly while the body is
        // held back at the bound.
        ASSERT_LT(std::abs(eye.position().z - before), 0.02f) << "the view jumps when the player steps out of bounds";
        ASSERT_NEAR(place().z, 2, 0.01f);
    }
}

TEST_F(Rig, PhonePlayersWalkLookAndGripWithTheirFingers) {
    setScreenSize(1280, 720);
    Input& input = world.part<Input>();
    input.readsTouches = true;
    EventSystem::require();
    world.part<Platform>().kind = DeviceKind::Handheld;
    Vm vm;
    // Turns a module's dotted name into a path below the scripts folder, so require finds the
    // scripts the game itself uses.
    vm.loader = [](std::string& name) {
        return files::tryReadText(SOURCE_FOLDER "/content/scripts/" + replaceAll(name, ".", "/") + ".lua");
    };
    // The script expects timers in the global app, so empty ones stand in. It is entered twice, so
    // the checks below also cover a repeated entry.
    vm.run(
        "app = {timers = {after = function() end, cancel = function() end}} local phone = require('gameplay.screen.phone') phone:enter() phone:enter()");
    world.frames(3, frame);
    input.report(1, TouchPhase::Began, {180, 170});
    world.frames(2, frame);
    input.report(1, TouchPhase::Moved, {180, 300});
    world.run(1, frame);
    EXPECT_NEAR(place().z, 1.25f, 0.1f);
    input.report(2, TouchPhase::Began, {640, 500}); // the other thumb, while the first one still walks
    world.frames(2, frame);
    // The second finger travels 190 pixels in small steps and has to turn the player while the
    // first finger keeps its own role.
    for (int i = 0; i < 20; ++i) {
        input.report(2, TouchPhase::Moved, {640 + i * 10, 500});
        world.frames(1, frame);
    }
    input.report(2, TouchPhase::Ended, {830, 500});
    EXPECT_GT(deltaAngle(0, body->eulerAngles().y), 10);
    input.report(1, TouchPhase::Ended, {180, 300});
    world.frames(2, frame);
    input.report(3, TouchPhase::Began, {1130, 150});
    world.frames(2, frame);
    input.report(3, TouchPhase::Ended, {1130, 150});
    world.frames(3, frame);
    // The finger is already lifted, so a single tap has to keep the right hand closed, and the
    // left one must stay open.
    EXPECT_EQ(InputBridge::Instance().RightGrip, 1);
    EXPECT_EQ(InputBridge::Instance().LeftGrip, 0);
}
