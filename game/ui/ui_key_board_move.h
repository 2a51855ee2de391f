#pragma once

#include "game/ui/drag_handle.h"

// The handle of the keyboard in the world: it moves along with the pointer's ray, as far away as it was taken.
class UIKeyBoardMove : public DragHandle {
public:
    UIKeyBoardMove() : DragHandle(0.5f) {}
    void OnPointerEnter(engine::PointerEvent&) override { lightUp(idle, hovered); }
    void OnPointerExit(engine::PointerEvent&) override { lightUp(hovered, idle); }
    void OnPointerDown(engine::PointerEvent&) override { lightUp(hovered, held); }
    void OnPointerUp(engine::PointerEvent&) override { lightUp(held, hovered); }
    void OnBeginDrag(engine::PointerEvent& data) override;
    void OnDrag(engine::PointerEvent& data) override;
    void OnEndDrag(engine::PointerEvent&) override { lightUp(held, hovered); }

private:
    void lightUp(float from, float to) {
        if (showbg) fade(from, to);
    }
    engine::Vector3 aimedAt(const engine::PointerEvent& data);
    bool leadsBack(float angle, const engine::Vector3* onScreen);

    engine::Ref<engine::SceneObject> originTransform, dotTransform; // of the hand that drags, and the mark on its ray
    float indexDistance = 0;
    engine::Vector3 normal{0}; // where the ray was in the last drag event
};
