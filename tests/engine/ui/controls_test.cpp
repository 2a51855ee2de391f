#include "engine/input/clipboard.h"
#include "engine/ui/panels.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

struct ControlsTest : testing::Test {
    PanelWorld world;
    int heard = 0;

    Slider& slider(Vector2 at = {200, 300}) { // 200 long, with a handle of 20
        auto& made = world.addControl<Slider>("slider", at, {200, 20});
        auto& fill = world.add<Image>("fill", {0, 0}, {0, 0}, &made.object());
        auto& handle = world.add<Image>("handle", {0, 0}, {20, 0}, &made.object());
        made.setFillRect(&fill.rectangle());
        made.setHandleRect(&handle.rectangle());
        made.onValueChanged.add([this](float) { ++heard; });
        world.frames(1);
        return made;
    }
};

TEST_F(ControlsTest, ButtonsArePressedOnceAndOnlyWhileInteractable) {
    auto& button = world.addControl<Button>("button", {100, 100}, {80, 30});
    button.onClick.add([this] { ++heard; });
    world.click({100, 100});
    EXPECT_EQ(heard, 1);
    world.strike(Key::Enter); // the click has selected the button
    EXPECT_EQ(heard, 2);
    button.setInteractable(false);
    world.click({100, 100});
    button.Press();
    EXPECT_EQ(heard, 2);
    EXPECT_EQ(button.state(), Selectable::State::Disabled);
    button.setInteractable(true);
    auto& group = world.canvas.object().add<CanvasGroup>();
    group.interactable = false; // disables the whole panel
    world.click({100, 100});
    EXPECT_EQ(heard, 2);
    world.run(0.2);
    EXPECT_NEAR(button.object().get<Image>()->shownTint().a, 0.5f, 1e-3f);
}

TEST_F(ControlsTest, AHiddenCursorHighlightsNothingButCanClick) {
    auto& button = world.addControl<Button>("button", {100, 100}, {80, 30});
    button.onClick.add([this] { ++heard; });
    world.moveMouse({100, 100});
    world.frames(1);
    EXPECT_EQ(button.state(), Selectable::State::Highlighted);
    world.part<Input>().showsCursor = false;
    world.frames(2);
    EXPECT_EQ(button.state(), Selectable::State::Normal);
    world.pressMouse();
    world.pressMouse(false);
    EXPECT_EQ(heard, 1);
}

TEST_F(ControlsTest, NestedCanvasesFadeWithTheirPanel) {
    auto& page = world.addControl<CanvasGroup>("page", {300, 300}, {200, 200});
    auto& front = world.add<Canvas>("front", {0, 0}, {50, 50}, &page.object());
    front.overrideSorting = true;
    front.object().add<GraphicRaycaster>();
    int clicks = 0;
    auto& button = world.addControl<Button>("button", {0, 0}, {50, 50}, &front.object());
    button.onClick.add([&] { ++clicks; });
    world.frames(1);
    page.alpha = 0.25f;
    page.blocksRaycasts = false;
    world.frames(1);
    EXPECT_EQ(world.part<Panels>().drawingOf(button.object())->items[0].alpha, 0.25f);
    world.click({300, 300});
    EXPECT_EQ(clicks, 0);
    for (bool on : {false, true}) {
        page.setEnabled(on);
        world.frames(1);
        EXPECT_EQ(world.part<Panels>().drawingOf(button.object())->items[0].alpha, on ? 0.25f : 1);
    }
}

TEST_F(ControlsTest, TintsFadeWhileTheGameIsPaused) {
    auto& button = world.addControl<Button>("button", {100, 100}, {80, 30});
    world.frames(1);
    world.clock.scale = 0;
    world.moveMouse({100, 100});
    world.pressMouse();
    world.frames(1);
    float half = button.object().get<Image>()->shownTint().r, pressed = button.colors.pressedColor.r;
    EXPECT_TRUE(half < 1 && half > pressed + 0.01f) << half;
    world.run(0.2);
    EXPECT_NEAR(button.object().get<Image>()->shownTint().r, pressed, 1e-3f);
    world.pressMouse(false);
    world.run(0.2);
    EXPECT_NEAR(button.object().get<Image>()->shownTint().r, button.colors.highlightedColor.r, 1e-3f)
        << "the mouse is still on the button";
    world.strike(Key::Enter);
    EXPECT_LT(button.object().get<Image>()->shownTint().r, button.colors.highlightedColor.r - 0.05f);
    world.run(0.3);
    EXPECT_NEAR(button.object().get<Image>()->shownTint().r, button.colors.highlightedColor.r, 1e-3f)
        << "a key presses it only for a moment";
    button.colors.highlightedColor = {0, 1, 0, 1}; // as a script does
    world.run(0.2);
    EXPECT_NEAR(button.object().get<Image>()->shownTint().r, 0, 1e-3f);
    Image& image = *button.object().get<Image>();
    image.fadeTo({0, 0, 0, 1}, 1), image.fadeTo({1, 1, 1, 1}, 0), image.fadeTo({0, 0, 0, 1}, 1);
    world.run(0.5);
    EXPECT_NEAR(image.shownTint().r, 0.5f, 0.05f) << "an interrupted fade must not speed up the next one";
}

TEST_F(ControlsTest, OneToggleOfAGroupIsOn) {
    auto& group = world.canvas.object().add<ToggleGroup>();
    auto& left = world.addControl<Toggle>("left", {100, 100}, {30, 30});
    auto& right = world.addControl<Toggle>("right", {200, 100}, {30, 30});
    std::string changes;
    for (Toggle* toggle : {&left, &right}) {
        toggle->setGroup(&group);
        toggle->onValueChanged.add([&, toggle](bool on) { changes += toggle->object().name() + (on ? "+" : "-"); });
    }
    world.frames(1);
    world.click({100, 100});
    world.click({200, 100});
    world.click({200, 100}); // a second click doesn't switch the toggle off
    EXPECT_EQ(changes, "left+left-right+");
    EXPECT_TRUE(right.isOn());
    // One toggle must be on from the start.
    auto& sex = world.create("Sex", &world.canvas.object()).add<ToggleGroup>();
    auto& female = world.addControl<Toggle>("female", {300, 100}, {30, 30});
    auto& male = world.addControl<Toggle>("male", {400, 100}, {30, 30});
    female.setGroup(&sex), male.setGroup(&sex);
    world.frames(1);
    EXPECT_TRUE(female.isOn() && !male.isOn());
    group.allowSwitchOff = true;
    right.SetIsOnWithoutNotify(false);
    EXPECT_FALSE(group.AnyTogglesOn());
    EXPECT_EQ(changes, "left+left-right+");
}

TEST_F(ControlsTest, ListenersMayChooseAnotherToggleOfTheGroup) {
    auto& group = world.canvas.object().add<ToggleGroup>();
    for (bool allowSwitchOff : {false, true}) {
        group.allowSwitchOff = allowSwitchOff;
        Toggle* toggles[3];
        for (int i = 0; i < 3; ++i) {
            toggles[i] = &world.addControl<Toggle>("page", {100 + 100 * float(i), 100}, {30, 30});
            toggles[i]->setGroup(&group);
        }
        toggles[0]->setIsOn(true);
        toggles[0]->onValueChanged.add([&](bool on) {
            if (!on) toggles[2]->setIsOn(true);
        });
        toggles[1]->setIsOn(true);
        EXPECT_TRUE(!toggles[0]->isOn() && !toggles[1]->isOn() && toggles[2]->isOn()) << allowSwitchOff;
        for (Toggle* toggle : toggles) toggle->object().destroyNow();
    }
}

TEST_F(ControlsTest, SlidersFollowThePointer) {
    auto& s = slider();
    s.setMaxValue(10);
    world.moveMouse({250, 300}); // beside the handle, which jumps there
    world.pressMouse();
    EXPECT_NEAR(s.value(), 7.5f, 1e-3f);
    world.moveMouse({120, 500}); // the drag goes on far outside
    EXPECT_NEAR(s.value(), 1, 1e-3f);
    world.pressMouse(false);
    world.moveMouse({127, 300}); // on the handle's right half: the handle does not jump
    world.pressMouse();
    EXPECT_NEAR(s.value(), 1, 1e-3f);
    world.moveMouse({147, 300});
    EXPECT_NEAR(s.value(), 2, 1e-3f);
    world.pressMouse(false);

    s.setValue(2);
    heard = 0;
    s.setValue(2);
    s.SetValueWithoutNotify(5);
    EXPECT_EQ(heard, 0);
    s.setWholeNumbers(true);
    s.setValue(2.5f);
    EXPECT_EQ(s.value(), 2);
    s.setMinValue(4); // the value is out of range now
    EXPECT_EQ(s.value(), 4);
    EXPECT_EQ(heard, 2);
    world.strike(Key::RightArrow);
    EXPECT_EQ(s.value(), 5);
    s.setDirection(SliderDirection::RightToLeft);
    world.strike(Key::RightArrow);
    EXPECT_EQ(s.value(), 4);
    EXPECT_EQ(s.handleRect()->anchorMin().x, 1);
}

TEST_F(ControlsTest, SlidersWorkWithAnyPivotAndTwoHandles) {
    auto& volume = slider();
    volume.object().get<Rectangle>()->setPivot({0, 0.5f}); // grows to the right from 200
    world.frames(1);
    world.click({250, 300});
    EXPECT_NEAR(volume.value(), 0.25f, 0.01f);

    auto& range = world.addControl<RangeSlider>("range", {200, 200}, {200, 20});
    auto& low = world.add<Image>("low", {0, 0}, {20, 0}, &range.object());
    auto& high = world.add<Image>("high", {0, 0}, {20, 0}, &range.object());
    range.lowHandleRect = low.rectangle(), range.highHandleRect = high.rectangle();
    for (float to : {250.0f, 150.0f}) { // both handles are in the middle: the pointer takes the one on its side
        range.SetValuesWithoutNotify(0.5f, 0.5f);
        world.click({to, 200});
        EXPECT_NEAR(range.highValue() - range.lowValue(), 0.25f, 0.01f) << to;
    }
    range.SetValuesWithoutNotify(0.4f, 0.6f);
    range.setHighValue(0.2f), range.setLowValue(0.9f);
    EXPECT_EQ(range.lowValue(), range.highValue()) << "they never pass each other";
    EXPECT_NEAR(range.lowValue(), 0.4f, 1e-4f);
}

TEST_F(ControlsTest, ContentCanSetAValueBeforeItsLimits) {
    auto made = Template::parse(
        R"({"components": [{"type": "engine.Slider", "value": 30, "minValue": 20, "maxValue": 40}]})", "slider");
    EXPECT_EQ(made->instantiate(world, &world.canvas.object()).get<Slider>()->value(), 30);
    auto both = Template::parse(
        R"({"components": [{"type": "engine.RangeSlider", "lowValue": 30, "highValue": 50, "minValue": 20, "maxValue": 40}]})",
        "range");
    auto& range = *both->instantiate(world, &world.canvas.object()).get<RangeSlider>();
    EXPECT_EQ(range.lowValue(), 30);
    EXPECT_EQ(range.highValue(), 40);
}

TEST_F(ControlsTest, HandsDragByMovingOnlyTheirCamera) {
    auto& eye = world.create("Caster").add<Camera>();
    auto& board = world.create("Board").add<Canvas>();
    board.worldCamera = eye;
    board.object().setLocalScale(Vector3(0.01f));
    board.object().setPosition({0, 0, 2});
    auto& s = slider();
    s.object().setParent(&board.object(), false);
    s.object().get<Rectangle>()->setAnchors({0.5f, 0.5f}, {0.5f, 0.5f});
    s.object().get<Rectangle>()->setAnchoredPosition({0, 0});
    board.object().add<GraphicRaycaster>();
    world.frames(1);
    Keep<PointerEvent> hand = make<PointerEvent>(); // its position on the screen never changes
    hand->position = {400, 300};
    std::vector<PointerHit> hits;
    EventSystem::require().RaycastAll(*hand, hits);
    ASSERT_FALSE(hits.empty());
    hand->pointerPressRaycast = hand->pointerCurrentRaycast = hits[0];
    send<PointerDownHandler>(&s.object(), *hand);
    EXPECT_NEAR(s.value(), 0.5f, 1e-3f);
    eye.object().setPosition({0.5f, 0, 0});
    send<DragHandler>(&s.object(), *hand);
    EXPECT_NEAR(s.value(), 0.75f, 1e-3f);
}

TEST_F(ControlsTest, ScrollBarsMoveOnePageForEachShortPress) {
    auto& bar = world.addControl<ScrollBar>("bar", {400, 300}, {400, 20});
    auto& handle = world.add<Image>("handle", {0, 0}, {0, 0}, &bar.object());
    bar.setHandleRect(&handle.rectangle());
    bar.setSize(0.05f);
    world.moveMouse({590, 300});
    for (int press = 1; press <= 2; ++press) {
        world.pressMouse();
        world.run(press == 1 ? 0.1 : 0.3); // the second press is held when the first one would repeat
        world.pressMouse(false);
        world.run(0.1);
        EXPECT_NEAR(bar.value(), 0.05f * float(press), 1e-3f);
    }
}

struct ListTest : ControlsTest {
    ScrollView& view = world.addControl<ScrollView>("view", {400, 300}, {200, 100});
    Rectangle& content = world.create("content", &view.object()).add<Rectangle>();
    ListTest() {
        view.object().add<RectMask>();
        content.setAnchors({0, 1}, {1, 1});
        content.setPivot({0.5f, 1});
        content.setSizeDelta({0, 1000});
        content.setAnchoredPosition({0, 0});
        view.content = content;
        view.horizontal = false;
        world.frames(1);
    }
};

TEST_F(ListTest, ScrollsAndSpringsBack) {
    auto& row = world.addControl<Button>("row", {0, 0}, {200, 1000}, &content.object());
    row.onClick.add([this] { ++heard; });
    int moved = 0;
    view.onValueChanged.add([&](Vector2) { ++moved; });
    world.frames(1);
    EXPECT_EQ(view.verticalNormalizedPosition(), 1);
    world.moveMouse({400, 300});
    world.pressMouse();
    for (int i = 1; i <= 5; ++i) world.moveMouse({400, 300 + 9.0f * float(i)});
    EXPECT_NEAR(content.anchoredPosition().y, 27, 1) << "measured from the start of the drag";
    world.pressMouse(false);
    EXPECT_EQ(heard, 0) << "scrolling must not click the row";
    float before = content.anchoredPosition().y;
    world.run(0.5);
    EXPECT_GT(content.anchoredPosition().y, before + 20) << "the content keeps rolling";
    EXPECT_GT(moved, 5);
    world.run(5);
    int rest = moved;
    world.run(1);
    EXPECT_EQ(moved, rest) << "the content comes to rest";

    view.setVerticalNormalizedPosition(1);
    world.moveMouse({400, 340});
    world.pressMouse();
    world.moveMouse({400, 320});
    world.moveMouse({400, 260});
    EXPECT_LT(content.anchoredPosition().y, -10);
    EXPECT_GT(content.anchoredPosition().y, -60) << "past the edge, the content moves less than the pointer";
    world.pressMouse(false);
    world.run(2);
    EXPECT_NEAR(content.anchoredPosition().y, 0, 0.01f);
    world.input.turnWheel({0, -1});
    world.frames(1);
    EXPECT_GT(content.anchoredPosition().y, 5);
}

TEST_F(ListTest, MovesOnlyAlongItsAxesAndRestsWhenItIsHidden) {
    content.setAnchors({0, 1}, {0, 1});
    content.setSizeDelta({1000, 1000});
    content.setAnchoredPosition({400, 0});
    for (bool vertical : {true, false}) {
        view.vertical = vertical, view.horizontal = !vertical;
        Vector2 before = content.anchoredPosition();
        world.moveMouse({400, 300});
        world.pressMouse();
        for (int i = 1; i <= 5; ++i) world.moveMouse(Vector2(400, 300) + Vector2(-9, 9) * float(i));
        world.pressMouse(false);
        Vector2 moved = content.anchoredPosition() - before;
        EXPECT_EQ(moved.x < -10, !vertical) << moved.x;
        EXPECT_EQ(moved.y > 10, vertical) << moved.y;
        EXPECT_EQ(moved[vertical ? 0 : 1], 0);
        view.object().setActive(false);
        world.frames(1);
        view.object().setActive(true);
        before = content.anchoredPosition();
        world.run(0.5);
        EXPECT_EQ(content.anchoredPosition(), before) << "a panel that is opened again doesn't keep rolling";
        world.input.turnWheel({0, -1});
        world.frames(1);
        moved = content.anchoredPosition() - before;
        EXPECT_GT(vertical ? moved.y : -moved.x, 5) << "the wheel shows what is further down or to the right";
    }
}

TEST_F(ListTest, MakesRoomForItsCurrentScrollBar) {
    ScrollBar* bars[2];
    for (ScrollBar*& bar : bars) {
        bar = &world.addControl<ScrollBar>("bar", {520, 300}, {20, 100});
        bar->setDirection(SliderDirection::BottomToTop);
    }
    auto& window = world.create("window", &view.object()).add<Rectangle>();
    window.fillParent();
    content.object().setParent(&window.object());
    view.viewport = window;
    view.verticalScrollbar = *bars[0];
    view.verticalScrollbarVisibility = ScrollView::BarVisibility::AutoHideAndExpandViewport;
    content.setSizeDelta({0, 900});
    world.frames(2);
    EXPECT_EQ(window.size(), Vector2(180, 100));
    view.verticalScrollbar = *bars[1];
    content.setSizeDelta({0, 800});
    world.frames(2);
    bars[0]->setValue(0.5f); // belongs to something else now
    world.frames(1);
    EXPECT_EQ(view.verticalNormalizedPosition(), 1);
    bars[1]->setValue(0.25f);
    world.frames(1);
    EXPECT_NEAR(view.verticalNormalizedPosition(), 0.25f, 1e-3f);
    content.setSizeDelta({0, 50});
    world.frames(2);
    EXPECT_EQ(window.size(), Vector2(200, 100));
    EXPECT_FALSE(bars[1]->object().isActive());
}

TEST_F(ListTest, FollowsOneFingerAndScriptsAtTheSameTime) {
    auto& row = world.addControl<Button>("row", {0, 0}, {200, 1000}, &content.object());
    row.onClick.add([this] { ++heard; });
    world.frames(1);
    world.touch(1, TouchPhase::Began, {400, 300});
    world.touch(1, TouchPhase::Moved, {402, 309}); // the finger trembles
    world.touch(1, TouchPhase::Ended, {402, 309});
    EXPECT_EQ(heard, 1);
    view.inertia = false;
    world.touch(1, TouchPhase::Began, {400, 270});
    world.touch(1, TouchPhase::Moved, {400, 290});
    world.touch(1, TouchPhase::Moved, {400, 300});
    float at = content.anchoredPosition().y;
    world.touch(2, TouchPhase::Began, {450, 330});
    world.touch(2, TouchPhase::Moved, {450, 300});
    world.touch(2, TouchPhase::Moved, {450, 260});
    EXPECT_NEAR(content.anchoredPosition().y, at, 0.01f); // the second finger is ignored
    content.setAnchoredPosition({0, at + 200});           // a script scrolls
    world.touch(1, TouchPhase::Moved, {400, 310});
    EXPECT_NEAR(content.anchoredPosition().y, at + 210, 0.01f);
    world.touch(2, TouchPhase::Ended, {450, 260});
    world.touch(1, TouchPhase::Moved, {400, 320});
    EXPECT_NEAR(content.anchoredPosition().y, at + 220, 0.01f);
    view.inertia = true;
    world.run(0.5);
    content.setAnchoredPosition({0, at + 400}); // a script's jump adds no momentum
    world.touch(1, TouchPhase::Ended, {400, 320});
    world.run(1);
    EXPECT_NEAR(content.anchoredPosition().y, at + 400, 1);
}

TEST_F(ListTest, KeepsItsPositionWhileItsPanelIsScaledToZero) {
    SceneObject& page = world.create("page", &world.canvas.object());
    page.add<Rectangle>();
    view.object().setParent(&page);
    view.setVerticalNormalizedPosition(0.5f);
    world.frames(2);
    view.onValueChanged.add([this](Vector2) { ++heard; });
    page.setLocalScale(Vector3(0));
    world.run(1);
    EXPECT_NEAR(view.verticalNormalizedPosition(), 0.5f, 1e-3f);
    EXPECT_EQ(heard, 0);
    view.setVerticalNormalizedPosition(0.25f); // a script scrolls the list before its panel opens
    page.setLocalScale(Vector3(1));
    world.run(1);
    EXPECT_NEAR(content.anchoredPosition().y, 0.75f * 900, 0.1f);
}

TEST_F(ListTest, NewDragHasNoMomentumOfTheLastOne) {
    world.addControl<Button>("row", {0, 0}, {200, 1000}, &content.object());
    world.moveMouse({400, 280});
    world.pressMouse();
    world.moveMouse({400, 300});
    world.input.moveMouse({400, 340});
    world.pressMouse(false); // the mouse moves and is released in the same frame
    world.run(3);
    world.moveMouse({400, 300});
    world.pressMouse();
    world.moveMouse({400, 312});
    EXPECT_NEAR(view.velocity.y, 0, 1) << "the content follows from here on";
}

TEST_F(ListTest, StaysInSyncWithItsScrollBar) {
    auto& bar = world.addControl<ScrollBar>("bar", {520, 300}, {20, 100});
    auto& handle = world.add<Image>("handle", {0, 0}, {0, 0}, &bar.object());
    bar.setDirection(SliderDirection::BottomToTop);
    bar.setHandleRect(&handle.rectangle());
    view.verticalScrollbar = bar;
    content.setSizeDelta({0, 200});
    world.frames(2);
    EXPECT_NEAR(bar.size(), 0.5f, 1e-3f);
    EXPECT_NEAR(bar.value(), 1, 1e-3f);
    world.moveMouse({520, 325}); // the middle of the scroll bar's handle
    world.pressMouse();
    world.moveMouse({520, 300});
    world.moveMouse({520, 275});
    EXPECT_NEAR(view.verticalNormalizedPosition(), 0, 0.02f);
    EXPECT_NEAR(content.anchoredPosition().y, 100, 2);
}

TEST_F(ListTest, LongListsCreateOnlyVisibleRows) {
    auto& original = world.add<Label>("Item", {0, 0}, {0, 25}, &content.object());
    original.rectangle().setAnchors({0, 1}, {1, 1});
    auto& list = view.object().add<ListView>();
    list.templates.push_back(original.object());
    original.object().setActive(false);
    int requestedRows = 0;
    list.Init(100000, [&](ListView* owner, int index) -> SceneObject* {
        ++requestedRows;
        if (index == 2) return nullptr; // no row for this index
        SceneObject* row = owner->NewItem("Item");
        row->get<Label>()->setText(std::to_string(index));
        return row;
    });
    world.frames(2);
    EXPECT_EQ(requestedRows, 4);
    EXPECT_EQ(list.Row(2), nullptr);
    ASSERT_TRUE(list.Row(1));
    EXPECT_NEAR(list.Row(1)->get<Rectangle>()->offsetMax().y, -25, 1e-3f);
    list.ScrollTo(50000);
    world.frames(1);
    ASSERT_TRUE(list.Row(50000));
    EXPECT_EQ(list.Row(50000)->get<Label>()->text(), "50000");
    EXPECT_LE(content.object().childCount(), 7);
    list.SetCount(1);
    world.frames(1);
    ASSERT_TRUE(list.Row(0));
    EXPECT_EQ(list.Row(1), nullptr);
    EXPECT_NEAR(list.Row(0)->get<Rectangle>()->worldCorners()[1].y, 350, 0.1f);
}

TEST_F(ListTest, RowsOfAFailingProviderAreHiddenAndReused) {
    auto& original = world.add<Label>("Item", {0, 0}, {0, 25}, &content.object());
    auto& list = view.object().add<ListView>();
    list.templates.push_back(original.object());
    original.object().setActive(false);
    list.Init(3, [&](ListView* owner, int index) -> SceneObject* {
        SceneObject* row = owner->NewItem("Item");
        if (index == 1) throw Error("no such patient");
        return row;
    });
    for (int i = 0; i < 3; ++i) list.Refresh();
    int visible = 0;
    for (SceneObject* row : content.object().children()) visible += row->isActive();
    EXPECT_EQ(visible, 2);
    EXPECT_LE(content.object().childCount(), 4); // the template and three rows
}

TEST_F(ListTest, RowsMayChangeTheirList) {
    auto& original = world.addControl<InputField>("Item", {0, 0}, {0, 25}, &content.object());
    original.object().get<Rectangle>()->setAnchors({0, 1}, {1, 1});
    original.textComponent = world.add<Label>("Text", {0, 0}, {100, 25}, &original.object());
    auto& list = view.object().add<ListView>();
    list.templates.push_back(original.object());
    original.object().setActive(false);
    auto visibleRows = [&] {
        std::vector<SceneObject*> rows;
        for (SceneObject* row : content.object().children())
            if (row->isActive()) rows.push_back(row);
        return rows;
    };
    list.Init(3, [](ListView* owner, int index) {
        SceneObject* row = owner->NewItem("Item");
        if (index == 2 && owner->Count() == 3) owner->SetCount(100, false); // loads more when the end is reached
        return row;
    });
    world.frames(1);
    EXPECT_EQ(visibleRows().size(), 4u);

    auto& field = *list.Row(1)->get<InputField>();
    field.onEndEdit.add([&](std::string) { list.Refresh(); });
    for (int target : {50, 0}) {
        field.ActivateInputField();
        list.ScrollTo(target); // ends the editing, because the row leaves the view
        world.frames(1);
        auto rows = visibleRows();
        EXPECT_EQ(rows.size(), 4u);
        for (int i = 0; i < 4; ++i) EXPECT_TRUE(std::ranges::count(rows, list.Row(target + i))) << target + i;
        list.RefreshRow(target + 1);
        EXPECT_EQ(visibleRows().size(), 4u);
    }
}

TEST_F(ControlsTest, DropdownsOpenAndClose) {
    auto& dropdown = world.addControl<Dropdown>("ward", {300, 400}, {100, 20});
    auto& frame = world.add<Image>("Template", {0, -60}, {100, 100}, &dropdown.object());
    auto& line = world.addControl<Toggle>("Line", {0, 0}, {100, 20}, &frame.object());
    dropdown.itemText = world.add<Label>("Text", {0, 0}, {100, 20}, &line.object());
    dropdown.captionText = world.add<Label>("Caption", {0, 0}, {100, 20}, &dropdown.object());
    dropdown.listTemplate = frame.rectangle();
    frame.object().setActive(false);
    dropdown.AddOptions({"Surgery", "Dentist", "眼科"});
    dropdown.onValueChanged.add([this](int) { ++heard; });
    world.frames(1);
    world.click({300, 400});
    world.frames(1);
    ASSERT_TRUE(dropdown.IsExpanded());
    SceneObject* third = world.find("Item 2: 眼科");
    ASSERT_TRUE(third);
    EXPECT_EQ(third->child("Text")->get<Label>()->text(), "眼科");
    Vector3 at = third->position();
    world.click({at.x, at.y});
    world.frames(1);
    EXPECT_EQ(dropdown.value(), 2);
    EXPECT_EQ(heard, 1);
    EXPECT_FALSE(dropdown.IsExpanded());
    EXPECT_EQ(dropdown.captionText->text(), "眼科");
    world.click({300, 400});
    world.frames(1);
    world.click({700, 100}); // outside the dropdown
    world.frames(1);
    EXPECT_FALSE(dropdown.IsExpanded());
    EXPECT_EQ(dropdown.value(), 2);
    EXPECT_EQ(world.find("Blocker"), nullptr);
    world.click({300, 400});
    world.frames(1);
    ASSERT_TRUE(dropdown.IsExpanded());
    bool gamePauses = false;
    world.at(
        Stage::Input, [&] { gamePauses = gamePauses || world.input.plays(Key::Escape); }, 1);
    EventSystem::require().sendNavigationEvents = false; // as in the game
    world.input.report(Key::Escape, true);
    world.frames(5); // a real key press lasts several frames
    world.input.report(Key::Escape, false);
    world.frames(2);
    EXPECT_FALSE(dropdown.IsExpanded());
    EXPECT_FALSE(gamePauses);
    world.strike(Key::Escape);
    EXPECT_TRUE(gamePauses);
}

TEST_F(ControlsTest, DropdownsOpenAtTheChosenLine) {
    auto& dropdown = world.addControl<Dropdown>("ward", {300, 400}, {100, 20});
    auto& frame = world.addControl<ScrollView>("Template", {0, -60}, {100, 100}, &dropdown.object());
    frame.object().add<RectMask>();
    auto& lines = world.create("Lines", &frame.object()).add<Rectangle>();
    lines.setAnchors({0, 1}, {1, 1});
    lines.setPivot({0.5f, 1});
    lines.setSizeDelta({0, 20});
    frame.content = lines;
    world.addControl<Toggle>("Line", {0, 0}, {100, 20}, &lines.object());
    dropdown.listTemplate = frame.object().get<Rectangle>();
    frame.object().setActive(false);
    std::vector<std::string> wards;
    for (int i = 0; i < 50; ++i) wards.push_back(std::to_string(i));
    dropdown.AddOptions(wards);
    for (int chosen : {0, 24, 49}) {
        dropdown.setValue(chosen);
        dropdown.Show();
        world.frames(1);
        SceneObject* line = world.find("Item " + std::to_string(chosen) + ": " + std::to_string(chosen));
        ASSERT_TRUE(line);
        Vector3 at = line->position();
        auto window = world.find("Dropdown List")->get<Rectangle>()->worldCorners();
        EXPECT_TRUE(at.y > window[0].y && at.y < window[1].y) << chosen;
        world.strike(Key::Escape); // the focused line passes the key on to the dropdown
        EXPECT_FALSE(dropdown.IsExpanded());
    }
}

struct InputFieldTest : ControlsTest {
    InputField& field = world.addControl<InputField>("name", {300, 300}, {200, 30});
    InputFieldTest() {
        auto& text = world.add<Label>("Text", {0, 0}, {200, 30}, &field.object());
        text.setFontSize(20);
        field.textComponent = text;
        field.placeholder = world.add<Label>("Placeholder", {0, 0}, {200, 30}, &field.object());
        field.object().setActive(false);
        field.object().setActive(true);
        world.frames(1);
    }
};

TEST_F(InputFieldTest, AcceptsTypedText) {
    world.type("nobody listens");
    EXPECT_EQ(field.text(), "");
    EXPECT_TRUE(field.placeholder->isEnabled());
    world.click({300, 300});
    EXPECT_TRUE(field.isFocused());
    world.type("Änne 安");
    EXPECT_EQ(field.text(), "Änne 安");
    EXPECT_FALSE(field.placeholder->isEnabled());
    world.strike(Key::Backspace);
    world.strike(Key::Home);
    world.strike(Key::Delete);
    world.type("A");
    EXPECT_EQ(field.text(), "Anne ");
    EXPECT_EQ(field.caretPosition(), 1);
    field.SelectAll();
    EXPECT_EQ(field.selectedText(), "Anne ");
    world.type("Li");
    EXPECT_EQ(field.text(), "Li");
    std::string submitted;
    field.onSubmit.add([&](std::string text) { submitted = text; });
    world.strike(Key::Enter);
    EXPECT_EQ(submitted, "Li");
    EXPECT_FALSE(field.isFocused());
}

TEST_F(InputFieldTest, KeysMoveTheCaretWithinTheText) {
    world.click({300, 300});
    world.type("Annabel");
    field.setSelectionAnchorPosition(2), field.setSelectionFocusPosition(5);
    world.strike(Key::LeftArrow); // to the selection's start
    EXPECT_EQ(field.caretPosition(), 2);
    field.setSelectionAnchorPosition(2), field.setSelectionFocusPosition(5);
    world.strike(Key::RightArrow);
    EXPECT_EQ(field.caretPosition(), 5);
    EXPECT_EQ(field.selectedText(), "");

    for (bool restores : {true, false}) {
        field.restoreOriginalTextOnEscape = restores;
        field.setText("Ann");
        world.click({700, 500});
        world.click({300, 300});
        field.SelectAll();
        world.type("Li");
        world.strike(Key::Escape);
        EXPECT_EQ(field.text(), restores ? "Ann" : "Li");
    }

    field.lineType = InputField::LineType::MultiLineNewline;
    field.setText("88\n88\n88");
    world.click({300, 300});
    field.setCaretPosition(4);
    world.strike(Key::UpArrow);
    EXPECT_EQ(field.caretPosition(), 1);
    world.strike(Key::DownArrow), world.strike(Key::DownArrow);
    EXPECT_EQ(field.caretPosition(), 7);
}

TEST_F(InputFieldTest, NextFieldMayFollowWhenItLosesTheFocus) {
    auto& next = world.addControl<InputField>("next", {300, 200}, {200, 30});
    next.textComponent = world.add<Label>("Text", {0, 0}, {200, 30}, &next.object());
    field.onEndEdit.add([&](std::string) { next.ActivateInputField(); });
    world.click({300, 300});
    world.click({700, 500}); // beside both
    world.type("Li");
    EXPECT_EQ(next.text(), "Li");
    int refusals = 1;
    next.onEndEdit.add([&](std::string) {
        if (refusals-- > 0) next.ActivateInputField(); // asks for another text
    });
    world.click({700, 500});
    world.type("Na");
    EXPECT_EQ(next.text(), "Na");
    world.click({700, 500});
    EXPECT_FALSE(next.isFocused());
    EXPECT_FALSE(world.input.typist) << "the game receives the keys again";
}

TEST_F(InputFieldTest, ChatMayContinueAfterSendingItsText) {
    std::string sent;
    int ends = 0;
    field.onSubmit.add([&](std::string text) {
        sent += text + ";";
        field.setText("");
        field.ActivateInputField();
    });
    field.onEndEdit.add([&](std::string) { ++ends; });
    world.click({300, 300});
    for (const char* text : {"Hi", "Li"}) {
        world.type(text);
        world.strike(Key::Enter);
        EXPECT_TRUE(field.isFocused());
    }
    EXPECT_EQ(sent, "Hi;Li;");
    EXPECT_EQ(ends, 2);
    world.click({700, 500});
    EXPECT_FALSE(field.isFocused());
}

TEST_F(InputFieldTest, LosesTheFocusWithTheEventSystem) {
    for (bool isReplaced : {false, true}) {
        EventSystem& system = EventSystem::require();
        world.click({300, 300});
        ASSERT_TRUE(field.isFocused());
        if (isReplaced) system.object().destroyNow(); // as with its scene
        else system.setEnabled(false);                // a script blocks all input for a while
        EXPECT_FALSE(field.isFocused());
        EXPECT_FALSE(world.input.typist) << "the game receives the keys again";
        if (!isReplaced) system.setEnabled(true);
    }
}

TEST_F(InputFieldTest, MayFollowTheChoiceOfADropdown) {
    auto& dropdown = world.addControl<Dropdown>("reason", {300, 500}, {100, 20});
    auto& frame = world.add<Image>("Template", {0, -60}, {100, 100}, &dropdown.object());
    world.addControl<Toggle>("Line", {0, 0}, {100, 20}, &frame.object());
    dropdown.listTemplate = frame.rectangle();
    frame.object().setActive(false);
    dropdown.AddOptions({"Pain", "Other"});
    dropdown.onValueChanged.add([&](int) { field.ActivateInputField(); });
    world.frames(1);
    world.click({300, 500});
    world.frames(1);
    SceneObject* other = world.find("Item 1: Other");
    ASSERT_TRUE(other);
    Vector3 at = other->position();
    world.click({at.x, at.y});
    world.type("Itch");
    EXPECT_EQ(field.text(), "Itch");
    dropdown.Hide(); // it is closed already
    EXPECT_TRUE(field.isFocused());
}

TEST_F(InputFieldTest, CopiesAndPastesThroughTheClipboard) {
    std::string shared;
    world.part<Clipboard>().write = [&](const std::string& text) { shared = text; };
    world.part<Clipboard>().read = [&] { return shared; };
    auto chord = [&](Key key) { // both keys go down and up within one slow frame
        for (bool isDown : {true, false})
            for (Key k : {Key::LeftCtrl, key}) world.input.report(k, isDown);
        world.frames(2);
    };
    world.click({300, 300});
    world.type("Ann");
    chord(Key::A);
    chord(Key::C);
    EXPECT_EQ(shared, "Ann");
    shared = "安";
    chord(Key::V);
    EXPECT_EQ(field.text(), "安");
    for (auto type : {InputField::ContentType::Password, InputField::ContentType::Pin}) {
        field.contentType = type;
        field.setText("2580");
        chord(Key::A);
        chord(Key::C);
        EXPECT_EQ(shared, "安") << "masked text must not be copied";
    }
}

TEST_F(InputFieldTest, RefusesInvalidCharacters) {
    struct {
        InputField::ContentType type;
        int limit;
        const char *typed, *taken;
    } cases[] = {
        {InputField::ContentType::IntegerNumber, 0, "-1.2a-3", "-123"},
        {InputField::ContentType::DecimalNumber, 0, "1.2.3", "1.23"},
        {InputField::ContentType::Alphanumeric, 4, "a_b c9d", "abc9"},
        {InputField::ContentType::EmailAddress, 0, "a..b@c@d e", "a.b@cde"},
        {InputField::ContentType::Name, 0, "li  wang7", "Li Wang"},
        {InputField::ContentType::Pin, 3, "12345", "123"},
        {InputField::ContentType::Standard, 2, "安安安", "安安"},
    };
    for (auto& c : cases) {
        field.contentType = c.type;
        field.characterLimit = c.limit;
        field.setText("");
        field.Insert(c.typed);
        EXPECT_EQ(field.text(), c.taken);
        field.setText("");
        field.setText(c.typed);
        EXPECT_EQ(field.text(), c.taken) << "set by a script instead of typed";
    }
    field.contentType = InputField::ContentType::DecimalNumber;
    field.characterLimit = 0;
    field.setText("-5");
    field.setCaretPosition(0);
    field.Insert("3");
    EXPECT_EQ(field.text(), "-5") << "nothing precedes the sign";
    field.contentType = InputField::ContentType::Password;
    field.setText("安8");
    EXPECT_EQ(field.textComponent->text(), "**");
}

TEST_F(InputFieldTest, CaretTakesNoRoomInALayout) {
    field.placeholder->object().destroyNow();
    field.object().add<HorizontalLayout>().padding.left = 40;
    world.frames(1);
    Rectangle& text = field.textComponent->rectangle();
    field.ActivateInputField();
    world.frames(1);
    EXPECT_NEAR(field.object().child("Caret")->position().x, 320, 0.1f);
    world.type("Li");
    world.strike(Key::Home);
    EXPECT_NEAR(text.rect().width, 160, 0.1f);
    EXPECT_NEAR(text.object().position().x, 320, 0.1f);
    EXPECT_NEAR(field.object().child("Caret")->position().x, 320, 0.1f);
}

TEST_F(InputFieldTest, KeepsItsCaretInView) {
    world.click({300, 300});
    world.type("a line that is far too long for such a small field");
    auto caretX = [&] {
        return field.textComponent->object().toWorld({field.textComponent->lines()[0].right, 0, 0}).x;
    };
    EXPECT_LE(caretX(), 400.1f);
    EXPECT_GT(caretX(), 380);
    world.strike(Key::Home);
    EXPECT_NEAR(field.textComponent->object().toWorld({field.textComponent->characters()[0].left, 0, 0}).x, 200, 0.1f);

    field.object().setActive(false);
    field.lineType = InputField::LineType::MultiLineNewline;
    field.textComponent->setWraps(true);
    field.object().setActive(true);
    world.click({300, 300});
    field.MoveTextEnd(false);
    world.type(" and more");
    auto& text = *field.textComponent;
    EXPECT_GT(text.lineCount(), 2);
    EXPECT_NEAR(text.object().toWorld({0, text.lines().back().bottom, 0}).y, 285, 0.1f);
}
