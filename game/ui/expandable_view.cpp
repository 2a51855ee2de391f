#include "game/ui/expandable_view.h"

#include "engine/scene/template.h"
#include "engine/ui/button.h"

#include <algorithm>

using namespace engine;

namespace Varnholt::UI {

// "2-0": the first cell of the third group; "2": its header.
static std::pair<int, int> numbersOf(const SceneObject& thing) {
    auto parts = split(thing.name(), '-');
    double group = 0, cell = -1;
    bool areNumbers = parseNumber(parts[0], group) && (parts.size() == 1 || parseNumber(parts[1], cell));
    if (!areNumbers || parts.size() > 2) throw Error("{0} is the name of no header and of no cell", thing.name());
    return {int(group), int(cell)};
}

// --- set-up

void ExpandableView::Init(FillGroup func) { Init(std::move(func), FillGroup()); }
void ExpandableView::InitOverride(FillGroup func, FillGroup click, Header header) {
    DisposeAll();
    FuncOnButtonClickCallBack = std::move(header);
    Init(std::move(func), std::move(click));
}
void ExpandableView::Init(FillGroup func, FillGroup click) {
    bool isFirst = !isInit;
    RecycleView::Init(Fill(), Fill());
    m_FuncCallBackFunc = std::move(func);
    m_FuncOnClickCallBack = std::move(click);
    if (!isFirst) return;
    if (!m_ExpandButton) m_ExpandButton = contentRectTrans->object().child("Button");
    if (!m_ExpandButton) return;
    auto& shape = m_ExpandButton->getOrAdd<Rectangle>();
    m_ExpandButtonX = shape.anchoredPosition().x;
    m_ExpandButtonY = shape.anchoredPosition().y;
    m_ExpandButtonWidth = shape.size().x;
    m_ExpandButtonHeight = shape.size().y;
    if (SceneObject* background = m_ExpandButton->child("background"))
        m_BackgroundOriginSize = background->getOrAdd<Rectangle>().sizeDelta();
    headerModel = Template::of(*m_ExpandButton);
    SetPoolsButtonObj(m_ExpandButton);
}

// --- where things lie: after `linesBefore` lines of cells in the open groups before

Vector3 ExpandableView::headerPlace(int group, int linesBefore) const {
    float along = headerLength() * float(group) + squareSpacing * float(group + 1) +
                  (squareSpacing + cellLength()) * float(linesBefore);
    return isVertical() ? Vector3(m_ExpandButtonX, -along, 0) : Vector3(along, m_ExpandButtonY, 0);
}
Vector3 ExpandableView::cellPlace(int group, int item, int linesBefore) const {
    float line = float(item / side()), beside = float(item % side());
    float along = cellLength() * line + squareSpacing * (line + 1) +
                  (headerLength() + squareSpacing) * float(group + 1) +
                  (squareSpacing + cellLength()) * float(linesBefore);
    return isVertical() ? Vector3((cellW + squareSpacing) * beside, -along, 0)
                        : Vector3(along, -(cellH + squareSpacing) * beside, 0);
}

// All from this group on, and the length of the whole. Scripts hear of a group's cells, then of its header.
void ExpandableView::layOut(int from, bool tellsHeaders) {
    int before = 0, change = ++changes;
    for (int d = 0; d < int(m_ExpandInfos.size()); ++d) {
        ExpandInfo& info = m_ExpandInfos[size_t(d)];
        if (d >= from) {
            if (info.button) place(*info.button, headerPlace(d, before));
            for (int j = 0; info.isExpand && j < info.cellCount; ++j)
                info.cellInfos[size_t(j)].pos = cellPlace(d, j, before);
        }
        if (info.isExpand) before += linesOf(info.cellCount);
    }
    setLength((squareSpacing + headerLength()) * float(m_ExpandInfos.size()) +
              (squareSpacing + cellLength()) * float(before));
    for (int d = from; d < int(m_ExpandInfos.size()) && change == changes; ++d) {
        for (CellInfo& info : m_ExpandInfos[size_t(d)].cellInfos)
            if (info.obj) place(*info.obj, info.pos);
        showCells(d);
        if (tellsHeaders && change == changes) tell(d, nullptr, m_FuncCallBackFunc);
    }
}

// Gives the cells in view their objects, and takes back all others.
void ExpandableView::showCells(int group) {
    ExpandInfo& info = m_ExpandInfos[size_t(group)];
    Range now = info.isExpand ? inView(info.cellInfos) : Range{}, had = std::exchange(info.shown, now);
    takeBack(info.cellInfos, had, now);
    for (int j = now.from, change = changes; j < now.end && change == changes; ++j) {
        CellInfo& cellInfo = m_ExpandInfos[size_t(group)].cellInfos[size_t(j)];
        if (cellInfo.obj) continue;
        cellInfo.obj = GetPoolsObj();
        cellInfo.obj->setName(format("{0}-{1}", group, j));
        place(*cellInfo.obj, cellInfo.pos);
        listenOnce(*cellInfo.obj, [this](SceneObject* clicked) { OnClickCell(clicked); });
        tell(group, cellInfo.obj, m_FuncCallBackFunc);
    }
}
void ExpandableView::ScrollRectListener(Vector2) {
    for (int d = 0, change = ++changes; d < int(m_ExpandInfos.size()) && change == changes; ++d)
        if (m_ExpandInfos[size_t(d)].isExpand) showCells(d);
}
void ExpandableView::ExpandBackground(const ExpandInfo& info) {
    SceneObject* background = info.button ? info.button->child("background") : nullptr;
    if (!background) return;
    Vector2 size = m_BackgroundOriginSize;
    if (info.isExpand && (!isVertical() || info.size > 3)) size[axis()] += info.size + m_BackgroundMargin;
    background->getOrAdd<Rectangle>().setSizeDelta(size);
}

// --- showing

void ExpandableView::ClearCell() {
    for (ExpandInfo& info : m_ExpandInfos) {
        SetPoolsButtonObj(std::exchange(info.button, nullptr));
        takeBack(info.cellInfos, std::exchange(info.shown, {}), {});
    }
}
void ExpandableView::ShowList(const std::string& counts) {
    if (!isInit) throw Error("the list {0} has not been set up", object().name());
    std::vector<int> sizes;
    double all = 0;
    for (auto& part : split(counts, '|')) {
        double count = 0;
        if (!parseNumber(part, count) || !(count >= 0))
            throw Error("\"{0}\" is no number of cells, in \"{1}\"", part, counts);
        if ((all += count) > mostItems)
            throw Error("the list {0} takes at most {1} items, not \"{2}\"", object().name(), mostItems, counts);
        sizes.push_back(int(count));
    }
    ClearCell();
    if (sizes.size() != m_ExpandInfos.size()) {
        m_ExpandInfos.assign(sizes.size(), {});
        for (ExpandInfo& info : m_ExpandInfos) info.isExpand = m_IsExpand;
        last_num = -1;
    }
    for (int d = 0; d < int(sizes.size()); ++d) {
        ExpandInfo& info = m_ExpandInfos[size_t(d)];
        info.button = GetPoolsButtonObj();
        info.button->setName(std::to_string(d));
        info.button->setSiblingIndex(0); // below the cells
        listenOnce(*info.button, [this](SceneObject* clicked) { OnClickExpand(clicked); });
        info.cellCount = sizes[size_t(d)];
        info.cellInfos.assign(size_t(info.cellCount), {});
        info.size = (cellLength() + squareSpacing) * float(linesOf(info.cellCount));
        ExpandBackground(info);
    }
    layOut(0, true);
    if (!std::exchange(isInited, true) && !m_ExpandInfos.empty()) OnClickExpand(m_ExpandInfos[0].button);
}

// The scripts' own failure is logged, and the next cell has its turn.
void ExpandableView::tell(int group, SceneObject* item, const FillGroup& to) {
    Ref<SceneObject> header = m_ExpandInfos[size_t(group)].button;
    if (!header || !to) return;
    int number = item ? numbersOf(*item).second + 1 : -1;
    guarded("a cell of the list " + object().name(), [&] { to(header, item, group + 1, number); });
}

// --- clicks

template <class Call> void ExpandableView::listenOnce(SceneObject& thing, Call call) {
    auto* button = thing.get<Button>();
    if (!button || std::find(m_IsAddedListener.begin(), m_IsAddedListener.end(), &thing) != m_IsAddedListener.end())
        return;
    std::erase_if(m_IsAddedListener, [](auto& known) { return !known; });
    m_IsAddedListener.push_back(thing);
    button->onClick.add(*this, [call, clicked = Ref<SceneObject>(thing)] {
        if (clicked) call(clicked);
    });
}
void ExpandableView::OnClickCell(SceneObject* clicked) {
    if (!clicked) return;
    int group = numbersOf(*clicked).first;
    if (group < 0 || size_t(group) >= m_ExpandInfos.size()) throw Error("{0} is no cell of this list", clicked->name());
    tell(group, clicked, m_FuncOnClickCallBack);
}

void ExpandableView::OnClickExpand(int group) {
    if (group < 1 || size_t(group) > m_ExpandInfos.size())
        throw Error("there is no group {0} among {1}", group, m_ExpandInfos.size());
    ExpandInfo& info = m_ExpandInfos[size_t(group - 1)];
    info.isExpand = !info.isExpand;
    ExpandBackground(info);
    layOut(group - 1);
    tell(group - 1, nullptr, m_FuncCallBackFunc);
}
void ExpandableView::toggle(int group, const std::function<void()>& tellScripts) {
    auto isOpen = [this](int n) {
        return n >= 1 && size_t(n) <= m_ExpandInfos.size() && m_ExpandInfos[size_t(n - 1)].isExpand;
    };
    OnClickExpand(group);
    int former = std::exchange(last_num, isOpen(group) ? group : -1);
    tellScripts();
    if (former != group && isOpen(former)) OnClickExpand(former);
}
void ExpandableView::OnClickExpand(SceneObject* header) {
    if (!header) return;
    int group = numbersOf(*header).first + 1;
    toggle(group, [this, group, header = Ref<SceneObject>(header)] {
        bool isThere = size_t(group) <= m_ExpandInfos.size(); // the scripts may have shown another list meanwhile
        if (FuncOnButtonClickCallBack)
            FuncOnButtonClickCallBack(group, isThere && m_ExpandInfos[size_t(group - 1)].isExpand, header);
    });
}
void ExpandableView::OnClickExpandSelectButton(int group) {
    toggle(group, [this, group] {
        if (FuncOnButtonClickCallBack) FuncOnButtonClickCallBack(group, true, nullptr);
    });
}

// --- headers that wait

SceneObject* ExpandableView::GetPoolsButtonObj() {
    SceneObject* found = nullptr;
    while (!found && !buttonPoolsObj.empty()) {
        found = buttonPoolsObj.back();
        buttonPoolsObj.pop_back();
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
    if (!header) return;
    buttonPoolsObj.push_back(header);
    header->setActive(false);
}

}

DESCRIBE(Varnholt::UI::ExpandableView, Varnholt::UI::RecycleView) {
    field<&Self::m_ExpandButton>("m_ExpandButton");
    field<&Self::m_BackgroundMargin>("m_BackgroundMargin");
    field<&Self::m_IsExpand>("m_IsExpand");
    method<Args<Self::FillGroup>::of(&Self::Init)>("Init");
    method<Args<Self::FillGroup, Self::FillGroup>::of(&Self::Init)>("Init");
    method<&Self::InitOverride>("InitOverride");
    method<Args<const std::string&>::of(&Self::ShowList)>("ShowList");
    method<&Self::OnClickCell>("OnClickCell");
    method<&Self::OnClickExpandSelectButton>("OnClickExpandSelectButton");
    method<Args<SceneObject*>::of(&Self::OnClickExpand)>("OnClickExpand");
    method<Args<int>::of(&Self::OnClickExpand)>("OnClickExpand");
}
