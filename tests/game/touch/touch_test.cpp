/*
 * Tests touch input with simulated fingers, from raw reports to taps, presses, drags, pinches,
 * swipes and rotations, and to the question whether a finger is over UI. The fixture reports
 * fingers to the input, lets the world run some frames, and gathers the raised events as words in
 * one string, which a test takes and compares. A report has no effect until a frame runs, so the
 * number and length of frames between reports are part of each case. Many cases also run with the
 * clock stopped, because touches must work in a pause. One separate test checks the layout of the
 * phone's controls on several screen sizes.
 */
#include "engine/graphics/camera.h"
#include "engine/ui/canvas.h"
#include "engine/ui/event_system.h"
#include "engine/ui/image.h"
#include "game/ranks.h"
#include "game/touch/gesture_recognizer.h"
#include "game/touch/input_system_configurator.h"
#include "game/touch/mobile_input_manager.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Palmvane;

// A phone with simulated fingers. Records the touch events.
struct TouchTest : testing::Test {
    TouchTest() {
        world.setRanks(gameRanks());
        input.readsTouches = true;
        using M = MobileInputManager;
        auto at = [](Vector2 p) { return format("({0},{1})", int(p.x), int(p.y)); };
        M::OnTouchBegan->add([this](const TouchInfo& t) { record("began", t.fingerId); });
        M::OnTouchEnded->add([this](const TouchInfo& t) { record("ended", t.fingerId); });
        M::OnUITouch->add([this](Vector2) { record("ui"); });
        M::OnWorldTouch->add([this](Vector2) { record("world"); });
        M::OnSingleTap->add([this](Vector2) { record("tap"); });
        M::OnLongPressStart->add([this](Vector2) { record("press"); });
        M::OnLongPressEnd->add([this](Vector2) { record("pressEnd"); });
        M::OnDragStart->add([this, at](Vector2 from, Vector2 to) { record("dragStart", at(from) + at(to)); });
        // Drag and pinch updates depend on the frame rate, so they are summed or overwritten
        // instead of recorded as words.
        M::OnDrag->add([this](Vector2, Vector2 delta) { dragged += delta, ++drags; });
        M::OnDragEnd->add([this](Vector2) { record("dragEnd"); });
        M::OnPinchStart->add([this](float, Vector2) { record("pinchStart"); });
        M::OnPinch->add([this](float scale, Vector2) { pinch = scale; });
        M::OnPinchEnd->add([this] { record("pinchEnd"); });
    }
    // Puts a space after each word; takeEvents removes the last one.
    template <class... Words> void record(const Words&... words) { ((events += format("{0}", words) + " "), ...); }
    // Also empties the record, so each check sees only what happened since the one before.
    std::string takeEvents() {
        if (!events.empty()) events.pop_back();
        return std::exchange(events, {});
    }
    // Keeps the finger's last position, so that move can take a distance and lift ends the touch
    // where the finger is.
    void down(int finger, Vector2 at) { input.report(finger, TouchPhase::Began, places[finger] = at); }
    void move(int finger, Vector2 by) { input.report(finger, TouchPhase::Moved, places[finger] += by); }
    void lift(int finger) { input.report(finger, TouchPhase::Ended, places[finger]); }

    // Must stay above input and manager: members are initialised in the order of their
    // declaration, and both are taken from the world.
    TestWorld world;
    Input& input = world.part<Input>();
    MobileInputManager& manager = world.create("Touch").add<MobileInputManager>();
    std::map<int, Vector2> places;
    std::string events;
    Vector2 dragged{0};
    int drags = 0;
    float pinch = 0;
};

TEST_F(TouchTest, EveryStartEventHasItsEndEvent) {
    struct {
        const char* what;
        std::function<void()> play;
        std::string expected;
    } cases[] = {
        {"tap",
         [&] {
             down(0, {100, 100}), world.run(0.2), lift(0);
         },
         "began 0 world tap ended 0"},
        {"tap during a slow frame",
         [&] {
             // The lift is already reported when the 0.6 s frame runs. That frame must not count
             // as holding, or the tap would become a press.
             down(0, {100, 100}), world.frames(1), lift(0), world.frame(0.6f);
         },
         "began 0 world tap ended 0"},
        {"too slow for a tap",
         [&] {
             // 0.4 s lies between the two gestures: too long for a tap, too short for a press.
             down(0, {100, 100}), world.run(0.4), lift(0);
         },
         "began 0 world ended 0"},
        {"interrupted, for example by an incoming call",
         [&] {
             // At 0.2 s a lift would be a tap, but an interrupted touch only ends.
             down(0, {100, 100}), world.run(0.2), input.releaseAll();
         },
         "began 0 world ended 0"},
        {"held still",
         [&] {
             down(0, {100, 100}), world.run(0.6), lift(0);
         },
         "began 0 world press pressEnd ended 0"},
        {"drag",
         [&] {
             // Moving 11 pixels starts the drag, which is told from the first point of touch, not
             // from the last frame. The second move raises only OnDrag, which isn't recorded.
             down(0, {100, 100}), world.frames(1), move(0, {11, 0}), world.frames(1), move(0, {5, 5}), world.frames(1),
                 lift(0);
         },
         "began 0 world dragStart (100,100)(111,100) dragEnd ended 0"},
        {"flicked within a frame",
         [&] {
             // No frame sees the finger moved but still down, so no drag starts and no dragEnd may
             // come. The 50 pixels also rule out a tap.
             down(0, {100, 100}), world.frames(1), move(0, {50, 0}), lift(0);
         },
         "began 0 world ended 0"},
        {"held, then dragged",
         [&] {
             down(0, {100, 100}), world.run(0.6), move(0, {0, 20}), world.frames(1), lift(0);
         },
         "began 0 world press dragStart (100,100)(100,120) dragEnd ended 0"},
        {"two fingers at once",
         [&] {
             // "world" comes only once, for the first finger, while each finger has its own tap.
             down(0, {100, 100}), down(1, {130, 100}), world.frames(1), lift(1), lift(0);
         },
         "began 0 world began 1 world tap ended 0 tap ended 1"},
        {"pinch",
         [&] {
             // The distance grows from 60 to 120 pixels, a scale of 2. Finger 0 stays still and so
             // ends as a tap, while finger 1 drags.
             down(0, {100, 100}), down(1, {160, 100}), world.frames(1), move(1, {60, 0}), world.frames(1), lift(0),
                 lift(1), world.frames(1);
         },
         "began 0 world began 1 world pinchStart dragStart (160,100)(220,100) tap ended 0 dragEnd ended 1 pinchEnd"},
    };
    // The expected events are the same at both scales, so hold times can't be measured with the
    // game clock, which stands still at 0.
    for (float timeScale : {1.0f, 0.0f}) { // also in a pause
        world.clock.scale = timeScale;
        for (auto& c : cases) {
            c.play();
            world.frames(2);
            EXPECT_EQ(takeEvents(), c.expected) << c.what << " at " << timeScale;
            EXPECT_EQ(manager.GetActiveTouchCount(), 0) << c.what;
        }
    }
    // Only OnPinch writes this value, so it still holds the scale from the last case.
    EXPECT_FLOAT_EQ(pinch, 2);
}

TEST_F(TouchTest, LimitedDragEventsCoverTheWholeDistance) {
    down(0, {100, 100});
    down(1, {500, 100});
    world.frame(0.004f);
    // The loop lasts 60 × 0.004 = 0.24 s. Without a limit each finger could raise up to 60 drag
    // events; 18 to 22 means about one in three frames. The skipped movement must be carried over
    // into the next event, which the sums below check.
    for (int i = 0; i < 60; ++i) { // 250 frames a second, two fingers
        move(0, {3, 0});
        move(1, {0, 2});
        world.frame(0.004f);
    }
    EXPECT_LE(drags, 2 * 22);
    EXPECT_GE(drags, 2 * 18);
    EXPECT_NEAR(dragged.x, 180 - 9, 7); // minus the distance before the drag's start and after its last event
    EXPECT_NEAR(dragged.y, 120 - 10, 5);
    world.clock.scale = 0; // touches also work in a pause
    // With the clock stopped, each of the ten longer frames still gives its event, so the limit
    // runs on real time too.
    drags = 0;
    for (int i = 0; i < 10; ++i) move(0, {3, 0}), world.frames(1);
    EXPECT_EQ(drags, 10);
}

TEST_F(TouchTest, PanelsInTheRoomAreTouchedWhereThePlayerSeesThem) {
    setScreenSize(800, 600);
    EventSystem::require();
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>().fieldOfView = 60;
    SceneObject& hand = world.create("Hand"); // its narrow pointer camera looks at the floor
    hand.setEulerAngles({90, 0, 0});
    auto& caster = hand.add<Camera>();
    caster.fieldOfView = 5;
    // The canvas names this disabled camera as its own, but the player looks through Eye, so the
    // hit test has to use Eye's view.
    caster.setEnabled(false);
    SceneObject& panel = world.create("Panel");
    panel.setPosition({-0.5f, 0, 2});
    panel.setLocalScale(Vector3(0.01f));
    auto& canvas = panel.add<Canvas>();
    canvas.worldCamera = caster;
    // At scale 0.01 the panel is 0.6 wide and 1 high. Seen from 2 away at 60 degrees, 600 pixels
    // cover about 2.3 units, so it spans roughly x 192 to 348, and the point at 600 misses it.
    canvas.rectangle().setSizeDelta({60, 100});
    panel.add<GraphicRaycaster>();
    panel.add<Image>();
    world.frames(1);
    auto seen = eye.get<Camera>()->worldToScreenPoint(panel.position());
    EXPECT_TRUE(MobileInputManager::IsPointerOverUI({seen.x, seen.y}));
    EXPECT_FALSE(MobileInputManager::IsPointerOverUI({600, 300}));
    // Now the 5 degree view of the hand lies wholly on the panel, about 0.18 high at that
    // distance. Through that camera any screen point would hit, so a miss at 600 proves that it
    // isn't used.
    hand.lookAt(panel.position());
    world.frames(1);
    EXPECT_FALSE(MobileInputManager::IsPointerOverUI({600, 300}));
}

TEST(Phone, ControlsDoNotOverlapOnAnyScreen) {
    TestWorld world;
    EventSystem::require();
    SceneObject& phone = content().load<Template>("player/phone")->instantiate(world);
    for (auto [width, height] : {std::pair(1280, 720), {2400, 1080}, {720, 1280}, {1080, 2400}, {1536, 2048}}) {
        setScreenSize(width, height);
        // Gives the layout time to follow the new screen size before the places are read.
        world.frames(2);
        std::vector<Rect> places;
        for (const char* name : {"Joystick", "LeftHand", "RightHand"}) {
            SceneObject& control = *phone.descendant(name);
            Rect rect = control.get<engine::Rectangle>()->rect();
            Vector3 low = control.toWorld({rect.x, rect.y, 0}),
                    high = control.toWorld({rect.x + rect.width, rect.y + rect.height, 0});
            places.push_back({low.x, low.y, high.x - low.x, high.y - low.y});
            EXPECT_TRUE(low.x >= 0 && low.y >= 0 && high.x <= float(width)) << name << ' ' << width;
        }
        // The names above are listed from left to right, so it is enough to compare each control
        // with the next one.
        for (size_t i = 0; i + 1 < places.size(); ++i)
            EXPECT_LE(places[i].x + places[i].width, places[i + 1].x)
                << "controls overlap at " << width << 'x' << height;
    }
}

TEST_F(TouchTest, TouchesOfPanelsAndOfTheWorldAreSeparated) {
    setScreenSize(800, 600);
    EventSystem::require();
    SceneObject& screen = world.create("Canvas");
    screen.add<Canvas>().renderMode = CanvasMode::Overlay;
    screen.add<GraphicRaycaster>();
    SceneObject& panel = world.create("Panel", &screen);
    auto& place = panel.getOrAdd<engine::Rectangle>(); // the left half of the screen
    // With no extra size, the anchors alone set the area: x from 0 to 400 on a screen 800 wide. So
    // 200 is on the panel and 600 beside it.
    place.setAnchors({0, 0}, {0.5f, 1});
    place.setSizeDelta({0, 0});
    panel.add<Image>();
    world.frames(1);
    ASSERT_TRUE(MobileInputManager::IsPointerOverUI({200, 300}));
    ASSERT_FALSE(MobileInputManager::IsPointerOverUI({600, 300}));
    EXPECT_EQ(MobileInputManager::GetUIElementsUnderPointer({200, 300}).front(), &panel);

    down(0, {200, 300});
    world.frames(1);
    EXPECT_EQ(takeEvents(), "began 0 ui");
    EXPECT_TRUE(MobileInputManager::IsFingerOverUI(0));
    lift(0);
    world.frames(2);
    // Throws away the end events of the first touch, so that the next check starts empty.
    takeEvents();
    // Finger 0 now lands on the panel and gets no events of its own, not even began or ended. It
    // still counts as a second finger, so pinchStart and pinchEnd are expected.
    manager.SetIgnoreUITouches(true);
    down(0, {200, 300});
    down(1, {600, 300});
    world.frames(1);
    move(1, {0, 50});
    world.frames(1);
    move(1, {-400, 0}); // a drag that ends over the panel must end, too
    world.frames(1);
    lift(0);
    lift(1);
    world.frames(2);
    EXPECT_EQ(takeEvents(), "began 1 world pinchStart dragStart (600,300)(600,350) dragEnd ended 1 pinchEnd");

    // The query is static but relies on a living manager; without one it answers false even over
    // the panel.
    manager.object().destroyNow();
    EXPECT_FALSE(MobileInputManager::IsPointerOverUI({200, 300})) << "without a manager, nothing counts as UI";
}

TEST_F(TouchTest, SwipesDoubleTapsAndRotationsAreRecognised) {
    world.create("Gestures").add<GestureRecognizer>();
    using G = GestureRecognizer;
    G::OnSwipeGesture->add([&](Vector2 direction) { record("swipe", format("{0:0.0}", direction.x)); });
    G::OnDoubleTap->add([&](Vector2) { record("double"); });
    G::OnRotationGesture->add([&](float degrees) { record("turn", int(std::lround(degrees))); });
    G::OnPinchGesture->add([&](float pixels) { record("apart", int(pixels)); });
    // The manager would report its own taps and drags for the same fingers; switched off, it
    // leaves only the recogniser's events in the record.
    manager.setEnabled(false);
    auto swipe = [&](int frames, Vector2 step) {
        down(0, {400, 300});
        for (int i = 0; i < frames; ++i) world.frames(1), move(0, step);
        world.frames(1);
        lift(0);
        world.run(0.4);
        return takeEvents();
    };
    // 12 steps of 10 make 120 pixels. The next swipe covers the same 120 in five times as many
    // frames, and the last only 90 at the first one's speed, so each fails for one reason alone.
    // The direction has length 1, whatever the distance.
    EXPECT_EQ(swipe(12, {10, 0}), "swipe 1.0"); // the first frame doesn't move, as with real swipes
    EXPECT_EQ(swipe(60, {2, 0}), "");           // too slow
    EXPECT_EQ(swipe(9, {10, 0}), "");           // too short
    auto tap = [&](Vector2 at) { down(0, at), world.frames(1), lift(0), world.run(0.1); };
    tap({100, 100});
    tap({300, 100}); // elsewhere, so no double tap, but the first tap of the next one
    tap({310, 100});
    EXPECT_EQ(takeEvents(), "double");
    world.clock.scale = 0;
    // The taps are about half a second apart in real time. Measured with the stopped clock the gap
    // would be 0 and they would count as a double tap.
    for (int i = 0; i < 2; ++i) tap({100, 100}), world.run(0.4);
    EXPECT_EQ(takeEvents(), "") << "two slow taps in a pause";
    world.clock.scale = 1;
    world.run(1);

    // Finger 1 starts at 170 degrees around finger 0 and goes to -170, across the point where
    // angles wrap. The turn must come out as 20 degrees, not -340. The distance grows from 100 to
    // 103.5 pixels, recorded as 3 because the fraction is cut off.
    float angle = 170 * toRadians;
    down(0, {400, 300});
    down(1, Vector2(400, 300) + 100.0f * Vector2(std::cos(angle), std::sin(angle)));
    world.frames(2);
    EXPECT_EQ(takeEvents(), "");
    input.report(1, TouchPhase::Moved, Vector2(400, 300) + 103.5f * Vector2(std::cos(angle), -std::sin(angle)));
    world.frames(1);
    EXPECT_EQ(takeEvents(), "apart 3 turn 20");
    // When finger 0 lifts, the pair becomes fingers 1 and 2, with quite another distance and
    // angle. The recogniser has to start measuring anew from them, or the change of pair would
    // show up as a sudden pinch and turn.
    down(2, {700, 200});
    world.frames(1);
    lift(0); // the gesture goes on with two other fingers
    world.frames(3);
    EXPECT_EQ(takeEvents(), "");
}

TEST_F(TouchTest, ConfiguratorEnablesTouchesAndSetsTheirSensitivity) {
    input.readsTouches = false;
    down(0, {0, 0});
    world.frames(1);
    EXPECT_EQ(takeEvents(), "");
    // Lifts the finger before touches are switched on, so that it isn't still down when the
    // configurator starts reading them.
    lift(0);
    auto& configurator = world.create("Configurator").add<InputSystemConfigurator>();
    world.frames(1);
    auto dragsAfter = [&](float pixels) {
        down(0, {100, 100});
        world.frames(1);
        move(0, {pixels, 0});
        world.frames(1);
        lift(0);
        world.frames(2);
        return takeEvents().find("dragStart") != std::string::npos;
    };
    // A drag starts only beyond the limit: 20 pixels are not enough, 21 are. The sensitivity
    // divides it, so 2 makes it 20 / 2 = 10, and 11 pixels start a drag.
    EXPECT_FALSE(dragsAfter(20));
    EXPECT_TRUE(dragsAfter(21));
    configurator.SetTouchSensitivity(2);
    EXPECT_FALSE(dragsAfter(10));
    EXPECT_TRUE(dragsAfter(11));
    // The history outlives the touch: finger 0 was lifted frames ago and still has entries, until
    // the preset empties the history.
    EXPECT_FALSE(manager.GetTouchHistory(0).empty());
    configurator.ApplyLowLatencyPreset();
    EXPECT_TRUE(manager.GetTouchHistory().empty());
    EXPECT_EQ(world.logged("Low latency preset applied"), 1u);
}
