#pragma once

#include "engine/graphics/camera.h"
#include "engine/input/action.h"
#include "engine/ui/event_system.h"
#include "game/controls/controller_bindings.h"
#include "game/controls/hand_visualizer.h"

namespace engine {
class Canvas;
class ScrollView;
}

// On an element that stays pressed until the trigger is let go, wherever the pointer's ray has gone.
class LongPointerPress : public engine::Component {};

namespace Hestan {

// A ray from one hand points at panels; a trigger presses, and the other hand's trigger brings the pointer over there.
// Panels see it through a narrow camera that looks along the ray, so its place on that camera's screen never changes.
// Down, begin-drag, drag in each frame, click, up, end-drag; the press target follows the ray.
class VRUISystem : public engine::InputModule {
public:
    using Transform = engine::SceneObject;
    static VRUISystem& Instance(); // never none: it joins the event system where the scene has no such module

    ControllerHand SelectedHand = ControllerHand::Right;
    engine::Ref<Transform> LeftPointerTransform, RightPointerTransform;
    std::vector<ControllerBinding> ControllerInput{ControllerBinding::RightTrigger,
                                                   ControllerBinding::LeftTrigger}; // any presses
    engine::Keep<engine::InputAction> UIInputAction;                                // presses at exactly 1
    HandTrackingCondition handTrackingCondition;
    bool AddPhysicsRaycaster = false; // colliders take the pointer too, on the layers of both masks
    uint32_t PhysicsRaycasterEventMask = 0, RayCastMaskLayer = 0;
    bool ShowRaycastWhenHitMaskLayer = false;
    bool RightThumbstickScroll = true;
    bool IsInputDown = false; // for the scripts
    engine::Ref<engine::SceneObject> PressingObject, DraggingObject, ReleasingObject;

    engine::PointerEvent* EventData();
    engine::Camera* CameraCaster();
    bool allowInput();
    void setAllowInput(bool allow);
    void ContextMenu_AllowInput();
    bool enterUi = false;                       // the ray rests on layer 5 or 10
    engine::Ref<engine::ScrollView> scrollView; // that `isEnterScrollView` found

    void SetGrabed(bool grabed);
    void SetGraphicLevel(int level);
    engine::Vector3 GetCasterDirection();
    float GetCasterDistance();
    bool isEnterScrollView();
    void SetUIPointerColor(const engine::Color& color);
    void HandTrackingProcess();
    void DoProcess();
    void Process() override;

    virtual void InitEventSystem();
    virtual bool InputReady();
    virtual bool CameraCasterReady();
    virtual void PressDown();
    virtual void Press();
    virtual void Release();
    virtual void ClearAll();
    virtual void SetPressingObject(engine::SceneObject* target, bool isRelease);
    virtual void SetDraggingObject(engine::SceneObject* target, bool isRelease);
    virtual void SetReleasingObject(engine::SceneObject* target);
    virtual void AssignCameraToAllCanvases(engine::Camera* camera);
    virtual void AddCanvas(engine::Canvas* canvas);
    virtual void AddCanvasToCamera(engine::Canvas* canvas, engine::Camera* camera);
    virtual void UpdateControllerHand(ControllerHand hand);

    void onCreate() override;
    void onStart() override;
    void onDisable() override { letGo(); }
    void onDestroy() override;

private:
    DESCRIBED;
    void init();
    bool serves();
    void letGo();
    void look(); // at what lies under the ray
    void aim();
    void scroll();
    void chooseHand();
    engine::Vector3 aimPoint() const; // 10 m along the ray
    class UIPointer* pointerOf(const engine::Ref<Transform>& hand) const;

    static inline engine::TheOne<VRUISystem> _instance;
    engine::Keep<engine::PointerEvent> eventData;
    std::vector<engine::PointerHit> hits;
    engine::Ref<engine::Camera> cameraCaster;
    engine::Ref<Transform> originTransform;
    engine::Ref<engine::SceneObject> _initialPressObject, _lastPressObject, _lastDragObject;
    engine::Ref<engine::SceneObject> heldDown; // has had its down and not yet its up
    bool _lastInputDown = false, inputDown = false, _allowInput = true, grabed = false;
    bool isStale = false;       // the trigger is held since before the pointer came back: that is no press
    bool isRightCutOff = false; // the left trigger has ended its press, though it is still held
    int graphicLevel = 2;
    engine::Vector3 lastPos{0};
    bool canDrag = false; // the ray has moved far enough since the press
};

// On a canvas that comes later: the hands' pointer sees it from its start on.
class VRCanvas : public engine::Component {
public:
    void onStart() override;
};

}
