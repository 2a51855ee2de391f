/*
 * Runs Headset against a ScriptedHeadset, which stands for the OpenXR runtime, and checks what
 * reaches the game: devices, controller values, poses, pictures, focus and time. A test changes
 * fields of `player` or reports session states, lets frames pass so that waitForFrame and
 * world.frame carry the change through, and then reads Input, the InputBridge or the pixels of the
 * eyes. Positions given to `player` have forwards at -z, as in OpenXR, while forwards is +z in the
 * game. The tests without the fixture build their own world, because the runtime must be in a
 * certain state before Headset is constructed.
 */
#include "engine/graphics/camera.h"
#include "engine/graphics/renderer.h"
#include "engine/headset/headset.h"
#include "engine/platform/platform.h"
#include "engine/ui/image.h"
#include "game/player/player_rotation.h"
#include "game/player/tracked_pose.h"
#include "tests/support/player.h"
#include "tests/support/program.h"
#include "tests/support/scripted_headset.h"

#include <sys/wait.h>
#include <thread>

using namespace engine;
using Hestan::InputBridge;

// The order of the members matters. `player` is constructed first and destroyed last, so the
// scripted runtime exists for as long as `headset` does, and `input`, `display` and `headset` are
// initialized from `world`, which must precede them.
struct WornHeadset : testing::Test {
    ScriptedHeadset player;
    GameWorld world;
    Input& input = world.part<Input>();
    Display display{world, {.width = 64, .height = 48}};
    Headset headset{world, display};

    // waitForFrame has no value when the headset sets no pace, and the frame then lasts 0.02 s.
    // 300 frames on the desktop are therefore 6 s of the world's time, however fast the test
    // really runs.
    void frames(int count) {
        while (count-- > 0) world.frame(headset.waitForFrame().value_or(0.02f));
    }
    // Runs no frame if the condition already holds, and otherwise stops at the first frame after
    // which it does. The condition is asked once more at the end, so success in the very last
    // permitted frame counts too.
    bool frames(int most, const std::function<bool()>& until) {
        while (!until() && most-- > 0) {
            frames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // the runtime is started on another thread
        }
        return until();
    }
    // Against a black background, a bright pixel in an eye's picture can only come from the object
    // under test. The pose driver moves the camera with the headset, so tests set `player.head`
    // and not the position of this object.
    SceneObject& eyesInTheDark() {
        SceneObject& head = world.create("Head");
        head.setTag("MainCamera");
        auto& camera = head.add<Camera>();
        camera.clearFlags = ClearFlags::Color, camera.background = {0, 0, 0, 1};
        head.add<Hestan::XRTrackedPoseDriver>().Device = Hestan::TrackableXRDevice::HMD;
        return head;
    }
    // The pixel at which an eye shows a position in OpenXR's space.
    std::pair<int, int> pixelOf(const ScriptedHeadset::Eye& eye, const Vector3& place) {
        // The runtime gives the eyes relative to the head. Multiplying in this order leads from
        // the eye's space to the room, and the inverse rotation below brings the place back into
        // the eye's space.
        Pose from = player.head * eye.pose;
        Vector3 direction = inverse(from.rotation) * (place - from.position);
        auto coordinate = [&](float along, float low, float high) {
            // Dividing by -z gives the tangent of the angle at which the place is seen. The
            // tangents of the field of view are mapped to 0 and the picture's size: with edges at
            // -45 and 45 degrees, a place straight ahead gives (0 + 1) / 2, the middle pixel. Eyes
            // with unequal edges have their straight-ahead pixel elsewhere.
            return int((along / -direction.z - std::tan(low)) / (std::tan(high) - std::tan(low)) * float(player.size));
        };
        return {coordinate(direction.x, eye.fov.angleLeft, eye.fov.angleRight),
                coordinate(direction.y, eye.fov.angleDown, eye.fov.angleUp)};
    }
};

TEST_F(WornHeadset, ControllersMoveTheHandsAndTheirButtonsWork) {
    // The controller's handle leans back while the hand points forwards.
    player.hands[1] = {{0.2f, 1.2f, -0.4f}, angleAxis(60, right)};
    for (auto& [path, value] : std::map<std::string, Vector2>{{"right/input/trigger/value", {0.8f, 0}},
                                                              {"left/input/squeeze/value", {0.6f, 0}},
                                                              {"left/input/thumbstick", {0, 1}},
                                                              {"right/input/thumbstick", {0.07f, -0.05f}},
                                                              {"right/input/a/click", {1, 0}}})
        player.inputs["/user/hand/" + path] = value;
    InputBridge& bridge = *world.input;
    bridge.InputSource = Hestan::XRInputSource::ActionInput;
    frames(5);
    EXPECT_TRUE(bridge.HMDActive);
    EXPECT_FLOAT_EQ(bridge.RightTrigger, 0.8f);
    EXPECT_FLOAT_EQ(bridge.LeftGrip, 0.6f);
    EXPECT_FLOAT_EQ(bridge.LeftThumbstickAxis.y, 1);
    // The stick reports (0.07, -0.05), a deflection of about 0.09, which has to be read as exactly
    // zero.
    EXPECT_EQ(bridge.RightThumbstickAxis, Vector2(0)) << "a worn stick at rest would move the player slowly";
    EXPECT_TRUE(bridge.AButton && !bridge.XButton);
    InputDevice* hand = input.device(InputDevice::RightHand);
    ASSERT_TRUE(hand && hand->isTracked());
    EXPECT_EQ(hand->name, "Touch Controller");
    // The controller is turned by 60 degrees about the right axis, and the hand must come out
    // unturned. The engine thus has to take the lean of this make's handle out of the pose.
    EXPECT_LT(angle(*hand->rotation(), noRotation), 0.1f);
    // The z of the controller changes its sign on the way into the game, from -0.4 to 0.4. The
    // hand's origin is expected at about (0.185, 1.205, 0.408), which the offset brings back to
    // the controller.
    EXPECT_LT(distance(*hand->position() + Vector3(0.015f, -0.005f, -0.008f), {0.2f, 1.2f, 0.4f}),
              1e-4f); // the fist around the controller is beside the hand's origin

    player.inputs["/user/hand/right/input/squeeze/value"] = {0.85f, 0};
    frames(2);
    EXPECT_GE(bridge.RightGrip, Hestan::Grabber().GripAmount) << "a hand that squeezes loosely can't pick up anything";

    // Grip and stick are treated differently without focus. A grip that fell to 0 would drop the
    // item, while a stick that kept its value would go on moving the player, so the first is held
    // and the second is cleared.
    player.report(XR_SESSION_STATE_VISIBLE); // the system's menu is open
    frames(2);
    EXPECT_FALSE(world.isFocused);
    EXPECT_FLOAT_EQ(bridge.LeftGrip, 0.6f) << "the hand keeps its item";
    EXPECT_EQ(bridge.LeftThumbstickAxis, Vector2(0)) << "the player would walk on";
    player.report(XR_SESSION_STATE_FOCUSED);
    player.profile = "/interaction_profiles/khr/simple_controller"; // the player switches to other controllers
    // This profile offers a click instead of an analog grip, so a press has to count as a full
    // grip of 1. The 0.8 of the trigger is still in `inputs`, but must no longer arrive under the
    // new profile.
    player.inputs["/user/hand/left/input/select/click"] = {1, 0};
    frames(3);
    EXPECT_TRUE(world.isFocused);
    EXPECT_FLOAT_EQ(bridge.LeftGrip, 1);
    EXPECT_FLOAT_EQ(bridge.RightTrigger, 0);
    player.profile = "/interaction_profiles/htc/vive_controller"; // a wand is held at another angle
    // The pose is still the one leaning by 60 degrees. With this profile 15 degrees of it remain,
    // because the lean taken out depends on the make and has to be chosen again when the profile
    // changes.
    frames(3);
    EXPECT_NEAR(angle(*input.device(InputDevice::RightHand)->rotation(), noRotation), 15, 0.1f);
}

// Players of all makes can walk, turn, pick up, use, sit down and open the menu, and nothing happens while their
// fingers only lie on a controller.
TEST_F(WornHeadset, EachMakeOfControllerHasItsControls) {
    using Inputs = std::map<std::string, Vector2>;
    const Inputs stick = {{"left/input/thumbstick", {0, 0.92f}}, {"right/input/thumbstick", {0.88f, -0.2f}}},
                 restingStick = {{"left/input/thumbstick", {0.12f, -0.12f}},
                                 {"right/input/thumbstick", {-0.12f, 0.1f}}},
                 squeezed = {{"right/input/squeeze/value", {0.9f, 0}}, {"right/input/trigger/value", {0.9f, 0}}},
                 loose = {{"right/input/squeeze/value", {0.1f, 0}}, {"right/input/trigger/value", {0.11f, 0}}};
    // `resting` and `used` are lists of parts that `show` merges into one set of inputs, so makes
    // can share parts such as `stick`. A path that occurs in two parts takes the value of the
    // later one. `sits` is a path below the right hand, and makes without an A button name their
    // trackpad's click instead.
    struct {
        const char* profile;
        std::vector<Inputs> resting, used;
        const char* sits = "a/click";
    } makes[] = {
        {"oculus/touch_controller", {restingStick, loose}, {stick, squeezed, {{"left/input/menu/click", {1, 0}}}}},
        {"valve/index_controller",
         {restingStick, loose, {{"left/input/trackpad/force", {0.2f, 0}}, {"left/input/trackpad", {0.1f, 0.5f}}}},
         {stick, squeezed, {{"left/input/trackpad/force", {0.8f, 0}}}}},
        {"bytedance/pico_neo3_controller",
         {restingStick, loose},
         {stick, squeezed, {{"right/input/menu/click", {1, 0}}}}},
        {"bytedance/pico4_controller", {restingStick, loose}, {stick, squeezed, {{"left/input/menu/click", {1, 0}}}}},
        {"hp/mixed_reality_controller", {restingStick, loose}, {stick, squeezed, {{"right/input/menu/click", {1, 0}}}}},
        {"microsoft/motion_controller",
         {restingStick, {{"right/input/trackpad", {0.3f, 0}}}},
         {stick,
          {{"right/input/squeeze/click", {1, 0}},
           {"right/input/trigger/value", {0.9f, 0}},
           {"left/input/menu/click", {1, 0}}}},
         "trackpad/click"},
        {"htc/vive_controller",
         {{{"left/input/trackpad", {0.1f, 0.35f}}, {"right/input/trackpad", {0.3f, -0.2f}}}},
         {{{"left/input/trackpad", {0.1f, 0.9f}},
           {"right/input/trackpad", {0.88f, 0.1f}},
           {"right/input/trackpad/click", {1, 0}}, // some players press its edge to turn
           {"right/input/squeeze/click", {1, 0}},
           {"right/input/trigger/value", {0.9f, 0}},
           {"left/input/menu/click", {1, 0}}}},
         "trackpad/click"},
    };
    InputBridge& bridge = *world.input;
    bridge.InputSource = Hestan::XRInputSource::ActionInput;
    auto show = [&](const char* profile, const std::vector<Inputs>& parts) {
        // Without clearing, controls of the previous make or step would stay pressed and could
        // satisfy the next expectations.
        player.inputs.clear();
        player.profile = std::string("/interaction_profiles/") + profile;
        for (auto& part : parts)
            for (auto& [path, value] : part) player.inputs["/user/hand/" + path] = value;
        frames(3);
    };
    for (auto& [profile, resting, used, sits] : makes) {
        SCOPED_TRACE(profile);
        show(profile, resting);
        EXPECT_EQ(bridge.LeftThumbstickAxis, Vector2(0));
        EXPECT_EQ(bridge.RightThumbstickAxis, Vector2(0));
        // Values of 0.1 and 0.11 must become exactly 0, not just something small, since the
        // comparison has no tolerance.
        EXPECT_EQ(std::max(bridge.RightGrip, bridge.RightTrigger), 0) << "a pump would not notice that it is released";
        EXPECT_FALSE(bridge.AButton || bridge.StartButton || bridge.BackButton);
        show(profile, used);
        // At most 0.92 is reported for the stick and 0.9 for the trigger, yet more than 0.95 and
        // exactly 1 are expected. Worn controls that don't reach their end still have to give full
        // speed and a full pull.
        EXPECT_GT(bridge.LeftThumbstickAxis.y, 0.95f);
        EXPECT_GE(bridge.RightThumbstickAxis.x, Hestan::PlayerRotation().SnapInputAmount);
        EXPECT_GE(bridge.RightGrip, Hestan::Grabber().GripAmount);
        EXPECT_FLOAT_EQ(bridge.RightTrigger, 1);
        // On the make whose turning also presses the trackpad, the click at (0.88, 0.1) must not
        // count as the A button. The next step sends the same click without a position, and there
        // it must.
        EXPECT_TRUE(!bridge.AButton && (bridge.StartButton || bridge.BackButton));
        show(profile, {{{std::string("right/input/") + sits, {1, 0}}}});
        EXPECT_TRUE(bridge.AButton);
    }
}

TEST_F(WornHeadset, HandsDontJumpWhenTheCamerasSeeTheirControllerAgain) {
    SceneObject& hand = world.create("Hand");
    hand.add<Hestan::XRTrackedPoseDriver>().Device = Hestan::TrackableXRDevice::RightController;
    player.hands[1] = {{0.2f, 1.2f, -0.4f}};
    frames(10);
    player.areHandsSeen = false;
    // Ten steps of 0.01 m carry the reported position 0.1 m away. The last expectation, 0.1 m back
    // from `before`, only holds if the hand has followed this drift while it was unseen.
    for (int i = 0; i < 10; ++i) { // the estimated position drifts
        player.hands[1].position.x += 0.01f;
        frames(1);
    }
    Vector3 before = hand.position();
    player.hands[1].position.x -= 0.1f;
    player.areHandsSeen = true;
    for (int i = 0; i < 10; ++i) {
        Vector3 last = hand.position();
        frames(1);
        // With frames of 0.02 s the hand may move by less than 0.062 m in each, so the way back of
        // 0.1 m takes two frames or more instead of one jump.
        ASSERT_LT(distance(hand.position(), last), 3.1f * world.clock.unscaledFrameTime);
    }
    EXPECT_NEAR(hand.position().x, before.x - 0.1f, 0.001f);
}

TEST_F(WornHeadset, HandsDontJumpWhenTheSystemMenuIsClosed) {
    SceneObject& hand = world.create("Hand");
    hand.add<Hestan::XRTrackedPoseDriver>().Device = Hestan::TrackableXRDevice::RightController;
    player.hands[1] = {{0.2f, 1.2f, -0.4f}};
    frames(10);
    Vector3 before = hand.position();
    player.report(XR_SESSION_STATE_VISIBLE);
    // These frames let the session state arrive before the controller moves. From then on the hand
    // must stay exactly where it was, because the movement belongs to the menu and not to the
    // game.
    frames(10);
    player.hands[1].position.x -= 0.15f; // points at the menu
    frames(10);
    EXPECT_EQ(hand.position(), before);
    player.report(XR_SESSION_STATE_FOCUSED);
    for (int i = 0; i < 10; ++i) {
        Vector3 last = hand.position();
        frames(1);
        // The 0.15 m that have piled up meanwhile need at least three frames below 0.062 m each,
        // and the ten frames of the loop leave room for that.
        ASSERT_LT(distance(hand.position(), last), 3.1f * world.clock.unscaledFrameTime);
    }
    EXPECT_NEAR(hand.position().x, before.x - 0.15f, 0.001f);
}

TEST_F(WornHeadset, ControllersLostForAMomentKeepTheirGrip) {
    player.inputs["/user/hand/right/input/squeeze/value"] = {1, 0};
    InputBridge& bridge = *world.input;
    bridge.InputSource = Hestan::XRInputSource::ActionInput;
    frames(5);
    player.areControllersOff = true;
    // A loss of 20 frames must not be noticeable at all, while 40 frames below must end the grip.
    // The time for which the engine holds the last values has to lie between the two.
    for (int i = 0; i < 20; ++i) {
        frames(1);
        ASSERT_FLOAT_EQ(bridge.RightGrip, 1) << i;
    }
    player.areControllersOff = false;
    frames(5);
    EXPECT_FLOAT_EQ(bridge.RightGrip, 1);
    // Runtimes differ in whether they still name a profile for controllers that are off. The grip
    // has to end both ways, so neither the profile nor its absence may be the only sign of a loss.
    for (bool keepsProfile : {true, false}) {
        player.areControllersOff = false;
        frames(5);
        EXPECT_FLOAT_EQ(bridge.RightGrip, 1);
        player.areControllersOff = true; // the controllers stay off, which ends the grip
        player.keepsProfile = keepsProfile;
        // Taken while the device still exists. The reference becomes empty once the device is
        // disconnected, which shows that it is gone and not merely reporting zeros.
        Ref<InputDevice> hand = input.device(InputDevice::RightHand);
        frames(40);
        EXPECT_FLOAT_EQ(bridge.RightGrip, 0);
        EXPECT_FALSE(hand) << "the player seems to have released the buttons";
    }
    EXPECT_FALSE(input.device(InputDevice::RightHand));
}

TEST_F(WornHeadset, EachEyeHasItsOwnPositionAndFieldOfView) {
    SceneObject& head = eyesInTheDark();
    auto& ball = world.create("Ball").add<MeshRenderer>();
    ball.setSharedMesh(Mesh::box(Vector3(0.03f)));
    ball.setSharedMaterial(Material::of("Unlit"));
    const Vector3 place(-0.25f, 1.45f, -0.3f); // in OpenXR's space
    // The z is negated to get from OpenXR's space to the game's, so the ball is where `pixelOf`
    // looks for it.
    ball.object().setPosition({place.x, place.y, -place.z});
    player.head = {{0.05f, 1.5f, 0.1f}, angleAxis(35, up)}; // looks to the left
    player.eyes[1].pose.rotation = angleAxis(-4, up);       // the right lens is turned outwards
    frames(5);
    ASSERT_GT(player.pictures, 0);
    for (auto& eye : player.eyes) {
        Pose from = player.head * eye.pose;
        auto& [turned, at] = eye.shown.pose; // the pose submitted to the runtime
        EXPECT_LT(distance({at.x, at.y, at.z}, from.position), 1e-4f);
        // The runtime's quaternion has w as its last member, while the engine's is built with w
        // first. The submitted pose must be the one the picture was drawn from, because the
        // runtime uses it to correct for head movement since then.
        EXPECT_LT(angle({turned.w, turned.x, turned.y, turned.z}, from.rotation), 0.1f);
        auto [x, y] = pixelOf(eye, place);
        EXPECT_GT(eye.pixel(x, y).r, 0.8f) << x << ", " << y;
        for (int away : {-9, 9}) EXPECT_LT(eye.pixel(x + away, y).r + eye.pixel(x, y + away).r, 0.1f);
    }
    // After recentering, the player stands at the new origin, on the same floor.
    player.recenter({{0.05f, 1.2f, 0.1f}, angleAxis(35, up)});
    frames(2);
    EXPECT_LT(distance(head.localPosition(), {0, 1.5f, 0}), 1e-4f);
    EXPECT_LT(angle(head.localRotation(), noRotation), 0.1f);
    // Without tracking, the game continues to render from the last position.
    player.isTracked = false;
    int before = player.pictures;
    frames(2);
    EXPECT_EQ(player.pictures, before + 2);
    EXPECT_LT(distance(head.localPosition(), {0, 1.5f, 0}), 1e-4f);
    // The window gets its size back when the headset is taken off.
    EXPECT_EQ(screenSize(), Vector2(player.size));
    player.report(XR_SESSION_STATE_SYNCHRONIZED);
    frames(2);
    EXPECT_EQ(screenSize(), Vector2(64, 48));
}

TEST_F(WornHeadset, ScreenPanelsFloatInFrontOfTheEyes) {
    eyesInTheDark();
    SceneObject& screen = world.create("Screen");
    screen.add<Canvas>().renderMode = CanvasMode::Overlay;
    auto& dot = world.create("Dot", &screen).add<Image>();
    dot.rectangle().setSizeDelta({8, 8});
    player.head = {{0.05f, 1.5f, 0.1f}, angleAxis(35, up)};
    // The panel is expected 1.5 m in front of the head. An eye 0.3 m to the side sees its middle
    // about 11 degrees off straight ahead; a panel at twice the distance would appear at about 6
    // degrees and miss the pixel.
    player.eyes[0].pose.position.x = -0.3f, player.eyes[1].pose.position.x = 0.3f; // far apart, so that errors show
    frames(5);
    for (auto& eye : player.eyes) {
        auto [x, y] = pixelOf(eye, player.head.position + player.head.rotation * Vector3(0, 0, -1.5f));
        EXPECT_GT(eye.pixel(x, y).r, 0.8f) << x << ", " << y;
        for (int away : {-5, 5}) EXPECT_LT(eye.pixel(x + away, y).r + eye.pixel(x, y + away).r, 0.1f);
    }
}

TEST_F(WornHeadset, LosingTheHeadsetReturnsToTheDesktopUntilItIsBack) {
    auto isWorn = [&] {
        return headset.isWorn() && input.device(InputDevice::Head) && input.device(InputDevice::LeftHand);
    };
    auto isOnDesktop = [&] {
        return !headset.isWorn() && !input.device(InputDevice::Head) && !input.device(InputDevice::LeftHand);
    };
    ASSERT_TRUE(frames(10, isWorn));
    player.session = XR_ERROR_SESSION_LOST, player.isPluggedIn = false;
    ASSERT_TRUE(frames(2, isOnDesktop));
    frames(300);
    EXPECT_TRUE(isOnDesktop());
    player.isPluggedIn = true;
    // 110 frames of 0.02 s are 2.2 s, just enough for an attempt that comes after 2 s.
    ASSERT_TRUE(frames(110, isWorn)) << "a player who was in the game waits 2 s at most";
    player.session = XR_ERROR_INSTANCE_LOST; // the runtime itself has ended, and is started again
    ASSERT_TRUE(frames(2, isOnDesktop));
    ASSERT_TRUE(frames(300, isWorn));
    // One session from the start, one after the lost session and one after the lost instance.
    EXPECT_EQ(player.sessions, 3);
    player.report(XR_SESSION_STATE_STOPPING), player.report(XR_SESSION_STATE_IDLE); // the headset sleeps and wakes up
    ASSERT_TRUE(frames(2, isOnDesktop));
    player.report(XR_SESSION_STATE_READY);
    ASSERT_TRUE(frames(5, isWorn));
    player.report(XR_SESSION_STATE_STOPPING),
        player.report(XR_SESSION_STATE_EXITING); // closed in the system's menu: the game stays on the desktop
    ASSERT_TRUE(frames(2, isOnDesktop));
    // Unlike after sleep, nothing may bring the headset back here, although it is still plugged
    // in. Going on to look for it would pull the player back into a game they have just closed
    // there.
    frames(300);
    EXPECT_TRUE(isOnDesktop());
}

TEST_F(WornHeadset, TakingItOffInItsSystemMenuContinuesOnTheDesktop) {
    float& rate = world.part<Platform>().refreshRate;
    player.isLaidDown = true;
    ASSERT_TRUE(frames(300, [&] { return player.sessions == 1; }));
    frames(5);
    // A value that the headset never reports, so finding it again at the end proves that the
    // desktop's own rate was restored. `rate` refers to the field itself and follows its changes.
    rate = 61;
    player.report(XR_SESSION_STATE_VISIBLE), player.report(XR_SESSION_STATE_FOCUSED); // put on
    ASSERT_TRUE(frames(10, [&] { return headset.isWorn(); }));
    EXPECT_NEAR(rate, 50, 0.1f);
    player.changeRate(50, 120);
    frames(1);
    EXPECT_EQ(rate, 120);
    player.report(XR_SESSION_STATE_VISIBLE);
    ASSERT_TRUE(frames(10, [&] { return !world.isFocused; }));
    player.report(XR_SESSION_STATE_STOPPING), player.report(XR_SESSION_STATE_IDLE);
    ASSERT_TRUE(frames(10, [&] { return !headset.isWorn(); }));
    // The focus was lost to the menu, and the session ended without giving it back. Ending the
    // session has to restore it, or the game on the desktop would behave as if it were in the
    // background.
    EXPECT_TRUE(world.isFocused);
    EXPECT_EQ(rate, 61);
}

TEST_F(WornHeadset, TheDesktopIsStillDrawnWhileAnotherProgramUsesTheHeadset) {
    player.isBusy = true;
    EXPECT_FALSE(frames(20, [&] { return headset.isWorn(); }));
    EXPECT_NO_THROW(display.draw());
    player.isBusy = false;
    EXPECT_TRUE(frames(300, [&] { return headset.isWorn(); }));
}

TEST_F(WornHeadset, IsFoundWhenItsRuntimeWasRestartedBeforeItWasWorn) {
    player.isLaidDown = true;
    ASSERT_TRUE(frames(20, [&] { return player.sessions == 1; }));
    player.session = XR_ERROR_INSTANCE_LOST;
    // Lets the loss be noticed while nobody wears the headset. The search for a new instance must
    // start all the same, not only when a worn session is lost.
    frames(2);
    player.isLaidDown = false;
    EXPECT_TRUE(frames(300, [&] { return headset.isWorn(); }));
}

TEST_F(WornHeadset, GameTimeFollowsTheDisplayedFrames) {
    ASSERT_TRUE(frames(10, [&] { return headset.isWorn(); }));
    auto passes = [&](int pictures) {
        double before = world.clock.time;
        frames(pictures);
        // Counts in frame lengths of 0.02 s, rounded because the clock adds up fractions. Two
        // missed frames during ten pictures make 0.24 s, or 12.
        return std::lround((world.clock.time - before) / 0.02);
    };
    EXPECT_EQ(passes(10), 10);
    player.missedFrames = 2; // the game was late and makes up for the missed time
    EXPECT_EQ(passes(10), 12);
    player.report(XR_SESSION_STATE_STOPPING), player.report(XR_SESSION_STATE_IDLE),
        player.report(XR_SESSION_STATE_READY);
    // If the gap were made up for, 60 s would pass at once in the game.
    player.missedFrames = 3000; // the game doesn't make up for time in which the headset isn't worn
    EXPECT_EQ(passes(10), 10);
}

TEST(Headset, IsFoundWhenItBecomesAvailableAfterTheStart) {
    for (bool isPluggedIn : {false, true}) { // true: other programs end
        ScriptedHeadset player;
        // The first case has no headset at all. In the second it is plugged in, but the runtime
        // has no room for another program, which must lead to further attempts in the same way.
        player.isPluggedIn = isPluggedIn, player.isFull = isPluggedIn;
        GameWorld world;
        Display display(world, {.width = 64, .height = 48});
        Headset headset(world, display);
        auto frames = [&](int most) { // the runtime is started on another thread
            while (!headset.isWorn() && most-- > 0) {
                world.frame(headset.waitForFrame().value_or(0.02f));
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            return headset.isWorn();
        };
        EXPECT_FALSE(frames(50));
        player.isPluggedIn = true, player.isFull = false;
        EXPECT_TRUE(frames(2000));
    }
}

// Ends while a runtime is busy. Its thread may use global objects, so they must still exist.
static struct GlobalObject {
    // Set only in the started program. In the ordinary test run it stays false, and the destructor
    // leaves the exit code alone.
    bool isUsed = false;
    ~GlobalObject() {
        if (isUsed) std::_Exit(7);
    }
} global;
static TestProgram waits("waits for a runtime", [](const std::vector<std::string>&) {
    ScriptedHeadset player;
    // The runtime must hang before wantsGlx asks it. The question has to be answered with false
    // nevertheless, which gives 0; an answer of true would give 8.
    player.hangs = global.isUsed = true;
    return Headset::wantsGlx() ? 8 : 0;
});
TEST(Headset, TheProgramCanEndWhileTheRuntimeIsBusy) {
    int result = 0;
    ::waitpid(startProgram("waits for a runtime", {}), &result, 0);
    EXPECT_TRUE(WIFEXITED(result)) << result;
    // 0 rules out both other codes: 8 for a wrong answer, and 7 for global objects that were
    // destroyed at the end although the runtime's thread may still use them.
    EXPECT_EQ(WEXITSTATUS(result), 0);
}

TEST(Headset, VulkanOnlyRuntimeIsLoggedAndTheGameStaysOnTheDesktop) {
    ScriptedHeadset player;
    player.extensions = {"XR_KHR_vulkan_enable2"};
    EXPECT_FALSE(Headset::wantsGlx());
    GameWorld world;
    Display display(world, {.width = 64, .height = 48});
    Headset headset(world, display);
    std::string log;
    // The lambda writes to `log` by reference, so the tap has to be removed before this function
    // returns.
    int tap = theLog().tap([&](const LogLine& line) { log += line.text + "\n"; });
    for (int i = 0; i < 110; ++i) world.frame(headset.waitForFrame().value_or(0.1f));
    theLog().untap(tap);
    EXPECT_EQ(player.sessions, 0);
    EXPECT_NE(log.find("No headset: the OpenXR runtime doesn't support OpenGL"), std::string::npos) << log;
    // The same process asks again and must get the new answer, so the result of the first call
    // can't be kept for good.
    player.extensions = {"XR_KHR_vulkan_enable2", XR_KHR_OPENGL_ENABLE_EXTENSION_NAME};
    EXPECT_TRUE(Headset::wantsGlx());
}
