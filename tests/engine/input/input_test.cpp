/*
 * Feeds Input from several sides and checks what the game reads from it: reports made directly,
 * devices connected by hand, recordings in JSON, and SDL events with simulated game controllers.
 * Reports are collected and take effect with the next frame, so nearly every test reports
 * something, runs frames of the TestWorld and then looks at keys, touches, mouse, devices or
 * actions. Tests of recordings with named places pass a Guide, which turns a name into a pose or a
 * screen position while the recording plays. Those with SdlDevices push events into SDL's own
 * queue, which the frames then empty.
 */
#include "engine/input/action.h"
#include "engine/input/recording.h"
#include "engine/input/sdl_devices.h"
#include "tests/support/test_world.h"

#include <SDL.h>

using namespace engine;

struct InputTest : testing::Test {
    TestWorld world;
    Input& input = world.part<Input>();
};

TEST_F(InputTest, KeysTakeEffectInTheNextFrameAndQuickTapsAreNotLost) {
    input.report(Key::W, true);
    EXPECT_FALSE(input.keys.isHeld(Key::W));
    world.frames(1);
    EXPECT_TRUE(input.keys.isHeld(Key::W) && input.keys.wentDown(Key::W));
    input.report(Key::Space, true);
    // Both reports fall into one frame. Down and up must be kept as separate events, since the
    // state alone would be the same before and after, and the tap would vanish.
    input.report(Key::Space, false);
    world.frames(1);
    EXPECT_TRUE(input.keys.isHeld(Key::W) && !input.keys.wentDown(Key::W));
    EXPECT_TRUE(input.keys.wentDown(Key::Space) && input.keys.wentUp(Key::Space) && !input.keys.isHeld(Key::Space));
    // Held keys need a release of their own here, because their key-up events go to another
    // window.
    input.releaseAll(); // the window lost the focus
    world.frames(1);
    EXPECT_TRUE(input.keys.wentUp(Key::W) && !input.keys.any());
}

// Lists the touches of a frame by finger, phase and position: "0B(10,20) 1M(5,5)"
static std::string describeTouches(const Input& input) {
    std::string text;
    // The phase is used as an index into "-BMECS", so the letters must be in the order of
    // TouchPhase: began, moved, ended, canceled, stationary. Positions are cut off to whole
    // pixels.
    for (const Touch& t : input.touches())
        text += format("{0}{1}({2},{3}) ", t.finger, std::string(1, "-BMECS"[int(t.phase)]), int(t.position.x),
                       int(t.position.y));
    if (!text.empty()) text.pop_back();
    return text;
}

TEST_F(InputTest, FingersKeepTheirNumberAndEachTouchHasAnEnd) {
    input.report(100, TouchPhase::Began, {10, 20});
    world.frames(1);
    EXPECT_EQ(describeTouches(input), ""); // `touches` is empty until `readsTouches` is set
    input.readsTouches = true;
    // Shows the touch without another frame: touches are tracked before `readsTouches` is set, and
    // only hidden.
    EXPECT_EQ(describeTouches(input), "0B(10,20)");
    input.report(200, TouchPhase::Began, {50, 50});
    input.report(100, TouchPhase::Moved, {14, 23});
    world.frames(1);
    EXPECT_EQ(describeTouches(input), "0M(14,23) 1B(50,50)");
    // The movement since the last frame, (14 - 10, 23 - 20), while the start position stays that
    // of the first contact.
    EXPECT_EQ(input.touches()[0].delta, Vector2(4, 3));
    EXPECT_EQ(input.touches()[0].startPosition, Vector2(10, 20));
    // The first finger is lifted, and a third one comes and goes within the frame.
    input.report(100, TouchPhase::Ended, {15, 23});
    input.report(300, TouchPhase::Began, {1, 1});
    input.report(300, TouchPhase::Ended, {2, 1});
    world.frames(1);
    // The ids 100, 200 and 300 of the reports become the fingers 0, 1 and 2. Finger 2 has already
    // been lifted, but is shown as begun in this frame and as ended only in the next, so that the
    // game sees both phases.
    EXPECT_EQ(describeTouches(input), "0E(15,23) 1S(50,50) 2B(1,1)");
    input.report(400, TouchPhase::Began, {7, 7});
    world.frames(1);
    // The new finger gets 3 and not the 0 that ended a frame earlier.
    EXPECT_EQ(describeTouches(input), "1S(50,50) 2E(2,1) 3B(7,7)");
    input.releaseAll();
    world.frames(1);
    // Canceled and not ended, so the game doesn't take the loss of focus for a tap.
    EXPECT_EQ(describeTouches(input), "1C(50,50) 3C(7,7)");
    world.frames(1);
    for (int finger = 0; finger < 12; ++finger) input.report(finger, TouchPhase::Began, {0, 0});
    world.frames(1);
    // Twelve fingers are reported, but the list is limited to ten.
    EXPECT_EQ(input.touches().size(), 10u);
}

TEST_F(InputTest, MouseActsAsAFingerOnRequest) {
    input.readsTouches = true;
    input.moveMouse({30, 40});
    input.report(MouseButton::Left, true);
    world.frames(1);
    EXPECT_EQ(describeTouches(input), "");
    input.report(MouseButton::Left, false);
    // The mouse only acts as a finger for presses that begin after this is set; the button is
    // released first so that a new press can begin.
    input.mouseTouches = true;
    input.report(MouseButton::Left, true);
    world.frames(1);
    input.moveMouse({33, 40});
    world.frames(1);
    EXPECT_EQ(describeTouches(input), "0M(33,40)");
    input.report(MouseButton::Left, false);
    world.frames(1);
    EXPECT_EQ(describeTouches(input), "0E(33,40)");
}

TEST_F(InputTest, ClicksKeepThePositionWhereTheButtonWentDown) {
    input.moveMouse({30, 40});
    input.report(MouseButton::Left, true);
    input.moveMouse({50, 40});
    input.report(MouseButton::Left, false);
    input.moveMouse({90, 40});
    world.frames(1);
    EXPECT_TRUE(input.mouse.wentDown(MouseButton::Left));
    // In the frame of the click, the position is that of the press, although the mouse has already
    // gone on to x = 90. A click on a button would otherwise hit whatever lies at the later
    // position. The next frame catches up.
    EXPECT_EQ(input.mousePosition, Vector2(30, 40));
    world.frames(1);
    EXPECT_EQ(input.mousePosition, Vector2(90, 40));
}

TEST_F(InputTest, EachPathReadsOnlyItsControlAndItsHand) {
    struct {
        const char* control;
        Control sets;
    } paths[] = {{"{grip}", Control::Grip},
                 {"{trigger}", Control::Trigger},
                 {"triggerTouched", Control::TriggerTouched},
                 {"{primary2DAxis}", Control::Primary2DAxis},
                 {"{primary2DAxisClick}", Control::Primary2DAxisClick},
                 {"thumbstickTouched", Control::ThumbstickTouched},
                 {"{secondary2DAxis}", Control::Secondary2DAxis},
                 {"{secondary2DAxisClick}", Control::Secondary2DAxisClick},
                 {"{primaryButton}", Control::PrimaryButton},
                 {"{secondaryButton}", Control::SecondaryButton},
                 {"{menu}", Control::Menu}};
    InputDevice& left = input.connect(InputDevice::LeftHand, "left");
    InputDevice& right = input.connect(InputDevice::RightHand, "right");
    std::vector<Keep<InputAction>> actions;
    // Fills `actions` with all paths of the left hand first and then those of the right. The loop
    // below relies on this order to find the device and control for an index.
    for (std::string hand : {"LeftHand", "RightHand"})
        for (auto& path : paths) {
            actions.push_back(make<InputAction>(path.control, "<XRController>{" + hand + "}/" + path.control, true));
            actions.back()->enable();
        }
    for (size_t i = 0; i < actions.size(); ++i) {
        // With 11 paths, index 13 is the right hand's, and 13 % 11 = 2 makes it "triggerTouched".
        InputDevice& device = i < std::size(paths) ? left : right;
        Control control = paths[i % std::size(paths)].sets;
        device.set(control, Vector2(0.25f, -0.5f));
        world.frames(1);
        // Each value is compared with all actions, so a path that also reacts to a similar
        // control, or to the same one in the other hand, is found.
        for (size_t other = 0; other < actions.size(); ++other)
            EXPECT_EQ(actions[other]->value2D(), i == other ? Vector2(0.25f, -0.5f) : Vector2(0)) << i << " " << other;
        // Must return to rest before the next turn, or two actions would have a value then.
        device.set(control, 0.0f);
    }
    EXPECT_EQ(world.logged("there is no control"), 0u);
}

TEST_F(InputTest, ActionsReportWhenTheyArePerformed) {
    auto jump = make<InputAction>("jump", "<Keyboard>/space", false);
    auto walk = make<InputAction>();
    // The first binding joins four keys into one direction, in the order up, down, left, right.
    // The second reads a stick, and the action uses whichever is moved.
    walk->bindings = {{"", "<Keyboard>/w", "<Keyboard>/s", "<Keyboard>/a", "<Keyboard>/d"}, {"<Gamepad>/leftStick"}};
    std::vector<std::string> heard;
    jump->performed.add([&](InputAction*) { heard.push_back("jump"); });
    walk->performed.add([&](InputAction* action) { heard.push_back(format("walk {0}", action->value2D())); });
    // Returns only what was heard in this one frame, since the list is cleared first. Calls whose
    // result is dropped merely bring the keys into position.
    auto press = [&](Key key, bool isDown) {
        heard.clear();
        input.report(key, isDown);
        world.frames(1);
        return heard;
    };
    using List = std::vector<std::string>;
    EXPECT_EQ(press(Key::Space, true), List()); // the actions aren't enabled yet
    jump->enable();
    walk->enable();
    EXPECT_EQ(press(Key::W, true), List{"walk (0.00, 1.00)"}); // no jump: Space was down before `jump` was enabled
    press(Key::Space, false);
    EXPECT_EQ(press(Key::Space, true), List{"jump"});
    EXPECT_TRUE(jump->wasPerformed() && jump->isPressed());
    // W and D together would give (1, 1) with a length of 1.41. It is shortened to length 1, which
    // makes both parts 0.71.
    EXPECT_EQ(press(Key::D, true), List{"walk (0.71, 0.71)"}); // walking diagonally isn't faster
    EXPECT_FALSE(jump->wasPerformed());
    press(Key::W, false);
    EXPECT_EQ(press(Key::D, false), List()); // returning to rest doesn't perform the action
    input.connect(InputDevice::GameController, "pad").set(Control::LeftStick, Vector2(0, -1));
    world.frames(1);
    EXPECT_EQ(walk->value2D(), Vector2(0, -1));
    EXPECT_EQ(input.axis("Vertical"), -1);
    EXPECT_EQ(input.axis("Horizontal"), 0);
    // The stick is still at (0, -1), so a path to one of its axes must give 0 for x and -1 for y
    // as a single value.
    for (auto [axis, value] : {std::pair("x", 0.0f), {"y", -1.0f}}) {
        auto part = make<InputAction>(axis, format("<Gamepad>/leftStick/{0}", axis), true);
        part->enable();
        EXPECT_EQ(part->value(), value) << axis;
    }
    // The stick hasn't moved back; disabling alone has to bring the value to zero.
    walk->disable();
    EXPECT_EQ(walk->value2D(), Vector2(0));

    auto lost = make<InputAction>("lost", "<Keyboard>/wheel", true);
    lost->enable();
    world.frames(3);
    EXPECT_EQ(lost->value(), 0);
    // The action is looked at in several frames, but the unknown control may be logged just once,
    // or it would flood the log.
    EXPECT_EQ(world.logged("<Keyboard>/wheel"), 1u);
}

TEST_F(InputTest, GameKeysTriggerTheirActions) {
    content().addFolder(SOURCE_FOLDER "/content");
    auto desktop = content().load<InputActionSet>("input/desktop");
    desktop->enable();
    // An action can be found with its map's name in front, as here, or by its own name alone, as
    // in the loop below.
    InputAction* jump = desktop->find("body/jump");
    ASSERT_TRUE(jump);
    EXPECT_EQ(jump, content().load<InputAction>("input/jump")); // loading the action alone returns the same object
    for (auto& [key, action, way] : {std::tuple(Key::Space, "jump", Vector2(1, 0)),
                                     {Key::S, "move", Vector2(0, -1)},
                                     {Key::RightArrow, "turn", Vector2(1, 0)},
                                     {Key::Q, "leftGrip", Vector2(1, 0)}}) {
        input.report(key, true);
        world.frames(1);
        EXPECT_EQ(desktop->find(action)->value2D(), way) << action;
        // The release arrives together with the next key, so only one key is down whenever an
        // action is checked.
        input.report(key, false);
    }
    for (auto& map : desktop->maps)
        for (auto& action : map.actions) EXPECT_FALSE(action->bindings.empty()) << action->name;
    EXPECT_EQ(world.logged("there is no control"), 0u);
}

TEST_F(InputTest, HeadsetIsWornWhenItsSensorOrItsTrackingSaysSo) {
    EXPECT_TRUE(input.isHeadsetWorn());
    input.emulatesHeadset = false; // a standalone headset that is still starting
    EXPECT_FALSE(input.isHeadsetWorn());
    Ref<InputDevice> headset = input.connect(InputDevice::Head, "headset");
    headset->set(Pose{{0, 1.7f, 0}});
    world.frames(1);
    EXPECT_TRUE(input.isHeadsetWorn()); // tracked, but without a presence sensor
    // The sensor outranks tracking: the headset still has a pose, as when it lies on a table, but
    // isn't worn.
    headset->set(Control::UserPresence, 0.0f);
    world.frames(1);
    EXPECT_FALSE(input.isHeadsetWorn());
    input.disconnect(*headset);
    EXPECT_FALSE(headset);
}

// --- recordings

TEST_F(InputTest, RecordingsHoldValuesAndInterpolatePoses) {
    playDevices(world, R"({"marks": [
        {"at": 0, "rightController": {"position": [0, 1, 0], "rotation": [0, 0, 0], "grip": 0.25}},
        {"at": 1, "rightController": {"position": [1, 1, 0], "rotation": [0, 90, 0]}, "keys": ["w", "LeftShift"]},
        {"at": 1.001, "rightController": {"primaryButton": true}, "touches": {"3": [100, 100]}},
        {"at": 1.002, "rightController": {"primaryButton": false}, "keys": ["w"]},
        {"at": 1.5, "touches": {"3": [200, 100]}},
        {"at": 2, "touches": {}, "rightController": null}]})",
                "visit.json");
    input.readsTouches = true;
    // Halfway between the first two marks, so x is 0.5 and the turn 45 degrees. The grip isn't
    // mentioned again and keeps its 0.25.
    world.run(0.5);
    Ref<InputDevice> hand = input.device(InputDevice::RightHand);
    ASSERT_TRUE(hand);
    EXPECT_NEAR(hand->position()->x, 0.5, 1e-3);
    EXPECT_NEAR(eulerAngles(*hand->rotation()).y, 45, 0.1);
    EXPECT_EQ(hand->value(Control::Grip), 0.25f);
    world.clock.scale = 0; // a paused game still receives input
    bool wasPressed = false, sprinted = false;
    // The press at 1.001 s is over at 1.002 s, so it can show up in a single frame at most.
    // Looking at each frame and collecting with |= is the only way to notice it.
    world.runUntil([&] {
        wasPressed |= hand->isOn(Control::PrimaryButton);
        sprinted |= input.keys.wentDown(Key::LeftShift);
        return !input.touches().empty();
    });
    // The touch that ends the wait comes from the same mark as the button, but the two need not
    // show in the same frame.
    world.frames(2);
    wasPressed |= hand->isOn(Control::PrimaryButton);
    EXPECT_TRUE(wasPressed && sprinted); // although each press lasted less than a frame
    EXPECT_TRUE(input.keys.isHeld(Key::W) && !input.keys.isHeld(Key::LeftShift));
    EXPECT_NEAR(hand->position()->x, 1, 1e-6);
    world.run(0.21);
    // The finger goes from 100 to 200 between 1.001 s and 1.5 s, and about 1.25 s have passed by
    // now, which is half of the way. The tolerance of 6 pixels corresponds to 0.03 s.
    EXPECT_NEAR(input.touches()[0].position.x, 150, 6);
    world.run(1);
    EXPECT_TRUE(input.touches().empty());
    // A device set to null is disconnected and not just left at rest. In the same mark, the empty
    // list of touches lifts the finger.
    EXPECT_FALSE(hand);
}

TEST_F(InputTest, RecordedHandsFollowNamedObjectsUntilTheyGrip) {
    // Stands in for the game's scene: it knows a single place, the cup, which the test moves while
    // the recording plays. An empty result tells the player of the recording that there is no such
    // place.
    struct Table : Guide {
        Vector3 cup{1, 0, 0};
        std::optional<Pose> pose(uint32_t, const NamedPlace& place, const Pose&) override {
            if (place.at != "cup") return {};
            return Pose{cup + place.offset, noRotation};
        }
        std::optional<Vector2> mouse(const NamedPlace&, Vector2 now) override { return now + Vector2(10, 0); }
        std::optional<Vector2> finger(const NamedPlace& place, Vector2) override {
            // Projects the place simply at 100 pixels per metre, so that the expected touches can
            // be worked out by hand.
            return Vector2(cup + place.offset) * 100.0f;
        }
    };
    auto table = std::make_shared<Table>();
    EndPlaying end = playDevices(world, R"({"marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0]}, "leftController": {"position": [0, 0, 0]}, "mouse": {"position": [0, 0]}, "touches": {"0": "cup", "1": {"at": "cup", "offset": [0, 2, 0]}}},
        {"at": 1, "leftController": {"at": "cup", "offset": [0, 1, 0]}, "mouse": {"at": "cup"}, "touches": {"0": [0, 0], "1": {"at": "cup", "offset": [1, 0, 0]}}},
        {"at": 2, "leftController": {"grip": 1}, "keys": ["w"]},
        {"at": 3, "headset": {"at": "cup"}, "leftController": {"position": [5, 1, 0]}},
        {"at": 3.5, "headset": {}},
        {"at": 4, "leftController": {"at": "saucer"}}]})",
                                 "visit.json", table);
    auto handIsAt = [&](Vector3 place) {
        Vector3 hand = *input.device(InputDevice::LeftHand)->position();
        EXPECT_LT(distance(hand, place), 0.05f) << hand.x << " " << hand.y << " " << hand.z;
    };
    input.readsTouches = true;
    world.run(0.5);
    // The hand is halfway from (0, 0, 0) to one metre above the cup, which is (1, 1, 0).
    handIsAt({0.5f, 0.5f, 0});
    ASSERT_EQ(input.touches().size(), 2u);
    // Finger 0 goes from the cup at (100, 0) to (0, 0), and finger 1 from (100, 200) to (200, 0).
    // Half of the way is x = 50 for the first and (150, 100) for the second.
    EXPECT_NEAR(input.touches()[0].position.x, 50, 3);
    EXPECT_LT(distance(input.touches()[1].position, {150, 100}), 5);
    table->cup = {3, 0, 0}; // the cup moves
    // Passes the mark at 1 s. The hand has to arrive above the cup's present place and not above
    // the one it had when the movement began.
    world.run(0.52);
    handIsAt({3, 1, 0});
    table->cup = {9, 0, 0};
    world.run(0.9);
    handIsAt({3, 1, 0}); // after the grip, the hand no longer follows the cup
    EXPECT_NEAR(input.device(InputDevice::Head)->position()->y, 1.6f, 1e-4f)
        << "the head turns to the cup, but doesn't move";
    world.run(0.6);
    // At about 2.52 s the hand is on its way from x = 3 to x = 5, which takes from 2 s to 3 s: 3 +
    // 2 * 0.52 = 4.04, within the tolerance of 0.05. It starts from where it gripped and not from
    // the cup's new place.
    handIsAt({4, 1, 0});
    EXPECT_TRUE(input.keys.isHeld(Key::W));
    EXPECT_GT(input.mousePosition.x, 10);
    world.run(1.6);
    handIsAt({5, 1, 0});
    // The unknown place is asked for over several frames, but logged once, and the hand stays
    // where it was.
    EXPECT_EQ(world.logged("saucer"), 1u);

    Ref<InputDevice> hand = input.device(InputDevice::LeftHand);
    // Ending early has to undo all that the recording holds down: its devices vanish and W is
    // released. Otherwise W would stay held with no one to release it.
    end();
    world.frames(1);
    EXPECT_FALSE(hand);
    EXPECT_FALSE(input.keys.any() && !input.keys.wentUp(Key::W));
    input.report(Key::A, true); // the player's own key
    world.frames(2);
    EXPECT_TRUE(input.keys.isHeld(Key::A) && !input.keys.isHeld(Key::W));
}

TEST_F(InputTest, RecordedHeadsWalkToANamedPlaceAfterTheyHaveTurned) {
    // Without `from`, this guide leaves the head at its present position and only turns it. With
    // `from`, the head has to go there.
    struct Room : Guide {
        std::optional<Pose> pose(uint32_t, const NamedPlace& place, const Pose& now) override {
            return Pose{place.from.value_or(now.position), noRotation};
        }
        std::optional<Vector2> mouse(const NamedPlace&, Vector2) override { return {}; }
        std::optional<Vector2> finger(const NamedPlace&, Vector2) override { return {}; }
    };
    playDevices(world, R"({"marks": [
        {"at": 0, "headset": {"position": [0, 1.6, 0], "rotation": [0, 0, 0]}},
        {"at": 1, "headset": {"at": "cup"}},
        {"at": 2, "headset": {"at": "cup", "from": [3, 1.6, 0]}}]})",
                "visit.json", std::make_shared<Room>());
    // The checks are at 0.9, 1.5 and 2.1 s. Up to the mark at 1 s the head stays at x = 0, and
    // then it covers the 3 m to `from` within one second, so half of them are done at 1.5 s.
    for (auto [seconds, x] : {std::pair(0.9f, 0.0f), {0.6f, 1.5f}, {0.6f, 3.0f}}) {
        world.run(seconds);
        EXPECT_LT(distance(*input.device(InputDevice::Head)->position(), {x, 1.6f, 0}), 0.1f) << x;
    }
}

TEST_F(InputTest, RecordedPointersRestUntilAMarkThatOnlyPressesButtons) {
    struct Screen : Guide {
        std::optional<Pose> pose(uint32_t, const NamedPlace&, const Pose&) override { return {}; }
        std::optional<Vector2> mouse(const NamedPlace&, Vector2) override { return Vector2(100, 50); }
        std::optional<Vector2> finger(const NamedPlace&, Vector2) override { return {}; }
    };
    playDevices(world, R"({"marks": [
        {"at": 0, "mouse": {"position": [0, 50]}},
        {"at": 1, "mouse": {"at": "cup"}},
        {"at": 2, "mouse": {"buttons": ["Left"]}},
        {"at": 3, "mouse": {"position": [200, 50]}}]})",
                "visit.json", std::make_shared<Screen>());
    // At 1.9 s the pointer must still be at 100. If the mark at 2 s, which has no position, were
    // skipped, it would already be on its way to 200 and be found at 145. It may leave only at 2
    // s, which makes 150 at 2.5 s.
    for (auto [seconds, x] : {std::pair(0.5f, 50.0f), {1.4f, 100.0f}, {0.6f, 150.0f}, {0.6f, 200.0f}}) {
        world.run(seconds);
        EXPECT_NEAR(input.mousePosition.x, x, 3);
    }
}

TEST_F(InputTest, RecordedFingersRestOnceTheyHaveTurnedTheView) {
    // Models a view that turns under the finger: the further the finger has come, the less is left
    // to go. From x = 100 the remaining way is 200 pixels, at 200 it is 100, and at (300, 100) the
    // target is where the finger already is.
    struct View : Guide {
        Input& input;
        explicit View(Input& input) : input(input) {}
        std::optional<Pose> pose(uint32_t, const NamedPlace&, const Pose&) override { return {}; }
        std::optional<Vector2> mouse(const NamedPlace&, Vector2) override { return {}; }
        // The view has turned by as much as the finger has moved.
        std::optional<Vector2> finger(const NamedPlace&, Vector2 now) override {
            // There is no touch before the first mark has taken effect, and the first element must
            // not be read then.
            return input.touches().empty() ? now : now + Vector2(300, 100) - input.touches()[0].position;
        }
    };
    input.readsTouches = true;
    playDevices(world, R"({"marks": [
        {"at": 0, "touches": {"0": [100, 100]}},
        {"at": 1, "touches": {"0": {"at": "cup"}}},
        {"at": 2, "touches": {"0": {"at": "cup"}}}]})",
                "visit.json", std::make_shared<View>(input));
    // Frames of 1/15 s are long, so the finger makes large steps and a wrong correction would
    // overshoot visibly.
    world.run(1, 1 / 15.0f);
    for (int i = 0; i < 10; ++i) {
        // Slightly longer than a frame, so each round moves the recording on. All ten lie before
        // the mark at 2 s, where the finger must neither creep on nor swing back.
        world.run(0.07, 1 / 15.0f);
        EXPECT_NEAR(input.touches()[0].position.x, 300, 5);
    }
}

TEST_F(InputTest, ErrorsInRecordingsNameTheirLocation) {
    // `says` is the part of the message that leads to the mistake. Marks are counted from 0, so
    // "marks/1" is the second one, which is wrong here because its time lies before that of the
    // first. Broken JSON has no such path and is located by its line: the comma missing after the
    // second line is noticed in the third.
    struct {
        const char *json, *says;
    } cases[] = {
        {R"({"marks": [{"at": 0}, {"at": 1, "leftController": {"grip": "much"}}]})", "marks/1/leftController/grip"},
        {R"({"marks": [{"at": 0, "leftController": {"handle": 1}}]})", "marks/0/leftController/handle"},
        {R"({"marks": [{"at": 0, "keys": ["w", "shfit"]}]})", "marks/0/keys: there is no \"shfit\""},
        {R"({"marks": [{"at": 0, "touches": {"11": [0, 0]}}]})", "marks/0/touches/11"},
        {R"({"marks": [{"at": 2}, {"at": 1}]})", "marks/1"},
        {R"({"marks": [{"at": 0, "knee": {}}]})", "marks/0/knee: there is no such device"},
        {R"({"marks": [{"at": 0, "leftController": {"at": "cup", "form": [0, 0, 0]}}]})",
         "marks/0/leftController/form"},
        {R"({"marks": [{"at": 0, "leftController": {"at": "cup", "position": [0, 0, 0]}}]})",
         "marks/0/leftController/position"},
        {"{\"marks\": [\n{\"at\": 0}\n{\"at\": 1}]}", "line 3"},
        {"[]", "marks"},
    };
    // ADD_FAILURE is reached only if the recording was accepted. Exceptions of other types leave
    // the loop and fail the test.
    for (auto& c : cases) try {
            playDevices(world, c.json, "visit.json");
            ADD_FAILURE() << c.json;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << error.what();
            EXPECT_TRUE(std::string(error.what()).starts_with("visit.json")) << error.what();
        }
}

// --- the window's devices

TEST_F(InputTest, WatchingPlayersTakeOverWithAnyKey) {
    SdlDevices devices(world);
    world.frames(1);
    int takes = 0;
    devices.waitForPlayer([&] { ++takes; });
    auto press = [&](SDL_Keycode key) {
        SDL_Event event{};
        event.type = SDL_KEYDOWN;
        // The scancode stays 0, so the key can only be recognised by its letter.
        event.key.keysym.sym = key;
        SDL_PushEvent(&event);
        world.frames(2);
    };
    SDL_Event event{};
    event.type = SDL_MOUSEMOTION;
    event.motion.xrel = 5;
    SDL_PushEvent(&event);
    world.frames(1);
    EXPECT_EQ(takes, 0);
    EXPECT_EQ(input.mouseDelta, Vector2(0)) << "moving the mouse must not disturb the recording";
    press(SDLK_w);
    EXPECT_EQ(takes, 1);
    // The key that ends the recording is swallowed. From the next one on, keys work as usual and
    // the callback isn't called again.
    EXPECT_FALSE(input.keys.any()) << "the first key must only end the recording";
    press(SDLK_a);
    EXPECT_EQ(takes, 1);
    EXPECT_TRUE(input.keys.isHeld(Key::A));
}

// French players walk with Z Q S D, which are in the positions of W A S D. German players undo with Ctrl and Z, which
// is in the position of Y.
TEST_F(InputTest, LettersWorkByPositionAndShortcutsByLetter) {
    SdlDevices devices(world);
    auto tell = [&](uint32_t type, SDL_Scancode place, SDL_Keycode letter, uint16_t with = 0) {
        SDL_Event event{};
        event.type = type;
        event.key.keysym = {place, letter, with};
        SDL_PushEvent(&event);
        world.frames(2);
    };
    // The letter is Z, but the place is that of W, and without Ctrl the place decides.
    tell(SDL_KEYDOWN, SDL_SCANCODE_W, SDLK_z);
    EXPECT_TRUE(input.keys.isHeld(Key::W) && !input.keys.isHeld(Key::Z));
    tell(SDL_KEYUP, SDL_SCANCODE_W, SDLK_z);
    tell(SDL_KEYDOWN, SDL_SCANCODE_Y, SDLK_z, KMOD_LCTRL);
    EXPECT_TRUE(input.keys.isHeld(Key::Z));
    // Without Ctrl, place Y would now mean Key::Y, and Z would be held for ever. The release has
    // to go to the key that the press was counted as, so that must be remembered for each place.
    tell(SDL_KEYUP, SDL_SCANCODE_Y, SDLK_z); // Ctrl was released first
    EXPECT_FALSE(input.keys.any());
}

// The hints name the buttons as they are printed on the player's make of game controller. Others may be connected too.
TEST_F(InputTest, ButtonsAreCalledAsOnTheGameControllerInUse) {
    // The test has no window with the focus, and SDL drops the events of game controllers without
    // it unless this hint is set.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    SdlDevices devices(world);
    struct {
        uint16_t vendor, product;
        std::string labels;
    } makes[] = {
        {0x045e, 0x02ea, "A LB RT Start "}, {0x054c, 0x09cc, "× L1 R2 Options "}, {0x057e, 0x2009, "A L ZR + "}};
    auto labels = [] {
        std::string all;
        for (const char* button : {"buttonSouth", "leftShoulder", "rightTrigger", "start"})
            all += GameController::Label(button) + " ";
        return all;
    };
    std::vector<SDL_JoystickID> pads;
    for (auto& make : makes) {
        SDL_VirtualJoystickDesc pad{};
        pad.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
        pad.type = SDL_JOYSTICK_TYPE_GAMECONTROLLER;
        pad.naxes = SDL_CONTROLLER_AXIS_MAX, pad.nbuttons = SDL_CONTROLLER_BUTTON_MAX;
        pad.vendor_id = make.vendor, pad.product_id = make.product;
        int index = SDL_JoystickAttachVirtualEx(&pad);
        ASSERT_GE(index, 0) << SDL_GetError();
        // The index shifts when a device is detached, while the instance id stays the same, so the
        // id is kept.
        pads.push_back(SDL_JoystickGetDeviceInstanceID(index));
        EXPECT_EQ(labels(), makes[0].labels) << "none has been used yet";
    }
    // SDL 3 doesn't tell the makes of simulated game controllers.
    bool areMakesKnown = SDL_GameControllerTypeForIndex(0) != SDL_CONTROLLER_TYPE_VIRTUAL;
    // SdlDevices has to open the new game controllers first, since SDL_JoystickFromInstanceID
    // finds only opened ones.
    world.frames(2);
    // Begins with the last one, because the labels of the first are shown by default and using it
    // would change nothing. It follows later, when the labels must change back. Its stick is moved
    // instead of a button, as either counts as use.
    for (size_t i : {2, 0, 1}) {
        SDL_Joystick* pad = SDL_JoystickFromInstanceID(pads[i]);
        if (i == 0) SDL_JoystickSetVirtualAxis(pad, SDL_CONTROLLER_AXIS_LEFTY, -32767);
        else SDL_JoystickSetVirtualButton(pad, SDL_CONTROLLER_BUTTON_A, 1);
        world.frames(2);
        EXPECT_EQ(labels(), makes[areMakesKnown ? i : 0].labels);
    }
    while (SDL_NumJoysticks() > 0) SDL_JoystickDetachVirtual(0);
}

TEST_F(InputTest, WindowEventsArriveAndGameControllersCanBeUnplugged) {
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    int pad = -1;
    {
        SdlDevices devices(world);
        world.frames(1);
        SDL_Event event{};
        event.type = SDL_KEYDOWN;
        event.key.keysym.sym = SDLK_LEFT;
        SDL_PushEvent(&event);
        // SDL copies an event when it is pushed, so the same variable can be changed and used
        // again. Here the letter isn't a Latin one, and the place has to decide.
        event.key.keysym = {SDL_SCANCODE_W, 0x446}; // on a Russian keyboard
        SDL_PushEvent(&event);
        // The kinds of event share their memory in a union, so what the key left behind is cleared
        // before the motion is filled in.
        event = {};
        event.type = SDL_MOUSEMOTION;
        event.motion.xrel = 5;
        event.motion.yrel = 7; // downwards
        SDL_PushEvent(&event);
        pad = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                        SDL_CONTROLLER_BUTTON_MAX, 0);
        ASSERT_GE(pad, 0) << SDL_GetError();
        world.frames(2);
        EXPECT_TRUE(input.keys.isHeld(Key::LeftArrow) && input.keys.isHeld(Key::W));

        InputDevice* device = input.device(InputDevice::GameController);
        ASSERT_TRUE(device);
        // The plain pointer dangles once the game controller is unplugged. This reference becomes
        // empty instead and can still be asked.
        Ref<InputDevice> known = device;
        SDL_Joystick* stick = SDL_JoystickFromInstanceID(SDL_JoystickGetDeviceInstanceID(pad));
        ASSERT_TRUE(stick);
        SDL_JoystickSetVirtualAxis(stick, SDL_CONTROLLER_AXIS_LEFTY, -30200); // pushed forwards, but worn
        SDL_JoystickSetVirtualAxis(stick, SDL_CONTROLLER_AXIS_RIGHTX, 4000);  // sticks don't rest exactly at zero
        SDL_JoystickSetVirtualAxis(stick, SDL_CONTROLLER_AXIS_RIGHTY, -4000);
        SDL_JoystickSetVirtualButton(stick, SDL_CONTROLLER_BUTTON_A, 1);
        world.frames(2);
        // -30200 of 32767 is 0.92 and has to count as fully pushed. SDL's y axis points down, so
        // its negative value becomes 1.
        EXPECT_NEAR(device->axis(Control::LeftStick).y, 1, 1e-3);
        // 4000 of 32767 is 0.12 on each axis, a deflection of about 0.17 that still has to read as
        // zero.
        EXPECT_EQ(device->axis(Control::RightStick), Vector2(0));
        EXPECT_TRUE(device->isOn(Control::ButtonSouth));
        SDL_JoystickDetachVirtual(pad);
        world.frames(2);
        EXPECT_FALSE(known);
    }
    world.frames(1); // this frame must not use the destroyed devices
}
