#pragma once

#include "engine/ui/slider.h"

namespace engine {

// A bar with a handle that shows and changes a scroll position.
class ScrollBar : public Selectable, public PotentialDragHandler, public BeginDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;
    int numberOfSteps = 0; // 0 or 1: continuous

    float value() const;
    void setValue(float value) { set(value, true); }
    void SetValueWithoutNotify(float value) { set(value, false); }
    float size() const { return theSize; } // length of the handle as a fraction of the bar, 0 to 1
    void setSize(float size);
    SliderDirection direction() const { return theDirection; }
    void setDirection(SliderDirection direction);
    Rectangle* handleRect() const { return handle; }
    void setHandleRect(Rectangle* rectangle);

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent& data) override;
    void OnMove(MoveEvent& data) override;
    void onEnable() override;

private:
    DESCRIBED;
    bool takeHandle(PointerEvent& data);
    void set(float value, bool tell);
    Routine scrollPages(Ref<PointerEvent> pointer);
    void refresh();
    float theValue = 0, theSize = 0.2f;
    SliderDirection theDirection = SliderDirection::LeftToRight;
    Ref<Rectangle> handle;
    float grabbed = 0; // distance of the pointer from the handle's start
    RoutineHandle paging;
};

}
