#include "engine/ui/slider.h"

#include <cmath>

namespace engine {

Rectangle* containerOf(const Ref<Rectangle>& part) { return part ? part->parent() : nullptr; }

std::optional<float> positionAlong(const Rectangle& area, int axis, PointerEvent& data, float grabbed) {
    auto point = pointOn(area, data.position, data.pressEventCamera());
    float length = area.size()[axis];
    if (!point || length <= 0) return {};
    return clamp01(((*point)[axis] - grabbed) / length + area.pivot()[axis]);
}

// Anchors a part between two positions in its container, 0 to 1.
static void span(Rectangle& part, int axis, float from, float to) {
    Vector2 min{0}, max{1};
    min[axis] = from;
    max[axis] = to;
    part.driven |= Rectangle::Anchors;
    part.setAnchors(min, max);
}

// --- one value

float SliderBase::value() const { return isWhole ? float(roundEven(theValue)) : theValue; }
float SliderBase::normalizedValue() const {
    return nearlyEqual(minimum, maximum) ? 0 : inverseLerp(minimum, maximum, value());
}
void SliderBase::setNormalizedValue(float value) { setValue(lerp(minimum, maximum, value)); }

void SliderBase::set(float input, bool tell) {
    if (!std::isfinite(input)) return;
    // While the slider is being loaded, its value may be set before its limits.
    float now = reportsChanges() ? std::max(std::min(input, maximum), minimum) : input;
    if (isWhole) now = float(roundEven(now));
    if (theValue == now) return;
    theValue = now;
    refresh();
    if (tell && reportsChanges()) onValueChanged.raise(now);
}

void SliderBase::setMinValue(float value) {
    minimum = value;
    set(theValue, true);
    refresh();
}

void SliderBase::setMaxValue(float value) {
    maximum = value;
    set(theValue, true);
    refresh();
}

void SliderBase::setWholeNumbers(bool whole) {
    isWhole = whole;
    set(theValue, true);
    refresh();
}

void SliderBase::setDirection(SliderDirection direction) {
    theDirection = direction;
    refresh();
}

void SliderBase::setFillRect(Rectangle* rectangle) {
    fill = rectangle;
    refresh();
}

void SliderBase::setHandleRect(Rectangle* rectangle) {
    handle = rectangle;
    refresh();
}

void Slider::refresh() {
    int axis = axisOf(theDirection);
    float part = normalizedValue(), place = isReversed(theDirection) ? 1 - part : part;
    if (fill && &fill->object() != &object()) {
        auto* image = fill->object().get<Image>();
        if (image && image->type() == Image::Type::Filled) image->setFillAmount(part);
        else if (isReversed(theDirection)) span(*fill, axis, place, 1);
        else span(*fill, axis, 0, place);
    }
    if (handle && &handle->object() != &object()) span(*handle, axis, place, place);
}

void SliderBase::onEnable() {
    Selectable::onEnable();
    set(theValue, false);
    refresh();
}

void SliderBase::OnPointerDown(PointerEvent& data) {
    if (!mayBePressed(data)) return;
    Selectable::OnPointerDown(data);
    grabbed = Vector2(0);
    if (containerOf(handle) && isOver(*handle, data.position, data.enterEventCamera()))
        grabbed = pointOn(*handle, data.position, data.pressEventCamera()).value_or(Vector2(0));
    else follow(data);
}

void SliderBase::OnDrag(PointerEvent& data) {
    if (mayBePressed(data)) follow(data);
}

void SliderBase::follow(PointerEvent& data) {
    Rectangle* area = containerOf(handle) ? containerOf(handle) : containerOf(fill);
    int axis = axisOf(theDirection);
    auto place = area ? positionAlong(*area, axis, data, grabbed[axis]) : std::nullopt;
    if (place) setNormalizedValue(isReversed(theDirection) ? 1 - *place : *place);
}

void SliderBase::OnMove(MoveEvent& data) {
    bool upright = data.moveDir == MoveDirection::Up || data.moveDir == MoveDirection::Down;
    if (!isActive() || !IsInteractable() || data.moveDir == MoveDirection::None ||
        upright != (axisOf(theDirection) == 1))
        return Selectable::OnMove(data);
    bool forwards = data.moveDir == MoveDirection::Right || data.moveDir == MoveDirection::Up;
    Selectable* next = upright ? (forwards ? FindSelectableOnUp() : FindSelectableOnDown())
                               : (forwards ? FindSelectableOnRight() : FindSelectableOnLeft());
    if (next) return Selectable::OnMove(data);
    setValue(value() + (forwards != isReversed(theDirection) ? stepSize() : -stepSize()));
}

// --- two values

void RangeSlider::set(int which, float input, bool tell) {
    if (!std::isfinite(input)) return;
    if (!reportsChanges()) { // while loading, the values may be set before their limits
        (which == 0 ? low : high) = input;
        return;
    }
    float now = std::max(std::min(input, maximum), minimum);
    if (wholeNumbers) now = float(roundEven(now));
    now = which == 0 ? std::min(now, high) : std::max(now, low); // the handles never pass each other
    float& value = which == 0 ? low : high;
    if (value == now) return;
    value = now;
    refresh();
    if (tell && reportsChanges()) onValueChanged.raise(low, high, which);
}

void RangeSlider::SetValuesWithoutNotify(float from, float to) {
    low = std::max(std::min(from, maximum), minimum);
    high = std::max(std::min(to, maximum), low);
    refresh();
}

void RangeSlider::setMinValue(float value) {
    minimum = value;
    set(1, high, true);
    set(0, low, true);
    refresh();
}

void RangeSlider::setMaxValue(float value) {
    maximum = value;
    set(0, low, true);
    set(1, high, true);
    refresh();
}

void RangeSlider::refresh() {
    float from = nearlyEqual(minimum, maximum) ? 0 : inverseLerp(minimum, maximum, low),
          to = nearlyEqual(minimum, maximum) ? 0 : inverseLerp(minimum, maximum, high);
    if (fillRect) span(*fillRect, 0, from, to);
    if (lowHandleRect) span(*lowHandleRect, 0, from, from);
    if (highHandleRect) span(*highHandleRect, 0, to, to);
}

void RangeSlider::onEnable() {
    Selectable::onEnable();
    SetValuesWithoutNotify(low, high);
}

std::optional<float> RangeSlider::valueAt(PointerEvent& data) const {
    Rectangle* area = containerOf(lowHandleRect) ? containerOf(lowHandleRect) : containerOf(fillRect);
    auto place = area ? positionAlong(*area, 0, data) : std::nullopt;
    if (place) return lerp(minimum, maximum, *place);
    return {};
}

void RangeSlider::OnPointerDown(PointerEvent& data) {
    if (!mayBePressed(data)) return;
    Selectable::OnPointerDown(data);
    takeNearest(data);
}

void RangeSlider::OnBeginDrag(PointerEvent& data) {
    // A hand's pointer sends presses only to objects that handle clicks, so a drag may begin without a press.
    if (mayBePressed(data) && !isPointerDown) takeNearest(data);
}

void RangeSlider::takeNearest(PointerEvent& data) {
    auto value = valueAt(data);
    if (!value) return;
    float toLow = std::abs(*value - low), toHigh = std::abs(*value - high);
    heldHandle = toLow == toHigh ? *value > high : toHigh < toLow; // index of the nearer handle
    set(heldHandle, *value, true);
}

void RangeSlider::OnDrag(PointerEvent& data) {
    if (auto value = mayBePressed(data) ? valueAt(data) : std::nullopt) set(heldHandle, *value, true);
}

}

DESCRIBE_ENUM(engine::SliderDirection, LeftToRight, RightToLeft, BottomToTop, TopToBottom);
DESCRIBE(engine::SliderBase, engine::Selectable) {
    EVENTS(onValueChanged);
    property<&Self::fillRect, &Self::setFillRect>("fillRect").isStored = true;
    property<&Self::handleRect, &Self::setHandleRect>("handleRect").isStored = true;
    property<&Self::direction, &Self::setDirection>("direction").isStored = true;
    property<&Self::minValue, &Self::setMinValue>("minValue").isStored = true;
    property<&Self::maxValue, &Self::setMaxValue>("maxValue").isStored = true;
    property<&Self::wholeNumbers, &Self::setWholeNumbers>("wholeNumbers").isStored = true;
    property<&Self::value, &Self::setValue>("value").isStored = true;
    property<&Self::normalizedValue, &Self::setNormalizedValue>("normalizedValue");
    METHODS(SetValueWithoutNotify);
}

DESCRIBE(engine::Slider, engine::SliderBase) {}
DESCRIBE(engine::RangeSlider, engine::Selectable) {
    EVENTS(onValueChanged);
    FIELDS(fillRect, lowHandleRect, highHandleRect, wholeNumbers);
    property<&Self::minValue, &Self::setMinValue>("minValue").isStored = true;
    property<&Self::maxValue, &Self::setMaxValue>("maxValue").isStored = true;
    property<&Self::highValue, &Self::setHighValue>("highValue").isStored = true;
    property<&Self::lowValue, &Self::setLowValue>("lowValue").isStored = true;
    METHODS(SetValuesWithoutNotify);
}
