#pragma once

#include "game/states/object_state_manager.h"
#include "game/ui/drag_handle.h"

// The handle of the main panel: drags it around the player's head, within the band and within reach.
class UIMove : public DragHandle {
public:
    UIMove() : DragHandle(0.2f) {}
    engine::Ref<engine::SceneObject> DragRoot;   // the panel: "RootOffset" below the root of all panels
    engine::Ref<engine::SceneObject> UIRoot;     // "Boot/UIRoot"
    engine::Ref<engine::SceneObject> dragObject; // a point on the pointer's ray that the handle follows
    int smoothGroupSize = 5;                     // the panel glides to the mean of its last places
    float defaultDistance = 1;                   // metres from the head after a recentring
    float maxDistance = 4;
    engine::Ref<Varnholt::ObjectStateManager::ObjectStateManager> objectStateManager; // "OnDrag" and "Normal"

    void SetCurDir(); // recentres the panel in the next frame

    void OnPointerEnter(engine::PointerEvent& data) override;
    void OnPointerExit(engine::PointerEvent& data) override;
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
    void takePanel();
    void settle();
    engine::Routine recenter();

    engine::Keep<engine::PointerEvent> pointer; // the one that holds it
    float DragCasterDistance = 0;
    engine::Vector3 grasp{0}; // from the handle's middle to where a mouse or a finger has it
    bool isdrag = false, isenter = false, isdown = false;
    bool movesPanel = false; // only the handle that was dragged last does
    std::vector<engine::Vector3> dragSmoothPositionList;
    engine::Vector3 dragSmoothPosition{0}; // where the panel goes, in the space of its parent
};
