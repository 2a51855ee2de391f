/*
 * Shows long lists with few objects: except in a staggered list, only cells in view hold one, and
 * a pool passes it on as the list scrolls. Init must run first; it measures the template and
 * attaches to the scroll view. ShowList then calculates the position of each item, inView finds
 * the range to show, recycle returns objects outside it, and show places an object from the pool
 * and lets the script fill it. Scrolling repeats the later steps through ScrollRectListener and
 * UpdateCheck. Scripts may call back into the list while it fills cells, so `shown` and `changes`
 * are updated before they run.
 */
#include "game/ui/recycle_view.h"

#include "engine/scene/template.h"

#include <algorithm>

using namespace engine;

namespace Varnholt::UI {

// The name of a cell holds the index of its item, written by show. Filling, sorting and
// GetCellIndex read it back, so a script that renames a cell breaks them.
static int numberOf(const SceneObject& cell) {
    double number = 0;
    if (!parseNumber(cell.name(), number)) throw Error("the name of the cell {0} is not a number", cell.name());
    return int(number);
}

// --- small functions, which scripts can replace

RecycleView* RecycleView::GetInstance() {
    HOTFIX(RecycleView*, GetInstance);
    return this;
}

void RecycleView::ShowList(const std::string& text) { HOTFIX(void, ShowList, text); }

void RecycleView::ShowListInt(int count) {
    HOTFIX(void, ShowListInt, count);
    ShowList(count);
}

void RecycleView::ChangeisClearList(bool clears) {
    HOTFIX(void, ChangeisClearList, clears);
    isClearList = clears;
}

void RecycleView::GoToOneLine() {
    HOTFIX(void, GoToOneLine);
    GoToCellPos(0, 0);
}

// Works even while `scrol_listener` is off, because only ScrollRectListener checks that flag.
void RecycleView::OnLuaUpdateCheck() {
    HOTFIX(void, OnLuaUpdateCheck);
    UpdateCheck();
}

void RecycleView::OnChangeScrollRectListener(bool listens) {
    HOTFIX(void, OnChangeScrollRectListener, listens);
    scrol_listener = listens;
}

void RecycleView::OnSetLength(int length) { HOTFIX(void, OnSetLength, length); }

void RecycleView::SetPoolsObjLua(SceneObject* done) {
    HOTFIX(void, SetPoolsObjLua, done);
    SetPoolsObj(done);
}

void RecycleView::OnClickCell(SceneObject* clicked) { HOTFIX(void, OnClickCell, clicked); }
void RecycleView::OnClickExpand(int group) { HOTFIX(void, OnClickExpand, group); }
void RecycleView::SetToPageIndex(int page) { HOTFIX(void, SetToPageIndex, page); }

void RecycleView::SetSortFlag(bool sorts) {
    HOTFIX(void, SetSortFlag, sorts);
    isSort = sorts;
}

void RecycleView::LogRecycleView() { HOTFIX(void, LogRecycleView); }

// --- set-up

void RecycleView::InitBase(Fill func) {
    HOTFIX(void, InitBase, func);
    // Init keeps the former click and header callbacks when it gets empty ones, so they are
    // cleared here first.
    DisposeAll();
    Init(std::move(func));
}

void RecycleView::Init(Fill func) { Init(std::move(func), Fill()); }

void RecycleView::Init(Fill func, Fill click, Header header) {
    if (header) onHeaderClick = std::move(header);
    Init(std::move(func), std::move(click));
}

void RecycleView::Init(Fill func, Fill click) {
    HOTFIX(void, Init, func, click);
    onFill = std::move(func);
    if (click) onCellClick = std::move(click);
    // Later calls only replace callbacks. The template is measured and the listeners are added
    // once.
    if (isInit) return;
    scrollRect = object().parent() ? object().parent()->get<ScrollView>() : nullptr;
    if (!scrollRect || !scrollRect->content)
        throw Error("the list {0} needs a scroll view with a content above it", object().name());
    rectTrans = object().getOrAdd<Rectangle>();
    contentRectTrans = scrollRect->content;
    if (!cell) cell = contentRectTrans->object().childAt(0);
    if (!cell) throw Error("the list {0} has no cell to copy", object().name());

    auto& shape = cell->getOrAdd<Rectangle>();
    // With pivot and anchor in the upper left corner, a cell's anchored position is that corner: x
    // grows to the right and y falls downwards.
    shape.setPivot({0, 1});
    CheckAnchor(shape);
    shape.setAnchoredPosition({0, 0});
    cellW = custon_width != 0 ? custon_width : shape.size().x;
    cellH = custon_hight != 0 ? custon_hight : shape.size().y;
    // The template itself becomes the first object in the pool, so it is shown as a cell too.
    // GetPoolsObj takes this into account when it chooses the model for copies.
    SetPoolsObj(cell);

    row = Spacing.x;
    col = Spacing.y;
    // A `Spacing` of (0, 0) with a `squareSpacing` of 5 makes both gaps 5, while (4, 0) gives a
    // `row` of 4 and a `col` of 0.
    if (Spacing == Vector2(0)) row = col = squareSpacing;
    else squareSpacing = 0;
    contentRectTrans->setPivot({0, 1});
    CheckAnchor(*contentRectTrans);
    contentSize = contentRectTrans->size()[axis()]; // a horizontal staggered list keeps this length
    // This also removes listeners that other code has added to the scroll view.
    scrollRect->onValueChanged.removeAll();
    scrollRect->onValueChanged.add(*this, &RecycleView::ScrollRectListener);
    if (firstArrow || endArrow) {
        scrollRect->onValueChanged.add(*this, &RecycleView::OnDragListener);
        OnDragListener({0, 0});
    }
    isInit = true;
}

// Anchors a rectangle in the upper left corner of its parent. Across the scroll axis it may stretch.
void RecycleView::CheckAnchor(Rectangle& rectangle) const {
    Vector2 stretched = dir == E_Direction::Vertical ? Vector2(1, 1) : Vector2(0, 0), low = rectangle.anchorMin(),
            high = rectangle.anchorMax();
    auto hasAnchors = [&](Vector2 min, Vector2 max) {
        return distance(low, min) < 1e-5f && distance(high, max) < 1e-5f;
    };
    bool isVertical = dir == E_Direction::Vertical;
    Vector2 min = isVertical ? Vector2(0, 1) : stretched, max = isVertical ? stretched : Vector2(0, 1);
    // A vertical list stretches along the top edge, from (0, 1) to (1, 1), and a horizontal one
    // along the left edge, from (0, 0) to (0, 1). A rectangle fixed to the corner keeps its
    // anchors.
    if (!hasAnchors({0, 1}, {0, 1}) && !hasAnchors(min, max)) rectangle.setAnchors(min, max);
}

// Call this before the first Init, which derives the gaps, the anchors and the size of the cells
// from these values.
void RecycleView::SetInfo(E_Direction direction, int side, float square, Vector2 spacing, float left, float top) {
    HOTFIX(void, SetInfo, direction, side, square, spacing, left, top);
    dir = direction;
    lines = side;
    squareSpacing = square;
    Spacing = spacing;
    paddingLeft = left;
    paddingTop = top;
}

// Drops only the callbacks. Cells and pool stay, but fill does nothing until Init sets a new
// callback.
void RecycleView::DisposeAll() {
    HOTFIX(void, DisposeAll);
    onFill.clear();
    onCellClick.clear();
    onHeaderClick.clear();
}

// --- cells in view

Vector2 RecycleView::viewSize() const { return rectTrans ? rectTrans->size() : Vector2(0); }

// Uses the same limits as inView. A cell that touches the edge of the view still counts as
// visible, and a staggered list has no cells out of range.
bool RecycleView::IsOutRange(float coordinate) const {
    if (special != 0) return false;
    float at = contentRectTrans->anchoredPosition()[axis()] + coordinate;
    return dir == E_Direction::Vertical ? at > cellH || at < -viewSize().y : at < -cellW || at > viewSize().x;
}

// Two binary searches find the range, which works because the coordinates along the axis are
// sorted. Example for one vertical column: with cells 100 high, no gaps, a view of 400 and the
// content at 250, cell 1 lies at 150 and is past the top, cell 2 at 50 is partly visible and cell
// 6 at -350 is the last, so the range is 2 to 7, without 7.
RecycleView::Range RecycleView::inView(const std::vector<CellInfo>& cells) const {
    if (special != 0 || cells.empty()) return {0, int(cells.size())};
    float at = contentRectTrans->anchoredPosition()[axis()], view = viewSize()[axis()];
    bool isVertical = dir == E_Direction::Vertical;
    auto isBefore = [&](const CellInfo& info) {
        return isVertical ? at + info.pos.y > cellH : at + info.pos.x < -cellW;
    };
    auto isNotAfter = [&](const CellInfo& info) {
        return isVertical ? at + info.pos.y >= -view : at + info.pos.x <= view;
    };
    auto from = std::partition_point(cells.begin(), cells.end(), isBefore);
    auto end = std::partition_point(from, cells.end(), isNotAfter);
    return {int(from - cells.begin()), int(end - cells.begin())};
}

void RecycleView::recycle(std::vector<CellInfo>& cells, const Range& had, const Range& stay) {
    // After ShowList has shortened the list, `had` can reach beyond its end. The exchange clears
    // the cell's reference, so that no object enters the pool twice and ends up in two cells.
    for (int i = had.from; i < std::min(had.end, int(cells.size())); ++i)
        if (!stay.has(i)) SetPoolsObj(std::exchange(cells[size_t(i)].obj, nullptr));
}

// Example: with 3 lines, index 7 is at 2 along and 1 across. In a vertical list with cells of 100
// by 50, gaps of 10 and 5 and no padding, that gives (110, -110).
Vector3 RecycleView::positionOf(int index) const {
    int along = index / side(), across = index % side();
    int x = dir == E_Direction::Vertical ? across : along, y = dir == E_Direction::Vertical ? along : across;
    return {(cellW + row) * float(x) + paddingLeft, -(cellH + col) * float(y) - paddingTop, 0};
}

void RecycleView::setLength(float length) {
    // Keeps the true length, which OnDragListener compares with the view; the rectangle itself is
    // never shorter than the view.
    contentSize = length;
    contentRectTrans->setSize(axis(), std::max(length, viewSize()[axis()]));
}

// --- showing

void RecycleView::ShowList(int count) {
    HOTFIX(void, ShowList, count);
    if (!isInit) throw Error("the list {0} has not been set up", object().name());
    if (count > maxItems)
        throw Error("the list {0} takes at most {1} items, not {2}", object().name(), maxItems, count);
    count = std::max(count, 0);
    // Ends a loop further up the call stack if a script calls ShowList while a cell is being
    // filled.
    ++changes;
    if (dir == E_Direction::Vertical) {
        if (custon_toppadding != 0) paddingTop = custon_toppadding;
        // Incomplete lines count in full, and the last line has a gap too: 10 items in 3 columns
        // make 4 lines, which at 50 plus 5 each need 220.
        setLength((col + cellH) * float(linesOf(count)) + paddingTop);
    } else if (special == 0) {
        setLength((row + cellW) * float(linesOf(count)) + paddingLeft);
    }
    // The same number of items keeps the scroll position, so a refresh does not jump. `maxCount`
    // starts at -1, so even a first list of 0 items counts as a change.
    if (count != maxCount && (dir == E_Direction::Vertical || special == 0)) {
        Vector2 start = contentRectTrans->anchoredPosition();
        start[axis()] = 0;
        // A running tween or remaining momentum would move the content away from its start again.
        if (scrollTween) scrollTween->kill();
        scrollRect->StopMovement();
        contentRectTrans->setAnchoredPosition(start);
    }
    // Must come before the resize, which would drop the references to the objects of removed
    // cells. With `isClearList` all cells give up their objects.
    recycle(cellInfos, shown, {0, isClearList ? 0 : count});
    cellInfos.resize(size_t(count));
    for (int i = 0; i < count; ++i) cellInfos[size_t(i)].pos = positionOf(i);
    maxCount = count;
    isInited = true;
    Range now = inView(cellInfos);
    recycle(cellInfos, shown, now);
    // Set before the loop, because a script that scrolls calls UpdateCheck, which replaces
    // `shown`. The check in the loop then keeps objects away from cells that have left the view.
    shown = now;
    for (int i = now.from, change = changes; i < now.end && change == changes; ++i)
        if (shown.has(i)) show(i); // otherwise the scripts have scrolled
    if (isSort) SortChild();
    OnDragListener({0, 0});
}

void RecycleView::UpdateCheck() {
    HOTFIX(void, UpdateCheck);
    if (!isInited) return;
    Range now = inView(cellInfos), had = std::exchange(shown, now);
    recycle(cellInfos, had, now); // first, because the new cells reuse these objects
    bool isNew = false;
    // Cells that stayed in view keep their object and are not filled again; UpdateList does that.
    for (int i = now.from, change = changes; i < now.end && change == changes; ++i)
        if (shown.has(i) && !cellInfos[size_t(i)].obj) show(i), isNew = true;
    if (isNew && isSort) SortChild();
}

void RecycleView::show(int index) {
    CellInfo& info = cellInfos[size_t(index)];
    if (!info.obj) info.obj = GetPoolsObj();
    Vector3 at = info.pos;
    // The offsets apply to a copy, so `pos` stays on the regular grid. With a `special` of 100,
    // item 3 moves 329 to the left and 122 down, and item 4 moves 351 to the right.
    if (special != 0) {
        if (index % 2 == 0) at += Vector3(351, index == 0 ? 22 : 0, 0);
        else at -= Vector3(329, special + float(index / 2 * 22), 0);
    }
    // The name has to be set before fill, which reads the index from it.
    info.obj->setName(std::to_string(index));
    place(*info.obj, at);
    info.obj->setActive(true);
    // This stays last: the script may call ShowList, whose resize can invalidate `info`.
    fill(index);
}

void RecycleView::place(SceneObject& target, const Vector3& position) const {
    target.setLocalPose(position, noRotation);
}

// Errors of scripts are logged, so that the other cells are still filled.
void RecycleView::fill(int index) {
    // A copy of the reference, because the script may resize `cellInfos` during the call.
    Ref<SceneObject> object = cellInfos[size_t(index)].obj;
    if (object && onFill)
        guarded("a cell of the list " + this->object().name(), [&] { onFill(object, numberOf(*object)); });
}

void RecycleView::UpdateList() {
    HOTFIX(void, UpdateList);
    Range now = inView(cellInfos);
    // Refills the cells in view without moving any object. Cells without an object are skipped by
    // fill.
    for (int i = now.from, change = changes; i < now.end && change == changes; ++i) fill(i);
}

// Turns the scripts' 1 to `count` into 0 to `count` - 1. Of 5 items, 5 becomes 4, while 0 and 6
// throw.
static size_t zeroBased(int index, size_t count) {
    if (index < 1 || size_t(index) > count) throw Error("there is no item {0} among {1}", index, count);
    return size_t(index - 1);
}

void RecycleView::UpdateCell(int index) {
    HOTFIX(void, UpdateCell, index);
    size_t item = zeroBased(index, cellInfos.size());
    // A cell out of view needs no update, since show fills it when it appears.
    if (!IsOutRange(cellInfos[item].pos[axis()])) fill(int(item));
}

SceneObject* RecycleView::GetCellGameObject(int index) {
    HOTFIX(SceneObject*, GetCellGameObject, index);
    return cellInfos[zeroBased(index, cellInfos.size())].obj;
}

int RecycleView::GetCellIndex(SceneObject& of) {
    HOTFIX(int, GetCellIndex, &of);
    return numberOf(of) - 1;
}

// `value` is not used, as the position is read from the content. Callers can therefore pass zeros.
void RecycleView::ScrollRectListener(Vector2 value) {
    HOTFIX(void, ScrollRectListener, value);
    if (scrol_listener) UpdateCheck();
}

void RecycleView::UpdateSize(int rows, int columns) {
    HOTFIX(void, UpdateSize, rows, columns);
    // No visible view has the size 0, so onAfterFrame finds a difference and updates the cells.
    previousView = Vector4(0);
}

// Updates the cells after changes that send no scroll event: a resized view, or content that swings back to its start.
void RecycleView::onAfterFrame() {
    if (!isInited || !contentRectTrans) return;
    Vector4 now(contentRectTrans->anchoredPosition(), viewSize());
    if (std::exchange(previousView, now) != now) ScrollRectListener({0, 0});
}

// --- scrolling

void RecycleView::GoToCellPos(int index, float duration) {
    HOTFIX(void, GoToCellPos, index, duration);
    if (!isInited) throw Error("the list {0} shows nothing yet", object().name());
    if (cellInfos.empty()) return;
    // Goes to the start of the item's line: with 3 lines, index 7 becomes 6.
    int lineStart = index / side() * side();
    if (lineStart < 0 || size_t(lineStart) >= cellInfos.size())
        throw Error("there is no item {0} among {1}", index, cellInfos.size());
    Vector3 first = cellInfos[size_t(lineStart)].pos;
    Vector2 target = contentRectTrans->anchoredPosition();
    // Leaves the gap visible before the line. If that line starts at -110 and `col` is 5, the
    // content moves to 105. For indices up to `lines` the padding is subtracted instead, so item 0
    // leads to exactly 0.
    if (dir == E_Direction::Vertical) target.y = -first.y - (index > lines ? col : paddingTop);
    else target.x = (index > lines ? row : paddingLeft) - first.x;
    if (scrollTween) scrollTween->kill();
    scrollRect->StopMovement();
    if (duration <= 0) {
        contentRectTrans->setAnchoredPosition(target);
        previousView = Vector4(0); // update the cells again if the scroll view moves the content back to its edge
        return ScrollRectListener({0, 0});
    }
    // The tween's functions hold only this reference and not the component. While it runs,
    // onAfterFrame notices each new position and updates the cells.
    Ref<Rectangle> content = contentRectTrans;
    scrollTween = tweens::vector([content] { return Vector4(content->anchoredPosition(), 0, 0); },
                                 [content](const Vector4& at) { content->setAnchoredPosition(Vector2(at)); },
                                 Vector4(target, 0, 0), duration);
    scrollTween->target = content;
    scrollTween->unscaled = true; // menus also scroll while the game is paused
}

void RecycleView::OnDragListener(Vector2 value) {
    HOTFIX(void, OnDragListener, value);
    if (!firstArrow && !endArrow) return;
    // Runs from 1 at the start to 0 at the end in both directions.
    float toStart = dir == E_Direction::Vertical ? scrollRect->verticalNormalizedPosition()
                                                 : 1 - scrollRect->horizontalNormalizedPosition();
    // At 0.95 only the end arrow shows, at 0.5 both and at 0.05 only the first. Content less than
    // 10 longer than the view shows none.
    bool isLong = contentSize - viewSize()[axis()] >= 10, isBegun = toStart < 0.9f;
    SetActive(firstArrow, isLong && isBegun);
    SetActive(endArrow, isLong && (!isBegun || toStart > 0.1f));
}

void RecycleView::SetActive(SceneObject* target, bool active) {
    HOTFIX(void, SetActive, target, active);
    if (target) target->setActive(active);
}

// --- pool of cells

Keep<Asset> RecycleView::unusedCopyOf(SceneObject& original) const {
    // Outside of the content, where scripts may count or remove the children.
    SceneObject& copy = Template::of(original)->instantiate(world(), &object());
    copy.setActive(false);
    return Template::of(copy);
}

SceneObject* RecycleView::GetPoolsObj() {
    HOTFIX(SceneObject*, GetPoolsObj);
    // The model is made again only when `cell` refers to another object.
    if (cell && cell != modelOf) {
        modelOf = cell;
        // A template in the pool will be filled like any other cell, so the model must come from a
        // separate copy.
        bool isPooled = std::find(pool.begin(), pool.end(), cell) != pool.end();
        model = isPooled ? unusedCopyOf(*cell) : Template::of(*cell);
    }
    SceneObject* found = nullptr;
    // References to objects destroyed in the meantime are null and are skipped.
    while (!found && !pool.empty()) {
        found = pool.back();
        pool.pop_back();
    }
    if (!found) found = &static_cast<Template&>(*model).instantiate(world(), &contentRectTrans->object());
    found->setParent(&contentRectTrans->object());
    found->setLocalRotation(noRotation);
    found->setLocalScale(Vector3(1));
    found->setActive(true);
    return found;
}

void RecycleView::SetPoolsObj(SceneObject* done) {
    HOTFIX(void, SetPoolsObj, done);
    // Cells without an object pass null here through recycle.
    if (!done) return;
    pool.push_back(done);
    done->setActive(false);
}

void RecycleView::SortChild() {
    HOTFIX(void, SortChild);
    std::vector<std::pair<int, SceneObject*>> cells;
    // Collected first, because setSiblingIndex reorders the children. Pooled objects are inactive
    // and left out, but each active child needs a number as its name. Children 5, 3, an inactive
    // one and 4 end up as 3, 4, 5 and the inactive one.
    for (SceneObject* child : contentRectTrans->object().children())
        if (child->isActiveSelf()) cells.emplace_back(numberOf(*child), child);
    std::stable_sort(cells.begin(), cells.end(), [](auto& a, auto& b) { return a.first < b.first; });
    for (size_t i = 0; i < cells.size(); ++i)
        if (cells[i].second->siblingIndex() != int(i)) cells[i].second->setSiblingIndex(int(i));
}

}

using namespace Varnholt::UI;
DESCRIBE_ENUM(Varnholt::UI::E_Direction, Horizontal, Vertical);
DESCRIBE(Varnholt::UI::RecycleView::CellInfo, Record) { FIELDS(pos, obj); }

DESCRIBE(Varnholt::UI::RecycleView, Component) {
    FIELDS(firstArrow, endArrow, dir, isShowArrow, lines, squareSpacing, cell, Spacing, row, col, paddingTop,
           paddingLeft, special, isSort, scrol_listener, custon_hight, custon_width, custon_toppadding);
    // Not stored, because ShowList rebuilds it.
    field<&Self::cellInfos>("cellInfos").isStored = false;
    METHODS(GetInstance, InitBase);
    // Init and ShowList are overloaded, so the argument types select which function each entry
    // means.
    method<Args<Self::Fill>::of(&Self::Init)>("Init");
    method<Args<Self::Fill, Self::Fill>::of(&Self::Init)>("Init");
    method<Args<Self::Fill, Self::Fill, Self::Header>::of(&Self::Init)>("Init");
    method<Args<int>::of(&Self::ShowList)>("ShowList");
    method<Args<const std::string&>::of(&Self::ShowList)>("ShowList");
    METHODS(ShowListInt, ChangeisClearList, UpdateList, UpdateCell, GetCellGameObject, GetCellIndex, GoToCellPos,
            GoToOneLine, UpdateSize, OnLuaUpdateCheck, OnChangeScrollRectListener, OnSetLength, SortChild,
            SetPoolsObjLua, DisposeAll, OnClickCell, OnClickExpand, SetToPageIndex, SetInfo, SetSortFlag,
            LogRecycleView);
}
