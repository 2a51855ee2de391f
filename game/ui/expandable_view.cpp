/*
 * Shows a scrolling list of groups whose headers open and close them, with objects only for the
 * cells in view. `ShowList` reads the group sizes and gives each group a header, `layOut` computes
 * all positions, and `showCells` takes cell objects from the pool or returns them. Scripts fill
 * headers and cells through callbacks and may call `ShowList` again from there; the counter
 * `changes` tells the running loops to stop then. `Init` must come before `ShowList`. Groups and
 * cells count from 0 in names and arrays, but from 1 for scripts.
 */
#include "game/ui/expandable_view.h"

#include "engine/scene/template.h"
#include "engine/ui/button.h"

#include <algorithm>

using namespace engine;

namespace Varnholt::UI {

// Returns the group and the cell in an object's name: "2-0" is the first cell of the third group, "2" its header.
static std::pair<int, int> numbersOf(const SceneObject& target) {
    auto parts = split(target.name(), '-');
    double group = 0, cell = -1;
    // The size is tested first because a header's name has no second part; its cell stays -1.
    bool areNumbers = parseNumber(parts[0], group) && (parts.size() == 1 || parseNumber(parts[1], cell));
    if (!areNumbers || parts.size() > 2) throw Error("{0} is not the name of a header or a cell", target.name());
    return {int(group), int(cell)};
}

// --- set-up

void ExpandableView::Init(FillGroup func) { Init(std::move(func), FillGroup()); }

// Replaces the header callback as well, which both forms of `Init` leave as it is.
void ExpandableView::InitOverride(FillGroup func, FillGroup click, Header header) {
    DisposeAll();
    onHeaderClick = std::move(header);
    Init(std::move(func), std::move(click));
}

void ExpandableView::Init(FillGroup func, FillGroup click) {
    // Read before the base class is set up, so that the first call can be told from later ones.
    bool isFirst = !isInit;
    // The base class gets empty callbacks, because this class calls the scripts itself with group
    // numbers.
    RecycleView::Init(Fill(), Fill());
    onFill = std::move(func);
    onCellClick = std::move(click);
    // The header is measured only once. Afterwards it serves as a normal header, and its
    // background may have grown with an open group.
    if (!isFirst) return;
    if (!m_ExpandButton) m_ExpandButton = contentRectTrans->object().child("Button");
    if (!m_ExpandButton) return;
    auto& shape = m_ExpandButton->getOrAdd<Rectangle>();
    headerX = shape.anchoredPosition().x;
    headerY = shape.anchoredPosition().y;
    headerWidth = shape.size().x;
    headerHeight = shape.size().y;
    if (SceneObject* background = m_ExpandButton->child("background"))
        backgroundSize = background->getOrAdd<Rectangle>().sizeDelta();
    // The original header goes into the pool too, and is handed out like its copies.
    SetPoolsButtonObj(m_ExpandButton);
}

// --- positions; `linesBefore` is the number of cell lines in open groups above

Vector3 ExpandableView::headerPosition(int group, int linesBefore) const {
    // With headers of 40, cells of 100 and a spacing of 5, group 2 below three open lines starts
    // at 80 + 15 + 315 = 410.
    float along = headerLength() * float(group) + squareSpacing * float(group + 1) +
                  (squareSpacing + cellLength()) * float(linesBefore);
    return isVertical() ? Vector3(headerX, -along, 0) : Vector3(along, headerY, 0);
}

Vector3 ExpandableView::cellPosition(int group, int item, int linesBefore) const {
    float line = float(item / side()), beside = float(item % side());
    float along = cellLength() * line + squareSpacing * (line + 1) +
                  (headerLength() + squareSpacing) * float(group + 1) +
                  (squareSpacing + cellLength()) * float(linesBefore);
    return isVertical() ? Vector3((cellW + squareSpacing) * beside, -along, 0)
                        : Vector3(along, -(cellH + squareSpacing) * beside, 0);
}

// Lays out the groups from `from` on and updates the length of the list. Scripts first fill the cells of a group, then
// its header.
void ExpandableView::layOut(int from, bool fillsHeaders) {
    // Positions are computed for all groups before any script runs. The second pass moves objects
    // and calls scripts, and ends as soon as one of them has shown a new list.
    int before = 0, change = changes;
    // Starts at 0 even if `from` is higher, because the open lines above shift everything below.
    for (int d = 0; d < int(groupInfos.size()); ++d) {
        ExpandInfo& info = groupInfos[size_t(d)];
        if (d >= from) {
            if (info.button) place(*info.button, headerPosition(d, before));
            for (int j = 0; info.isExpand && j < info.cellCount; ++j)
                info.cellInfos[size_t(j)].pos = cellPosition(d, j, before);
        }
        if (info.isExpand) before += linesOf(info.cellCount);
    }
    setLength((squareSpacing + headerLength()) * float(groupInfos.size()) +
              (squareSpacing + cellLength()) * float(before));
    for (int d = from; d < int(groupInfos.size()) && change == changes; ++d) {
        for (CellInfo& info : groupInfos[size_t(d)].cellInfos)
            if (info.obj) place(*info.obj, info.pos);
        showCells(d);
        if (fillsHeaders && change == changes) callScripts(d, nullptr, onFill);
    }
}

// Assigns objects to the cells in view and recycles all others.
void ExpandableView::showCells(int group) {
    ExpandInfo& info = groupInfos[size_t(group)];
    // A closed group gets an empty range, so all its objects are recycled.
    Range now = info.isExpand ? inView(info.cellInfos) : Range{}, had = std::exchange(info.shown, now);
    recycle(info.cellInfos, had, now);
    for (int j = now.from, change = changes; j < now.end && change == changes; ++j) {
        // Looked up anew in each round, because a script may have replaced the array and `info`
        // would then dangle.
        CellInfo& cellInfo = groupInfos[size_t(group)].cellInfos[size_t(j)];
        // Cells that kept their object are already filled. The range is tested again because a
        // script may have changed it during this loop.
        if (cellInfo.obj || !groupInfos[size_t(group)].shown.has(j)) continue;
        cellInfo.obj = GetPoolsObj();
        // The name is how a click finds its cell, so it must be set whenever an object is reused.
        cellInfo.obj->setName(format("{0}-{1}", group, j));
        place(*cellInfo.obj, cellInfo.pos);
        listenOnce(*cellInfo.obj, [this](SceneObject* clicked) { OnClickCell(clicked); });
        callScripts(group, cellInfo.obj, onFill);
    }
}

void ExpandableView::ScrollRectListener(Vector2) {
    for (int d = 0, change = changes; d < int(groupInfos.size()) && change == changes; ++d)
        if (groupInfos[size_t(d)].isExpand) showCells(d);
}

void ExpandableView::ExpandBackground(const ExpandInfo& info) {
    SceneObject* background = info.button ? info.button->child("background") : nullptr;
    if (!background) return;
    Vector2 size = backgroundSize;
    // A header background of 60 with 210 of cells and a margin of 10 becomes 280 long. A closed
    // group returns to the measured size.
    if (info.isExpand && (!isVertical() || info.size > 3)) size[axis()] += info.size + m_BackgroundMargin;
    background->getOrAdd<Rectangle>().setSizeDelta(size);
}

// --- showing

void ExpandableView::ClearCell() {
    // The groups themselves stay, so `ShowList` can keep their open state.
    for (ExpandInfo& info : groupInfos) {
        SetPoolsButtonObj(std::exchange(info.button, nullptr));
        recycle(info.cellInfos, std::exchange(info.shown, {}), {});
    }
}

void ExpandableView::ShowList(const std::string& counts) {
    if (!isInit) throw Error("the list {0} has not been set up", object().name());
    std::vector<int> sizes;
    double all = 0;
    for (auto& part : split(counts, '|')) {
        double count = 0;
        // Written as a negation so that a value that isn't a number is refused too.
        if (!parseNumber(part, count) || !(count >= 0))
            throw Error("\"{0}\" is not a number of cells, in \"{1}\"", part, counts);
        // The sum is a double and is tested before any conversion, so huge counts can't overflow
        // an int.
        if ((all += count) > maxItems)
            throw Error("the list {0} takes at most {1} items, not \"{2}\"", object().name(), maxItems, counts);
        sizes.push_back(int(count));
    }
    // All input has been checked by now, so a bad text leaves the old list on screen. Raising the
    // counter stops loops further up the call stack that still work on the old list.
    ++changes;
    ClearCell();
    // With the same number of groups, open ones stay open after a refresh. Otherwise all start in
    // the default state.
    if (sizes.size() != groupInfos.size()) {
        groupInfos.assign(sizes.size(), {});
        for (ExpandInfo& info : groupInfos) info.isExpand = m_IsExpand;
        openedGroup = -1;
    }
    for (int d = 0; d < int(sizes.size()); ++d) {
        ExpandInfo& info = groupInfos[size_t(d)];
        info.button = GetPoolsButtonObj();
        info.button->setName(std::to_string(d));
        info.button->setSiblingIndex(0); // drawn behind the cells
        listenOnce(*info.button, [this](SceneObject* clicked) { OnClickExpand(clicked); });
        info.cellCount = sizes[size_t(d)];
        // The old entries can be dropped because `ClearCell` has already recycled their objects.
        info.cellInfos.assign(size_t(info.cellCount), {});
        info.size = (cellLength() + squareSpacing) * float(linesOf(info.cellCount));
        ExpandBackground(info);
    }
    layOut(0, true);
    // The first list acts as if its first header had been clicked. The flag is set before the
    // click, so a list shown by the scripts in response doesn't click again. An empty first list
    // uses this up as well.
    if (!std::exchange(isInited, true) && !groupInfos.empty()) OnClickExpand(groupInfos[0].button);
}

// Errors of scripts are logged, so that the other cells are still filled.
void ExpandableView::callScripts(int group, SceneObject* item, const FillGroup& to) {
    // Holds its own reference, because the script may replace `groupInfos` during the call.
    Ref<SceneObject> header = groupInfos[size_t(group)].button;
    if (!header || !to) return;
    // The cell "2-0" is reported as group 3, number 1. A header is reported without an item and
    // with -1.
    int number = item ? numbersOf(*item).second + 1 : -1;
    guarded("a cell of the list " + object().name(), [&] { to(header, item, group + 1, number); });
}

// --- clicks

template <class Call> void ExpandableView::listenOnce(SceneObject& target, Call call) {
    auto* button = target.get<Button>();
    // Objects come back from the pools again and again, and a second listener would make one click
    // count twice.
    if (!button || std::find(connectedObjects.begin(), connectedObjects.end(), &target) != connectedObjects.end())
        return;
    // Drops entries of destroyed objects, so that the list doesn't grow without end.
    std::erase_if(connectedObjects, [](auto& known) { return !known; });
    connectedObjects.push_back(target);
    // The listener knows just the object. The handlers read its current name, so one listener
    // stays right when the object moves to another cell.
    button->onClick.add(*this, [call, clicked = Ref<SceneObject>(target)] {
        if (clicked) call(clicked);
    });
}

void ExpandableView::OnClickCell(SceneObject* clicked) {
    if (!clicked) return;
    int group = numbersOf(*clicked).first;
    if (group < 0 || size_t(group) >= groupInfos.size()) throw Error("{0} is not a cell of this list", clicked->name());
    callScripts(group, clicked, onCellClick);
}

// Takes a number from 1 and leaves `openedGroup` alone, so calling it directly can keep several
// groups open.
void ExpandableView::OnClickExpand(int group) {
    if (group < 1 || size_t(group) > groupInfos.size())
        throw Error("there is no group {0} among {1}", group, groupInfos.size());
    ExpandInfo& info = groupInfos[size_t(group - 1)];
    info.isExpand = !info.isExpand;
    ExpandBackground(info);
    // Groups above keep their places. Headers aren't refilled here, because only this group's
    // header changes, and the next line fills it.
    layOut(group - 1);
    callScripts(group - 1, nullptr, onFill);
}

void ExpandableView::toggle(int group, const std::function<void()>& reportToScripts) {
    auto isOpen = [this](int n) {
        return n >= 1 && size_t(n) <= groupInfos.size() && groupInfos[size_t(n - 1)].isExpand;
    };
    OnClickExpand(group);
    // Saved before the scripts are told, so they can show another list, which may reset it.
    int former = std::exchange(openedGroup, isOpen(group) ? group : -1);
    reportToScripts();
    // Opening group 3 while 1 is open closes 1. Clicking 3 again only closes 3, because `former`
    // is then the group itself. `isOpen` also covers -1 and groups that a shorter list no longer
    // has.
    if (former != group && isOpen(former)) OnClickExpand(former);
}

void ExpandableView::OnClickExpand(SceneObject* header) {
    if (!header) return;
    int group = numbersOf(*header).first + 1;
    toggle(group, [this, group, header = Ref<SceneObject>(header)] {
        bool isThere = size_t(group) <= groupInfos.size(); // the scripts may have shown a shorter list
        if (onHeaderClick) onHeaderClick(group, isThere && groupInfos[size_t(group - 1)].isExpand, header);
    });
}

// Does the same for a group number instead of a header, so scripts get no header object.
void ExpandableView::OnClickExpandSelectButton(int group) {
    toggle(group, [this, group] {
        if (onHeaderClick) onHeaderClick(group, true, nullptr);
    });
}

// --- pool of headers

SceneObject* ExpandableView::GetPoolsButtonObj() {
    // The copy is made at the first request, before the original is handed out and changed.
    if (!headerModel && m_ExpandButton) headerModel = unusedCopyOf(*m_ExpandButton);
    SceneObject* found = nullptr;
    // Pooled headers may have been destroyed meanwhile, so empty references are skipped.
    while (!found && !headerPool.empty()) {
        found = headerPool.back();
        headerPool.pop_back();
    }
    if (!found) {
        if (!headerModel) throw Error("the list {0} has no header to copy", object().name());
        found = &static_cast<Template&>(*headerModel).instantiate(world(), &contentRectTrans->object());
    }
    found->setParent(&contentRectTrans->object());
    found->setLocalScale(Vector3(1));
    found->setActive(true);
    return found;
}

void ExpandableView::SetPoolsButtonObj(SceneObject* header) {
    // `ClearCell` also passes the empty reference of a group that has no header.
    if (!header) return;
    headerPool.push_back(header);
    header->setActive(false);
}

}

DESCRIBE(Varnholt::UI::ExpandableView, Varnholt::UI::RecycleView) {
    FIELDS(m_ExpandButton, m_BackgroundMargin, m_IsExpand);
    // `Init` and `OnClickExpand` are overloaded, so the argument types must select the method for
    // each entry.
    method<Args<Self::FillGroup>::of(&Self::Init)>("Init");
    method<Args<Self::FillGroup, Self::FillGroup>::of(&Self::Init)>("Init");
    METHODS(InitOverride);
    method<Args<const std::string&>::of(&Self::ShowList)>("ShowList");
    METHODS(OnClickCell, OnClickExpandSelectButton);
    method<Args<SceneObject*>::of(&Self::OnClickExpand)>("OnClickExpand");
    method<Args<int>::of(&Self::OnClickExpand)>("OnClickExpand");
}
