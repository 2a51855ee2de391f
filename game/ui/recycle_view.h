#pragma once

#include "engine/animation/tween.h"
#include "engine/ui/scroll_view.h"

namespace Varnholt::UI {

enum class E_Direction { Horizontal, Vertical };

// A list or grid of any length with objects only for the cells in view. It belongs on the viewport of a scroll view.
// Scripts set the number of items and fill each cell when it comes into view.
class RecycleView : public engine::Component {
public:
    struct CellInfo {
        engine::Vector3 pos{0};               // upper left corner in the content
        engine::Ref<engine::SceneObject> obj; // null while the cell is out of view
    };
    using Fill = engine::Callback<void(engine::SceneObject* cell, int index)>;
    using Header = engine::Callback<void(int group, bool isOpen, engine::SceneObject* header)>;

    engine::Ref<engine::SceneObject> firstArrow; // shown while there are items before the view
    engine::Ref<engine::SceneObject> endArrow;   // shown while there are items after the view
    E_Direction dir = E_Direction::Vertical;
    bool isShowArrow = false;              // no effect; scripts and content may set it
    int lines = 1;                         // number of cells across the scroll axis
    float squareSpacing = 5;               // the gap in both directions when `Spacing` is zero
    engine::Ref<engine::SceneObject> cell; // template of the cells; null: the content's first child
    engine::Vector2 Spacing{0};
    float row = 0; // the horizontal gap in use
    float col = 0; // the vertical gap in use
    float paddingTop = 0, paddingLeft = 0;
    // Offset of every second cell in a staggered list, which has objects for all cells; 0: not staggered.
    float special = 0;
    bool isSort = false; // sorts the content's children in the order of their items
    bool scrol_listener = true;
    float custon_hight = 0, custon_width = 0; // size of a cell; 0: that of the template
    float custon_toppadding = 0;              // replaces `paddingTop` unless 0
    std::vector<CellInfo> cellInfos;
    static constexpr int maxItems = 1'000'000; // limit, because each item needs memory

    RecycleView* GetInstance();
    void InitBase(Fill func); // `func` receives a cell and the index of its item, from 0
    virtual void Init(Fill func);
    virtual void Init(Fill func, Fill click);
    virtual void Init(Fill func, Fill click, Header header);
    virtual void ShowList(int count);
    virtual void ShowList(const std::string& text);
    void ShowListInt(int count);
    void ChangeisClearList(bool clears);
    virtual void UpdateList();
    void UpdateCell(int index);                        // `index` starts at 1
    engine::SceneObject* GetCellGameObject(int index); // `index` starts at 1
    int GetCellIndex(engine::SceneObject& cell);       // one less than the item's index, so it starts at -1
    void GoToCellPos(int index, float duration);
    void GoToOneLine();
    void UpdateSize(int rows, int columns); // updates the cells at the end of the frame; the numbers have no effect
    void OnLuaUpdateCheck();
    virtual void ScrollRectListener(engine::Vector2 value);
    void OnChangeScrollRectListener(bool listens);
    void OnSetLength(int length); // no effect; scripts may replace it
    void SortChild();
    void SetPoolsObjLua(engine::SceneObject* cell);
    void DisposeAll();
    virtual void OnClickCell(engine::SceneObject* cell); // used only by derived lists
    virtual void OnClickExpand(int group);               // used only by derived lists
    virtual void SetToPageIndex(int page);               // used only by derived lists
    void SetActive(engine::SceneObject* object, bool active);
    void SetInfo(E_Direction direction, int lines, float squareSpacing, engine::Vector2 spacing, float paddingLeft,
                 float paddingTop);
    void SetSortFlag(bool sorts);
    void LogRecycleView();

    void onAfterFrame() override;
    void onDestroy() override { DisposeAll(); }

protected:
    // A range of cells. The cells in view always form a range, because their coordinates along the scroll axis only
    // rise or only fall.
    struct Range {
        int from = 0, end = 0;
        bool has(int index) const { return index >= from && index < end; }
    };
    int axis() const { return dir == E_Direction::Vertical ? 1 : 0; }
    int side() const { return std::max(lines, 1); }
    int linesOf(int count) const { return (std::max(count, 0) + side() - 1) / side(); }
    bool IsOutRange(float coordinate) const;
    Range inView(const std::vector<CellInfo>& cells) const;
    // Recycles the objects of cells that are no longer in view.
    void recycle(std::vector<CellInfo>& cells, const Range& had, const Range& stay);
    engine::Vector2 viewSize() const;
    void setLength(float length); // sets the length of the content, at least that of the view
    void CheckAnchor(engine::Rectangle& rectangle) const;
    virtual engine::SceneObject* GetPoolsObj();
    virtual void SetPoolsObj(engine::SceneObject* cell);
    // Returns a template for copies of an inactive object that will be shown itself. Without it, later copies would
    // begin in that object's current state, for example highlighted.
    engine::Keep<engine::Asset> unusedCopyOf(engine::SceneObject& original) const;
    void OnDragListener(engine::Vector2 value); // updates the arrows
    void place(engine::SceneObject& cell, const engine::Vector3& position) const;

    engine::Ref<engine::Rectangle> rectTrans, contentRectTrans;
    engine::Ref<engine::ScrollView> scrollRect;
    float contentSize = 0, cellW = 0, cellH = 0; // `contentSize` is along the scroll axis
    bool isInit = false, isInited = false;
    Header onHeaderClick;
    int changes = 0; // counts changes of the list; a loop that calls scripts ends when they change the list

private:
    void UpdateCheck();
    engine::Vector3 positionOf(int index) const;
    void show(int index);
    void fill(int index);

    Fill onFill, onCellClick;
    engine::Keep<engine::Asset> model; // template made from `modelOf`
    engine::Ref<engine::SceneObject> modelOf;
    std::vector<engine::Ref<engine::SceneObject>> pool;
    engine::Keep<engine::Tween> scrollTween;
    engine::Vector4 previousView{0}; // previous position of the content and size of the view
    Range shown;
    int maxCount = -1; // number of items shown last; -1 before that
    bool isClearList = false;
};

}
