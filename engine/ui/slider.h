#pragma once

#include "engine/ui/selectable.h"

namespace engine {

enum class SliderDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };
inline int axisOf(SliderDirection d) { return d >= SliderDirection::BottomToTop; }
inline bool isReversed(SliderDirection d) {
    return d == SliderDirection::RightToLeft || d == SliderDirection::TopToBottom;
}
// The rectangle in which a handle or a fill moves: its parent.
Rectangle* containerOf(const Ref<Rectangle>& part);
// Position of a pointer along an axis of a rectangle, 0 to 1, projected onto its plane. `grabbed` is the distance from
// the handle's pivot to the point that the pointer holds.
std::optional<float> positionAlong(const Rectangle& area, int axis, PointerEvent& data, float grabbed = 0);

// A value between two limits that changes by dragging and by keys. Derived classes display it.
class SliderBase : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;

    float value() const;
    void setValue(float value) { set(value, true); }
    void SetValueWithoutNotify(float value) { set(value, false); }
    float normalizedValue() const;
    void setNormalizedValue(float value);
    float minValue() const { return minimum; }
    void setMinValue(float value);
    float maxValue() const { return maximum; }
    void setMaxValue(float value);
    bool wholeNumbers() const { return isWhole; }
    void setWholeNumbers(bool whole);
    SliderDirection direction() const { return theDirection; }
    void setDirection(SliderDirection direction);
    Rectangle* fillRect() const { return fill; }
    void setFillRect(Rectangle* rectangle);
    Rectangle* handleRect() const { return handle; }
    void setHandleRect(Rectangle* rectangle);
    float stepSize() const { return isWhole ? 1 : (maximum - minimum) / 10; }

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerEvent& data) override;
    void OnMove(MoveEvent& data) override;
    // Along the slider's axis, keys change the value instead of moving the selection.
    Selectable* FindSelectableOnLeft() override { return usesKeys(0) ? nullptr : Selectable::FindSelectableOnLeft(); }
    Selectable* FindSelectableOnRight() override { return usesKeys(0) ? nullptr : Selectable::FindSelectableOnRight(); }
    Selectable* FindSelectableOnUp() override { return usesKeys(1) ? nullptr : Selectable::FindSelectableOnUp(); }
    Selectable* FindSelectableOnDown() override { return usesKeys(1) ? nullptr : Selectable::FindSelectableOnDown(); }
    void onEnable() override;
    void onSizeChange() override { refresh(); }

protected:
    DESCRIBED;
    virtual void refresh() = 0; // displays the value
    SliderDirection theDirection = SliderDirection::LeftToRight;
    Ref<Rectangle> fill, handle;

private:
    bool usesKeys(int axis) const {
        return navigation.mode == Navigation::Mode::Automatic && axisOf(theDirection) == axis;
    }

    void set(float value, bool tell);
    void follow(PointerEvent& data);
    float minimum = 0, maximum = 1, theValue = 0;
    bool isWhole = false;
    Vector2 grabbed{0}; // the point of the handle that the pointer holds
};

// A slider with one handle.
class Slider : public SliderBase {
    void refresh() override;
};

// A slider with two handles, from left to right. `onValueChanged` passes the low value, the high value and the index of
// the moved handle, 0 or 1.
class RangeSlider : public Selectable, public PotentialDragHandler, public BeginDragHandler, public DragHandler {
public:
    Event<float, float, int> onValueChanged;

    float lowValue() const { return low; }
    float highValue() const { return high; }
    void setLowValue(float value) { set(0, value, true); }
    void setHighValue(float value) { set(1, value, true); }
    void SetValuesWithoutNotify(float low, float high);
    float minValue() const { return minimum; }
    void setMinValue(float value);
    float maxValue() const { return maximum; }
    void setMaxValue(float value);
    bool wholeNumbers = false;
    Ref<Rectangle> fillRect, lowHandleRect, highHandleRect;

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent& data) override;
    void onEnable() override;

private:
    DESCRIBED;
    void takeNearest(PointerEvent& data);
    void set(int which, float value, bool tell);
    void refresh();
    std::optional<float> valueAt(PointerEvent& data) const;
    float minimum = 0, maximum = 1, low = 0, high = 1;
    int heldHandle = 0;
};

}
