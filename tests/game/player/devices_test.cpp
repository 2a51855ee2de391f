/*
 * Runs the player's rig in a small world and feeds it made-up devices, keys and mouse moves to
 * check what the player sees, holds and does when these come and go. A test changes a device or
 * key, lets frames pass and then compares the rig's anchors, the held item or the player's
 * position with the values before. Input reaches the rig only while frames run, so a check right
 * after a change would still see the old state. Later tests also replace, disable or scale the
 * objects that the rig depends on.
 */
#include "engine/ui/button.h"
#include "engine/ui/event_system.h"
#include "engine/ui/input_field.h"
#include "game/controls/player_movement.h"
#include "game/controls/ui_pointer.h"
#include "game/player/locomotion_manager.h"
#include "game/player/vr_emulator.h"
#include "game/touch/gesture_recognizer.h"
#include "game/touch/mobile_input_manager.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;
using Palmvane::MobileInputManager;

namespace {
// The game's own rig with devices that connect late, lose tracking or never connect.
struct Devices : testing::Test {
    // The floor's top lies at height 0, since the box is 1 high and centred at -0.5. The rig has
    // to exist before its InputBridge is fetched, and the half second lets it settle before a test
    // begins.
    Devices() {
        world.box("Floor", {0, -0.5f, 0}, {40, 1, 40});
        rig = content().load<Template>("player/rig")->instantiate(world);
        world.input = InputBridge::Instance();
        run(0.5);
    }
    void run(double seconds) { world.run(seconds, 1 / 72.0f); }
    // Gives the device a pose turned by 20 degrees and runs a few frames, so the rig already
    // follows it when this returns. Tests that need the moment before the first pose, or another
    // turn, call input.connect themselves.
    InputDevice& connect(uint32_t traits, Vector3 at) {
        InputDevice& device = input.connect(traits, "device");
        device.set(Pose{at, euler(0, 20, 0)});
        run(0.1);
        return device;
    }
    SceneObject& part(const char* name) { return *rig->descendant(name); }
    float eyeHeight() { return part("CenterEyeAnchor").position().y - rig->position().y; }
    // Device poses are relative to the tracking space, which can be moved and turned within the
    // world, so they are converted before they are compared with anchors. The device must have a
    // pose, because the optional is dereferenced unchecked.
    Vector3 positionOf(const InputDevice& device) { return part("TrackingSpace").toWorld(*device.position()); }

    // Declared before input, which is initialised from it.
    GameWorld world;
    Input& input = world.part<Input>();
    // Tests that replace the rig assign the new one here, so that part() and eyeHeight() look at
    // the present rig.
    Ref<SceneObject> rig;
};
}

TEST_F(Devices, HandsFollowControllersThatConnectLate) {
    SceneObject &left = part("LeftControllerAnchor"), &right = part("RightControllerAnchor"),
                &eye = part("CenterEyeAnchor");
    EXPECT_NEAR(distance(right.position(), eye.position()), 0.67f, 0.01f)
        << "the emulated hand is in front of the eyes";
    InputDevice& first = connect(InputDevice::RightHand, {0.2f, 1.1f, 0.4f});
    EXPECT_LT(distance(right.position(), rig->position() + Vector3(0.2f, 1.1f, 0.4f)), 0.001f)
        << "without a headset, the hand is relative to the rig";
    // The eyes stay at the default height of 1.65 while only a controller is connected. The
    // headset below then brings its own height, 1.5.
    EXPECT_NEAR(eyeHeight(), 1.65f, 0.001f);

    connect(InputDevice::Head, {0.1f, 1.5f, 0});
    EXPECT_NEAR(eyeHeight(), 1.5f, 0.001f);
    EXPECT_LT(distance(right.position(), positionOf(first)), 0.001f);
    EXPECT_NEAR(distance(left.position(), eye.position()), 0.67f, 0.01f) << "a hand without a controller stays in view";

    // Connected but without a pose, the controller must not pull the hand away from its emulated
    // place. Only the first pose further down may do that.
    InputDevice& second = input.connect(InputDevice::LeftHand, "awake, but not seen yet");
    run(0.1);
    EXPECT_NEAR(distance(left.position(), eye.position()), 0.67f, 0.01f);
    second.set(Pose{{-0.2f, 1, 0.4f}});
    run(0.5);
    EXPECT_LT(distance(left.position(), positionOf(second)), 0.001f);
    HandPhysics& hand = *rig->inChildren<HestanPlayerController>()->leftHandPhysics;
    // The physical hand is a separate object that follows the anchor, so it gets a wider tolerance
    // than the anchor itself.
    EXPECT_LT(distance(hand.object().position(), positionOf(second)), 0.005f);
}

TEST_F(Devices, ViewStaysWhenTheHeadsetIsLost) {
    InputDevice& headset = connect(InputDevice::Head, {0.3f, 1.4f, 0.2f});
    SceneObject& eye = part("CenterEyeAnchor");
    Vector3 seen = eye.position();
    // The headset vanishes in two stages: first it has no pose but stays connected, then it is
    // disconnected. The view has to stay put through both.
    headset.losePose();
    run(0.1);
    EXPECT_LT(distance(eye.position(), seen), 0.001f);
    EXPECT_TRUE(world.input->HMDActive) << "the headset is still worn";
    input.disconnect(headset);
    run(1);
    EXPECT_LT(distance(eye.position(), seen), 0.001f);

    // The player continues with the keyboard.
    input.report(Key::W, true);
    run(1);
    EXPECT_GT(eye.position().z, seen.z + 0.8f);
    // The headset was turned by 20 degrees. Walking 0.8 in that direction would shift x by about
    // 0.29, so this tolerance demands a walk straight along z.
    EXPECT_NEAR(eye.position().x, seen.x, 0.01f);
    // With the keyboard in use, the eyes return to the default height, while the place on the
    // floor is kept.
    EXPECT_NEAR(eyeHeight(), 1.65f, 0.001f);
    input.report(Key::W, false);
    connect(InputDevice::Head, {0, 1.5f, 0});
    EXPECT_NEAR(eyeHeight(), 1.5f, 0.001f);
}

TEST_F(Devices, PlayersWhoWalkedAroundStayThereWhileTheyTakeTheHeadsetOff) {
    InputDevice& headset = connect(InputDevice::Head, {0, 1.6f, 0});
    for (int i = 0; i <= 100; ++i) { // in a circle, looking ahead, and to the other side
        // Steps of 5 degrees add up to 500, one full turn and 140 degrees more. The path has
        // radius 1 around x = 1, so it starts at x = 0 and ends at about x = 1.77, far from the
        // middle of the tracking space.
        Quaternion turn = euler(0, float(i) * 5, 0);
        headset.set(Pose{turn * Vector3(-1, 0, 0) + Vector3(1, 1.6f, 0), turn});
        world.frame(1 / 72.0f);
    }
    Vector3 seen = part("CenterEyeAnchor").position(), last = *headset.position();
    input.disconnect(headset);
    // A key press during the break must not put the player back to the middle of the tracking
    // space. The headset then returns to its last position, where the view has to match again.
    input.report(Key::F, true);
    run(0.1);
    input.report(Key::F, false);
    connect(InputDevice::Head, last);
    EXPECT_LT(distance(part("CenterEyeAnchor").position(), seen), 0.05f);
}

TEST_F(Devices, PlayersWhoPutTheHeadsetOnElsewhereStayWhereTheyWereAndLookTheSameWay) {
    SceneObject& eye = part("CenterEyeAnchor");
    // Unlike connect, this lets the test choose the turn, which matters here because the headset
    // returns facing another way.
    auto putOn = [&](Vector3 at, Vector3 turn) -> InputDevice& {
        InputDevice& headset = input.connect(InputDevice::Head, "device");
        headset.set(Pose{at, euler(turn)});
        run(0.1);
        return headset;
    };
    Ref<InputDevice> headset = putOn({0.3f, 1.6f, 0.2f}, {20, 70, 0});
    InputDevice& pad = input.connect(InputDevice::GameController, "pad");
    // The empty function stands for a break without any input. It converts to false, which skips
    // the block that presses and checks.
    const std::function<void(bool)> uses[] = {{},
                                              [&](bool isDown) { input.report(Key::H, isDown); },
                                              [&](bool isDown) {
                                                  pad.set(Control::RightShoulder, isDown ? 1.0f : 0.0f);
                                              }}; // nothing, a key, a game controller
    for (auto& press : uses) {
        // The right vector is compared because pitch doesn't change it. The first headset looks
        // down by 20 degrees and the next ones don't, so the forward vector would differ even with
        // the same heading.
        Vector3 seen = eye.position(), ahead = eye.right();
        input.disconnect(*headset);
        run(0.5);
        if (press) {
            press(true);
            run(0.1);
            press(false);
            EXPECT_NEAR(eyeHeight(), 1.65f, 0.001f);
            // Multiplying by (1, 0, 1) drops the height, which is meant to change between the
            // headset's and the default one.
            EXPECT_LT(distance(eye.position() * Vector3(1, 0, 1), seen * Vector3(1, 0, 1)), 0.01f);
            EXPECT_LT(angle(eye.right(), ahead), 1);
        }
        // In the first round the headset reappears about 1.57 away on the floor and turned by 180
        // degrees, from 70 to 250. The rig has to make up for both, so that the player notices
        // only the new height.
        headset = putOn({-1.1f, 1.5f, 0.9f}, {0, 250, 0});
        EXPECT_LT(distance(eye.position() * Vector3(1, 0, 1), seen * Vector3(1, 0, 1)), 0.01f);
        EXPECT_LT(angle(eye.right(), ahead), 1);
        EXPECT_NEAR(eyeHeight(), 1.5f, 0.001f);
    }
}

TEST_F(Devices, HandsKeepTheirItemThroughAShortLossOfTracking) {
    connect(InputDevice::Head, {0, 1.6f, 0});
    InputDevice& device = connect(InputDevice::RightHand, {0.2f, 1.2f, 0.4f});
    SceneObject& hand = part("RightControllerAnchor");
    Grabber& grabber = *rig->inChildren<HestanPlayerController>()->rightHandPhysics->ThisGrabber;
    run(0.5);
    Grabbable& item = world.item("Item", hand.toWorld({0, 0, 0.05f}), Vector3(0.04f));
    int gripped = 0, released = 0;
    // Counts the grip's changes at each input update. A held state would hide a release followed
    // at once by a new grip, while the counters reveal it.
    InputBridge::OnInputsUpdated->add([&] {
        gripped += world.input->RightGripDown;
        released += world.input->RightGripUp;
    });
    device.set(Control::Grip, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
    run(0.5);
    Vector3 place = hand.position(), held = hand.toLocal(item.object().position());
    // One lost frame and 40, about 0.56 seconds, are both short enough to keep the item. The
    // device stays connected with its grip closed. Each frame after the return is checked, so that
    // even a jump of a single frame fails.
    for (int lost : {1, 40}) {
        device.losePose();
        world.frames(lost, 1 / 72.0f);
        device.set(Pose{{0.2f, 1.2f, 0.4f}, euler(0, 20, 0)});
        for (int i = 0; i < 20; ++i) {
            world.frame(1 / 72.0f);
            ASSERT_LT(distance(hand.position(), place), 0.001f);
            ASSERT_LT(distance(hand.toLocal(item.object().position()), held), 0.01f);
        }
    }
    EXPECT_EQ(gripped, 1);
    EXPECT_EQ(released, 0);
    Ref<InputDevice> present = device;
    for (int lost : {1, 10}) { // the connection drops out
        input.disconnect(*present);
        world.frames(lost, 1 / 72.0f);
        present = input.connect(InputDevice::RightHand, "device");
        present->set(Pose{{0.2f, 1.2f, 0.4f}, euler(0, 20, 0)});
        // The new device has a pose for one frame before its grip is reported. The item must not
        // drop in that frame, although the grip isn't closed yet.
        world.frames(1, 1 / 72.0f);
        present->set(Control::Grip, 1);
        run(0.2);
        ASSERT_TRUE(grabber.HoldingItem()) << lost;
        ASSERT_LT(distance(hand.toLocal(item.object().position()), held), 0.01f) << lost;
    }
    // Grip changes during the dropouts above don't matter, so counting starts afresh. Half a
    // second is longer than the ten frames bridged before, and now exactly one release has to
    // follow.
    released = 0;
    input.disconnect(*present); // unplugged, so the grip is open
    run(0.5);
    EXPECT_FALSE(grabber.HoldingItem());
    EXPECT_EQ(released, 1);
    EXPECT_LT(distance(hand.position(), place), 0.001f);
    present = input.connect(InputDevice::RightHand, "device"); // in a hand that is still closed
    present->set(Pose{{0.2f, 1.2f, 0.4f}, euler(0, 20, 0)});
    world.frames(1, 1 / 72.0f);
    present->set(Control::Grip, 1);
    // The dropped item is brought back into reach. The grip was already closed when the controller
    // appeared, so it must not grab: the hand has to open first, as it does below.
    item.object().setPosition(hand.toWorld({0, 0, 0.05f}));
    run(0.5);
    EXPECT_FALSE(grabber.HoldingItem());
    present->set(Control::Grip, 0);
    run(0.1);
    item.object().setPosition(hand.toWorld({0, 0, 0.05f}));
    present->set(Control::Grip, 1);
    EXPECT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
}

TEST_F(Devices, HandsMoveAtAHandsSpeedToAControllerThatIsFoundElsewhere) {
    connect(InputDevice::Head, {0, 1.6f, 0});
    InputDevice& device = connect(InputDevice::RightHand, {-0.5f, 1.2f, 0.5f});
    SceneObject& hand = part("RightControllerAnchor");
    Grabber& grabber = *rig->inChildren<HestanPlayerController>()->rightHandPhysics->ThisGrabber;
    run(0.5);
    Grabbable& item = world.item("Item", hand.toWorld({0, 0, 0.05f}), Vector3(0.04f));
    device.set(Control::Grip, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
    run(0.5);
    Vector3 held = hand.toLocal(item.object().position());
    // Tracking is lost for 0.2 seconds and comes back at the given x, with the controller
    // connected and its grip closed all the time.
    auto find = [&](float x) {
        device.losePose();
        run(0.2);
        device.set(Pose{{x, 1.2f, 0.5f}, euler(0, 20, 0)});
    };
    for (float x : {-0.4f, -0.1f, 0.9f, 0.1f}) {
        find(x);
        // The steps are 0.1, 0.3, 1 and 0.8 long. A jump of 1 within a frame would be a speed of
        // 72, far above the limit of 3.5. At that limit 40 frames allow about 1.9, enough to reach
        // the controller in each case.
        for (int i = 0; i < 40; ++i) {
            Vector3 before = item.object().position();
            world.frame(1 / 72.0f);
            ASSERT_LT(distance(item.object().position(), before) * 72, 3.5f) << x;
        }
        EXPECT_LT(distance(hand.position(), positionOf(device)), 0.001f);
        EXPECT_LT(distance(hand.toLocal(item.object().position()), held), 0.01f);
    }

    SceneObject& wall = world.box("Wall", {0.5f, 1.2f, 0.5f}, {0.1f, 1, 1});
    find(0.5f); // in the wall, because the cameras are mistaken
    run(0.5);
    // The wall is 0.1 thick around x = 0.5, so its near face is at 0.45. The hand comes from x =
    // 0.1, and the item has to stop before 0.44.
    EXPECT_LT(item.object().position().x, wall.position().x - 0.06f) << "the item stays outside";
    wall.destroyNow();
    run(0.5);

    find(-0.5f);
    // The way back is 1 long, and at a speed of 3.5 a tenth of a second covers at most 0.35. The
    // item is therefore still moving when the grip opens, and it must not fly on with that speed.
    run(0.1);
    Vector3 start = item.object().position();
    device.set(Control::Grip, 0);
    run(0.5);
    EXPECT_FALSE(grabber.HoldingItem());
    EXPECT_NEAR(item.object().position().x, start.x, 0.1f) << "released on the way, it falls";
}

TEST_F(Devices, HeldItemsStayInTheHandWhileThePlayerLooksOutOfTheHeadset) {
    Grabber& grabber = *rig->inChildren<HestanPlayerController>()->rightHandPhysics->ThisGrabber;
    SceneObject& hand = part("RightControllerAnchor");
    Ref<InputDevice> headset = connect(InputDevice::Head, {0, 1.6f, 0}),
                     device = connect(InputDevice::RightHand, {0.2f, 1.2f, 0.4f});
    run(0.5);
    Grabbable& item = world.item("Item", hand.toWorld({0, 0, 0.05f}), Vector3(0.04f));
    device->set(Control::Grip, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
    run(0.5);
    Vector3 held = hand.toLocal(item.object().position());
    // Headset and controller vanish together here, and the item has to stay held for three
    // seconds. When only the controller went in the earlier test, half a second was enough to
    // release it.
    auto takeOff = [&] {
        input.disconnect(*headset);
        input.disconnect(*device);
        run(3);
        EXPECT_TRUE(grabber.HoldingItem());
    };
    takeOff();
    headset = input.connect(InputDevice::Head, "device");
    headset->set(Pose{{0.4f, 1.5f, 0}, euler(0, 90, 0)});
    device = input.connect(InputDevice::RightHand, "device");
    // The controller was (0.2, -0.4, 0.4) away from the headset and is now (0.4, -0.4, -0.2) away,
    // which is the same offset turned by 90 degrees. The item has to be in the hand from the first
    // frame on.
    device->set(Pose{{0.8f, 1.1f, -0.2f}, euler(0, 90, 0)});
    device->set(Control::Grip, 1);
    for (int i = 0; i < 20; ++i) {
        world.frame(1 / 72.0f);
        ASSERT_TRUE(grabber.HoldingItem());
        ASSERT_LT(distance(hand.toLocal(item.object().position()), held), 0.01f) << i;
    }
    takeOff();
    input.report(Key::W, true); // the player continues with the keyboard
    run(0.5);
    // Walking by keyboard shows that the player goes on without the controllers, so the grip is no
    // longer kept for them.
    EXPECT_FALSE(grabber.HoldingItem());
}

TEST_F(Devices, RigsWorkAfterReplacingAnotherInTheSameFrame) {
    for (bool isNewFirst : {false, true}) {
        Ref<SceneObject> previous = rig;
        // A destroyed object is gone only later, so the old and the new rig overlap in either
        // order. The shared InputBridge must end up on the new one, whichever was told to go
        // first.
        if (!isNewFirst) previous->destroy();
        rig = content().load<Template>("player/rig")->instantiate(world);
        if (isNewFirst) previous->destroy();
        run(0.5);
        ASSERT_TRUE(rig && !previous);
        EXPECT_EQ(&InputBridge::Instance().object(), rig);
        EXPECT_NEAR(eyeHeight(), 1.65f, 0.001f);
        Vector3 start = rig->position();
        input.report(Key::W, true);
        run(1);
        input.report(Key::W, false);
        EXPECT_GT(rig->position().z, start.z + 0.8f) << isNewFirst;
        run(0.1);
    }
}

TEST_F(Devices, PhoneControlsAndPanelsWorkAfterBeingReplacedInTheSameFrame) {
    // Replaces an object within one frame, destroying the old one before or after the new one is
    // created. The frames that follow let the destruction happen, and the Ref to the old object
    // shows that it did.
    auto replace = [&](const char* address, Ref<SceneObject>& present, bool isNewFirst) {
        Ref<SceneObject> previous = present;
        if (!isNewFirst) previous->destroy();
        present = content().load<Template>(address)->instantiate(world);
        if (isNewFirst) previous->destroy();
        run(0.3);
        EXPECT_TRUE(present && !previous) << address;
    };
    Ref<SceneObject> phone = content().load<Template>("player/fingers")->instantiate(world);
    Ref<SceneObject> panels = VRUISystem::Instance().object();
    run(0.3);
    for (bool isNewFirst : {false, true}) {
        replace("player/fingers", phone, isNewFirst);
        ASSERT_TRUE(*MobileInputManager::Instance && *Palmvane::GestureRecognizer::Instance);
        EXPECT_EQ(&(*MobileInputManager::Instance)->object(), phone);

        replace("ui/event_system", panels, isNewFirst);
        VRUISystem& system = VRUISystem::Instance();
        EXPECT_EQ(&system.object(), panels);
        EXPECT_EQ(&(*EventSystem::current)->object(), panels);
        // The new system has to set up its own event data and pointer camera again, rather than be
        // left with those of the system that went away.
        ASSERT_TRUE(system.EventData() && system.CameraCaster()) << isNewFirst;
        EXPECT_TRUE(system.CameraCaster()->object().isBelow(*rig)) << "the camera for pointing is below the rig";
        EXPECT_EQ(rig->allInChildren<Camera>(true).size(), 2u) << "the previous pointer camera is gone";
    }
}

TEST_F(Devices, RigsDisabledDuringAFadeReturnWithAClearView) {
    ScreenFader& fader = *rig->inChildren<ScreenFader>();
    PlayerTeleport& teleport = *rig->inChildren<PlayerTeleport>(true);
    // Reads how dark the view is: the opacity of the fader's quad, or 0 when the quad is switched
    // off.
    auto darkness = [&] {
        SceneObject* quad = fader.object().child("ScreenFader");
        return quad->isActiveSelf() ? quad->get<CanvasGroup>()->alpha : 0;
    };
    const float usual = fader.FadeInSpeed;
    // The rig is disabled at the time in after, which has to fall in the middle of the fade. A
    // fade at the usual speed takes 1 / usual, so the first case stops at half opacity and the
    // second just past full darkness. The check for more than 0.4 confirms that the moment was
    // met.
    struct {
        const char* what;
        std::function<void()> begin;
        double after;
    } cases[] = {
        {"a half-finished fade", [&] { fader.DoFadeIn(); }, 0.5 / usual},
        {"a fade that clears by itself", [&] { fader.bAutoFadeToWhite = true, fader.DoFadeIn(); }, 1 / usual + 0.02},
        {"a teleport that waits for its fade",
         [&] {
             teleport.BeforeTeleportFade(), teleport.TeleportPlayer({1, 0, 1}, noRotation);
         },
         0.17}};
    for (auto& c : cases) {
        c.begin();
        run(c.after);
        EXPECT_GT(darkness(), 0.4f) << c.what;
        rig->setActive(false);
        run(0.5);
        rig->setActive(true);
        run(0.1);
        EXPECT_EQ(darkness(), 0) << c.what;
    }
    // No case may leave a changed fade speed behind, even though the fades were cut off.
    EXPECT_EQ(fader.FadeInSpeed, usual);
}

TEST_F(Devices, ItemIsNotThrownWhenTheWindowLosesTheFocus) {
    Grabber& grabber = *rig->inChildren<HestanPlayerController>()->rightHandPhysics->ThisGrabber;
    Grabbable& item = world.item("Item", part("RightControllerAnchor").toWorld({0, 0, 0.05f}), Vector3(0.04f));
    input.report(Key::E, true);
    ASSERT_TRUE(world.runUntil([&] { return grabber.HoldingItem(); }, 0.5));
    input.report(MouseButton::Right, true); // turns the view
    // Turning the view swings the item around, so it has speed when it is let go.
    for (int i = 0; i < 20; ++i) {
        input.moveMouse({0, 0}, {40, 0});
        world.frame(1 / 72.0f);
    }
    Vector3 start = item.object().position();
    // The keys go up in the same frame in which the focus is lost. The grip opens, but the item
    // may only drop: its height is ignored below and its drift on the floor is limited to 0.3.
    input.releaseAll();
    world.setFocus(false);
    run(1);
    EXPECT_FALSE(grabber.HoldingItem());
    EXPECT_LT(distance(item.object().position() * Vector3(1, 0, 1), start * Vector3(1, 0, 1)), 0.3f);
}

TEST_F(Devices, PlayersTeleportWhenTheyReleaseTheKeyButNotWhenTheWindowLosesTheFocus) {
    rig->inChildren<LocomotionManager>(true)->ChangeLocomotion(LocomotionType::Teleport, false);
    SceneObject& player = rig->inChildren<HestanPlayerController>()->object();
    // Both rounds release the key in the same way and differ only in the focus. The position has
    // to jump by more than 0.5 exactly when the window still has it.
    for (bool isFocused : {false, true}) {
        Vector3 start = player.position();
        input.report(Key::T, true);
        run(0.5);
        input.releaseAll();
        world.setFocus(isFocused);
        run(1);
        EXPECT_EQ(distance(player.position(), start) > 0.5f, isFocused);
        world.setFocus(true);
    }
}

TEST_F(Devices, PlayersStayActiveWhenTheirLiftIsHidden) {
    // The lift's top is at 0.6, so the rig starts just above it and lands on it, which makes it a
    // child of the lift.
    rig->setPosition({0, 0.62f, 0});
    SceneObject& lift = world.box("Lift", {0, 0.5f, 0}, {2, 0.2f, 2}, 1);
    lift.get<Body>()->setKinematic(true);
    lift.add<MovingPlatform>();
    run(0.5);
    ASSERT_EQ(rig->parent(), &lift);
    lift.setActive(false);
    // Checked before any frame runs: hiding a parent hides its children too, so the rig has to
    // leave the lift at once. It then falls to the floor at height 0.
    EXPECT_TRUE(rig->isActive());
    run(0.7);
    EXPECT_NEAR(rig->position().y, 0, 0.03f);
    lift.setActive(true);
    rig->setPosition({0, 0.62f, 0});
    run(0.5);
    EXPECT_EQ(rig->parent(), &lift) << "the lift carries the player again";
}

TEST_F(Devices, PlayersKeepTheirSizeOnScaledPlatforms) {
    for (Vector3 later : {Vector3{3, 0.1f, 1.5f}, Vector3{0.5f}, Vector3{0.01f}}) {
        rig->setPose({{0.2f, 0.62f, 0.1f}, angleAxis(45, up)});
        SceneObject& platform = world.box("Platform", {0, 0.5f, 0}, {1, 1, 1}, 1);
        platform.setLocalScale({3, 0.2f, 1.5f});
        platform.get<Body>()->setKinematic(true);
        platform.add<MovingPlatform>();
        run(0.5);
        ASSERT_TRUE(rig->isBelow(platform));
        // The platform is stretched unevenly, and a child turned within it would be skewed. One
        // unit ahead of the rig still has to be one unit in the world, now along x.
        rig->setRotation(angleAxis(90, up));
        EXPECT_LT(distance(rig->toWorld({0, 0, 1}), rig->position() + Vector3{1, 0, 0}), 0.001f);
        for (float part : {0.3f, 0.6f, 1.0f}) {
            // Each step covers a part of what remains, so the scale changes in uneven jumps. For a
            // final scale of 0.5, x goes from 3 to 2.25, then 1.2, then 0.5.
            platform.setLocalScale(mix(platform.localScale(), later, part));
            run(0.02);
            EXPECT_LT(distance(rig->worldScale(), Vector3{1}), 0.001f) << part;
        }
        // The player stays on the same spot even when the platform shrinks to 0.01 and no longer
        // reaches below it.
        EXPECT_LT(distance(rig->position() * Vector3{1, 0, 1}, {0.2f, 0, 0.1f}), 0.01f) << later.x;
        platform.destroyNow();
        run(0.5);
        EXPECT_EQ(rig->localScale(), Vector3{1});
    }
}

TEST_F(Devices, PausesAndTeleportsCauseNoThrowingSpeed) {
    SceneObject& hand = world.create("Hand");
    auto& speed = hand.add<VelocityTracker>();
    run(0.1);
    // While the clock stands still, the hand moves by 2 in total. If that were counted in the
    // first frame after the pause, the speed would be 144.
    world.clock.scale = 0;
    for (int i = 1; i <= 20; ++i) {
        hand.setPosition({0, 0, float(i) * 0.1f});
        world.frame(1 / 72.0f);
    }
    world.clock.scale = 1;
    world.frame(1 / 72.0f);
    EXPECT_LT(speed.GetSpeedValue(), 0.01f);
    // Moving while disabled must not count either: the hand returns from z = 2 to 0 before it is
    // enabled again.
    hand.setActive(false);
    hand.setPosition({0, 0, 0});
    hand.setActive(true);
    world.frame(1 / 72.0f);
    EXPECT_LT(speed.GetSpeedValue(), 0.01f);
    hand.setPosition({0, 0, 3});
    // Raised after the move and before the next frame, so that the tracker drops the step of 3,
    // which would otherwise be a speed of 216.
    PlayerMovement::afterTeleport->raise();
    world.frame(1 / 72.0f);
    EXPECT_LT(speed.GetSpeedValue(), 0.01f) << "a teleport is no throw";
}

TEST_F(Devices, RemotePlayersShowReceivedPoses) {
    SceneObject& friends = world.create("Friend");
    world.create("CameraRig", &friends);
    SceneObject& hand = world.create("LeftControllerAnchor", &friends);
    auto& remote = friends.add<RPCEmulator>();
    world.frames(2);
    // Before any pose is received, the hand shows the component's own starting position.
    EXPECT_EQ(hand.localPosition(), remote.LeftControllerPosition);
    remote.CheckUpdateDeviceTransform(RPCEmulator::TrackableDevice::LeftController, {0, 1, 0.3f}, euler(0, 90, 0));
    world.frames(3);
    EXPECT_EQ(hand.localPosition(), Vector3(0, 1, 0.3f));
    EXPECT_NEAR(hand.localEulerAngles().y, 90, 0.01f);
}

TEST_F(Devices, TypingDoesNotWalkAndJumpingDoesNotPressButtons) {
    VRUISystem::Instance().object().destroyNow(); // created automatically when the scene has none
    content().load<Template>("ui/event_system")->instantiate(world);
    setScreenSize(800, 600);
    SceneObject& screen = world.create("Canvas");
    screen.add<Canvas>().renderMode = CanvasMode::Overlay;
    screen.add<GraphicRaycaster>();
    // Positions count from the middle of the 800 by 600 screen, at (400, 300). The button at -100
    // is therefore clicked at x = 300 and the field at +100 at x = 500.
    auto control = [&](const char* name, float x) -> SceneObject& {
        SceneObject& object = world.create(name, &screen);
        object.getOrAdd<engine::Rectangle>().setAnchoredPosition({x, 0});
        object.add<Image>();
        return object;
    };
    int clicks = 0;
    control("Button", -100).add<engine::Button>().onClick.add([&] { ++clicks; });
    auto& field = control("Field", 100).add<InputField>();
    run(0.1);
    auto click = [&](Vector2 at) {
        input.moveMouse(at);
        input.report(MouseButton::Left, true);
        run(0.1);
        input.report(MouseButton::Left, false);
        run(0.1);
    };
    auto pressKey = [&](Key key, double seconds) {
        input.report(key, true);
        run(seconds);
        input.report(key, false);
        run(0.1);
    };
    click({300, 300});
    EXPECT_EQ(clicks, 1);
    // The button was just clicked, and Space must not press it once more.
    pressKey(Key::Space, 0.1);
    EXPECT_EQ(clicks, 1);
    // Lets a jump end before the position is taken that the checks below compare with.
    run(1);
    click({500, 300});
    ASSERT_TRUE(field.isFocused());
    Vector3 before = rig->position();
    // A typed letter arrives as text and as a key. The field takes the text, and the key held for
    // half a second must not move the player.
    input.type("w");
    pressKey(Key::W, 0.5);
    EXPECT_LT(distance(rig->position(), before), 0.001f);
    EXPECT_EQ(field.text(), "w");
    // Enter ends the typing. The same key then has to walk, which shows that it was the field's
    // focus that held the player back.
    pressKey(Key::Enter, 0.1);
    EXPECT_FALSE(field.isFocused());
    pressKey(Key::W, 0.5);
    EXPECT_GT(distance(rig->position(), before), 0.3f);
}
