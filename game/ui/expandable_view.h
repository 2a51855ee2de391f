#pragma once

#include "game/ui/recycle_view.h"

namespace Varnholt::UI {

// A list of groups with headers that open and close them. The text "3|2|5|8" describes four groups by their number of
// cells. Opening a group closes the one that was opened before. Scripts receive the numbers of groups and cells,
// starting at 1; cell -1 is the header itself.
class ExpandableView : public RecycleView {
public:
    struct ExpandInfo {
        engine::Ref<engine::SceneObject> button; // the header
        bool isExpand = false;
        std::vector<CellInfo> cellInfos;
        float size = 0; // length of its cells along the scroll axis
        int cellCount = 0;
        Range shown;
    };
    using FillGroup =
        engine::Callback<void(engine::SceneObject* header, engine::SceneObject* cell, int group, int item)>;

    engine::Ref<engine::SceneObject> m_ExpandButton; // template of the headers; null: the content's child "Button"
    float m_BackgroundMargin = 0;                    // margin that is added to an open header's child "background"
    bool m_IsExpand = false;                         // whether groups are open at first

    using RecycleView::Init;
    using RecycleView::ShowList;
    void Init(FillGroup func);
    void Init(FillGroup func, FillGroup click);
    void InitOverride(FillGroup func, FillGroup click, Header header);
    void ShowList(const std::string& counts) override;
    void OnClickExpand(engine::SceneObject* header);
    void OnClickExpand(int group) override; // opens or closes the group
    void OnClickExpandSelectButton(int group);
    void OnClickCell(engine::SceneObject* cell) override; // reports a click on a cell to the scripts
    void ScrollRectListener(engine::Vector2 value) override;
    const std::vector<ExpandInfo>& groups() const { return groupInfos; }

private:
    bool isVertical() const { return dir == E_Direction::Vertical; }
    float headerLength() const { return isVertical() ? headerHeight : headerWidth; }
    float cellLength() const { return isVertical() ? cellH : cellW; }
    engine::Vector3 headerPosition(int group, int linesBefore) const;
    engine::Vector3 cellPosition(int group, int cell, int linesBefore) const;
    void layOut(int from, bool fillsHeaders = false);
    void showCells(int group);
    void ExpandBackground(const ExpandInfo& info);
    void toggle(int group, const std::function<void()>& reportToScripts);
    void callScripts(int group, engine::SceneObject* cell, const FillGroup& to);
    void ClearCell();
    engine::SceneObject* GetPoolsButtonObj();
    void SetPoolsButtonObj(engine::SceneObject* header);
    template <class Call> void listenOnce(engine::SceneObject& target, Call call);

    float headerX = 0, headerY = 0, headerWidth = 0, headerHeight = 0;
    engine::Vector2 backgroundSize{0};
    std::vector<ExpandInfo> groupInfos;
    std::vector<engine::Ref<engine::SceneObject>> connectedObjects, headerPool;
    engine::Keep<engine::Asset> headerModel;
    FillGroup onFill, onCellClick;
    int openedGroup = -1; // the group that was last opened by a click
};

}
