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

// Marks a UI element that stays pressed until the trigger is released, even if the pointer leaves the element.
class LongPointerPress : public engine::Component {};

namespace Hestan {

// Pointer input for panels by a ray from one hand. That hand's trigger presses; the other hand's trigger moves the
// pointer to the other hand. Panels are hit-tested with a narrow camera that looks along the ray, so the pointer is
// always in the middle of that camera's screen. Order of events: down, begin-drag, drag in each frame, click, up,
// end-drag. The press target follows the ray.
class VRUISystem : public engine::InputModule {
public:
    using Transform = engine::SceneObject;
    static VRUISystem& Instance(); // added to the event system if the scene has none

    ControllerHand SelectedHand = ControllerHand::Right;
    engine::Ref<Transform> LeftPointerTransform, RightPointerTransform;
    std::vector<ControllerBinding> ControllerInput{ControllerBinding::RightTrigger,
                                                   ControllerBinding::LeftTrigger}; // any of them presses
    engine::Keep<engine::InputAction> UIInputAction;                                // presses at a value of exactly 1
    HandTrackingCondition handTrackingCondition;
    bool AddPhysicsRaycaster = false; // true: colliders also receive the pointer if their layer is in one of the masks
    uint32_t PhysicsRaycasterEventMask = 0, RayCastMaskLayer = 0;
    bool ShowRaycastWhenHitMaskLayer = false;
    bool RightThumbstickScroll = true;
    bool IsInputDown = false; // whether the pointer is pressed; for scripts
    engine::Ref<engine::SceneObject> PressingObject, DraggingObject, ReleasingObject;

    engine::PointerEvent* EventData();
    engine::Camera* CameraCaster();
    bool allowInput();
    void setAllowInput(bool allow);
    static bool ignoresHands(); // true while scripts leave the panels to the mouse or to touch screens
    void ContextMenu_AllowInput();
    bool enterUi = false;                       // true while the ray hits an object on layer 5 or 10
    engine::Ref<engine::ScrollView> scrollView; // set by `isEnterScrollView`

    void SetGrabed(bool isHandFull);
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
    void releaseAll() override;
    void onDestroy() override;

private:
    DESCRIBED;
    void createCaster();
    bool becomeInstance(); // false if the world has another instance
    void cancelPress();
    void updateHit(); // finds what is under the ray
    void centrePointer();
    void scroll();
    void chooseHand();
    engine::Vector3 aimPoint() const; // 10 m along the ray
    class UIPointer* pointerOf(const engine::Ref<Transform>& hand) const;

    static inline engine::SingletonComponent<VRUISystem> instance;
    engine::Keep<engine::PointerEvent> eventData;
    std::vector<engine::PointerHit> hits;
    engine::Ref<engine::Camera> cameraCaster;
    engine::Ref<Transform> originTransform;
    engine::Ref<engine::SceneObject> initialPressObject, lastPressObject, lastDragObject;
    engine::Ref<engine::SceneObject> heldDown; // received a down event, but no up event yet
    bool wasInputDown = false, inputDown = false, isInputAllowed = true, isHandFull = false;
    bool isStale = false; // true: a held trigger doesn't press until it is released and pulled again
    // True: the right trigger is ignored until it is released, because the left hand took over while it was held.
    bool isRightCutOff = false;
    int graphicLevel = 2; // set by scripts; nothing reads it yet
    engine::Vector3 lastPos{0};
    bool canDrag = false; // true once the ray has moved far enough since the press
};

// Makes its canvas visible to the hands' pointer. Needed on canvases that are created after the scene has started.
class VRCanvas : public engine::Component {
public:
    void onStart() override;
};

}
