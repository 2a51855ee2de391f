/*
 * Checks which objects receive pointer events, and in which order, for the mouse, fingers,
 * overlapping panels, panels in the room and colliders. Witness components append each event to
 * one shared log; a test feeds input through PanelWorld, whose helpers also run the frames that
 * deliver it, and compares the text from takeEvents(), which empties the log. Calling takeEvents()
 * without using its result drops events that only prepare a test, such as the enter event of a
 * move. Quick clicks influence each other, so some tests let time pass between them. The last test
 * covers developer panels, which count their own clicks.
 */
#include "engine/physics/collider.h"
#include "engine/ui/on_screen.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

namespace {
// Shared by all witnesses and kept between tests, so the fixture clears it at the start.
std::string eventLog; // all pointer events, in order
}

// Logs each pointer event that it receives.
class Witness : public Component,
                public PointerEnterHandler,
                public PointerExitHandler,
                public PointerDownHandler,
                public PointerUpHandler,
                public PointerClickHandler,
                public BeginDragHandler,
                public DragHandler,
                public EndDragHandler,
                public DropHandler {
public:
    // Each entry ends with a space, as in "a.down ", so expected texts need that space at their
    // end as well.
    void note(const char* what) { eventLog += object().name() + "." + what + " "; }
    void OnPointerEnter(PointerEvent&) override { note("enter"); }
    void OnPointerExit(PointerEvent&) override { note("exit"); }
    void OnPointerDown(PointerEvent&) override { note("down"); }
    void OnPointerUp(PointerEvent&) override { note("up"); }
    void OnPointerClick(PointerEvent&) override { note("click"); }
    void OnBeginDrag(PointerEvent&) override { note("begin"); }
    void OnDrag(PointerEvent&) override { note("drag"); }
    void OnEndDrag(PointerEvent&) override { note("end"); }
    void OnDrop(PointerEvent&) override { note("drop"); }
};
DESCRIBE(Witness, Component) {}

// `a` covers x and y from 50 to 150, `b` x from 250 to 350 at the same height. The mouse starts at
// (700, 500), outside both, so the first move onto one of them logs an enter event.
struct PointerTest : testing::Test {
    PanelWorld world;
    Witness& a = world.addControl<Witness>("a", {100, 100}, {100, 100});
    Witness& b = world.addControl<Witness>("b", {300, 100}, {100, 100});
    PointerTest() {
        world.moveMouse({700, 500});
        eventLog.clear();
    }
    std::string takeEvents() { return std::exchange(eventLog, ""); }
    // 100 units at a scale of 0.01 make the metre. The caller places the board in front of `eye`.
    Canvas& addBoard(Camera& eye) { // a panel in the room, one metre wide
        auto& board = world.create("Board").add<Canvas>();
        board.worldCamera = eye;
        board.object().add<GraphicRaycaster>();
        board.rectangle().setSizeDelta({100, 100});
        board.object().setLocalScale(Vector3(0.01f));
        return board;
    }
};

TEST_F(PointerTest, MouseAndFingerSendTheSameEventsInTheSameOrder) {
    struct Step {
        enum { Move, Down, Up } what;
        Vector2 at;
    };
    struct {
        const char* what;
        std::vector<Step> steps;
        std::string expected;
    } cases[] = {
        {"a click", {{Step::Down, {100, 100}}, {Step::Up, {100, 100}}}, "a.enter a.down a.up a.click "},
        {"a trembling click",
         {{Step::Down, {100, 100}}, {Step::Move, {105, 100}}, {Step::Up, {105, 100}}},
         "a.enter a.down a.up a.click "},
        {"a drag on the spot",
         {{Step::Down, {100, 100}}, {Step::Move, {120, 100}}, {Step::Move, {121, 100}}, {Step::Up, {121, 100}}},
         "a.enter a.down a.begin a.drag a.drag a.up a.click a.drop a.end "},
        {"from a to b",
         {{Step::Down, {100, 100}}, {Step::Move, {300, 100}}, {Step::Up, {300, 100}}},
         "a.enter a.down a.exit b.enter a.begin a.drag a.up b.drop a.end "},
        {"released outside everything",
         {{Step::Down, {100, 100}}, {Step::Move, {500, 400}}, {Step::Up, {500, 400}}},
         "a.enter a.down a.exit a.begin a.drag a.up a.end "},
    };
    for (auto& c : cases) {
        for (auto& step : c.steps) {
            // The position and the button are reported before the same frame, just as a touch
            // brings both at once. With a frame between them, the mouse would take a different
            // number of steps from the finger.
            world.input.moveMouse(step.at);
            if (step.what != Step::Move) world.input.report(MouseButton::Left, step.what == Step::Down);
            world.frames(1);
        }
        EXPECT_EQ(takeEvents(), c.expected) << c.what << ", mouse";
        // Takes the mouse off the objects and drops its exit event, so that only the finger writes
        // to the log below.
        world.moveMouse({700, 500});
        takeEvents();
        for (auto& step : c.steps)
            world.touch(5,
                        step.what == Step::Move   ? TouchPhase::Moved
                        : step.what == Step::Down ? TouchPhase::Began
                                                  : TouchPhase::Ended,
                        step.at);
        world.frames(2);
        std::string got = takeEvents();
        // "a.exit " has 7 characters. Only a last exit is removed; one in the middle, as in "from
        // a to b", is still compared.
        if (got.ends_with("a.exit ")) got.resize(got.size() - 7); // lifting a finger also raises an exit event
        if (got.ends_with("b.exit ")) got.resize(got.size() - 7);
        EXPECT_EQ(got, c.expected) << c.what << ", finger";
    }
}

TEST_F(PointerTest, ClicksGoToTheScreenCentreWhileTheCursorIsLocked) {
    world.addControl<Witness>("middle", screenSize() * 0.5f, {20, 20});
    world.input.locksCursor = true;
    // (100, 100) is the centre of `a`, so a move that counted would show up as events of `a`.
    world.input.moveMouse({100, 100}); // ignored, because the cursor is hidden
    world.frames(1);
    for (bool isDown : {true, false}) {
        world.input.report(MouseButton::Left, isDown);
        world.frames(1);
    }
    EXPECT_EQ(takeEvents(), "middle.enter middle.down middle.up middle.click ");
}

TEST_F(PointerTest, TwoFingersAndTheMouseWorkIndependently) {
    world.touch(1, TouchPhase::Began, {100, 100});
    world.touch(2, TouchPhase::Began, {300, 100});
    world.touch(1, TouchPhase::Ended, {100, 100});
    world.touch(2, TouchPhase::Canceled, {300, 100}); // for example by an incoming call: no click
    world.frames(2);
    EXPECT_EQ(takeEvents(), "a.enter a.down b.enter b.down a.up a.click a.exit b.up b.exit ");
    // -1 stands for the mouse here. It is still at (700, 500), so the fingers that touched `a` and
    // `b` must not count for it.
    EXPECT_FALSE(EventSystem::require().IsPointerOverGameObject(-1));
    world.moveMouse({100, 100});
    EXPECT_TRUE(EventSystem::require().IsPointerOverGameObject(-1));
}

TEST_F(PointerTest, ThumbThatRollsOffAButtonStillClicksIt) {
    // Presses 5 pixels inside the right edge, slides to `to`, runs `whileHeld` and then releases.
    // 165 is 15 pixels past the edge and still clicks; 190 is 40 past it and doesn't.
    auto clicks = [&](float to, auto whileHeld) { // the button ends at 150
        world.touch(1, TouchPhase::Began, {145, 100});
        world.touch(1, TouchPhase::Moved, {to, 100});
        whileHeld();
        world.touch(1, TouchPhase::Ended, {to, 100});
        world.frames(2);
        return takeEvents().find("a.click") != std::string::npos;
    };
    EXPECT_TRUE(clicks(165, [] {}));
    EXPECT_FALSE(clicks(190, [] {})) << "the player has changed their mind";
    world.moveMouse({145, 100});
    world.pressMouse();
    world.moveMouse({165, 100});
    world.pressMouse(false);
    EXPECT_EQ(takeEvents().find("a.click"), std::string::npos) << "a mouse doesn't roll";
    EXPECT_FALSE(clicks(165, [&] {
        // Has the same rectangle as `a` but is added later, so it lies on top. The frame after it
        // lets the menu appear before the finger is lifted.
        world.addControl<Witness>("menu", {100, 100}, {100, 100});
        world.frames(1);
    })) << "a menu has opened on top of the button";
}

TEST_F(PointerTest, PressIsNoClickWhenTheWindowLosesTheFocus) {
    world.moveMouse({100, 100});
    world.pressMouse();
    // Releasing everything ends the press, so `a` gets its up event, but no click may follow
    // although the pointer is still over it.
    world.input.releaseAll();
    world.setFocus(false);
    world.frames(2);
    EXPECT_EQ(takeEvents(), "a.enter a.down a.up ");
    for (bool isDown : {true, false}) world.pressMouse(isDown); // a recording also plays without the focus
    // There is no second enter event, because the pointer never left `a`.
    EXPECT_EQ(takeEvents(), "a.down a.up a.click ");
}

TEST_F(PointerTest, PressesEndWithTheEventSystem) {
    EventSystem& system = EventSystem::require();
    world.moveMouse({100, 100});
    world.pressMouse();
    // 20 pixels are enough to start a drag, so there is a press, a drag and a hover to end.
    world.moveMouse({120, 100});
    takeEvents();
    system.setEnabled(false); // a script blocks all input for a while
    // No frame runs between disabling and this check: the closing events must be sent at once,
    // within setEnabled().
    EXPECT_EQ(takeEvents(), "a.up a.end a.exit ");
    world.pressMouse(false);
    system.setEnabled(true);
    world.moveMouse({130, 100});
    // The pointer is now 40 pixels from the old press, so a press that had survived would log a
    // drag here.
    world.moveMouse({140, 100});
    EXPECT_EQ(takeEvents(), "a.enter ") << "no button is held";
}

TEST_F(PointerTest, ClickMayDisableTheEventSystem) {
    EventSystem& system = EventSystem::require();
    // The listener runs while the click is being delivered, so the system is switched off in the
    // middle of its own work. The exit event must still follow, and the finished press must not
    // end twice.
    a.object().add<Button>().onClick.add([&] { system.setEnabled(false); });
    world.moveMouse({100, 100});
    takeEvents();
    world.pressMouse();
    world.pressMouse(false);
    EXPECT_EQ(takeEvents(), "a.down a.up a.click a.exit ");
}

TEST_F(PointerTest, BothPressesOfADoubleClickCountInSlowFrames) {
    world.moveMouse({100, 100});
    world.pressMouse();
    takeEvents();
    // Only reports the release; pressMouse() then reports the next press and runs one frame for
    // both. The button is down before and after that frame, so comparing its state between frames
    // would miss the release and the click.
    world.input.report(MouseButton::Left, false);
    world.pressMouse(); // in the same frame
    EXPECT_EQ(takeEvents(), "a.up a.click a.down ");
    world.pressMouse(false);
    EXPECT_EQ(takeEvents(), "a.up a.click ");
}

TEST_F(PointerTest, DoubleClickReachesNoPanelThatItsFirstClickOpensOrUncovers) {
    // `open` spans x from 50 to 150 and `close` from 0 to 200 around the same centre. The click at
    // (110, 300) therefore meets whichever is on top.
    auto& open = world.addControl<Button>("open", {100, 300}, {100, 100});
    auto& close = world.addControl<Button>("close", {100, 300}, {200, 200}); // covers the other one
    int opened = 0, closed = 0;
    close.object().setActive(false);
    open.onClick.add([&] { close.object().setActive(true), ++opened; });
    close.onClick.add([&] { close.object().setActive(false), ++closed; });
    auto clickTwice = [&] {
        // Only 0.1 seconds pass between the two clicks, so they belong together. The 0.4 seconds
        // after the loop keep the next pair apart from this one.
        for (int i = 0; i < 2; ++i) world.click({110, 300}), world.run(0.1);
        world.run(0.4);
    };
    clickTwice();
    // The first click opens the panel. The second lands on `close`, which wasn't there when the
    // double click began, and must not count.
    EXPECT_EQ(std::pair(opened, closed), std::pair(1, 0));
    clickTwice();
    // Now the first click closes the panel and uncovers `open`, which must ignore the second one.
    // Otherwise `opened` would be 2.
    EXPECT_EQ(std::pair(opened, closed), std::pair(1, 1));
    takeEvents();
    for (float x : {100, 300, 100}) world.click({x, 100});
    EXPECT_EQ(takeEvents(),
              "a.enter a.down a.up a.click a.exit b.enter b.down b.up b.click b.exit a.enter a.down a.up a.click ")
        << "quick clicks on several elements all count";
}

TEST_F(PointerTest, ButtonThatTurnsTheViewDoesNotClick) {
    for (bool turnsView : {false, true}) {
        // The cursor is free again here, as the first round leaves it unlocked, so this move
        // counts in both rounds.
        world.moveMouse({100, 100});
        world.input.locksCursor = turnsView;
        world.frames(1); // now the pointer is at the screen's centre
        // Drops the enter event of the first round, and the exit event that the jump to the centre
        // causes in the second.
        takeEvents();
        for (bool down : {true, false}) {
            world.input.report(MouseButton::Right, down);
            world.frames(1);
        }
        EXPECT_EQ(takeEvents(), turnsView ? "" : "a.down a.up a.click ");
    }
}

TEST_F(PointerTest, ObjectsRemovedDuringAPressGetNoMoreEvents) {
    world.moveMouse({100, 100});
    world.pressMouse();
    takeEvents();
    // Not even an up event follows, because an inactive object receives nothing.
    a.object().setActive(false);
    world.pressMouse(false);
    EXPECT_EQ(takeEvents(), "");
    world.moveMouse({300, 100});
    world.pressMouse();
    takeEvents();
    // From here on `b` refers to a destroyed object and must not be used. The move and the release
    // below make the event system deal with a press whose object is gone.
    b.object().destroyNow();
    world.moveMouse({400, 400});
    world.pressMouse(false);
    EXPECT_EQ(takeEvents(), "");
    // Besides sending no events, the system must not have logged a message about them.
    EXPECT_EQ(world.logged("pointer event"), 0u);
}

TEST_F(PointerTest, FrontmostObjectReceivesTheClick) {
    // It is a later sibling of `a`, so it lies in front and covers x and y from 75 to 125.
    auto& lid = world.add<Image>("lid", {100, 100}, {50, 50}); // handles no events, but blocks the pointer
    world.frames(1);
    world.click({100, 100});
    EXPECT_EQ(takeEvents(), "");
    lid.raycastTarget = false;
    world.click({100, 100});
    // Looks only for the click, as the log also holds the enter event that comes once the lid lets
    // the pointer through.
    EXPECT_NE(takeEvents().find("a.click"), std::string::npos);
    lid.raycastTarget = true;
    lid.object().setSiblingIndex(0);
    // Leaves and clears the log, so that the next click starts without any hover.
    world.moveMouse({700, 500});
    takeEvents();
    world.click({100, 100});
    EXPECT_NE(takeEvents().find("a.click"), std::string::npos) << "the lid is behind `a` now";
    // The group takes `a` out of the search. The lid behind it is hit instead, and it has no
    // handler, so nothing is logged.
    a.object().add<CanvasGroup>().blocksRaycasts = false;
    world.moveMouse({700, 500});
    takeEvents();
    world.click({100, 100});
    EXPECT_EQ(takeEvents(), "");
}

// Canvases with the same sorting order cover each other in the order in which they are drawn.
TEST_F(PointerTest, UppermostCanvasReceivesTheClick) {
    // Starts each click from outside with an empty log, so every result begins with an enter event
    // and the expected texts can be complete.
    auto click = [&] {
        world.moveMouse({700, 500});
        world.run(0.4); // otherwise it would be a double click
        takeEvents();
        world.click({100, 100});
        return takeEvents();
    };
    auto addTo = [&](SceneObject& canvas, const std::string& name) {
        auto& image = world.add<Image>(name, {100, 100}, {50, 50}, &canvas);
        // add() anchors only objects without a given parent to the lower left corner. Doing the
        // same here puts the image at (100, 100) of the screen, right over `a`.
        image.rectangle().setAnchors({0, 0}, {0, 0});
        image.object().add<Witness>();
        return Ref<SceneObject>(image.object());
    };
    // Has the same sorting order as the world's panel but is created later, so it is drawn over
    // it.
    auto& window = world.create("Window").add<Canvas>();
    window.renderMode = CanvasMode::Overlay;
    window.object().add<GraphicRaycaster>();
    addTo(window.object(), "window");
    world.frames(1);
    EXPECT_EQ(click(), "window.enter window.down window.up window.click ");

    auto& inner = world.create("Inner", &window.object()); // part of the window's drawing
    inner.add<Canvas>();
    inner.add<GraphicRaycaster>();
    // Filling the window gives both canvases the same lower left corner, so the two images lie
    // exactly on top of each other.
    inner.get<Rectangle>()->fillParent();
    addTo(inner, "inner");
    world.frames(1);
    EXPECT_EQ(click(), "inner.enter inner.down inner.up inner.click ");
    // As the first child, the inner canvas is drawn before the window's own image and ends up
    // below it.
    inner.setSiblingIndex(0);
    world.frames(1);
    EXPECT_EQ(click(), "window.enter window.down window.up window.click ");
    // A higher sorting order beats the order of creation, so `a` comes out on top of the whole
    // window.
    world.canvas.sortingOrder = 1;
    EXPECT_EQ(click(), "a.enter a.down a.up a.click ");
}

// Lets rays pass through the left half of its object.
class HalfHole : public Component, public RaycastFilter {
public:
    bool IsRaycastLocationValid(Vector2 screen, Camera* camera) override {
        // The point is relative to the rectangle, with 0 in the middle of `a`. The mouse at x = 80
        // gives -20 and passes through; 120 gives 20 and hits.
        return pointOn(*object().get<Rectangle>(), screen, camera)->x > 0;
    }
};
DESCRIBE(HalfHole, Component) {}

TEST_F(PointerTest, MasksAndHolesLetRaysPass) {
    a.object().add<HalfHole>();
    world.moveMouse({80, 100});
    EXPECT_EQ(takeEvents(), "");
    world.moveMouse({120, 100});
    EXPECT_EQ(takeEvents(), "a.enter ");
    // The window ends at y = 450, while the row inside it reaches from 250 to 550. So 440 hits the
    // row, but 460 only meets the part that the mask cuts off.
    auto& window = world.add<RectMask>("window", {400, 400}, {100, 100});
    world.addControl<Witness>("row", {0, 0}, {100, 300}, &window.object());
    world.frames(1);
    world.moveMouse({400, 440});
    EXPECT_EQ(takeEvents(), "a.exit row.enter ");
    world.moveMouse({400, 460});
    EXPECT_EQ(takeEvents(), "row.exit ");
}

TEST_F(PointerTest, WorldPanelsAreSeenThroughTheirCamera) {
    auto& eye = world.create("Eye").add<Camera>();
    Canvas& board = addBoard(eye);
    board.object().setPose({0, 0, 2}, euler(0, 30, 0));
    auto& sign = world.create("sign", &board.object());
    // 40 units are 0.4 m to the right of the board's centre. Away from the turning axis, a ray
    // that ignored the angle would miss the right depth.
    sign.add<Rectangle>().setAnchoredPosition({40, 0});
    sign.get<Rectangle>()->setSizeDelta({20, 20});
    sign.add<Image>();
    sign.add<Witness>();
    world.frames(1);
    Vector2 at = screenPoint(sign.position(), &eye);
    world.moveMouse(at);
    EXPECT_EQ(takeEvents(), "sign.enter ");
    // The hit must also carry the right place in the room, here within 1 cm of the sign's centre.
    auto& hit = world.find("EventSystem")->get<ScreenInput>()->pointer(-1)->pointerCurrentRaycast;
    EXPECT_LT(distance(hit.worldPosition, sign.position()), 0.01f);
    board.object().setRotation(euler(0, 180, 0)); // can't be pressed from behind
    // Turning the board moves the sign to the other side, so its screen position is computed
    // again. The pointer is still on the sign, but behind it.
    world.moveMouse(screenPoint(sign.position(), &eye));
    EXPECT_EQ(takeEvents(), "sign.exit ");
}

TEST_F(PointerTest, CollidersInCoveringLayersHideThePanelsBehindThem) {
    auto& eye = world.create("Eye").add<Camera>();
    Canvas& board = addBoard(eye);
    board.object().setPosition({0, 0, 2});
    board.object().add<Image>();
    board.object().add<Witness>();
    auto& patient = world.create("Patient");
    patient.add<BoxCollider>().setSize(Vector3(0.2f));
    constexpr int limbs = 27;
    // The setting is a set of bits, one per layer, so layer 27 is bit 27. The glove's layer 0 is
    // not in it and hides nothing.
    EventSystem::require().coveringLayers = 1u << limbs;
    struct {
        const char* what;
        int layer;
        float distance;
        int sortingOrder;
        // The board is 2 m away, so a collider at 1 m is in front of it and one at 3 m behind. In
        // the second case the sorting order of 40 lets the menu win although the patient is
        // nearer.
        std::string expected;
    } cases[] = {{"a patient in front", limbs, 1, 0, ""},
                 {"a patient in front of a menu", limbs, 1, 40, "Board.down Board.up Board.click "},
                 {"a patient behind the board", limbs, 3, 0, "Board.down Board.up Board.click "},
                 {"a glove in front", 0, 1, 0, "Board.down Board.up Board.click "}};
    for (auto& c : cases) {
        board.sortingOrder = c.sortingOrder;
        patient.setLayer(c.layer);
        patient.setPosition({0, 0, c.distance});
        world.moveMouse({400, 300});
        // The enter event is dropped here, so the expected texts start with the press.
        takeEvents();
        world.click({400, 300});
        EXPECT_EQ(takeEvents(), c.expected) << c.what;
        world.run(0.4); // otherwise it would be a double click
    }
}

TEST_F(PointerTest, CollidersReceiveEventsWhereNoPanelDoes) {
    auto& eye = world.create("Eye").add<Camera>();
    eye.object().add<PhysicsRaycaster>();
    auto& box = world.create("box");
    box.setPosition({0, 0, 3});
    box.add<BoxCollider>();
    box.add<Witness>();
    world.frames(2);
    world.click({400, 300});
    EXPECT_EQ(takeEvents(), "box.enter box.down box.up box.click ");
    // Moves `a` to the screen's centre, in front of the box. Both are under the pointer now, and
    // the panel must win over the collider.
    a.object().get<Rectangle>()->setAnchoredPosition({400, 300});
    world.run(0.4); // otherwise it would be a double click
    // Drops the exit from the box and the enter on `a`, which happen while the time passes.
    takeEvents();
    world.click({400, 300});
    EXPECT_EQ(takeEvents(), "a.down a.up a.click ");
}

// Developer panels declare their controls again in each frame.
class Developer : public Component {
public:
    int reloads = 0, page = 0;
    // A button is drawn and asked in one call: it returns whether it was pressed, which adds 1 to
    // `reloads`. The toolbar takes the current page and returns the chosen one, so the result must
    // be stored for the next frame.
    void onGui() override {
        OnScreen::Column column(world().part<OnScreen>(), {0, 0, 200, 200});
        column.label("a text that is much too long for a single line of this column", 20);
        reloads += column.button("Reload");
        page = column.toolbar(page, {"One", "Two"});
    }
};
DESCRIBE(Developer, Component) {}

TEST_F(PointerTest, DeveloperPanelsHaveButtonsAndToolbars) {
    auto& developer = world.create("Developer").add<Developer>();
    world.frames(2);
    // Finds the centre of the first item that contains the text, among those declared last, so a
    // frame must have run before. Items measure y from the top and the pointer from the bottom: y
    // = 60 with a height of 20 becomes 600 - 60 - 10 = 530. Without a match the result lies
    // outside the screen.
    auto find = [&](std::string_view text) -> Vector2 {
        for (auto& item : world.part<OnScreen>().items())
            if (item.text.find(text) != std::string::npos)
                return {item.rect.x + item.rect.width / 2, 600 - item.rect.y - item.rect.height / 2};
        return {-1, -1};
    };
    // The pointer's y grows upwards, so below 540 means more than 60 pixels under the top edge.
    EXPECT_LT(find("Reload").y, 600 - 3 * 20) << "the button must be below the text of several lines";
    world.click(find("Reload"));
    world.click(find("Two"));
    EXPECT_EQ(developer.reloads, 1);
    EXPECT_EQ(developer.page, 1);
    // From now on the mouse also reports touches, so one click arrives in two ways and could be
    // counted twice.
    world.input.mouseTouches = true;
    world.click(find("Reload"));
    EXPECT_EQ(developer.reloads, 2) << "a click counts once although it is a touch, too";
    world.touch(1, TouchPhase::Began, find("Reload"));
    world.touch(1, TouchPhase::Ended, find("Reload"));
    EXPECT_EQ(developer.reloads, 3) << "fingers press the buttons as well";
}
