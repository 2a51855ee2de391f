/*
 * Drives the scrolling lists, the ring and the text scrollers through whole frames and compares
 * what is on screen with what the data asks for. The fixture builds one panel with a scroll view
 * and a template cell; a test adds the component it needs, hands it callbacks and a count, then
 * scrolls, drags or clicks. Lists reuse a few cells for many items, so most checks look at the
 * names, texts and rectangles of the cells that are active at the moment. Scripts, second fingers
 * and vanishing objects interfere in between, and oversized counts have to be refused without
 * leaving anything behind.
 */
#include "engine/script/vm.h"
#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/controls/input_bridge.h"
#include "game/ui/expandable_view.h"
#include "game/ui/finger_scroll.h"
#include "game/ui/rotary_list.h"
#include "game/ui/scroll_helpers.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Varnholt::UI;

namespace {
// A scroll view of 300 by 300 on a panel, with a template cell of 100 by 40.
struct Lists : testing::Test {
    // The members are initialized in this order and each uses an earlier one, so the world has to
    // come first and a parent before its child.
    TestWorld world;
    SceneObject& panel = world.create("Panel");
    SceneObject& scroller = element("Scroll", panel, {300, 300});
    SceneObject& viewport = element("Viewport", scroller, {300, 300});
    SceneObject& content = element("Content", viewport, {300, 300});
    ScrollView& scroll = scroller.add<ScrollView>();

    Lists() {
        panel.add<Canvas>();
        scroll.content = content.get<engine::Rectangle>();
        scroll.viewport = viewport.get<engine::Rectangle>();
        cell(content);
    }
    void cell(SceneObject& of) {
        SceneObject& object = element("Cell", of, {100, 40});
        // Anchored to the upper left corner of the content, from which the lists count their rows.
        object.get<engine::Rectangle>()->setAnchors({0, 1}, {0, 1});
        object.add<Label>();
    }
    SceneObject& element(const char* name, SceneObject& parent, Vector2 size) {
        SceneObject& object = world.create(name, &parent);
        object.add<engine::Rectangle>().setSizeDelta(size);
        return object;
    }
    // Reused cells stay among the children while they are switched off, so only the active ones
    // count as shown.
    std::vector<SceneObject*> shown() {
        std::vector<SceneObject*> cells;
        for (SceneObject* child : content.children())
            if (child->isActiveSelf()) cells.push_back(child);
        return cells;
    }
    Rect rectOf(SceneObject& cell) { // relative to the view's upper left corner, with y downwards
        auto corners = cell.get<engine::Rectangle>()->worldCorners();
        // Corner 1 is the upper left one, 0 the lower left and 3 the lower right. Subtracting in
        // the order start.y - y turns the upward axis of the world downwards.
        Vector3 start = viewport.get<engine::Rectangle>()->worldCorners()[1];
        return {corners[1].x - start.x, start.y - corners[1].y, corners[3].x - corners[0].x,
                corners[1].y - corners[0].y};
    }
    // One unit of tolerance at each edge, so a cell that only touches the view because of rounding
    // is not taken as visible.
    static bool isVisible(const Rect& r) { return r.x < 299 && r.y < 299 && r.x + r.width > 1 && r.y + r.height > 1; }
    static bool overlap(const Rect& a, const Rect& b) {
        // Cells may touch or share up to 0.1, which absorbs float errors in the world corners.
        return a.x + 0.1f < b.x + b.width && b.x + 0.1f < a.x + a.width && a.y + 0.1f < b.y + b.height &&
               b.y + 0.1f < a.y + a.height;
    }
};
}

TEST_F(Lists, AThousandItemsScrollWithADozenObjects) {
    for (E_Direction direction : {E_Direction::Vertical, E_Direction::Horizontal})
        for (int side : {1, 2}) {
            // Each combination gets its own scroll view instead of the fixture's, and destroys it
            // at the end of the round so that no cells carry over.
            SceneObject& box = element("Viewport", element("Scroll", panel, {300, 300}), {300, 300});
            SceneObject& inside = element("Content", box, {300, 300});
            auto& view = box.parent()->add<ScrollView>();
            view.content = inside.get<engine::Rectangle>();
            view.viewport = box.get<engine::Rectangle>();
            view.movementType = ScrollView::Movement::Clamped;
            cell(inside);
            auto& list = box.add<RecycleView>();
            list.dir = direction;
            list.lines = side;
            list.firstArrow = world.create("Before");
            list.endArrow = world.create("After");
            list.Init([](SceneObject* cell, int index) { cell->get<Label>()->setText(std::to_string(index)); });
            list.ShowList(1000);
            world.frames(1);
            EXPECT_TRUE(!list.firstArrow->isActive() && list.endArrow->isActive()) << "the list is at its start";
            bool isVertical = direction == E_Direction::Vertical;
            // A line takes the cell's 40 or 100 plus a spacing of 5. The number of lines is
            // rounded up, as a last line that is only partly filled needs its full length.
            float step = isVertical ? 45 : 105, length = step * float((1000 + side - 1) / side);
            size_t largest = 0;
            for (int i = 0; i <= 400; ++i) { // to the end and back, faster than a view in each frame
                float part = float(i <= 200 ? i : 400 - i) / 200;
                // Vertically 1 is the start and 0 the end, horizontally it is the other way round.
                isVertical ? view.setVerticalNormalizedPosition(1 - part) : view.setHorizontalNormalizedPosition(part);
                world.frames(1);
                int first = std::max(0, int(std::floor(((length - 300) * part + 5) / step))) * side;
                std::set<std::string> names;
                for (SceneObject* cell : inside.children()) {
                    if (!cell->isActiveSelf()) continue;
                    EXPECT_TRUE(names.insert(cell->name()).second) << "two cells are named " << cell->name();
                    // The name is set by the list and the text by the callback, so a reused cell
                    // that was renamed but not filled again shows up here.
                    EXPECT_EQ(cell->get<Label>()->text(), cell->name());
                }
                // Only the lines that surely fit are required: int(300 / 45) is 6 vertically,
                // int(300 / 105) is 2 horizontally.
                for (int n = first; n < std::min(1000, first + int(300 / step) * side); ++n)
                    ASSERT_TRUE(names.contains(std::to_string(n)))
                        << n << " is missing at " << part << ", " << side << " a line";
                largest = std::max(largest, names.size());
            }
            // For one column this is 300 / 45 + 3, cut to 9 cells, however long the list is.
            EXPECT_LE(largest, size_t((300 / step + 3) * float(side)));
            // Spare cells that are switched off count here as well, and two lines of them are
            // allowed.
            EXPECT_LE(inside.children().size(), largest + size_t(2 * side));
            view.setHorizontalNormalizedPosition(1), view.setVerticalNormalizedPosition(0);
            world.frames(1);
            EXPECT_TRUE(list.firstArrow->isActive() && !list.endArrow->isActive()) << "the list is at its end";
            list.GoToCellPos(999, 0); // further than the view can scroll
            world.frames(1);
            // Items count from 0 in GoToCellPos but from 1 here. With one cell a line, 998 is item
            // 997, in the third line from the end, which is still partly in view in both
            // directions.
            EXPECT_TRUE(list.GetCellGameObject(1000 - 2 * side)) << "the cells before the last line are missing";
            box.parent()->destroyNow();
        }
}

TEST_F(Lists, ScriptsChangeWhatAListShows) {
    auto& list = viewport.add<RecycleView>();
    Vm vm;
    vm.setGlobal("list", Value(&list));
    vm.run(R"(
        filled = ""
        list:InitBase(function(cell, index) filled = filled .. index .. " " end)
        list:ShowList(4)
    )",
           "test");
    EXPECT_EQ(vm.global("filled").text(), "0 1 2 3 ");
    // Keeps hold of the object for item 2, to tell after the next ShowList whether the same one is
    // still in use.
    Ref<SceneObject> third = list.GetCellGameObject(3);
    vm.run("filled = '' list:ShowList(3) list:UpdateCell(2)", "test");
    // ShowList fills the three items again, then UpdateCell(2) fills item 1, since it counts from
    // 1 while the callback gets indices from 0.
    EXPECT_EQ(vm.global("filled").text(), "0 1 2 1 ");
    EXPECT_EQ(list.GetCellGameObject(3), third) << "a cell that stays keeps its object";
    EXPECT_EQ(list.GetCellIndex(*list.GetCellGameObject(1)), -1);
    // Only three items are left, so 4 is past the end.
    EXPECT_THROW(list.GetCellGameObject(4), Error);
    vm.run("list:ShowList(100) list:GoToCellPos(50, 0) filled = '' list:UpdateList()", "test");
    EXPECT_TRUE(vm.global("filled").text().find("50 51 52") != std::string::npos) << vm.global("filled").text();
    // The callback moves the list while UpdateList is still going through the cells. The rows
    // after 51 must be filled all the same. The empty callback at the end keeps later steps from
    // scrolling again.
    vm.run(R"(
        list:InitBase(function(cell, index)
            filled = filled .. index .. " "
            if index == 51 then list:GoToCellPos(51, 0) end
        end)
        filled = ""
        list:UpdateList()
        list:InitBase(function() end)
    )",
           "test");
    EXPECT_TRUE(vm.global("filled").text().find("52 53 54") != std::string::npos)
        << "scrolling ended the update: " << vm.global("filled").text();
    list.GoToCellPos(80, 0.2f);
    // The same count must not cancel the scrolling that has just begun; the half second is longer
    // than the 0.2 it takes.
    list.ShowList(100); // something in its rows has changed
    world.run(0.5);
    ASSERT_TRUE(list.GetCellGameObject(81)) << "the list keeps scrolling";
    list.GoToCellPos(30, 0.2f);
    // Five rows of 45 are shorter than the view of 300, so the list has to give up its way to item
    // 30 and return to its top.
    list.ShowList(5); // while it still scrolls
    world.run(0.5);
    EXPECT_EQ(shown().size(), 5u);
    EXPECT_NEAR(rectOf(*list.GetCellGameObject(1)).y, 0, 0.1f);
    list.ShowList(0);
    EXPECT_TRUE(shown().empty());
    // A script that fails in one row leaves the others alone.
    list.Init([](SceneObject*, int index) {
        if (index == 1) throw Error("no such row");
    });
    list.ShowList(6);
    EXPECT_EQ(shown().size(), 6u);
    EXPECT_EQ(world.logged("no such row"), 1u);
}

TEST_F(Lists, NewCellsDoNotLookLikeTheFirstOneAtPresent) {
    auto& list = viewport.add<RecycleView>();
    list.Init({});
    list.ShowList(1);
    Label& first = *list.GetCellGameObject(1)->get<Label>();
    // Taken before the highlight, so it is the template's colour that the second cell has to show.
    Color color = first.color();
    first.setColor({1, 0, 0, 1}); // such as a highlight under the pointer
    list.ShowList(2);
    EXPECT_EQ(list.GetCellGameObject(2)->get<Label>()->color(), color);
    // The template itself must not stay among the children, where a script that walks through them
    // would take it for a third cell.
    EXPECT_EQ(content.children().size(), 2u) << "scripts see only the cells";
}

TEST_F(Lists, AScrolledListKeepsItsSpacingAndPadding) {
    auto& list = viewport.add<RecycleView>();
    list.Spacing = {0, 10};
    list.custon_toppadding = 30;
    list.InitBase({});
    list.ShowList(100);
    // A jump leaves one spacing of 10 above the item. At the very start the padding of 30 shows
    // instead.
    for (auto [item, top] : {std::pair{0, 30.0f}, {50, 10.0f}}) { // in pixels below the view's upper edge
        list.GoToCellPos(item, 0);
        EXPECT_NEAR(rectOf(*list.GetCellGameObject(item + 1)).y, top, 0.1f) << item;
    }
}

TEST_F(Lists, GroupsUnfoldInAnyOrderWithoutOverlaps) {
    SceneObject& header = element("Button", content, {280, 30});
    header.get<engine::Rectangle>()->setPivot({0, 1});
    header.get<engine::Rectangle>()->setAnchors({0, 1}, {0, 1});
    header.get<engine::Rectangle>()->setAnchoredPosition({0, 0});
    header.add<Button>();
    element("background", header, {280, 30});
    scroll.movementType = ScrollView::Movement::Clamped;
    auto& list = viewport.add<ExpandableView>();
    list.m_BackgroundMargin = 10;
    int clicks = 0;
    for (int side : {1, 2}) {
        list.lines = side;
        // Set up once only; the callbacks stay in use when the number of cells a line changes for
        // the second round.
        if (side == 1) list.InitOverride({}, {}, [&](int, bool, SceneObject*) { ++clicks; });
        for (const char* counts : {"3|2|5|8", "4|1", "30|0|7", "3|2|5|8"}) {
            list.ShowList(std::string(counts));
            for (int step = 0; step < 12; ++step) {
                int group = step == 0 ? 0 : chance().range(0, int(list.groups().size()));
                // Step 0 checks the list as ShowList leaves it. Later steps click a random header,
                // which may be the open one.
                if (step > 0) list.groups()[size_t(group)].button->get<Button>()->onClick.raise();
                int open = 0;
                std::set<std::string> seen, all;
                for (size_t d = 0; d < list.groups().size(); ++d) {
                    auto& info = list.groups()[d];
                    open += info.isExpand;
                    // The background grows by the cells and the margin of 10 only if the open
                    // group has cells. The middle group of "30|0|7" keeps its 30 even when it is
                    // open.
                    float cells = info.isExpand && info.cellCount > 0 ? info.size + 10 : 0;
                    EXPECT_EQ(info.button->child("background")->get<engine::Rectangle>()->sizeDelta().y, 30 + cells);
                    all.insert(std::to_string(d));
                    for (int j = 0; info.isExpand && j < info.cellCount; ++j) all.insert(format("{0}-{1}", int(d), j));
                }
                EXPECT_LE(open, 1) << counts;
                // Repeated subtraction of 0.1 may end slightly below 0, so the loop runs on to
                // -0.05 and the position is held at 0. Otherwise the last stop, at the very end,
                // could be lost.
                for (float at = 1; at > -0.05f; at -= 0.1f) { // from its start to its end
                    scroll.setVerticalNormalizedPosition(std::max(at, 0.0f));
                    world.frames(1);
                    auto cells = shown();
                    for (size_t a = 0; a < cells.size(); ++a) {
                        if (isVisible(rectOf(*cells[a]))) seen.insert(cells[a]->name());
                        for (size_t b = a + 1; b < cells.size(); ++b)
                            ASSERT_FALSE(overlap(rectOf(*cells[a]), rectOf(*cells[b])))
                                << cells[a]->name() << " overlaps " << cells[b]->name() << " in " << counts;
                    }
                }
                // Equality works both ways: no header or open cell may be missing, and no cell of
                // a closed group may still be visible.
                EXPECT_EQ(seen, all) << counts << ", " << side << " a line";
            }
        }
    }
    // Two widths, four strings and eleven clicks for each make 88.
    EXPECT_GT(clicks, 80);
    // The name has the form of a cell's, but there is no group 7000.
    SceneObject& stranger = world.create("7000-1");
    EXPECT_THROW(list.OnClickCell(&stranger), Error);
    std::set<int> filled;
    list.InitOverride(
        [&](SceneObject*, SceneObject* cell, int group, int) {
            // Without a cell the call is for a header, and groups count from 1 here. The insert
            // succeeds once for each group, so OnClickExpand runs a single time even if header 1
            // is filled again.
            if (!cell && filled.insert(group).second && group == 1) list.OnClickExpand(3);
        },
        {}, {});
    list.ShowList(std::string("3|2|5|8|1"));
    EXPECT_EQ(filled, std::set<int>({1, 2, 3, 4, 5})) << "a script has opened a group meanwhile";
}

TEST_F(Lists, ARingStopsWithOneItemInFront) {
    SceneObject& ring = element("Ring", panel, {600, 100});
    auto& list = ring.add<Varnholt::RotaryList>();
    list.spacing = 20;
    SceneObject& item = element("Item", panel, {100, 100});
    list.SetData(&item, 4);
    list.SetList();
    auto x = [&](int i) { return list.GetListItemData(i)->go->localPosition().x; };
    // A step is 100 + 20, so four items lie at 0, 120, 240 and 360 on a ring of 480. On screen 240
    // folds back to 0, behind the front item and at half its size, and 360 becomes -120.
    EXPECT_EQ(std::vector<float>({x(0), x(1), x(2), x(3)}), std::vector<float>({0, 120, 0, -120}));
    EXPECT_EQ(list.GetListItemData(2)->go->localScale().x, 0.5f);
    list.MoveToIndex(2, false);
    EXPECT_EQ(list.CenterIndex(), 2);
    EXPECT_EQ(list.GetListItemData(2)->go->localScale().x, 1);
    list.MoveToIndex(0, false);
    std::vector<float> turned; // by the same drag, in one step and in two
    for (bool isOneStep : {true, false}) {
        auto drag = make<PointerEvent>();
        list.OnBeginDrag(*drag);
        if (!isOneStep) drag->position.x = 20, list.OnDrag(*drag);
        drag->position.x = 40;
        list.OnDrag(*drag);
        turned.push_back(list.GetListItemData(0)->targetValue);
        list.OnEndDrag(*drag);
        list.MoveToIndex(0, false);
    }
    EXPECT_GT(turned[0], 1);
    // The turn depends on how far the pointer has gone in all, not on how many events reported it.
    EXPECT_NEAR(turned[0], turned[1], 0.01f);
    auto finger = make<PointerEvent>(), other = make<PointerEvent>();
    finger->pointerId = 1, other->pointerId = 2;
    other->pointerDrag = ring;
    list.OnBeginDrag(*finger);
    list.OnBeginDrag(*other);
    other->position.x = 200;
    list.OnDrag(*other);
    list.OnEndDrag(*other);
    EXPECT_EQ(list.GetListItemData(0)->targetValue, 0) << "a second finger doesn't turn the ring";
    finger->position.x = 40;
    list.OnDrag(*finger);
    EXPECT_EQ(list.GetListItemData(0)->targetValue, turned[0]);
    // A fresh event without a pointerDrag, unlike the one of the second finger, whose end was
    // ignored. It ends the drag although the finger is still down, and the ring snaps back.
    list.OnEndDrag(*make<PointerEvent>());
    EXPECT_EQ(list.GetListItemData(0)->targetValue, 0) << "a script has ended the drag";
    list.MoveToIndex(0, false);
    for (int round = 0; round < 50; ++round) {
        if (round % 3 == 0) {
            list.MoveToIndex(chance().range(0, 4), true);
        } else {
            auto drag = make<PointerEvent>();
            list.OnBeginDrag(*drag);
            for (int i = chance().range(1, 9); i > 0; --i)
                drag->position.x += float(chance().range(-80, 81)), list.OnDrag(*drag), world.frames(1);
            // The drag is already under way, so its end must still bring the ring to rest on an
            // item.
            if (round % 5 == 0) list.isDraggable = false; // as a script may do during the drag
            list.OnEndDrag(*drag);
            list.isDraggable = true;
        }
        world.run(2);
        std::set<int> slots;
        // Whole turns drop out with % 480, but a negative target would stay negative and miss the
        // expected slots. A ring stopped between two items fails as well.
        for (int i = 0; i < 4; ++i) slots.insert(int(std::lround(list.GetListItemData(i)->targetValue)) % 480);
        EXPECT_EQ(slots, std::set<int>({0, 120, 240, 360}));
        SceneObject& front = *list.GetListItemData(list.CenterIndex())->go;
        EXPECT_NEAR(front.localScale().x, 1, 0.02f);
        EXPECT_EQ(front.siblingIndex(), 3) << "the front cell is drawn last";
    }
    list.SetData(&item, 3);
    // An index past the end gives null and a line in the log, not an exception.
    EXPECT_EQ(list.GetListItemData(3), nullptr);
    EXPECT_EQ(world.logged("下标超出范围,index : 3"), 1u);
    list.rotaryType = Varnholt::RotaryList::RotaryType::Vertical;
    list.SetData(&element("Flat", panel, {100, 40}), 4);
    list.SetList();
    // Vertically the height counts: 40 + 20 = 60.
    EXPECT_EQ(list.GetListItemData(1)->go->localPosition(), Vector3(0, 60, 0));
}

TEST_F(Lists, AFingerTurnsThePagesOfTheAchievements) {
    Hestan::InputBridge::Instance();
    scroll.setEnabled(false);
    viewport.get<engine::Rectangle>()->setSizeDelta({295, 300});
    // Two pages of 295 side by side. Page 2, the achievements, rests at an x of 0 and page 1 at
    // 295.
    content.get<engine::Rectangle>()->setSizeDelta({590, 300});
    auto& controller = world.create("Page").add<AchievementController>();
    auto& box = scroller.add<BoxCollider>();
    box.setTrigger(true);
    box.setSize({600, 300, 40});
    auto& pages = scroller.add<HorizontalScrollHelper>();
    pages.ScrollContent = content.get<engine::Rectangle>();
    pages.ScrollViewport = viewport.get<engine::Rectangle>();
    pages.achievementController = controller;
    pages.scrollSensitivity = 1;
    pages.setTargetScrollPosition({200, 0}); // before the first frame
    panel.setLocalScale(Vector3(0.001f));    // a unit is a millimetre
    SceneObject& tip = world.create("Bip001 R Finger12");
    tip.add<Body>().setKinematic(true);
    tip.add<SphereCollider>().setRadius(0.01f);
    tip.add<Hestan::InteractionFinger>();
    // One metre in front of the board. The collider is 40 units deep, 0.04 at this scale, so the
    // finger touches it only near z = 0.
    tip.setPosition({0, 0, 1});
    world.run(0.3);
    EXPECT_GT(content.get<engine::Rectangle>()->anchoredPosition().x, 100);
    // Draws the finger across the board in 21 frames, lifts it off and leaves half a second for
    // the page to settle.
    auto stroke = [&](float from, float to) {
        for (int i = 0; i <= 20; ++i) {
            tip.setPosition({lerp(from, to, float(i) / 20), 0, 0});
            world.frames(1, 0.02f);
        }
        tip.setPosition({to, 0, 1});
        world.run(0.5);
    };
    pages.JumpToTargetachievement();
    EXPECT_TRUE(controller.IsViewingAchievements());
    // 0.04 is 40 units of a page of 295, while the next strokes cover 200.
    stroke(0.04f, 0);
    EXPECT_EQ(pages.CurrentIndex, 2) << "a short stroke doesn't turn the page";
    EXPECT_NEAR(content.get<engine::Rectangle>()->anchoredPosition().x, 0, 0.1f);
    stroke(0.1f, -0.1f);
    EXPECT_EQ(pages.CurrentIndex, 1);
    EXPECT_FALSE(controller.IsViewingAchievements());
    EXPECT_NEAR(content.get<engine::Rectangle>()->anchoredPosition().x, 295, 0.1f);
    stroke(-0.1f, 0.1f);
    EXPECT_EQ(pages.CurrentIndex, 2);
    EXPECT_TRUE(controller.IsViewingAchievements());
    for (int i = 0; i <= 4; ++i) {
        tip.setPosition({-0.02f * float(i), 0, 0});
        world.frames(1, 0.02f);
    }
    EXPECT_GT(content.get<engine::Rectangle>()->anchoredPosition().x, 20);
    // The finger is gone before the panel is active again, so the stroke has to be closed without
    // it being lifted off the board. The content must then still come to rest on a page.
    panel.setActive(false); // while the finger is on the board
    tip.setPosition({0, 0, 1});
    world.run(0.1);
    panel.setActive(true);
    world.run(0.5);
    EXPECT_EQ(pages.CurrentIndex, 1);
    EXPECT_NEAR(content.get<engine::Rectangle>()->anchoredPosition().x, 295, 0.1f) << "it stops between two pages";
    tip.setPosition({0, 0, 0});
    world.run(0.1);
    // The stroke is still running when its content goes, and switching off the box ends it.
    // Neither may reach for the missing object.
    content.destroyNow(); // the player leaves the room during a stroke
    box.setEnabled(false);
    EXPECT_EQ(world.logged("is missing"), 0u);
}

TEST_F(Lists, LongTextsScrollToTheirEnd) {
    SceneObject& box = element("Box", panel, {100, 30});
    box.add<RectMask>();
    SceneObject& line = element("Line", box, {100, 30});
    auto& label = line.add<Label>();
    label.setFontSize(20);
    label.setText("short");
    auto& text = box.add<TextScroll>();
    world.run(0.5);
    EXPECT_FALSE(text.isScrolling());
    float least = 0;
    for (auto [words, scale] : {std::pair("a text that is longer than its box", 1),
                                {"a text that is much longer than its box ever was, and than the last one", 0}}) {
        world.clock.scale = float(scale); // texts of the pause menu move, too
        label.setText(words);
        // Starts afresh for each text, or the first one's way could hide that the second doesn't
        // move.
        least = 0;
        for (int i = 0; i < 400; ++i) {
            world.frames(1);
            least = std::min(least, line.get<engine::Rectangle>()->anchoredPosition().x);
        }
        // The text has gone far enough when its right end meets the box's: one of 260 would stop
        // at 100 - 260 = -160.
        EXPECT_NEAR(least, 100 - label.preferredWidth(), 2) << words;
    }
    auto& wanderer = element("Wanderer", box, {50, 20}).add<ScrollTextEffect>();
    wanderer.parentRectTransform = box.get<engine::Rectangle>();
    // Half a second at a width of 0 must not spoil the position for good; a NaN left over from it
    // would fail the check below. 25 is half of the 50 units that the text leaves free.
    box.get<engine::Rectangle>()->setSizeDelta({0, 30}); // not laid out yet
    world.run(0.5);
    box.get<engine::Rectangle>()->setSizeDelta({100, 30});
    world.run(0.5);
    EXPECT_NEAR(wanderer.textRectTransform->anchoredPosition().x, 25, 8);
}

TEST_F(Lists, ABillionItemsAreRejectedAndTheListStays) {
    auto& list = viewport.add<RecycleView>();
    list.Init({});
    list.ShowList(4);
    // The count has to be refused before anything is changed, as the four cells must still be
    // there.
    EXPECT_THROW(list.ShowList(1'000'000'000), Error);
    EXPECT_EQ(shown().size(), 4u);
    element("Button", content, {280, 30}).add<Button>();
    auto& groups = viewport.add<ExpandableView>();
    groups.InitOverride({}, {}, {});
    // The first string asks for 1,200,000 cells in two groups. The second is far beyond the range
    // of an int, so it has to be checked before it is converted.
    for (const char* counts : {"600000|600000", "1e300"}) EXPECT_THROW(groups.ShowList(std::string(counts)), Error);
}

TEST_F(Lists, ARingOfABillionItemsIsRejected) {
    SceneObject& ring = element("Ring", panel, {600, 100});
    auto& list = ring.add<Varnholt::RotaryList>();
    // One more for the item, which is created only in the call below. After two frames nothing
    // else may be left of the attempt.
    size_t before = world.objectCount() + 1;
    EXPECT_THROW(list.SetData(&element("Item", panel, {100, 100}), 1'000'000'000), Error);
    world.frames(2);
    EXPECT_EQ(world.objectCount(), before);
}
