/*
 * Sends simulated finger events and gestures to buttons, backgrounds, test objects and setup
 * components, then checks what they report and how they look. The tests share one fixture, which
 * builds a world with a button for each test. Its listen method makes a handler's events append
 * words to a string, and play turns a short action string into pointer calls and returns the words
 * heard. The tests advance time themselves, so a component usually gets a frame or two before it
 * is checked. Touches and gestures for the managers are raised directly on their static events,
 * which outlive the objects that listen to them.
 */
#include "engine/physics/collider.h"
#include "engine/script/vm.h"
#include "engine/ui/controls.h"
#include "game/player/ui_function_tester.h"
#include "game/touch/auto_fit_background.h"
#include "game/touch/touch_checks.h"
#include "game/touch/touch_examples.h"
#include "game/touch/touch_setup.h"
#include "game/touch/ui_interaction_manager.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Palmvane;
using namespace Palmvane::UI;

namespace {
// A button with a simulated finger.
struct TouchUi : testing::Test {
    // The order of these members matters: they are initialised from top to bottom, the object is
    // created in the world, and the button is added to the object.
    TestWorld world;
    SceneObject& object = world.create("Play");
    Button& button = object.add<Button>();
    PointerEvent finger;
    std::string events;

    // Call this once per handler, since a second call would add every word twice. Each word ends
    // with a space, so a series of events reads like "drag move drop ".
    void listen(UIClickHandler& handler) {
        std::pair<Event<>*, const char*> plain[] = {{&handler.OnClick, "click "},
                                                    {&handler.OnDoubleClick, "double "},
                                                    {&handler.OnLongPress, "long "},
                                                    {&handler.OnLongPressEnd, "end "}};
        for (auto& [event, name] : plain) event->add([this, name = std::string(name)] { events += name; });
        // The drag events pass a position, so they need a table of their own type. The position is
        // ignored, and just the order of the events is recorded.
        std::pair<Event<Vector2>*, const char*> placed[] = {
            {&handler.OnDragStart, "drag "}, {&handler.OnDragUpdate, "move "}, {&handler.OnDragEnd, "drop "}};
        for (auto& [event, name] : placed) event->add([this, name = std::string(name)](Vector2) { events += name; });
    }
    // Plays actions and returns the events: d finger down, u up, x interrupted, b begins a drag after 40 pixels, c
    // after 10 pixels, m drags further; a digit waits for that many tenths of a second.
    std::string play(UIClickHandler& handler, const char* actions) {
        // The recorded words start afresh, but the handler keeps its state between calls. One call
        // may therefore end with the finger down and the next begin with its release, as "d9" and
        // "u5" do.
        events.clear();
        finger.position = {100, 100};
        for (const char* s = actions; *s; ++s) {
            if (*s >= '0' && *s <= '9') world.run((*s - '0') * 0.1, 0.01f);
            if (*s == 'd') handler.OnPointerDown(finger);
            // Set anew for each character, so the flag is true just while an x is handled and the
            // next action clears it.
            finger.isCanceled = *s == 'x';
            // The release comes before the end of the drag, hence "end drop " after a long press
            // that became a drag. Both calls are also made when nothing was dragged, and then no
            // "drop " may appear.
            if (*s == 'u' || *s == 'x') handler.OnPointerUp(finger), handler.OnEndDrag(finger);
            // The finger moves before the drag begins, so the handler sees the whole distance from
            // the press: 40 pixels count as a drag, 10 pixels still as a tap.
            if (*s == 'b' || *s == 'c') finger.position.x += *s == 'b' ? 40 : 10, handler.OnBeginDrag(finger);
            if (*s == 'm') finger.position.x += 40, handler.OnDrag(finger);
        }
        return events;
    }
};
}

TEST_F(TouchUi, ButtonsDistinguishTapsLongPressesAndDrags) {
    auto& handler = object.add<UIClickHandler>();
    listen(handler);
    world.frames(1);
    for (float timeScale : {1.0f, 0.0f}) { // menu buttons also work in a pause
        world.clock.scale = timeScale;
        // A tap is reported late, because a second tap may follow: 0.2 seconds after the release
        // there is no click yet, after 0.4 seconds there is. Of three quick taps, the first two
        // make a double click and the third a click. In "d0cmmu5" the finger ends 90 pixels away
        // and still clicks, as the 10 pixels at the beginning of the drag have decided it. The
        // order of the rows matters, since "u5" releases the finger that "d9" has left down.
        struct {
            const char *actions, *expected;
        } cases[] = {{"d1u2", ""},
                     {"d1u4", "click "},
                     {"d1x5", ""},
                     {"d1u1d1u5", "double "},
                     {"d1u1d0u0d0u5", "double click "},
                     {"d9", "long "},
                     {"u5", "end "},
                     {"d0bmmu5", "drag move move drop "},
                     {"d0cmmu5", "click "},
                     {"d9bu5", "long drag end drop "}};
        for (auto& c : cases) {
            EXPECT_EQ(play(handler, c.actions), c.expected) << c.actions << " at " << timeScale;
            // The click of this tap is still pending. Half a second lets it arrive now, and the
            // next call of play clears it; otherwise it would show up in the following case.
            if (std::string(c.actions) == "d1u2") world.run(0.5);
        }
    }
    world.clock.scale = 1;
    button.setInteractable(false);
    EXPECT_EQ(play(handler, "d1u5"), "");
    button.setInteractable(true);
    // After 0.2 seconds the shrinking has finished and the finger is still down, so the button is
    // hidden in the middle of a press.
    play(handler, "d2");
    EXPECT_NEAR(object.localScale().x, 0.95f, 0.001f);
    object.setActive(false); // as when a button closes its own panel
    object.setActive(true);
    EXPECT_EQ(object.localScale(), Vector3(1));
    EXPECT_FALSE(handler.IsPressed());
    // No time passes after the release, so the button is hidden before it can grow back to its
    // full size.
    play(handler, "d2u");
    object.setActive(false); // as when the release closes the panel
    object.setActive(true);
    EXPECT_EQ(object.localScale(), Vector3(1));
    play(handler, "d2");
    handler.SetVisualFeedback(false); // by a listener of the long press, for example
    play(handler, "u2");
    EXPECT_EQ(object.localScale(), Vector3(1));
    handler.SetVisualFeedback(true);
    // With no duration the feedback ends at once. The handler must then leave the scale alone, so
    // hiding the button may not undo the 2 that a script has set.
    handler.feedbackDuration = 0;
    play(handler, "d1u5");
    object.setLocalScale(Vector3(2)); // by a script, after the press
    object.setActive(false);
    EXPECT_EQ(object.localScale(), Vector3(2));
}

TEST_F(TouchUi, ScriptsAddLongPressesAndDoubleClicksAndEachTouchCountsOnce) {
    Vm vm;
    auto& manager = world.create("Manager").add<UIInteractionManager>();
    vm.setGlobal("button", Value(&button));
    vm.run("long, double = 0, 0\n"
           "button:AddLongPress(function() long = long + 1 end)\n"
           "button:AddDoubleClick(function() double = double + 1 end, 0.2)");
    // The test adds no handler itself; the script's calls on the button have created this one.
    auto& handler = *object.get<UIClickHandler>();
    world.frames(2);
    std::vector<std::string> names;
    manager.OnAnyUIDoubleClick.add([&](std::string name) { names.push_back(name); });
    play(handler, "d1u1d0u5");
    EXPECT_EQ(vm.global("double").whole(), 1);
    EXPECT_EQ(names, (std::vector<std::string>{"Play"}));
    play(handler, "d9u5");
    EXPECT_EQ(vm.global("long").whole(), 1);
    play(handler, "d0bmu5");
    // The double click and the long press add no plain click, so that total stays 0. The history
    // has four entries although the totals add up to three, so it also records an event that no
    // total counts.
    EXPECT_EQ(manager.GetStatisticsReport(), "UI交互统计:\n总点击: 0\n总双击: 1\n总长按: 1\n总拖拽: 1\n历史记录: 4");
    manager.SimulateClick("Play");
    EXPECT_EQ(manager.TotalClicks(), 1);
    manager.SimulateClick("Nobody");
    EXPECT_EQ(world.logged("No registered handler found for element: Nobody"), 1u);
    UIInteractionConfig::Relaxed()->ApplyTo(&handler);
    EXPECT_EQ(handler.dragThreshold, 50);
    EXPECT_EQ(handler.pressedScale, 0.95f);
    // The manager has to find the handler by its present name. The earlier simulated click was
    // recorded under "Play", so "Start" has a history of one entry although the total is 2.
    object.setName("Start");
    handler.OnClick.clear(); // as when a script replaces the listener
    vm.run("button:AddAdvancedClick()");
    manager.SimulateClick("Start");
    EXPECT_EQ(manager.TotalClicks(), 2);
    EXPECT_EQ(manager.GetElementHistory("Start").size(), 1u);
    // The click is now simulated on the handler itself, because the manager can no longer look it
    // up by name.
    manager.UnregisterHandler(&handler);
    handler.SimulateClick();
    EXPECT_EQ(manager.TotalClicks(), 2) << "unregistered handlers don't count";
}

TEST_F(TouchUi, BackgroundsFillTheScreenAndKeepTheirAspectRatio) {
    SceneObject& panel = world.create("Canvas");
    auto& canvas = panel.add<Canvas>();
    canvas.rectangle().setSizeDelta({1080, 2340});
    SceneObject& back = world.create("Background", &panel);
    back.add<Rectangle>().setSizeDelta({192, 108});
    auto& fit = back.add<AutoFitBackgroundSize>();
    world.frames(1);
    // The background keeps its ratio of 192 to 108, which is 16 to 9: a height of 2340 needs a
    // width of 2340 * 16 / 9 = 4160.
    EXPECT_EQ(fit.GetCurrentBackgroundSize(), Vector2(4160, 2340));
    // Now the width of 1080 decides, and the height becomes 1080 * 9 / 16 = 607.5.
    fit.SetFitToScreenHeight(false);
    EXPECT_EQ(fit.GetCurrentBackgroundSize(), Vector2(1080, 607.5f));
    // A ratio of 0 would give an infinite height if the width were divided by it.
    fit.SetCustomAspectRatio(0);
    EXPECT_TRUE(isFinite(fit.GetCurrentBackgroundSize().y));

    SceneObject &inner = world.create("Inner canvas", &panel), &innerBack = world.create("Background", &inner);
    inner.add<Canvas>().rectangle().fillParent();
    innerBack.add<Rectangle>();
    auto& innerFit = innerBack.add<AutoFitBackgroundSize>();
    world.frames(1);
    // The inner canvas has no size of its own but fills its parent, so the height must come from
    // the outer canvas.
    EXPECT_EQ(innerFit.GetCurrentBackgroundSize().y, 2340);

    SceneObject& picture = world.create("Picture", &panel);
    picture.add<Image>().setSprite(content().load<Sprite>("wardrobe/checks.png"));
    auto& pictureFit = picture.add<AutoFitBackgroundSize>();
    world.frames(1);
    EXPECT_EQ(pictureFit.GetCurrentBackgroundSize(), Vector2(2340, 2340)) << "the picture is a square";
}

TEST_F(TouchUi, BackgroundsFollowATurnedPhone) {
    setScreenSize(1080, 2340);
    SceneObject& panel = world.create("Canvas");
    panel.add<Canvas>().renderMode = CanvasMode::Overlay;
    SceneObject& back = world.create("Background", &panel);
    back.add<Rectangle>().setSizeDelta({192, 108});
    auto& fit = back.add<AutoFitBackgroundSize>();
    world.frames(2);
    EXPECT_EQ(fit.GetCurrentBackgroundSize(), Vector2(4160, 2340));
    setScreenSize(2340, 1080);
    world.frames(2);
    // The height is now 1080, so the width shrinks to 1080 * 16 / 9 = 1920.
    EXPECT_EQ(fit.GetCurrentBackgroundSize(), Vector2(1920, 1080));
    // The screen size isn't part of the test's world, so a turned screen would otherwise remain
    // for the tests that follow.
    setScreenSize(800, 600);
}

TEST_F(TouchUi, TestObjectsReturnToTheirColourAndPosition) {
    SceneObject& cube = world.create("Cube");
    cube.add<BoxCollider>();
    // The cube has no red at all, so the red channel alone tells whether a flash is showing.
    cube.add<MeshRenderer>().setSharedMaterial(Material::plain({0, 1, 1, 1}));
    cube.add<TestObjectController>();
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    eye.setPosition({0, 0, -5});
    world.frames(2);
    Vector2 middle = screenSize() * 0.5f;
    GestureRecognizer::OnSwipeGesture->raise({1, 0});
    world.run(0.1);
    // The second flash begins while the cube is still red. If it took red for the cube's own
    // colour, it would restore red at its end.
    GestureRecognizer::OnSwipeGesture->raise({-1, 0});
    EXPECT_EQ(cube.get<Renderer>()->material()->color().r, 1);
    world.run(0.5);
    EXPECT_EQ(cube.get<Renderer>()->material()->color().r, 0) << "the cube is still red after two overlapping flashes";
    GestureRecognizer::OnDoubleTap->raise(middle);
    world.run(0.2);
    EXPECT_GT(cube.position().y, 0.5f);
    // This tap comes during the jump. Whatever it does, the cube must end exactly where it
    // started, not at a height it had on the way.
    GestureRecognizer::OnDoubleTap->raise(middle);
    world.run(0.7);
    EXPECT_EQ(cube.position(), Vector3(0));
}

TEST_F(TouchUi, InputTesterCountsEachTouchOnceAndNoneAfterBeingDestroyed) {
    SceneObject& panel = world.create("Tester");
    auto& tester = panel.add<InputTester>();
    tester.EnableTouchTesting(true);
    TouchInfo info;
    MobileInputManager::OnTouchBegan->raise(info);
    EXPECT_EQ(tester.GetCurrentTouchCount(), 1);
    // The second end has no matching beginning, and the count must stop at 0 rather than become
    // negative.
    for (int i = 0; i < 2; ++i) MobileInputManager::OnTouchEnded->raise(info);
    EXPECT_EQ(tester.GetCurrentTouchCount(), 0);
    panel.destroyNow();
    // Nothing is checked after this: the event still exists, and raising it would call into the
    // destroyed tester if that had not unsubscribed.
    MobileInputManager::OnTouchBegan->raise(info);

    auto& validator = world.create("Validator").add<PalmvaneValidator>();
    validator.showDetailedLogs = false;
    validator.ValidateFramework();
    EXPECT_EQ(world.logged("MobileInputManager: Not Found (Required)"), 1u);
    EXPECT_EQ(world.logged("核心组件: ❌ 异常"), 1u);
}

TEST_F(TouchUi, QuickSetupPreparesAnEmptySceneOnce) {
    world.create("Setup").add<QuickSetup>();
    world.frames(2);
    EXPECT_TRUE(world.part<Input>().readsTouches);
    ASSERT_TRUE(world.find("TouchTestCube") && world.find("GestureTestSphere") && world.find("MultiTouchPlane"));
    EXPECT_EQ(world.logged("[QuickSetup] ✓ Quick setup completed successfully!"), 1u);
    size_t count = world.objectCount();
    world.first<QuickSetup>()->PerformQuickSetup();
    EXPECT_EQ(world.objectCount(), count) << "a second run must not create anything";
    // The cube's position is projected onto the screen, so that the touch lands on the cube
    // wherever the setup has placed the camera.
    Vector2 cube(Camera::main()->worldToScreenPoint(world.find("TouchTestCube")->position()));
    TouchInfo touch;
    touch.position = cube;
    MobileInputManager::OnTouchBegan->raise(touch);
    EXPECT_EQ(world.find("TouchTestCube")->get<Renderer>()->material()->color().b, 4 / 255.0f);

    // A setup without an input manager must not report success.
    world.first<MobileInputSetup>()->ResetSetup();
    auto& broken = world.create("Broken").add<MobileInputSetup>();
    broken.createInputManager = broken.createTestObjects = false;
    broken.SetupMobileInputSystem();
    EXPECT_FALSE(broken.IsSetupCompleted());
}

TEST_F(TouchUi, ManagersDoNotKeepTheRoomThatContainsThem) {
    // Set before the room is created, so that the room belongs to the scene which is removed
    // below.
    world.activeScene = "room";
    Ref<SceneObject> room(world.create("Room"));
    SceneObject& fingers = world.create("Fingers", room);
    fingers.add<MobileInputManager>();
    fingers.add<InputSystemConfigurator>();
    fingers.add<UIInteractionManager>();
    world.frames(1);
    world.removeScene("room");
    EXPECT_FALSE(room);
}

TEST_F(TouchUi, InteractionsAreObservedInARoomThatIsEnteredAgain) {
    Ref<SceneObject> former(world.create("Room"));
    former->add<UIInteractionManager>();
    world.frames(1);
    auto& next = world.create("Room").add<UIInteractionManager>(); // built before the former room ends
    former->destroyNow();
    world.frames(1);
    // The newer manager must neither give way to the one that still exists when it is built, nor
    // lose its place when that one is destroyed.
    EXPECT_EQ(*UIInteractionManager::Instance, &next);
}

TEST_F(TouchUi, SelfTestPassesInACompleteScene) {
    SceneObject& panel = world.create("Canvas");
    panel.add<Canvas>();
    panel.add<GraphicRaycaster>();
    EventSystem::require();
    world.create("Manager").add<UIInteractionManager>();
    auto& tester = world.create("Tester").add<Testing::UIFunctionTester>();
    tester.testInterval = 0.1f;
    tester.verboseLogging = false;
    EXPECT_EQ(tester.GetTestResults(), "尚未运行测试");
    world.frames(2);
    // Counted after two frames, so that objects the components create when they start are not
    // mistaken for remains of the test.
    size_t count = world.objectCount();
    tester.RunAllTestsManual();
    world.run(2);
    EXPECT_EQ(tester.GetTestStatistics().passed, 13) << tester.GetTestResults();
    EXPECT_EQ(tester.GetTestStatistics().failed, 0);
    EXPECT_EQ(world.objectCount(), count) << "the test must remove its objects";
}

TEST_F(TouchUi, JoystickMovesTheExampleCube) {
    SceneObject& stick = world.create("Stick", &world.create("Canvas").add<Canvas>().object());
    stick.add<Rectangle>().setSizeDelta({200, 200});
    SceneObject& knob = world.create("Knob", &stick);
    knob.add<Rectangle>().setSizeDelta({60, 60});
    auto& joystick = stick.add<VirtualJoystick>();
    auto& example = world.create("Example").add<Examples::VirtualJoystickExampleController>();
    world.frames(2);
    // The example was given no target, so it must have provided one itself; the lines below would
    // dereference null without it.
    ASSERT_TRUE(example.targetObject);
    joystick.OnValueChanged({0, 1});
    world.run(1);
    // Full deflection for one second moves the cube by about 5 units. After the release, another
    // second must not change that.
    EXPECT_NEAR(example.targetObject->position().z, 5, 0.2f);
    joystick.OnJoystickReleased();
    world.run(1);
    EXPECT_NEAR(example.targetObject->position().z, 5, 0.2f);
    EXPECT_NE(example.debugText->text().find("移动距离: 5.0"), std::string::npos) << example.debugText->text();
}
