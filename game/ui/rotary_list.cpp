#include "game/ui/rotary_list.h"

#include "engine/scene/template.h"
#include "game/ui/pointer_call.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Varnholt {

void RotaryList::SetData(SceneObject* prefab, int count) {
    if (!prefab) return;
    auto clear = [this] {
        auto items = std::exchange(m_ListItemDataList, {});
        for (size_t i = items.size(); i-- > 0;) // the last child leaves a long row at once
            if (items[i]->go) items[i]->go->destroy();
    };
    clear();
    Vector2 size = prefab->getOrAdd<Rectangle>().size();
    m_DeltaValue = spacing + (rotaryType == RotaryType::Vertical ? size.y : size.x);
    m_TotalValue = m_DeltaValue * float(std::max(count, 0));
    Keep<Template> model = Template::of(*prefab);
    for (int i = 0; i < count; ++i) {
        auto item = make<ListItemData>();
        item->index = i;
        try {
            item->go = model->instantiate(world(), &object());
        } catch (...) { // more than there can be
            clear();
            throw;
        }
        item->targetValue = item->tempValue = m_DeltaValue * float(i);
        m_ListItemDataList.push_back(std::move(item));
    }
}
void RotaryList::SetList() {
    auto items = m_ListItemDataList; // a script may begin anew
    for (auto& item : items) guarded("an item of the list " + object().name(), [&] { OnSetItem(item); });
    UpdateItem(true);
}
void RotaryList::Dispose() {
    OnSetItem.clear();
    for (auto* callback : {&OnDragBegin, &OnDragging, &OnDragEnd}) callback->clear();
}

// --- the ring

float RotaryList::wrap(float value) const {
    if (m_TotalValue <= 0) return 0;
    return value < 0 ? m_TotalValue - std::fmod(-value, m_TotalValue) : std::fmod(value, m_TotalValue);
}
static bool isRatio(float ratio) {
    if (ratio >= 0 && ratio <= 1) return true;
    logError("比例值错误，比例值必须为[0-1]，ratio : {0}", ratio);
    return false;
}
// Out to one side, past the back to the other one, and in again.
float RotaryList::GetPos(float ratio) const {
    if (!isRatio(ratio)) return 0;
    return m_TotalValue * (ratio <= 0.25f ? ratio : ratio <= 0.75f ? 0.5f - ratio : ratio - 1);
}
float RotaryList::GetScale(float ratio) const {
    if (!isRatio(ratio)) return 0;
    return maxScale - 2 * (maxScale - minScale) * (ratio <= 0.5f ? ratio : 1 - ratio);
}

void RotaryList::UpdateItem(bool force) {
    if (m_ListItemDataList.empty() || m_TotalValue <= 0) return;
    int axis = rotaryType == RotaryType::Vertical ? 1 : 0;
    float way = force ? 1 : clamp01(t);
    std::vector<std::pair<float, SceneObject*>> byDepth;
    for (auto& item : m_ListItemDataList) {
        if (!item->go) continue;
        float ratio = item->targetValue / m_TotalValue, scale = GetScale(ratio);
        Vector3 target(0), present = item->go->localPosition();
        target[axis] = GetPos(ratio);
        bool hasArrived = std::abs(present[axis] - target[axis]) < 0.01f,
             isSized = std::abs(item->go->localScale().x - scale) < 0.01f;
        present.z = 0;
        item->go->setLocalPosition(hasArrived ? target : lerp(present, target, way));
        item->go->setLocalScale(isSized ? Vector3(scale) : lerp(item->go->localScale(), Vector3(scale), way));
        byDepth.emplace_back(scale, item->go);
    }
    std::stable_sort(byDepth.begin(), byDepth.end(), [](auto& a, auto& b) { return a.first < b.first; });
    for (size_t i = 0; i < byDepth.size(); ++i) // the front one is drawn last
        if (byDepth[i].second->siblingIndex() != int(i)) byDepth[i].second->setSiblingIndex(int(i));
}

bool RotaryList::has(int index) const {
    if (index >= 0 && size_t(index) < m_ListItemDataList.size()) return true;
    logError("下标超出范围,index : {0}", index);
    return false;
}
int RotaryList::GetCenterItemIndex() const {
    int found = 0;
    float least = m_TotalValue;
    for (auto& item : m_ListItemDataList) {
        float away = std::min(std::abs(item->targetValue), std::abs(item->targetValue - m_TotalValue));
        if (away < least) least = away, found = item->index;
    }
    return found;
}
RotaryList::ListItemData* RotaryList::GetListItemData(int index) const {
    return has(index) ? m_ListItemDataList[size_t(index)].get() : nullptr;
}

// One turn for the whole ring: items that looked for their slots by themselves could meet on one.
void RotaryList::rest(int front) {
    int count = int(m_ListItemDataList.size());
    for (auto& item : m_ListItemDataList)
        item->targetValue = item->tempValue = m_DeltaValue * float((item->index - front + count) % count);
}
// To the nearest slots; half-way to the ones before.
void RotaryList::settle() {
    int count = int(m_ListItemDataList.size());
    if (count == 0 || m_DeltaValue <= 0) return;
    int slot = int(std::ceil(m_ListItemDataList[0]->targetValue / m_DeltaValue - 0.5f));
    rest(((count - slot) % count + count) % count);
}
void RotaryList::MoveToIndex(int index, bool scroll) {
    if (!has(index)) return;
    rest(index);
    UpdateItem(!scroll);
}

// --- dragging

std::optional<float> RotaryList::pointAt(const PointerEvent& data) const {
    auto* area = object().get<Rectangle>();
    auto point = area ? pointOn(*area, data.position, data.pressEventCamera()) : std::nullopt;
    if (!point) return {};
    return rotaryType == RotaryType::Vertical ? point->y : point->x;
}
void RotaryList::OnBeginDrag(PointerEvent& data) {
    auto begin = isDraggable && !m_InDrag ? pointAt(data) : std::nullopt;
    if (!begin) return;
    m_InDrag = true;
    m_BeginPos = *begin;
    OnDragBegin(&data);
}
void RotaryList::OnDrag(PointerEvent& data) {
    auto now = isDraggable && m_InDrag ? pointAt(data) : std::nullopt;
    if (!now) return;
    for (auto& item : m_ListItemDataList) item->targetValue = wrap(*now - m_BeginPos + item->tempValue);
    OnDragging(&data);
}
void RotaryList::OnEndDrag(PointerEvent& data) { // also when dragging was switched off meanwhile
    if (!std::exchange(m_InDrag, false)) return;
    settle();
    OnDragEnd(&data);
}
void RotaryList::onDisable() { // nobody tells of the drag's end
    if (std::exchange(m_InDrag, false)) settle();
}

}

using namespace Varnholt;
DESCRIBE_ENUM(Varnholt::RotaryList::RotaryType, Horizontal, Vertical);
DESCRIBE(Varnholt::RotaryList::ListItemData, Object) {
    field<&Self::index>("index");
    field<&Self::go>("go");
    field<&Self::targetValue>("targetValue");
    field<&Self::tempValue>("tempValue");
}
DESCRIBE(Varnholt::RotaryList, Component) {
    field<&Self::rotaryType>("rotaryType");
    field<&Self::spacing>("spacing");
    field<&Self::maxScale>("maxScale");
    field<&Self::minScale>("minScale");
    field<&Self::t>("t");
    field<&Self::isDraggable>("isDraggable");
    event<&Self::OnSetItem>("OnSetItem");
    event<&Self::OnDragBegin>("OnDragBegin");
    event<&Self::OnDragging>("OnDragging");
    event<&Self::OnDragEnd>("OnDragEnd");
    property<&Self::CenterIndex>("CenterIndex");
    method<&Self::SetData>("SetData");
    method<&Self::SetList>("SetList");
    method<&Self::MoveToIndex>("MoveToIndex");
    method<&Self::GetCenterItemIndex>("GetCenterItemIndex");
    method<&Self::GetListItemData>("GetListItemData");
    method<&Self::Dispose>("Dispose");
    extension<&pointerCall<Self, &Self::OnBeginDrag>>("OnBeginDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnDrag>>("OnDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnEndDrag>>("OnEndDrag").defaults(nullptr);
}
