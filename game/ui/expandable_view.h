#pragma once

#include "game/ui/recycle_view.h"

namespace Varnholt::UI {

// A list of groups, each with a header that opens and closes it: "3|2|5|8" has four. Who opens one closes the last one.
// Scripts get the numbers of groups and cells from 1 on, and -1 for a cell where the header itself is meant.
class ExpandableView : public RecycleView {
public:
    struct ExpandInfo {
        engine::Ref<engine::SceneObject> button; // the header
        bool isExpand = false;
        std::vector<CellInfo> cellInfos;
        float size = 0; // of its cells, along the scroll axis
        int cellCount = 0;
        Range shown;
    };
    using FillGroup =
        engine::Callback<void(engine::SceneObject* header, engine::SceneObject* cell, int group, int item)>;

    engine::Ref<engine::SceneObject> m_ExpandButton; // the headers' template; else the content's child "Button"
    float m_BackgroundMargin = 0;                    // of an open header's child "background"
    bool m_IsExpand = false;                         // how groups begin

    using RecycleView::Init;
    using RecycleView::ShowList;
    void Init(FillGroup func);
    void Init(FillGroup func, FillGroup click);
    void InitOverride(FillGroup func, FillGroup click, Header header);
    void ShowList(const std::string& counts) override;
    void OnClickExpand(engine::SceneObject* header);
    void OnClickExpand(int group) override; // opens it, or closes it
    void OnClickExpandSelectButton(int group);
    void OnClickCell(engine::SceneObject* cell) override;
    void ScrollRectListener(engine::Vector2 value) override;
    const std::vector<ExpandInfo>& groups() const { return m_ExpandInfos; }

private:
    bool isVertical() const { return dir == E_Direction::Vertical; }
    float headerLength() const { return isVertical() ? m_ExpandButtonHeight : m_ExpandButtonWidth; }
    float cellLength() const { return isVertical() ? cellH : cellW; }
    engine::Vector3 headerPlace(int group, int linesBefore) const;
    engine::Vector3 cellPlace(int group, int cell, int linesBefore) const;
    void layOut(int from, bool tellsHeaders = false);
    void showCells(int group);
    void ExpandBackground(const ExpandInfo& info);
    void toggle(int group, const std::function<void()>& tell);
    void tell(int group, engine::SceneObject* cell, const FillGroup& to);
    void ClearCell();
    engine::SceneObject* GetPoolsButtonObj();
    void SetPoolsButtonObj(engine::SceneObject* header);
    template <class Call> void listenOnce(engine::SceneObject& thing, Call call);

    float m_ExpandButtonX = 0, m_ExpandButtonY = 0, m_ExpandButtonWidth = 0, m_ExpandButtonHeight = 0;
    engine::Vector2 m_BackgroundOriginSize{0};
    std::vector<ExpandInfo> m_ExpandInfos;
    std::vector<engine::Ref<engine::SceneObject>> m_IsAddedListener, buttonPoolsObj;
    engine::Keep<engine::Asset> headerModel;
    FillGroup m_FuncCallBackFunc, m_FuncOnClickCallBack;
    int last_num = -1; // the group that a click has opened last
};

}
