/*
 * Checks three layout components by the sizes and places their children end up with. The masonry
 * tests run a frame before they read rectangles, while the width test calls the update methods
 * directly. The arranger is filled from a script, so its binding and callback are covered too, and
 * its child count is right only once a frame has removed the discarded children.
 */
#include "engine/script/vm.h"
#include "game/ui/circular_arranger.h"
#include "game/ui/dynamic_width.h"
#include "game/ui/masonry_layout_group.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

TEST(Masonry, PlacesAllChildrenWithoutOverlaps) {
    for (int columns : {1, 2, 5}) {
        PanelWorld world;
        auto& group = world.add<MasonryLayoutGroup>("shelf", {400, 300}, {580, 400});
        group.TargetCellsWide = columns;
        group.TargetCellAspect = 0.2f;
        group.padding = {10, 10, 10, 10};
        std::vector<Rectangle*> children;
        for (int i = 0; i < 30; ++i) {
            auto& child = world.add<LayoutElement>("child", {0, 0}, {1, 1}, &group.object());
            child.preferredWidth = chance().range(0.0f, 700.0f);
            child.preferredHeight = chance().range(0.0f, 900.0f); // some are taller than ten cells
            children.push_back(child.object().get<Rectangle>());
        }
        world.frames(1);
        // The rect is relative to the pivot, so adding the local position gives the lower left
        // corner in the group's space.
        auto inGroup = [&](Rectangle& r) {
            Vector2 at = Vector2(r.object().localPosition()) + Vector2(r.rect().x, r.rect().y);
            return Rect{at.x, at.y, r.size().x, r.size().y};
        };
        for (Rectangle* one : children) {
            Rect a = inGroup(*one);
            // 580 by 400 less 10 of padding on each side leaves 560 by 380, so x runs from -280 to
            // 280 and y ends at 190. The lower edge is left out because tall children may run past
            // it.
            EXPECT_TRUE(a.x >= -280.01f && a.x + a.width <= 280.01f && a.y + a.height <= 190.01f) << columns;
            for (Rectangle* other : children) {
                Rect b = inGroup(*other);
                // Strict comparisons demand a real gap: children that merely touch count as
                // overlapping.
                bool apart = a.x + a.width < b.x || b.x + b.width < a.x || a.y + a.height < b.y || b.y + b.height < a.y;
                EXPECT_TRUE(one == other || apart) << columns;
            }
        }
    }
}

TEST(Masonry, RoundsHalfCellsToTheEvenNumber) {
    PanelWorld world;
    auto& group = world.add<MasonryLayoutGroup>("shelf", {400, 300}, {500, 400});
    group.Spacing = 0;
    auto& child = world.add<LayoutElement>("child", {0, 0}, {1, 1}, &group.object());
    child.preferredWidth = 250; // 2.5 cells
    child.preferredHeight = 10000;
    world.frames(1);
    // 2.5 goes down to 2 cells of 100. Rounding halves up would give 300.
    EXPECT_EQ(child.object().get<Rectangle>()->size().x, 200);
    // The wish for 10000 is cut to ten cells of 100 * 16 / 9, about 1777.8.
    EXPECT_NEAR(child.object().get<Rectangle>()->size().y, 10 * 100 * 16 / 9.0f, 0.1f);
}

TEST(CircularArranger, CreatesTheRequestedNumberOfChildren) {
    TestWorld world;
    auto& arranger = world.create("Ring").add<CircularArranger>();
    arranger.itemTemplate = world.create("Item");
    Vm vm;
    vm.setGlobal("ring", Value(&arranger));
    vm.run(
        "function ask(count) filled = '' ring:AddChildren(count, function(item, i) filled = filled .. item.name .. i .. ' ' end) return filled end");
    auto ask = [&](int count) { return vm.global("ask").function()->call(count).text(); };
    EXPECT_EQ(ask(5), "Child_00 Child_11 Child_22 Child_33 Child_44 ");
    EXPECT_EQ(ask(3), "Child_00 Child_11 Child_22 ") << "children that are about to be destroyed are not reused";
    EXPECT_EQ(ask(4), "Child_00 Child_11 Child_22 Child_33 ");
    vm.run("filled = '' ring:ArrangeChildren()");
    EXPECT_EQ(vm.global("filled").text(), "") << "the callback is used only once";
    world.frames(1);
    EXPECT_EQ(arranger.object().children().size(), 4u);
    SceneObject& second = *arranger.object().child("Child_1");
    // At radius 5 this is 120 degrees from z towards x: sin 120 is 0.866 and cos 120 is -0.5.
    EXPECT_LT(distance(second.localPosition(), {5 * 0.8660254f, 0, -2.5f}), 1e-4f);
    EXPECT_LT(distance(second.forward(), normalized(second.localPosition())), 1e-4f) << "the children face outwards";
    arranger.SetOrientationParams(CircularArranger::OrientationMode::FixedDirection, {0, 90, 0});
    arranger.SetArrangeParams(2, 90, false, 0);
    arranger.ArrangeChildren();
    EXPECT_LT(distance(second.localPosition(), {0, 0, 2}), 1e-4f);
    // A yaw of 90 faces right although the child now sits straight ahead on z, so its place no
    // longer decides where it looks.
    EXPECT_LT(distance(second.forward(), right), 1e-4f);
}

TEST(DynamicWidth, FitsItsLargestChild) {
    PanelWorld world;
    auto& panel = world.add<DynamicWidth>("panel", {400, 300}, {10, 50});
    auto child = [&](float width, SceneObject& parent) -> LayoutElement& {
        auto& made = world.add<LayoutElement>("child", {0, 0}, {5, 20}, &parent);
        made.preferredWidth = width;
        made.preferredHeight = width / 2;
        return made;
    };
    child(120, panel.object());
    auto& small = child(4, panel.object());
    child(500, panel.object()).object().setActive(false);
    panel.blackList.push_back(child(600, panel.object()).object());
    auto& nested = world.add<DynamicWidth>("nested", {0, 0}, {1, 1}, &panel.object());
    child(200, nested.object());
    panel.UpdateWidth();
    // The width of 4 is raised to 32, and the height stays.
    EXPECT_EQ(small.object().get<Rectangle>()->size(), Vector2(32, 20));
    // The nested child of 200 is the largest that counts, plus 20 added once for both levels. The
    // inactive 500 and the listed 600 are ignored.
    EXPECT_EQ(panel.rectTransform->size(), Vector2(220, 50));
    // Both preferred sizes are taken now, without the lower limit of 32, and the panel's height
    // becomes 200 / 2 + 20 = 120.
    panel.UpdateSize();
    EXPECT_EQ(small.object().get<Rectangle>()->size(), Vector2(4, 2));
    EXPECT_EQ(panel.rectTransform->size(), Vector2(220, 120));
}
