#include "engine/script/vm.h"
#include "game/player/ui_button_collider.h"
#include "tests/support/hand_panel.h"
#include "tests/support/script_bus.h"

using namespace engine;
using namespace Hestan;

namespace {
std::string events;

// Records the events that it receives.
struct EventLogger : Component {
    void note(const char* what) { events += object().name() + " " + what + "\n"; }
};
struct PressLogger : EventLogger, PointerDownHandler, PointerUpHandler, PointerClickHandler {
    void OnPointerDown(PointerEvent&) override { note("down"); }
    void OnPointerUp(PointerEvent& event) override { note(event.isCanceled ? "cancelled" : "up"); }
    void OnPointerClick(PointerEvent&) override { note("click"); }
};
struct HoldLogger : EventLogger, PointerDownHandler, PointerUpHandler { // such as a slider, which takes no clicks
    void OnPointerDown(PointerEvent&) override { note("down"); }
    void OnPointerUp(PointerEvent&) override { note("up"); }
};
struct DragLogger : EventLogger, BeginDragHandler, DragHandler, EndDragHandler {
    void OnBeginDrag(PointerEvent&) override { note("begin"); }
    void OnDrag(PointerEvent&) override { note("drag"); }
    void OnEndDrag(PointerEvent&) override { note("end"); }
};
}
DESCRIBE(PressLogger, Component) {}
DESCRIBE(HoldLogger, Component) {}
DESCRIBE(DragLogger, Component) {}

struct HandPointerTest : HandPanel {
    HandPointerTest() { events.clear(); }
    void aim(Vector2 at, int frames = 1) {
        for (SceneObject* hand : {&left, &right}) hand->lookAt(canvas.object().toWorld({at, 0}));
        world.frames(frames);
    }
    void setTrigger(bool held, int frames = 1) {
        world.input->RightTrigger = held ? 1 : 0;
        world.frames(frames);
    }
    std::string takeEvents() { return std::exchange(events, ""); }
};

TEST_F(HandPointerTest, PressAndDragEventsArriveInOrder) {
    SceneObject& button = element("button", {0, 0}, {40, 40});
    button.add<PressLogger>();
    SceneObject& list = element("list", {-100, 0}, {80, 180});
    list.add<DragLogger>();
    element("row", {0, 0}, {80, 40}, &list).add<PressLogger>();
    SceneObject& knob = element("knob", {100, 0}, {60, 180});
    knob.add<PressLogger>();
    knob.add<DragLogger>();

    aim({0, 0});
    setTrigger(true, 3);
    setTrigger(false, 2);
    EXPECT_EQ(takeEvents(), "button down\nbutton click\nbutton up\n");

    element("slider", {0, 70}, {40, 40}).add<HoldLogger>();
    aim({0, 70});
    setTrigger(true, 3);
    setTrigger(false, 2);
    EXPECT_EQ(takeEvents(), "slider down\nslider up\n");

    aim({0, 0});
    setTrigger(true);
    aim({0, 1}); // 1 cm is too little for a drag
    setTrigger(false);
    EXPECT_EQ(takeEvents(), "button down\nbutton click\nbutton up\n");

    aim({100, 0});
    setTrigger(true);
    aim({100, 20});
    aim({100, 40});
    aim({100, 60});
    setTrigger(false);
    EXPECT_EQ(takeEvents(),
              "knob down\nknob begin\nknob drag\nknob begin\nknob drag\nknob drag\nknob click\nknob up\nknob end\n");

    aim({-100, 0});
    setTrigger(true);
    aim({-100, 10});
    aim({-100, 12});
    setTrigger(false, 3);
    EXPECT_EQ(takeEvents(), "row down\nlist begin\nlist drag\nlist begin\nlist drag\nrow up\nlist end\n")
        << "scrolling doesn't click";
}

TEST_F(HandPointerTest, DragsOfASingleFrameEnd) {
    SceneObject& knob = element("knob", {0, 0}, {200, 180});
    knob.add<DragLogger>();
    aim({0, 0});
    setTrigger(true);
    aim({0, 40}); // dragged for a single frame
    setTrigger(false);
    EXPECT_EQ(takeEvents(), "knob begin\nknob drag\nknob end\n");
    aim({0, -40}, 3);
    EXPECT_EQ(takeEvents(), "") << "the knob must not follow the ray without the trigger";
}

TEST_F(HandPointerTest, InterruptedPressesDoNotClick) {
    SceneObject& object = element("button", {0, 0}, {60, 60});
    object.add<PressLogger>();
    auto& button = object.add<Button>();
    aim({0, 0});
    struct {
        const char* what;
        std::function<void(bool)> allow;
    } cases[] = {{"input is not allowed", [&](bool on) { ui->setAllowInput(on); }},
                 {"the module is off", [&](bool on) { ui->setEnabled(on); }},
                 {"the hand is hidden", [&](bool on) { right.setActive(on); }}};
    for (auto& c : cases) {
        setTrigger(true, 2);
        c.allow(false);
        world.frames(1);
        EXPECT_EQ(takeEvents(), "button down\nbutton cancelled\n") << c.what;
        EXPECT_NE(button.state(), Selectable::State::Highlighted) << c.what;
        setTrigger(false);
        c.allow(true);
        world.frames(2);
        EXPECT_EQ(takeEvents(), "") << c.what;
        // A trigger that was pulled before input was allowed again doesn't click, either.
        c.allow(false);
        setTrigger(true);
        c.allow(true);
        world.frames(2);
        setTrigger(false, 2);
        EXPECT_EQ(takeEvents(), "") << c.what;
        setTrigger(true);
        setTrigger(false);
        EXPECT_EQ(takeEvents(), "button down\nbutton click\nbutton up\n") << c.what;
    }
}

TEST_F(HandPointerTest, ClicksGoToTheElementWhereTheTriggerIsReleased) {
    SceneObject& first = element("first", {-60, 0}, {60, 60});
    SceneObject& second = element("second", {60, 0}, {60, 60});
    first.add<Button>();
    first.add<PressLogger>();
    second.add<PressLogger>();
    aim({-60, 0});
    setTrigger(true);
    EXPECT_EQ(first.get<Button>()->state(), Selectable::State::Pressed);
    aim({60, 0});
    EXPECT_NE(first.get<Button>()->state(), Selectable::State::Pressed);
    setTrigger(false);
    EXPECT_EQ(takeEvents(), "first down\nfirst up\nsecond click\nsecond up\n");

    // The pressed element is destroyed, then the hand with its pointer.
    aim({60, 0});
    setTrigger(true);
    second.destroyNow();
    setTrigger(false);
    EXPECT_EQ(takeEvents(), "second down\n");
    right.destroyNow();
    world.frames(2);
    SceneObject& other = world.create("RightPointer");
    other.setPosition({0.3f, 1.5f, 0});
    other.add<UIPointer>();
    other.lookAt(first.position());
    world.run(0.4); // otherwise it would be a double click
    setTrigger(true);
    setTrigger(false);
    EXPECT_EQ(takeEvents(), "first down\nfirst click\nfirst up\n");
}

TEST_F(HandPointerTest, ButtonsClickListsScrollAndTheOtherTriggerTakesThePointer) {
    int clicks = 0;
    auto& button = element("button", {80, 0}, {60, 60}).add<Button>();
    button.onClick.add([&] { ++clicks; });
    SceneObject& view = element("view", {-60, 0}, {120, 160});
    auto& content = element("content", {0, 0}, {120, 800}, &view);
    auto& scroll = view.add<ScrollView>();
    scroll.content = content.get<Rectangle>();
    scroll.horizontal = scroll.inertia = false;
    scroll.setVerticalNormalizedPosition(1);

    aim({80, 0});
    setTrigger(true, 10);
    setTrigger(false, 3);
    EXPECT_EQ(clicks, 1);

    float top = content.get<Rectangle>()->anchoredPosition().y;
    aim({-60, -60});
    setTrigger(true);
    for (float y = -50; y < 61; y += 10) aim({-60, y});
    setTrigger(false);
    EXPECT_NEAR(content.get<Rectangle>()->anchoredPosition().y - top, 100, 15) << "the list follows the ray";
    EXPECT_TRUE(ui->isEnterScrollView() == false) << "a list without clickable rows doesn't count as a target";
    for (int rate : {20, 70, 140}) {            // frames per second
        world.clock.scale = rate == 70 ? 0 : 1; // lists of the pause menu scroll too
        top = content.get<Rectangle>()->anchoredPosition().y;
        world.input->RightThumbstickAxis = {0, -1};
        world.frames(rate / 10, 1 / float(rate));
        world.input->RightThumbstickAxis = {0, 0};
        EXPECT_NEAR(content.get<Rectangle>()->anchoredPosition().y - top, 144, 1) << rate;
        EXPECT_NEAR(ui->EventData()->scrollDelta.y, -20, 1e-4f) << rate;
        world.clock.scale = 1;
    }

    EXPECT_TRUE(right.isActive());
    EXPECT_FALSE(left.isActive());
    world.input->LeftTrigger = 1;
    world.frames(2);
    world.input->LeftTrigger = 0;
    world.frames(1);
    EXPECT_TRUE(left.isActive());
    EXPECT_FALSE(right.isActive());
    EXPECT_EQ(ui->CameraCaster()->object().parent(), &left);
    ui->SetGrabed(true);
    aim({80, 0});
    setTrigger(true, 2);
    setTrigger(false);
    EXPECT_EQ(ui->SelectedHand, ControllerHand::Left) << "a hand that holds an item doesn't take the pointer";
    EXPECT_EQ(clicks, 2) << "but its trigger still clicks";
    ui->setAllowInput(false);
    EXPECT_FALSE(left.isActive() || right.isActive());
}

TEST_F(HandPointerTest, DragsEndWhenTheOtherHandPresses) {
    for (const char* name : {"knob", "list"}) {
        SceneObject& object = element(name, {name[0] == 'k' ? 100.0f : -100.0f, 0}, {80, 180});
        object.add<PressLogger>();
        object.add<DragLogger>();
    }
    left.lookAt(canvas.object().toWorld({-100, 0, 0}));
    right.lookAt(canvas.object().toWorld({100, 0, 0}));
    setTrigger(true, 2);
    right.lookAt(canvas.object().toWorld({100, 40, 0}));
    world.frames(3);
    takeEvents();
    world.input->LeftTrigger = 1;
    world.frames(3);
    EXPECT_EQ(takeEvents(), "knob drag\nknob cancelled\nknob end\nlist down\n");
    world.input->LeftTrigger = 0;
    world.frames(3);
    EXPECT_EQ(takeEvents(), "list click\nlist up\n")
        << "the right trigger was held all the time, so this is no new press";
    for (float pulled : {1.0f, 0.0f}) {
        world.input->LeftTrigger = pulled;
        world.frames(2);
    }
    EXPECT_EQ(takeEvents(), "list down\nlist click\nlist up\n");
    setTrigger(false);
    setTrigger(true, 2);
    EXPECT_EQ(takeEvents(), "knob down\n");
    setTrigger(false);
    takeEvents();
    // Fast typing presses the next key before the last one is released
    for (float* trigger : {&world.input->LeftTrigger, &world.input->RightTrigger}) {
        *trigger = 1;
        world.frames(2);
    }
    world.input->LeftTrigger = 0;
    world.frames(2);
    EXPECT_EQ(takeEvents(), "list down\nlist click\nlist up\nknob down\n");
}

TEST_F(HandPointerTest, TrackedHandsDoNotClickDuringConfiguredGestures) {
    int clicks = 0;
    element("button", {0, 0}, {60, 60}).add<Button>().onClick.add([&] { ++clicks; });
    aim({0, 0});
    auto click = [&] {
        setTrigger(true);
        setTrigger(false);
        return std::exchange(clicks, 0);
    };
    EXPECT_EQ(click(), 1);
    world.input->handVisualizer = world.create("Hands").add<HandVisualizer>();
    world.input->handVisualizer->setHand(false, true);
    EXPECT_EQ(click(), 1);
    ui->handTrackingCondition.leftHandGesture = {"Fist"};
    EXPECT_EQ(click(), 0);
    world.input->handVisualizer->setHand(false, false);
    EXPECT_EQ(click(), 1);

    SceneObject& own = world.create("UIRootCamera");
    own.add<Canvas>();
    own.add<VRCanvas>();
    world.frames(1);
    EXPECT_EQ(own.get<Canvas>()->worldCamera, nullptr) << "this canvas uses its own camera";
    EXPECT_EQ(canvas.worldCamera, ui->CameraCaster());
}

TEST_F(HandPointerTest, OperatesEveryControlOfABoard) {
    content().addFolder(SOURCE_FOLDER "/content");
    canvas.object().setActive(false);
    SceneObject& board = content().load<Template>("ui/sample_board")->instantiate(world);
    board.setPosition({0, 1.5f, 1});
    board.add<VRCanvas>();
    world.frames(2);
    auto positionOf = [&](const char* path, float x = 0.5f, float y = 0.5f) {
        Rect r = board.child(path)->get<Rectangle>()->rect();
        return board.child(path)->toWorld({r.x + r.width * x, r.y + r.height * y, 0});
    };
    auto aimAt = [&](Vector3 place) { right.lookAt(place), world.frames(1); };
    auto drag = [&](Vector3 from, Vector3 to) {
        aimAt(from);
        setTrigger(true);
        for (int i = 1; i <= 20; ++i) aimAt(lerp(from, to, float(i) / 20));
        setTrigger(false);
    };
    auto tap = [&](const char* path) { drag(positionOf(path), positionOf(path)); };
    int measured = 0, rows = 0;
    board.child("Button")->get<Button>()->onClick.add([&] { ++measured; });
    for (auto* row : board.child("List")->allInChildren<Button>()) row->onClick.add([&] { ++rows; });

    tap("Button");
    EXPECT_EQ(measured, 1);
    tap("Wards/Dentist");
    EXPECT_TRUE(board.child("Wards/Dentist")->get<Toggle>()->isOn());
    drag(positionOf("Slider/Area/Handle"), positionOf("Slider/Area", 0.75f, 0.9f));
    EXPECT_NEAR(board.child("Slider")->get<Slider>()->value(), 75, 1);
    drag(positionOf("Slider/Area", 0.25f), positionOf("Slider/Area", 0.25f));
    EXPECT_NEAR(board.child("Slider")->get<Slider>()->value(), 25, 1) << "a tap moves the handle, too";
    auto& range = *board.child("Range")->get<RangeSlider>();
    auto part = [&](float value) { return inverseLerp(range.minValue(), range.maxValue(), value); };
    drag(positionOf("Range/Area/High"), positionOf("Range/Area", 0.95f));
    drag(positionOf("Range/Area/Low"), positionOf("Range/Area", 0.1f));
    EXPECT_NEAR(part(range.lowValue()), 0.1f, 0.03f);
    EXPECT_NEAR(part(range.highValue()), 0.95f, 0.03f);
    tap("List/View/Content/Row 1");
    EXPECT_EQ(rows, 1);
    drag(positionOf("List/View", 0.5f, 0.2f), positionOf("List/View", 0.5f, 0.7f));
    EXPECT_GT(board.child("List/View/Content")->get<Rectangle>()->anchoredPosition().y, 100);
    EXPECT_EQ(rows, 1) << "scrolling doesn't click";
    drag(positionOf("List/Bar/Handle"), positionOf("List/Bar", 0.5f, 0));
    EXPECT_LT(board.child("List")->get<ScrollView>()->verticalNormalizedPosition(), 0.05f);
    tap("Name");
    EXPECT_TRUE(board.child("Name")->get<InputField>()->isFocused());
    tap("Ward");
    EXPECT_TRUE(board.child("Ward")->get<Dropdown>()->IsExpanded());
}

TEST_F(HandPointerTest, LineEndsAtThePointedElement) {
    element("button", {50, 30}, {60, 60});
    auto& pointer = *right.get<UIPointer>();
    aim({50, 30}, 2);
    EXPECT_LT(distance(pointer._cursor->position(), canvas.object().toWorld({50, 30, 0})), 0.001f);
    EXPECT_EQ(pointer._cursor->name(), "UICursor(Clone)");
    EXPECT_GT(dot(pointer._cursor->forward(), Vector3(0, 0, -1)), 0.99f) << "the cursor lies flat on the panel";
    EXPECT_TRUE(pointer.lineRenderer->isEnabled());
    EXPECT_LT(distance(pointer.lineRenderer->positions[1], pointer._cursor->position()), 0.001f);
    EXPECT_NEAR(ui->GetCasterDistance(), distance(right.position(), pointer._cursor->position()), 0.001f);

    canvas.sortingOrder = 40; // like menus, which are drawn in front of everything else
    world.frames(1);
    EXPECT_GT(pointer.lineRenderer->sortingOrder, 40);
    EXPECT_GT(pointer._cursor->get<Canvas>()->sortingOrder, 40);

    // A hit on the masked layer hides or shows the line, depending on ShowRaycastWhenHitMaskLayer.
    uint32_t bit = canvas.object().layerBit();
    for (auto [mask, shows, isSeen] :
         {std::tuple(bit, false, false), std::tuple(bit, true, true), std::tuple(~bit, false, true)}) {
        ui->RayCastMaskLayer = mask;
        ui->ShowRaycastWhenHitMaskLayer = shows;
        world.frames(1);
        EXPECT_EQ(pointer.lineRenderer->isEnabled(), isSeen) << mask << shows;
    }

    aim({-100, -80}, 2);
    EXPECT_FALSE(pointer.lineRenderer->isEnabled() || pointer._cursor->isActive()) << "the ray hits no element";
    pointer.navisopen = true;
    world.frames(1);
    EXPECT_TRUE(pointer.lineRenderer->isEnabled());
    EXPECT_FLOAT_EQ(pointer.lineRenderer->positions[1].z, 0.4f);
}

TEST_F(HandPointerTest, ShortLineStaysWhileScriptsGuideThePlayer) {
    Vm vm;
    ScriptBus bus(vm);
    aim({-100, -80}, 3);
    EXPECT_EQ(bus.listeners(), 5) << "subscribes once, and only for the pointing hand";
    for (int eventId : {23002, 23003, 23004, 23005, 23002, 23001}) {
        bus.raise(eventId);
        world.frames(1);
        EXPECT_EQ(right.get<UIPointer>()->lineRenderer->isEnabled(), eventId % 2 == 0) << eventId;
    }
    right.destroyNow();
    EXPECT_EQ(bus.listeners(), 0);
}

TEST(HandPointer, OfAPhysicalHandIsKnownToPanelsThatAppearLater) {
    GameWorld world;
    TestHand hand{world, ControllerHand::Right, {0, 1, 0}, true};
    hand.hand->handPointer = world.create("Pointer", &hand.hand->object());
    world.frames(1);
    EXPECT_EQ(VRUISystem::Instance().RightPointerTransform, hand.hand->handPointer);
}

TEST_F(HandPointerTest, CollidersReceiveClicksThroughPointerEvents) {
    ui->object().destroyNow();
    ui = EventSystem::require()
             .object()
             .add(classOf<VRUISystem>(),
                  [&](Component& c) {
                      static_cast<VRUISystem&>(c).AddPhysicsRaycaster = true;
                      static_cast<VRUISystem&>(c).PhysicsRaycasterEventMask = ~0u;
                      static_cast<VRUISystem&>(c).LeftPointerTransform = left;
                      static_cast<VRUISystem&>(c).RightPointerTransform = right;
                  })
             .object()
             .get<VRUISystem>();
    SceneObject& bell = world.box("Bell", {0, 1.5f, 1}, Vector3(0.2f));
    TestHand hand{world, ControllerHand::Right, {0.28f, 1.5f, 0.06f}, true}; // in front of its pointer
    auto& events = bell.add<PointerEvents>();
    Vm vm;
    vm.setGlobal("bell", Value(events));
    vm.run(
        "rung = 0; bell.OnPointerClickEvent:add(function(data) rung = rung + data.pointerCurrentRaycast.distance end)");
    world.run(1.1);
    right.lookAt(bell.position());
    auto ring = [&] { setTrigger(true), setTrigger(false); };
    ring();
    double first = vm.global("rung").number();
    EXPECT_NEAR(first, 0.94, 0.03);
    ring();
    EXPECT_EQ(vm.global("rung").number(), first) << "a click within half a second after the last one is ignored";
    world.run(0.5);
    events.MaxDistance = 0.5f;
    ring();
    EXPECT_EQ(vm.global("rung").number(), first) << "clicks from too far away are ignored";
    events.MaxDistance = 100;
    ring();
    EXPECT_EQ(vm.global("rung").number(), first) << "clicks from too far away also start the half second";
    world.run(0.5);
    ring();
    EXPECT_NEAR(vm.global("rung").number(), first * 2, 0.001);
    world.clock.scale = 0; // in a pause menu
    for (int clicks : {3, 4}) {
        world.run(0.5);
        ring();
        EXPECT_NEAR(vm.global("rung").number(), first * float(clicks), 0.001);
    }
    world.run(0.6);
    vm.run("bell.OnPointerClickEvent = function(data) rung = data or 'by a script' end bell:OnPointerClick(nil)");
    EXPECT_EQ(vm.global("rung").text(), "by a script");
}

TEST(FingerKey, ClicksAndRepeatsWhileAFingerRestsInIt) {
    GameWorld world;
    SceneObject& buttonObject = world.create("Button");
    auto& button = buttonObject.add<Button>();
    SceneObject& key = world.create("Key", &buttonObject);
    SceneObject& volume = world.create("Volume", &key);
    auto& box = volume.add<BoxCollider>();
    box.setSize({0.02f, 0.02f, 0.02f});
    box.setTrigger(true);
    auto& pressed = volume.add<UIButtonCollider>();
    std::vector<double> clicks;
    double start = 0;
    button.onClick.add([&] { clicks.push_back(world.clock.time - start); });
    auto finger = [&](const char* name) -> SceneObject& {
        SceneObject& made = world.create(name);
        made.setPosition({0, 0, -1});
        made.add<SphereCollider>().setRadius(0.005f);
        made.add<Body>().setKinematic(true);
        made.add<UITrigger>();
        return made;
    };
    SceneObject& index = finger("Index");
    SceneObject& thumb = finger("Thumb");
    world.frames(2, 0.01f);
    index.setPosition(Vector3(0));
    ASSERT_TRUE(world.runUntil([&] { return !clicks.empty(); }, 1, 0.01f));
    start = world.clock.time;
    clicks = {0};
    thumb.setPosition(Vector3(0));
    world.run(0.75, 0.01f);
    ASSERT_EQ(clicks.size(), 4u);
    const double expected[] = {0, 0.5, 0.6, 0.7};
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(clicks[i], expected[i], 0.035);
    EXPECT_NEAR(key.localPosition().z, 0.01f, 0.001f);

    index.setPosition({0, 0, -1});
    world.run(0.3, 0.01f);
    EXPECT_GT(clicks.size(), 5u) << "the thumb still presses the key";
    thumb.setActive(false); // hidden inside the key
    world.run(0.5, 0.01f);
    size_t count = clicks.size();
    world.run(0.5, 0.01f);
    EXPECT_EQ(clicks.size(), count);
    EXPECT_NEAR(key.localPosition().z, 0, 0.001f);
    index.setPosition(Vector3(0));
    world.run(0.2, 0.01f);
    EXPECT_EQ(clicks.size(), count + 1) << "the key can be clicked again";
    index.setPosition({0, 0, -1});
    world.run(0.2, 0.01f);

    for (float inwards : {1.0f, -1.0f})          // the key's z axis can also point out of the panel
        for (float speed : {0.3f, 1.0f, 2.5f}) { // metres per second
            pressed.PressedInZValue = 0.01f * inwards;
            count = clicks.size();
            for (float way : {inwards, -inwards}) { // through the key, and back
                for (float t = 0; t < 0.12f / speed; t += 0.01f) {
                    index.get<Body>()->moveTo({0, 0, way * (speed * t - 0.06f)});
                    world.frames(1, 0.01f);
                }
                EXPECT_EQ(clicks.size(), count + 1) << inwards << ' ' << way << ' ' << speed;
            }
        }
}
