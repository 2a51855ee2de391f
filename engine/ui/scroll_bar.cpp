#include "engine/ui/scroll_bar.h"

#include <cmath>

namespace engine {

float ScrollBar::value() const {
    return numberOfSteps > 1 ? float(roundEven(theValue * float(numberOfSteps - 1))) / float(numberOfSteps - 1)
                             : theValue;
}

void ScrollBar::set(float now, bool tell) {
    if (!std::isfinite(now)) return;
    float before = value();
    theValue = clamp01(now);
    if (before == value()) return;
    refresh();
    if (tell && reportsChanges()) onValueChanged.raise(value());
}

void ScrollBar::setSize(float size) {
    if (theSize == clamp01(size)) return;
    theSize = clamp01(size);
    refresh();
}

void ScrollBar::setDirection(SliderDirection direction) {
    theDirection = direction;
    refresh();
}

void ScrollBar::setHandleRect(Rectangle* rectangle) {
    handle = rectangle;
    refresh();
}

void ScrollBar::refresh() {
    if (!containerOf(handle)) return;
    float from = value() * (1 - theSize);
    if (isReversed(theDirection)) from = 1 - from - theSize;
    Vector2 min{0}, max{1};
    min[axisOf(theDirection)] = from;
    max[axisOf(theDirection)] = from + theSize;
    handle->driven |= Rectangle::Anchors;
    handle->setAnchors(min, max);
}

void ScrollBar::onEnable() {
    Selectable::onEnable();
    refresh();
}

// Scrolls page by page while the pointer is held beside the handle.
Routine ScrollBar::scrollPages(Ref<PointerEvent> pointer) {
    for (float wait = 0.4f; isPointerDown && pointer && containerOf(handle); wait = 0.1f) {
        int axis = axisOf(theDirection);
        auto place = positionAlong(*containerOf(handle), axis, *pointer);
        float from = handle->anchorMin()[axis], to = handle->anchorMax()[axis];
        if (!place || (*place >= from && *place <= to)) break;
        bool up = (*place > to) != isReversed(theDirection);
        setValue(value() + (up ? theSize : -theSize));
        co_await realSeconds(wait);
    }
}

void ScrollBar::OnPointerDown(PointerEvent& data) {
    if (!mayBePressed(data)) return;
    Selectable::OnPointerDown(data);
    if (paging) paging->stop(); // it may still wait since the last press
    if (containerOf(handle) && !takeHandle(data)) paging = start(scrollPages(data));
}

void ScrollBar::OnBeginDrag(PointerEvent& data) {
    // A hand's pointer sends presses only to objects that handle clicks, so a drag may begin without a press.
    if (mayBePressed(data) && !isPointerDown && containerOf(handle)) takeHandle(data);
}

bool ScrollBar::takeHandle(PointerEvent& data) { // false when the pointer is beside the handle
    int axis = axisOf(theDirection);
    grabbed = handle->size()[axis] / 2;
    auto point = pointOn(*handle, data.position, data.pressEventCamera());
    if (!point || !handle->rect().contains(*point)) return false;
    grabbed = (*point)[axis] + handle->size()[axis] * handle->pivot()[axis];
    return true;
}

void ScrollBar::OnDrag(PointerEvent& data) {
    Rectangle* area = mayBePressed(data) ? containerOf(handle) : nullptr;
    int axis = axisOf(theDirection);
    auto place = area ? positionAlong(*area, axis, data, grabbed) : std::nullopt;
    if (!place || theSize >= 1) return;
    float part = clamp01(*place / (1 - theSize));
    setValue(isReversed(theDirection) ? 1 - part : part);
}

void ScrollBar::OnMove(MoveEvent& data) {
    bool upright = data.moveDir == MoveDirection::Up || data.moveDir == MoveDirection::Down;
    if (!isActive() || !IsInteractable() || data.moveDir == MoveDirection::None ||
        upright != (axisOf(theDirection) == 1))
        return Selectable::OnMove(data);
    bool forwards =
        (data.moveDir == MoveDirection::Right || data.moveDir == MoveDirection::Up) != isReversed(theDirection);
    float step = numberOfSteps > 1 ? 1 / float(numberOfSteps - 1) : 0.1f;
    setValue(value() + (forwards ? step : -step));
}

}

DESCRIBE(engine::ScrollBar, engine::Selectable) {
    EVENTS(onValueChanged);
    property<&Self::handleRect, &Self::setHandleRect>("handleRect").isStored = true;
    property<&Self::direction, &Self::setDirection>("direction").isStored = true;
    property<&Self::size, &Self::setSize>("size").isStored = true;
    FIELDS(numberOfSteps);
    property<&Self::value, &Self::setValue>("value").isStored = true;
    METHODS(SetValueWithoutNotify);
}
