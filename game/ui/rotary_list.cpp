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
        auto items = std::exchange(itemList, {});
        for (size_t i = items.size(); i-- > 0;) // from the last one, because that is faster with many children
            if (items[i]->go) items[i]->go->destroy();
    };
    clear();
    Vector2 size = prefab->getOrAdd<Rectangle>().size();
    slotLength = spacing + (rotaryType == RotaryType::Vertical ? size.y : size.x);
    ringLength = slotLength * float(std::max(count, 0));
    Keep<Template> model = Template::of(*prefab);
    for (int i = 0; i < count; ++i) {
        auto item = make<ListItemData>();
        item->index = i;
        try {
            item->go = model->instantiate(world(), &object());
        } catch (...) { // over the limit: remove the ones already created
            clear();
            throw;
        }
        item->targetValue = item->tempValue = slotLength * float(i);
        itemList.push_back(std::move(item));
    }
}

void RotaryList::SetList() {
    auto items = itemList; // a copy, because a script may call `SetData`
    for (auto& item : items) guarded("an item of the list " + object().name(), [&] { OnSetItem(item); });
    UpdateItem(true);
}

void RotaryList::Dispose() {
    OnSetItem.clear();
    for (auto* callback : {&OnDragBegin, &OnDragging, &OnDragEnd}) callback->clear();
}

// --- the ring

float RotaryList::wrap(float value) const {
    if (ringLength <= 0) return 0;
    return value < 0 ? ringLength - std::fmod(-value, ringLength) : std::fmod(value, ringLength);
}

static bool isRatio(float ratio) {
    if (ratio >= 0 && ratio <= 1) return true;
    logError("比例值错误，比例值必须为[0-1]，ratio : {0}", ratio);
    return false;
}

// Converts a position on the ring, 0 to 1 from the front, to an offset from the middle. Items move out to one side,
// past the back to the other side, and in again.
float RotaryList::GetPos(float ratio) const {
    if (!isRatio(ratio)) return 0;
    return ringLength * (ratio <= 0.25f ? ratio : ratio <= 0.75f ? 0.5f - ratio : ratio - 1);
}

float RotaryList::GetScale(float ratio) const {
    if (!isRatio(ratio)) return 0;
    return maxScale - 2 * (maxScale - minScale) * (ratio <= 0.5f ? ratio : 1 - ratio);
}

void RotaryList::UpdateItem(bool force) {
    if (itemList.empty() || ringLength <= 0) return;
    int axis = rotaryType == RotaryType::Vertical ? 1 : 0;
    float fraction = force ? 1 : clamp01(t);
    std::vector<std::pair<float, SceneObject*>> byDepth;
    for (auto& item : itemList) {
        if (!item->go) continue;
        float ratio = item->targetValue / ringLength, scale = GetScale(ratio);
        Vector3 target(0), present = item->go->localPosition();
        target[axis] = GetPos(ratio);
        bool hasArrived = std::abs(present[axis] - target[axis]) < 0.01f,
             isSized = std::abs(item->go->localScale().x - scale) < 0.01f;
        present.z = 0;
        item->go->setLocalPosition(hasArrived ? target : lerp(present, target, fraction));
        item->go->setLocalScale(isSized ? Vector3(scale) : lerp(item->go->localScale(), Vector3(scale), fraction));
        byDepth.emplace_back(scale, item->go);
    }
    std::stable_sort(byDepth.begin(), byDepth.end(), [](auto& a, auto& b) { return a.first < b.first; });
    for (size_t i = 0; i < byDepth.size(); ++i) // the front one is drawn last
        if (byDepth[i].second->siblingIndex() != int(i)) byDepth[i].second->setSiblingIndex(int(i));
}

bool RotaryList::has(int index) const {
    if (index >= 0 && size_t(index) < itemList.size()) return true;
    logError("下标超出范围,index : {0}", index);
    return false;
}

int RotaryList::GetCenterItemIndex() const {
    int found = 0;
    float least = ringLength;
    for (auto& item : itemList) {
        float away = std::min(std::abs(item->targetValue), std::abs(item->targetValue - ringLength));
        if (away < least) least = away, found = item->index;
    }
    return found;
}

RotaryList::ListItemData* RotaryList::GetListItemData(int index) const {
    return has(index) ? itemList[size_t(index)].get() : nullptr;
}

// Turns the ring as a whole. If each item chose its nearest slot, two could choose the same one.
void RotaryList::bringToFront(int front) {
    int count = int(itemList.size());
    for (auto& item : itemList)
        item->targetValue = item->tempValue = slotLength * float((item->index - front + count) % count);
}

// Moves all items to their nearest slots. Half-way between two slots, the previous one counts as nearest.
void RotaryList::stopAtNearestSlots() {
    int count = int(itemList.size());
    if (count == 0 || slotLength <= 0) return;
    int slot = int(std::ceil(itemList[0]->targetValue / slotLength - 0.5f));
    bringToFront(((count - slot) % count + count) % count);
}

void RotaryList::MoveToIndex(int index, bool scroll) {
    if (!has(index)) return;
    bringToFront(index);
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
    auto begin = isDraggable && !isDragging ? pointAt(data) : std::nullopt;
    if (!begin) return;
    isDragging = true;
    heldBy = data.pointerId;
    dragStart = *begin;
    OnDragBegin(&data);
}

void RotaryList::OnDrag(PointerEvent& data) {
    auto now = isDraggable && isDragging && data.pointerId == heldBy ? pointAt(data) : std::nullopt;
    if (!now) return;
    for (auto& item : itemList) item->targetValue = wrap(*now - dragStart + item->tempValue);
    OnDragging(&data);
}

void RotaryList::OnEndDrag(PointerEvent& data) { // even if dragging was disabled during the drag
    // A script's call without an event ends any pointer's drag.
    bool isOther = data.pointerDrag && data.pointerId != heldBy;
    if (isOther || !std::exchange(isDragging, false)) return;
    stopAtNearestSlots();
    OnDragEnd(&data);
}

void RotaryList::onDisable() { // a disabled list isn't notified when the drag ends
    if (std::exchange(isDragging, false)) stopAtNearestSlots();
}

}

using namespace Varnholt;
DESCRIBE_ENUM(Varnholt::RotaryList::RotaryType, Horizontal, Vertical);
DESCRIBE(Varnholt::RotaryList::ListItemData, Object) { FIELDS(index, go, targetValue, tempValue); }

DESCRIBE(Varnholt::RotaryList, Component) {
    FIELDS(rotaryType, spacing, maxScale, minScale, t, isDraggable);
    EVENTS(OnSetItem, OnDragBegin, OnDragging, OnDragEnd);
    PROPERTIES(CenterIndex);
    METHODS(SetData, SetList, MoveToIndex, GetCenterItemIndex, GetListItemData, Dispose);
    extension<&pointerCall<Self, &Self::OnBeginDrag>>("OnBeginDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnDrag>>("OnDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnEndDrag>>("OnEndDrag").defaults(nullptr);
}
