/*
 * Fills the lists with sample text when the component starts, and lets a button scroll both plain
 * lists to a chosen item. It follows the order that RecycleView needs: first the callback, then
 * the number of items, and scrolling only after that.
 */
#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/ui/expandable_view.h"

using namespace engine;

namespace Varnholt::UI {

// A demonstration of the lists: a thousand numbered rows in both directions, and groups that open and close.
class RecycleViewTest : public Component {
public:
    Ref<RecycleView> VerticalScrollView, HorizontalScrollView;
    Ref<ExpandableView> ExpandView;
    Ref<Button> gotoButton, logButton;
    int ListCount = 1000, gotoIndex = 0;
    void onStart() override;
};

void RecycleViewTest::onStart() {
    auto write = [](SceneObject* cell, const std::string& text) {
        SceneObject* label = cell ? cell->child("Text1") : nullptr;
        if (auto* shown = label ? label->get<Label>() : nullptr) shown->setText(text);
    };
    auto number = [write](SceneObject* cell, int index) { write(cell, std::to_string(index)); };
    for (auto& list : {VerticalScrollView, HorizontalScrollView}) {
        // Each list is optional, so content can show just one of them.
        if (!list) continue;
        list->InitBase(number);
        list->ShowList(ListCount);
        // Forces another update at the end of the frame, even if position and size stay the same.
        list->UpdateSize(0, 0);
    }
    if (ExpandView) {
        ExpandView->Init([write](SceneObject* header, SceneObject* cell, int group, int item) {
            // Without a cell the call is for a group's header, which shows only the group number;
            // item 3 of group 2 shows 2-3.
            write(cell ? cell : header, cell ? format("{0}-{1}", group, item) : std::to_string(group));
        });
        ExpandView->ShowList("3|2|5|8");
    }
    if (gotoButton)
        gotoButton->onClick.add(*this, [this] {
            // `gotoIndex` is read at each click, so later changes count. The duration 0 jumps
            // without a tween.
            for (auto& list : {VerticalScrollView, HorizontalScrollView})
                if (list) list->GoToCellPos(gotoIndex, 0);
        });
}

}

DESCRIBE(Varnholt::UI::RecycleViewTest, Component) {
    FIELDS(VerticalScrollView, HorizontalScrollView, ExpandView, gotoButton, logButton, ListCount, gotoIndex);
}
