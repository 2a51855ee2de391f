#pragma once

#include "game/ui/drag_handle.h"

// The handle of the keyboard in the world. It follows the pointer's ray at the distance at which it was grabbed.
class UIKeyBoardMove : public DragHandle {
public:
    UIKeyBoardMove() : DragHandle(0.5f) {}
    void OnPointerDown(engine::PointerEvent&) override;
    void OnPointerUp(engine::PointerEvent&) override { release(); }
    void OnBeginDrag(engine::PointerEvent& data) override;
    void OnDrag(engine::PointerEvent& data) override;
    void OnEndDrag(engine::PointerEvent&) override { release(); }

private:
    engine::Vector3 targetOf(const engine::PointerEvent& data);
    bool leadsBack(float angle, const engine::Vector3* onScreen);

    // The pointer of the dragging hand, and the cursor on its ray.
    engine::Ref<engine::SceneObject> originTransform, dotTransform;
    float indexDistance = 0;
    engine::Vector3 lastTarget{0}; // target on the ray in the last drag event
};
