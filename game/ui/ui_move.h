#pragma once

#include "game/states/object_state_manager.h"
#include "game/ui/drag_handle.h"

// The handle of the main panel. It moves the panel around the player's head, within the height limits and
// `maxDistance`.
class UIMove : public DragHandle {
public:
    UIMove() : DragHandle(0.2f) {}
    engine::Ref<engine::SceneObject> DragRoot;   // the panel, "RootOffset" below `UIRoot`
    engine::Ref<engine::SceneObject> UIRoot;     // the root of all panels, "Boot/UIRoot"
    engine::Ref<engine::SceneObject> dragObject; // a point on the pointer's ray that the handle follows
    int smoothGroupSize = 5;   // the panel moves to the mean of its last `smoothGroupSize` + 1 target positions
    float defaultDistance = 1; // metres from the head after recentring
    float maxDistance = 4;
    // Has the states "OnDrag" and "Normal".
    engine::Ref<Varnholt::ObjectStateManager::ObjectStateManager> objectStateManager;

    void SetCurDir(); // recentres the panel in the next frame

    void OnPointerDown(engine::PointerEvent& data) override;
    void OnPointerUp(engine::PointerEvent& data) override;
    void OnBeginDrag(engine::PointerEvent& data) override;
    void OnDrag(engine::PointerEvent&) override {}
    void OnEndDrag(engine::PointerEvent& data) override;

    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFrame() override;
    void onBeforeRender() override;

private:
    engine::SceneObject* panel();
    engine::SceneObject* head();
    void enterState(const char* state);
    void takeOverPanel();
    void stopMovement();
    engine::Routine recenter();

    engine::Keep<engine::PointerEvent> pointer; // the pointer that holds the handle
    float DragCasterDistance = 0;
    engine::Vector3 grasp{0}; // offset from the handle's centre to the point that a mouse or a finger holds
    bool isdrag = false;
    bool movesPanel = false; // true only for the handle that was dragged last
    std::vector<engine::Vector3> dragSmoothPositionList;
    engine::Vector3 dragSmoothPosition{0}; // target position of the panel, in its parent's space
};
