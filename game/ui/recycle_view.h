#pragma once

#include "engine/animation/tween.h"
#include "engine/ui/scroll_view.h"

namespace Varnholt::UI {

enum class E_Direction { Horizontal, Vertical };

// A list or grid of any length that has objects only for the cells in view. It sits on the viewport of a scroll view;
// scripts say how many items there are and fill a cell when its turn comes.
class RecycleView : public engine::Component {
public:
    struct CellInfo {
        engine::Vector3 pos{0};               // upper left corner, in the content
        engine::Ref<engine::SceneObject> obj; // none while it is out of view
    };
    using Fill = engine::Callback<void(engine::SceneObject* cell, int index)>;
    using Header = engine::Callback<void(int group, bool isOpen, engine::SceneObject* header)>;

    engine::Ref<engine::SceneObject> firstArrow, endArrow; // there is more before, or after
    E_Direction dir = E_Direction::Vertical;
    bool isShowArrow = false;              // for the scripts
    int lines = 1;                         // cells side by side
    float squareSpacing = 5;               // where `Spacing` is none
    engine::Ref<engine::SceneObject> cell; // the template; else the content's first child
    engine::Vector2 Spacing{0};
    float row = 0, col = 0; // the gaps that count, x and y
    float paddingTop = 0, paddingLeft = 0;
    float special = 0;   // staggers pairs of cells, the second by so much; all of them exist then
    bool isSort = false; // children of the content in the order of their items
    bool scrol_listener = true;
    float custon_hight = 0, custon_width = 0, custon_toppadding = 0; // in place of the template's and of `paddingTop`
    std::vector<CellInfo> cellInfos;
    static constexpr int mostItems = 1'000'000; // nobody scrolls through more, and each has its place in memory

    RecycleView* GetInstance();
    void InitBase(Fill func); // gets a cell and its item's number, from 0 on
    virtual void Init(Fill func);
    virtual void Init(Fill func, Fill click);
    virtual void Init(Fill func, Fill click, Header header);
    virtual void ShowList(int count);
    virtual void ShowList(const std::string& text);
    void ShowListInt(int count);
    void ChangeisClearList(bool clears);
    virtual void UpdateList();
    void UpdateCell(int index);                        // from 1 on
    engine::SceneObject* GetCellGameObject(int index); // from 1 on
    int GetCellIndex(engine::SceneObject& cell);       // from -1 on
    void GoToCellPos(int index, float duration);
    void GoToOneLine();
    void UpdateSize(int rows, int columns);
    void OnLuaUpdateCheck();
    virtual void ScrollRectListener(engine::Vector2 value);
    void OnChangeScrollRectListener(bool listens);
    void OnSetLength(int length);
    void SortChild();
    void SetPoolsObjLua(engine::SceneObject* cell);
    void DisposeAll();
    virtual void OnClickCell(engine::SceneObject* cell); // for lists that are more than this, as the next two
    virtual void OnClickExpand(int group);
    virtual void SetToPageIndex(int page);
    void SetActive(engine::SceneObject* object, bool active);
    void SetInfo(E_Direction direction, int lines, float squareSpacing, engine::Vector2 spacing, float paddingLeft,
                 float paddingTop);
    void SetSortFlag(bool sorts);
    void LogRecycleView();

    void onAfterFrame() override;
    void onDestroy() override { DisposeAll(); }

protected:
    // Those of a list of cells that are in view: their coordinates along the scroll axis only grow, or only fall.
    struct Range {
        int from = 0, end = 0;
        bool has(int index) const { return index >= from && index < end; }
    };
    int axis() const { return dir == E_Direction::Vertical ? 1 : 0; }
    int side() const { return std::max(lines, 1); }
    int linesOf(int count) const { return (std::max(count, 0) + side() - 1) / side(); }
    bool IsOutRange(float coordinate) const;
    Range inView(const std::vector<CellInfo>& cells) const;
    void takeBack(std::vector<CellInfo>& cells, const Range& had,
                  const Range& stay); // those that are no longer in view
    engine::Vector2 viewSize() const;
    void setLength(float length); // of the content, at least the view's
    void CheckAnchor(engine::Rectangle& rectangle) const;
    virtual engine::SceneObject* GetPoolsObj();
    virtual void SetPoolsObj(engine::SceneObject* cell);
    void OnDragListener(engine::Vector2 value); // the arrows
    void place(engine::SceneObject& cell, const engine::Vector3& position) const;

    engine::Ref<engine::Rectangle> rectTrans, contentRectTrans;
    engine::Ref<engine::ScrollView> scrollRect;
    float contentSize = 0, cellW = 0, cellH = 0; // the first along the scroll axis
    bool isInit = false, isInited = false;
    Header FuncOnButtonClickCallBack;
    int changes = 0; // of the list: who calls scripts looks whether it is still the same one

private:
    void UpdateCheck();
    engine::Vector3 slot(int index) const;
    void show(int index);
    void fill(int index);

    Fill FuncCallBackFunc, FuncOnClickCallBack;
    engine::Keep<engine::Asset> model; // of `modelOf`, before any script had it
    engine::Ref<engine::SceneObject> modelOf;
    std::vector<engine::Ref<engine::SceneObject>> Pool;
    engine::Keep<engine::Tween> glide;
    engine::Vector4 former{0}; // where the content was, and how large the view
    Range shown;
    int maxCount = -1, length_ = 0;
    bool isClearList = false;
};

}
