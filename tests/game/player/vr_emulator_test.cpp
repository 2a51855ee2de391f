/*
 * Checks how mouse, keys, gamepad and fingers stand in for a headset and controllers, and how they
 * give way to real devices. The fixture builds a small rig by hand; each test reports input,
 * advances the world by some frames, and reads the rig, the grip values of InputBridge or the
 * cursor state. Input takes effect only when frames run, so reports, frames and checks must stay
 * in this order. The last test covers XRTrackedPoseDriver alone, without the emulator.
 */
#include "game/player/vr_emulator.h"

#include "engine/ui/controls.h"
#include "game/controls/dot_pointer.h"
#include "game/controls/input_bridge.h"
#include "game/player/tracked_pose.h"
#include "game/ranks.h"
#include "game/touch/mobile_input_manager.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Hestan;

struct VREmulatorTest : testing::Test {
    VREmulatorTest() {
        world.setRanks(gameRanks());
        input.readsTouches = true;
        bridge.InputSource = XRInputSource::ActionInput;
        world.create("RightControllerAnchor", &space);
        world.create("LeftControllerAnchor", &space);
        eye.add<XRTrackedPoseDriver>();
        // The callback fills in the emulator's fields, so it is configured before add() returns.
        // The grip, look and up actions are bound to the left button, the right button and E,
        // which the tests press.
        emulator = static_cast<VREmulator*>(&rig.add(classOf<VREmulator>(), [&](Component& made) {
            auto& emulator = static_cast<VREmulator&>(made);
            emulator.player = body;
            emulator.EditorOnly = false;
            emulator.RightGripAction = make<InputAction>("grip", "<Mouse>/leftButton", true);
            emulator.LockCameraAction = make<InputAction>("look", "<Mouse>/rightButton", true);
            emulator.PlayerUpAction = make<InputAction>("up", "<Keyboard>/e", true);
            for (auto& action : {emulator.RightGripAction, emulator.LockCameraAction, emulator.PlayerUpAction})
                action->enable();
        }));
    }
    // Measured from 0, so the result is signed: 350 degrees reads as -10. Yaw is on the whole rig,
    // but pitch only on the tracking space. A positive pitch looks down.
    float yaw() { return deltaAngle(0, rig.localEulerAngles().y); }
    float pitch() { return deltaAngle(0, space.localEulerAngles().x); }

    // Members are initialised in this order, so the world must come first and parents before their
    // children. The emulator is set later, in the constructor's body.
    TestWorld world;
    Input& input = world.part<Input>();
    SceneObject& rig = world.create("PlayerController");
    InputBridge& bridge = rig.add<InputBridge>();
    HestanPlayerController& body = rig.add<HestanPlayerController>();
    SceneObject& cameraRig = world.create("CameraRig", &rig);
    SceneObject& space = world.create("TrackingSpace", &cameraRig);
    SceneObject& eye = world.create("CenterEyeAnchor", &space);
    Ref<VREmulator> emulator;
};

TEST_F(VREmulatorTest, ButtonPressesAndReleasesTheGripOnce) {
    std::string events;
    // Gives one letter per frame: D for pressed, U for released, - for held, . for nothing. Down
    // is asked first because the grip is above 0 in that frame too.
    auto play = [&](int frames) {
        events.clear();
        for (int i = 0; i < frames; ++i) {
            world.frames(1);
            events += bridge.RightGripDown ? 'D' : bridge.RightGripUp ? 'U' : bridge.RightGrip > 0 ? '-' : '.';
        }
        return events;
    };
    input.report(MouseButton::Left, true);
    EXPECT_EQ(play(3), "D--");
    input.report(MouseButton::Left, false);
    EXPECT_EQ(play(2), "U.");
    // Doesn't override a real controller.
    InputDevice& hand = input.connect(InputDevice::RightHand, "right");
    hand.set(Pose{{0, 1, 0}});
    hand.set(Control::Grip, 0.5f);
    EXPECT_EQ(play(2), "D-");
    // The left button is up now, which mustn't reset the controller's grip to 0.
    EXPECT_FLOAT_EQ(bridge.RightGrip, 0.5f);
}

TEST_F(VREmulatorTest, ClicksOnPanelsDoNotGrip) {
    EventSystem::require();
    SceneObject& panel = world.create("Panel");
    panel.add<Canvas>().renderMode = CanvasMode::Overlay;
    panel.add<GraphicRaycaster>();
    SceneObject& button = world.create("Button", &panel);
    button.getOrAdd<Rectangle>().setSizeDelta({100, 100});
    button.add<Image>();
    button.add<Button>();
    auto gripsAt = [&](Vector2 place) {
        input.moveMouse(place);
        // The pointer rests at its new place for two frames before the press, so the panel under
        // it can be noticed first.
        world.frames(2);
        input.report(MouseButton::Left, true);
        bool grips = false;
        for (int i = 0; i < 3; ++i) {
            world.frames(1);
            grips |= bridge.RightGrip > 0;
        }
        // Released for two frames, so that the next call starts without a grip.
        input.report(MouseButton::Left, false);
        world.frames(2);
        return grips;
    };
    // The button covers 100 x 100 pixels around the middle of the screen; {5, 5} is a corner
    // outside it.
    EXPECT_FALSE(gripsAt(screenSize() * 0.5f));
    EXPECT_TRUE(gripsAt({5, 5}));
}

TEST_F(VREmulatorTest, MouseLooksAroundFromEyeHeight) {
    world.frames(1);
    EXPECT_NEAR(eye.position().y, 1.8f, 1e-4);
    input.moveMouse({0, 0}, {50, 50});
    world.frames(1);
    EXPECT_EQ(yaw(), 0); // turns only while the right button is held
    input.report(MouseButton::Right, true);
    // The second argument is the movement: 100 to the side gives 10 degrees, so 0.1 degrees per
    // unit.
    input.moveMouse({0, 0}, {100, 50});
    world.frames(1);
    EXPECT_NEAR(yaw(), 10, 1e-3);
    EXPECT_GT(eye.forward().y, 0.05f); // moving the mouse forward looks up
    EXPECT_TRUE(input.locksCursor && !input.showsCursor);
    // Far more than is needed to look straight up; the view must stop there instead of tipping
    // over backwards.
    input.moveMouse({0, 0}, {0, 5000});
    world.frames(1);
    EXPECT_NEAR(pitch(), -90, 0.1f);
    input.report(MouseButton::Right, false);
    input.report(Key::E, true);
    world.run(5);
    EXPECT_NEAR(eye.position().y, 5, 1e-3); // the upper limit
    EXPECT_FALSE(input.locksCursor);

    // E is still held here, so the headset must win over the emulated height.
    InputDevice& headset = input.connect(InputDevice::Head, "headset");
    headset.set(Pose{{0, 1.6f, 0}});
    world.frames(2);
    EXPECT_NEAR(eye.position().y, 1.6f, 1e-4); // the real head's height, and the tilt is gone
    EXPECT_NEAR(eye.up().y, 1, 1e-4);
    EXPECT_FALSE(body.ElevateCameraIfNoHMDPresent);
}

TEST_F(VREmulatorTest, TheDotOfAGameControllerReplacesTheCursor) {
    auto& dot = EventSystem::require().object().add<DotPointer>();
    for (bool isUsed : {true, false, true}) {
        for (int frame = 0; frame < 4; ++frame) {
            // The dot must be pointed anew before each frame to count as used. The sequence used,
            // unused, used checks that the cursor comes back and can be hidden again.
            if (isUsed) dot.Point({100, 100}, false);
            world.frames(1);
        }
        EXPECT_EQ(input.showsCursor, !isUsed);
    }
}

TEST_F(VREmulatorTest, GamepadStickAndArrowKeysLookUpAndDown) {
    // Comes first in the list of pads, and mustn't keep the second one from being heard.
    input.connect(InputDevice::GameController, "unused pad");
    InputDevice& pad = input.connect(InputDevice::GameController, "pad");
    world.frames(1);
    pad.set(Control::RightStick, Vector2(0, -1));
    // Half a second at 45 degrees means 90 degrees per second, or 1.25 per frame. The tolerance of
    // 3 thus allows for about two frames.
    world.run(0.5, 1 / 72.0f);
    EXPECT_NEAR(pitch(), 45, 3); // down, as at a tray
    input.disconnect(pad);
    // Without the pad the view must neither turn on nor swing back.
    world.run(0.5, 1 / 72.0f);
    EXPECT_NEAR(pitch(), 45, 3);
    input.report(Key::UpArrow, true);
    world.run(0.25, 1 / 72.0f);
    EXPECT_NEAR(pitch(), 22.5f, 3);
    input.report(Key::UpArrow, false);
    input.report(Key::DownArrow, true);
    world.run(0.25, 1 / 72.0f);
    EXPECT_NEAR(pitch(), 45, 3);
}

TEST_F(VREmulatorTest, ReturnsToDeskPoseAfterTheHeadsetWasTakenOff) {
    // The controller's anchor is moved below a tracked one, so the hand follows the real
    // controller while there is one.
    SceneObject &hand = *space.child("RightControllerAnchor"), &anchor = world.create("RightHandAnchor", &space);
    anchor.add<XRTrackedPoseDriver>().Device = TrackableXRDevice::RightController;
    hand.setParent(&anchor, false);
    world.frames(2);
    // The desk pose to return to: the eye's height and the hand's offset from the eye, taken
    // before a headset was connected.
    float height = eye.position().y;
    Vector3 before = hand.position() - eye.position();
    // The rounds share one world, so each also checks that a headset can be connected again after
    // the return to the desk.
    for (bool callsSwitch : {false, false, true}) {
        InputDevice &headset = input.connect(InputDevice::Head, "headset"),
                    &controller = input.connect(InputDevice::RightHand, "right");
        headset.set(Pose{{0.5f, 1.5f, 0}});
        controller.set(Pose{{0.3f, 1, 0.4f}});
        world.frames(3);
        EXPECT_LT(distance(hand.position(), space.toWorld({0.3f, 1, 0.4f})), 1e-4f)
            << "the hand isn't at the controller";
        Vector3 seen = eye.position();
        input.disconnect(headset);
        input.disconnect(controller);
        world.frames(3);
        EXPECT_LT(distance(eye.position(), seen), 1e-4f) << "the view waits, because the headset may come back";
        if (callsSwitch) emulator->switchToDesktop(); // as after a recording with a headset
        else input.report(Key::H, true);              // the first key has the same effect
        world.frames(2);
        input.report(Key::H, false);
        // Only the height goes back to that of the desk; the player stays at the place where the
        // headset left them.
        EXPECT_LT(distance(eye.position(), {seen.x, height, seen.z}), 1e-3f)
            << eye.position().y << " m above the floor";
        EXPECT_LT(distance(hand.position() - eye.position(), before), 1e-3f);
    }

    // The patient is right in front of the player. Hands that appeared in their chest would knock them over.
    SceneObject& patient = world.create("Patient");
    patient.setLayer(Layers::number("Ragdoll"));
    patient.add<CapsuleCollider>().setHeight(4);
    InputDevice& headset = input.connect(InputDevice::Head, "headset");
    headset.set(Pose{{0.5f, 1.5f, 0}});
    world.frames(3);
    // Put in place while the headset is still connected, so the patient is already there when the
    // hands return to the desk pose.
    patient.setPosition(eye.position() + forward * 0.3f);
    input.disconnect(headset);
    world.frames(3);
    emulator->switchToDesktop();
    world.frames(2);
    // Multiplying by (1, 0, 1) removes the height, so this is the distance across the floor.
    EXPECT_GT(distance(hand.position() * Vector3(1, 0, 1), patient.position() * Vector3(1, 0, 1)), 0.6f);
}

TEST_F(VREmulatorTest, UprightPhonesHaveAWideEnoughView) {
    auto& camera = eye.add<Camera>();
    // Half the view's width in metres, 1 m ahead
    auto halfWidth = [&] { return std::tan(camera.fieldOfView * toRadians / 2) * camera.aspect(); };
    setScreenSize(1280, 720);
    world.frames(1);
    EXPECT_NEAR(camera.fieldOfView, 60, 1e-3f);
    setScreenSize(720, 1280);
    world.frames(1);
    float usual = halfWidth();
    // With 60 degrees the upright view would reach only tan(30) * 720 / 1280 = 0.32 m to each
    // side, so the angle must have been widened.
    EXPECT_GT(usual, 0.45f);
    camera.fieldOfView = 20; // as if a script zoomed in
    world.frames(2);
    EXPECT_LT(halfWidth(), usual / 2);
    setScreenSize(1280, 720);
    world.frames(1);
    // The script's 20 degrees must come back exactly, not the 60 from before or a value widened
    // for the upright screen.
    EXPECT_NEAR(camera.fieldOfView, 20, 1e-3f);
}

TEST_F(VREmulatorTest, DraggingAFingerOverTheWorldTurnsThePlayer) {
    auto& fingers = world.create("Touch").add<Palmvane::MobileInputManager>();
    // A threshold of 1 pixel lets the first movement count as a drag.
    fingers.SetDragThreshold(1);
    world.run(0.2); // until the emulator listens to touches
    input.report(1, TouchPhase::Began, {400, 300});
    world.frames(1);
    input.report(1, TouchPhase::Moved, {440, 300});
    world.frames(1);
    EXPECT_NEAR(yaw(), 3.5f, 0.01f);
    float before = yaw();
    input.report(1, TouchPhase::Moved, {540, 300});
    world.frames(1);
    // At 0.25 degrees per pixel, the rate that the frame rate test below expects, these 100 pixels
    // would be 25 degrees at once.
    EXPECT_NEAR(yaw() - before, 3.75f, 0.01f); // the speed limit
    // A second finger, for example on the joystick, doesn't turn the player.
    input.report(2, TouchPhase::Began, {100, 100});
    // What is left of the first finger's turn runs out during this second, so it isn't blamed on
    // the second finger.
    world.run(1);
    before = yaw();
    input.report(2, TouchPhase::Moved, {200, 100});
    world.frames(3);
    EXPECT_NEAR(yaw(), before, 0.01f);
    input.report(1, TouchPhase::Ended, {540, 300});
    world.run(1);
    EXPECT_TRUE(input.showsCursor);

    // After being disabled during a drag, the emulator still reacts to the next one.
    input.report(1, TouchPhase::Began, {400, 300});
    world.frames(1);
    input.report(1, TouchPhase::Moved, {440, 300});
    world.frames(1);
    emulator->setEnabled(false);
    // Checked without a frame in between: disabling must give the cursor back by itself.
    EXPECT_TRUE(input.showsCursor);
    // The finger is lifted while the emulator is disabled, so the emulator must not depend on
    // hearing the end of the drag.
    input.report(1, TouchPhase::Ended, {440, 300});
    world.run(0.2);
    emulator->setEnabled(true);
    world.run(0.2);
    before = yaw();
    input.report(3, TouchPhase::Began, {400, 300});
    world.frames(1);
    input.report(3, TouchPhase::Moved, {440, 300});
    world.frames(1);
    EXPECT_NEAR(yaw() - before, 3.5f, 0.01f);
}

TEST_F(VREmulatorTest, FingerTurnsTheViewEvenlyAtEveryFrameRate) {
    auto& fingers = world.create("Touch").add<Palmvane::MobileInputManager>();
    fingers.SetDragThreshold(1);
    world.run(0.2);
    for (int rate : {30, 60, 72, 90, 120, 240}) {
        // The finger moves 240 pixels per second at each rate. At 60 frames per second that is 4
        // pixels, so 1 degree, per frame.
        float length = 1.0f / float(rate), x = 100, step = 240 * length; // pixels per frame
        input.report(rate, TouchPhase::Began, {x, 300});
        world.frame(length);
        float slowest = 1e9f, fastest = 0, last = 0;
        for (int i = 0; i < rate; ++i) {
            input.report(rate, TouchPhase::Moved, {x += step, 300});
            world.frame(length);
            // `last` starts at 0 although the player is still turned from the previous rate. The
            // wrong first difference does no harm, because the first half of the frames is
            // skipped.
            float turned = deltaAngle(last, yaw());
            last = yaw();
            if (i < rate / 2) continue; // the speed is constant from here on
            slowest = std::min(slowest, turned);
            fastest = std::max(fastest, turned);
        }
        EXPECT_NEAR(slowest, step * 0.25f, 0.02f * step) << rate;
        EXPECT_NEAR(fastest, step * 0.25f, 0.02f * step) << rate;
        input.report(rate, TouchPhase::Ended, {x, 300});
        world.run(1);
    }
}

TEST_F(VREmulatorTest, FingerTurnsTheViewAfterTheInputWasCleared) {
    auto& fingers = world.create("Touch").add<Palmvane::MobileInputManager>();
    world.run(0.2);
    // Moves the finger 100 pixels in five steps and returns the degrees turned. It doesn't lift
    // the finger, so the input can be cleared during the drag.
    auto drag = [&](int finger) {
        float before = yaw();
        input.report(finger, TouchPhase::Began, {400, 300});
        world.frames(1);
        for (int i = 1; i <= 5; ++i) {
            input.report(finger, TouchPhase::Moved, {400 + 20.0f * float(i), 300});
            world.frames(1);
        }
        return yaw() - before;
    };
    EXPECT_GT(drag(1), 5);
    fingers.ClearInputState(); // in the middle of the drag
    // Finger 1 was never reported as lifted, yet a new finger must be able to turn the view.
    EXPECT_GT(drag(2), 5);
    input.report(1, TouchPhase::Ended, {500, 300});
    input.report(2, TouchPhase::Ended, {500, 300});
    world.run(1);
    EXPECT_GT(drag(3), 5);
}

// Checks that a pose is taken over exactly, without smoothing, and that the last one is kept both
// when tracking is lost and when the device is gone. A headset connected later takes over again.
TEST(TrackedPose, FollowsTheHeadsetInTheSameFrameAndStaysWhenItIsUnplugged) {
    TestWorld world;
    world.setRanks(gameRanks());
    Input& input = world.part<Input>();
    SceneObject& head = world.create("Head");
    head.setLocalPosition({0, 1, 0});
    head.add<XRTrackedPoseDriver>();
    world.frames(1);
    EXPECT_EQ(head.localPosition(), Vector3(0, 1, 0)); // no headset yet
    InputDevice& headset = input.connect(InputDevice::Head, "headset");
    headset.set(Pose{{0.5f, 1.7f, 0}, euler(0, 30, 0)});
    world.frames(1);
    EXPECT_EQ(head.localPosition(), Vector3(0.5f, 1.7f, 0));
    EXPECT_NEAR(head.localEulerAngles().y, 30, 1e-3);
    headset.losePose();
    world.frames(1);
    input.disconnect(headset);
    world.frames(1);
    EXPECT_EQ(head.localPosition(), Vector3(0.5f, 1.7f, 0));
    input.connect(InputDevice::Head, "another").set(Pose{{0, 1.5f, 0}});
    world.frames(2);
    EXPECT_EQ(head.localPosition(), Vector3(0, 1.5f, 0));
}
