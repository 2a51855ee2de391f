#pragma once

#include "engine/ui/selectable.h"

namespace engine {

enum class SliderDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };
inline int axisOf(SliderDirection d) { return d >= SliderDirection::BottomToTop; }
inline bool isReversed(SliderDirection d) {
    return d == SliderDirection::RightToLeft || d == SliderDirection::TopToBottom;
}
// The space that a handle or a fill moves in: its parent's rectangle.
Rectangle* containerOf(const Ref<Rectangle>& part);
// Where a pointer is along a rectangle, 0 to 1, on the plane of that rectangle. `grabbed` is where it holds the handle.
std::optional<float> placeAlong(const Rectangle& area, int axis, PointerEvent& data, float grabbed = 0);

// A value between two ends, which a pointer drags and keys step. Whoever derives from it shows it.
class SliderBase : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;

    float value() const;
    void setValue(float value) { set(value, true); }
    void SetValueWithoutNotify(float value) { set(value, false); }
    float normalizedValue() const;
    void setNormalizedValue(float value);
    float minValue() const { return least; }
    void setMinValue(float value);
    float maxValue() const { return most; }
    void setMaxValue(float value);
    bool wholeNumbers() const { return isWhole; }
    void setWholeNumbers(bool whole);
    SliderDirection direction() const { return theDirection; }
    void setDirection(SliderDirection direction);
    Rectangle* fillRect() const { return fill; }
    void setFillRect(Rectangle* rectangle);
    Rectangle* handleRect() const { return handle; }
    void setHandleRect(Rectangle* rectangle);
    float stepSize() const { return isWhole ? 1 : (most - least) / 10; }

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerEvent& data) override;
    void OnMove(MoveEvent& data) override;
    // Along its own axis keys change the value instead of moving on.
    Selectable* FindSelectableOnLeft() override { return keeps(0) ? nullptr : Selectable::FindSelectableOnLeft(); }
    Selectable* FindSelectableOnRight() override { return keeps(0) ? nullptr : Selectable::FindSelectableOnRight(); }
    Selectable* FindSelectableOnUp() override { return keeps(1) ? nullptr : Selectable::FindSelectableOnUp(); }
    Selectable* FindSelectableOnDown() override { return keeps(1) ? nullptr : Selectable::FindSelectableOnDown(); }
    void onEnable() override;
    void onSizeChange() override { refresh(); }

protected:
    DESCRIBED;
    virtual void refresh() = 0; // shows the value
    SliderDirection theDirection = SliderDirection::LeftToRight;
    Ref<Rectangle> fill, handle;

private:
    bool keeps(int axis) const {
        return navigation.mode == Navigation::Mode::Automatic && axisOf(theDirection) == axis;
    }
    void set(float value, bool tell);
    void follow(PointerEvent& data);
    float least = 0, most = 1, theValue = 0;
    bool isWhole = false;
    Vector2 grabbed{0}; // where inside the handle
};

class Slider : public SliderBase {
    void refresh() override;
};

// Two handles on one line, from left to right. Its event gives the low value, the high one and which of them moved, 0
// or 1.
class RangeSlider : public Selectable, public PotentialDragHandler, public BeginDragHandler, public DragHandler {
public:
    Event<float, float, int> onValueChanged;

    float lowValue() const { return low; }
    float highValue() const { return high; }
    void setLowValue(float value) { set(0, value, true); }
    void setHighValue(float value) { set(1, value, true); }
    void SetValuesWithoutNotify(float low, float high);
    float minValue() const { return least; }
    void setMinValue(float value);
    float maxValue() const { return most; }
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
    float least = 0, most = 1, low = 0, high = 1;
    int held = 0;
};

}
