/*
 * Turns the pose and trigger of the selected hand into pointer events for panels and colliders. A
 * disabled camera is parented to that hand, and the ray through the middle of its view gives the
 * hit. `DoProcess` then compares the trigger with the previous frame and calls `PressDown`,
 * `Press` or `Release`. The hit, the pressed and the dragged object travel in one shared
 * `eventData`, which `UIPointer` reads too. A press that can't end normally goes through
 * `cancelPress`, after which the trigger counts as stale until it is let go.
 */
#include "game/controls/vr_ui_system.h"

#include "engine/ui/canvas.h"
#include "engine/ui/scroll_view.h"
#include "game/controls/controller_changes.h"
#include "game/controls/input_bridge.h"
#include "game/controls/ui_pointer.h"

using namespace engine;

namespace Hestan {

VRUISystem& VRUISystem::Instance() {
    // The first caller adds the component to the event system's object, and its `onCreate` claims
    // `instance` through `becomeInstance`.
    if (!instance.look()) EventSystem::require().object().add<VRUISystem>();
    return **instance;
}

void VRUISystem::onCreate() {
    world().part<ControllerChanges>().onChange.add(*this, [this](ControllerHand hand) {
        if (hand == SelectedHand) cancelPress();
    });
    // While another component holds `instance`, this one tries again after 0.1 seconds. If that
    // fails too, its whole object goes, not just the component.
    if (!becomeInstance())
        callAfter(0.1f, [this] {
            if (!becomeInstance()) object().destroy(); // another instance serves the panels
        });
}

bool VRUISystem::becomeInstance() {
    if (!instance.take(*this)) return false;
    // `eventData` marks that the setup has run, so the calls from `Process` don't repeat it.
    if (eventData) return true;
    // The pointers register before `InitEventSystem`, because `UpdateControllerHand` can't attach
    // the caster until both hands are known.
    for (UIPointer* pointer : world().all<UIPointer>(true))
        pointer->registerAt(*this); // takes over the pointers of a destroyed instance
    InitEventSystem();
    return true;
}

void VRUISystem::onStart() {
    if (cameraCaster) AssignCameraToAllCanvases(cameraCaster);
}
void VRUISystem::onDestroy() {
    if (cameraCaster) cameraCaster->object().destroy(); // a child of the hand, not of this object
}

void VRUISystem::InitEventSystem() {
    HOTFIX(void, InitEventSystem);
    // Comes first because it creates the camera for the canvases; `centrePointer` comes last
    // because it writes to `eventData`.
    UpdateControllerHand(SelectedHand);
    AssignCameraToAllCanvases(cameraCaster);
    eventData = make<PointerEvent>();
    centrePointer();
}

void VRUISystem::createCaster() {
    HOTFIX(void, init);
    // The caster is destroyed along with the hand that it is a child of. `UpdateControllerHand`
    // calls this every time, so the next call builds a new one.
    if (cameraCaster) return;
    SceneObject& object = world().create("CameraCaster");
    Camera& camera = object.add<Camera>();
    camera.setEnabled(false); // renders nothing, only used for raycasts
    camera.fieldOfView = 5;
    camera.nearClip = 0.01f;
    camera.clearFlags = ClearFlags::Nothing;
    cameraCaster = camera;
    // Layers in `RayCastMaskLayer` are hit too, so that `UIPointer::isShownOn` can decide whether
    // the pointer is drawn on them.
    if (AddPhysicsRaycaster) object.add<PhysicsRaycaster>().eventMask = PhysicsRaycasterEventMask | RayCastMaskLayer;
    if (eventData) AssignCameraToAllCanvases(cameraCaster); // the previous camera was destroyed with its hand
}

// --- panels

void VRUISystem::AddCanvas(Canvas* canvas) {
    HOTFIX(void, AddCanvas, canvas);
    AddCanvasToCamera(canvas, cameraCaster);
}
void VRUISystem::AddCanvasToCamera(Canvas* canvas, Camera* camera) {
    HOTFIX(void, AddCanvasToCamera, canvas, camera);
    if (canvas && camera && canvas->object().name() != "UIRootCamera") canvas->worldCamera = *camera;
}
void VRUISystem::AssignCameraToAllCanvases(Camera* camera) {
    HOTFIX(void, AssignCameraToAllCanvases, camera);
    for (Canvas* canvas : world().all<Canvas>()) AddCanvasToCamera(canvas, camera);
}
// A canvas created after the last `AssignCameraToAllCanvases` wasn't reached by it, so one with
// this component adds itself.
void VRCanvas::onStart() { VRUISystem::Instance().AddCanvas(object().get<Canvas>()); }

// --- hands

void VRUISystem::UpdateControllerHand(ControllerHand hand) {
    HOTFIX(void, UpdateControllerHand, hand);
    createCaster();
    if (!LeftPointerTransform || !RightPointerTransform || hand == ControllerHand::None) return;
    bool isRight = hand == ControllerHand::Right;
    Ref<Transform> chosen = isRight ? RightPointerTransform : LeftPointerTransform;
    Ref<Transform> other = isRight ? LeftPointerTransform : RightPointerTransform;
    SceneObject& caster = cameraCaster->object();
    if (caster.parent() != chosen) caster.setParent(chosen, false);
    // With a zero pose the caster looks along the hand's forward axis from the hand's origin.
    caster.setLocalPose(Vector3(0), noRotation);
    chosen->setActive(true);
    // If both sides share one transform, it must not be switched off right after it was switched
    // on.
    if (other != chosen) other->setActive(false);
    originTransform = chosen;
}

PointerEvent* VRUISystem::EventData() {
    HOTFIX(PointerEvent*, get_EventData);
    return eventData;
}
Camera* VRUISystem::CameraCaster() {
    HOTFIX(Camera*, get_CameraCaster);
    return cameraCaster;
}
bool VRUISystem::allowInput() {
    HOTFIX(bool, get_allowInput);
    return isInputAllowed;
}
// Asks `instance` directly, because `Instance()` would create a system just to answer.
bool VRUISystem::ignoresHands() { return instance.look() && !instance.get()->allowInput(); }
void VRUISystem::ContextMenu_AllowInput() {
    HOTFIX(void, ContextMenu_AllowInput);
    setAllowInput(!isInputAllowed);
}

void VRUISystem::setAllowInput(bool allow) {
    HOTFIX(void, set_allowInput, allow);
    // Once input is off, `Process` no longer reaches `Release`, so a press under way is cancelled
    // here. Setting the same value again leaves the press alone.
    if (allow != isInputAllowed) releaseAll();
    isInputAllowed = allow;
    if (allow) return UpdateControllerHand(SelectedHand);
    for (auto& hand : {LeftPointerTransform, RightPointerTransform})
        if (hand) hand->setActive(false);
}

void VRUISystem::SetGrabed(bool isHolding) {
    HOTFIX(void, SetGrabed, isHolding);
    isHandFull = isHolding;
}
void VRUISystem::SetGraphicLevel(int level) {
    HOTFIX(void, SetGraphicLevel, level);
    graphicLevel = level;
}

UIPointer* VRUISystem::pointerOf(const Ref<Transform>& hand) const { return hand ? hand->get<UIPointer>() : nullptr; }

Vector3 VRUISystem::GetCasterDirection() {
    HOTFIX(Vector3, GetCasterDirection);
    return cameraCaster ? cameraCaster->object().forward() : forward;
}

float VRUISystem::GetCasterDistance() {
    HOTFIX(float, GetCasterDistance);
    UIPointer* pointer = pointerOf(SelectedHand == ControllerHand::Left ? LeftPointerTransform : RightPointerTransform);
    // A hand without a `UIPointer` gives 2, but one whose pointer has no cursor gives 0.
    return pointer ? pointer->GetCastDistance() : 2;
}

void VRUISystem::SetUIPointerColor(const Color& color) {
    HOTFIX(void, SetUIPointerColor, color);
    for (auto& hand : {LeftPointerTransform, RightPointerTransform})
        if (UIPointer* pointer = pointerOf(hand)) pointer->SetLineRenderColor(color);
}

void VRUISystem::HandTrackingProcess() { HOTFIX(void, HandTrackingProcess); }

bool VRUISystem::isEnterScrollView() {
    HOTFIX(bool, isEnterScrollView);
    // With the trigger up, this is the clickable element under the ray, because `Release` also
    // runs in idle frames.
    if (!ReleasingObject) return false;
    scrollView = ReleasingObject->inParents<ScrollView>();
    return bool(scrollView);
}

// --- each frame

void VRUISystem::Process() {
    HOTFIX(void, Process);
    if (isInputAllowed && becomeInstance()) DoProcess();
}

void VRUISystem::DoProcess() {
    HOTFIX(void, DoProcess);
    if (!eventData) return;
    if (!CameraCasterReady()) return releaseAll();
    updateHit();
    // Goes to the target from an earlier frame, since `Press` sets `pointerDrag` only further
    // down.
    send<DragHandler>(eventData->pointerDrag, *eventData);
    if (RightThumbstickScroll) scroll();

    bool isPulled = InputReady();
    // A stale trigger is ignored while it stays pulled. One frame with it released clears the
    // mark, and the next pull is a new press.
    isStale = isStale && isPulled;
    inputDown = IsInputDown = isPulled && !isStale;
    if (!isHandFull) chooseHand();
    if (inputDown && !wasInputDown && isDoubleClickOnAnother(*eventData, hits)) {
        // Swallows the whole press: being stale, it can't start in the following frames either.
        isStale = true;
        inputDown = IsInputDown = false;
    }
    // A trigger pulled in frames 1 to 3 gives `PressDown`, `Press`, `Press` and, in frame 4,
    // `Release`. `Release` goes on running in idle frames, which keeps `ReleasingObject` up to
    // date.
    if (!inputDown) Release();
    else if (wasInputDown) Press();
    else PressDown();
    wasInputDown = inputDown;
}

void VRUISystem::updateHit() {
    centrePointer();
    hits.clear(); // there may be no event system any more
    if (EventSystem* system = *EventSystem::current) system->RaycastAll(*eventData, hits);
    // The hand's own fingers and item are in the ray's way, so colliders this near only stop it if they can be clicked.
    constexpr float hand = 0.2f; // metres
    // A collider at 0.1 without a click handler is dropped, while a panel at 0.1 stays, because
    // its hit doesn't come from a `PhysicsRaycaster`.
    std::erase_if(hits, [](const PointerHit& hit) {
        return hit.distance < hand && dynamic_cast<PhysicsRaycaster*>(hit.module.get()) &&
               !handlerAbove<PointerClickHandler>(hit.gameObject);
    });
    const PointerHit* hit = firstHit(hits);
    // Without a hit an empty one replaces the last, so that later steps don't act on an object
    // that the ray has left.
    eventData->pointerCurrentRaycast = hit ? *hit : PointerHit();

    const Ref<SceneObject>& over = eventData->pointerCurrentRaycast.gameObject;
    handlePointerExitAndEnter(*eventData, over);
    enterUi = over && (over->layer() == 5 || over->layer() == 10);
}

void VRUISystem::centrePointer() {
    if (!cameraCaster) return;
    Rect pixels = cameraCaster->pixelRect();
    // Halved in whole pixels: a view of 1001 by 800 gives (500, 400).
    eventData->position = {float(int(pixels.width) / 2), float(int(pixels.height) / 2)};
}

void VRUISystem::scroll() {
    InputBridge& input = InputBridge::Instance();
    if (SelectedHand == ControllerHand::Left) eventData->scrollDelta = input.LeftThumbstickAxis;
    if (SelectedHand == ControllerHand::Right) eventData->scrollDelta = input.RightThumbstickAxis;
    // The squared length, so a stick at rest sends nothing. At (0, 0.5) it is 0.25, and the
    // handlers receive (0, 10).
    if (nearlyEqual(dot(Vector3(eventData->scrollDelta, 0), Vector3(eventData->scrollDelta, 0)), 0)) return;
    eventData->scrollDelta *= 20.0f;
    sendUpwards<ScrollHandler>(eventData->pointerCurrentRaycast.gameObject, *eventData);
}

void VRUISystem::chooseHand() {
    InputBridge& input = InputBridge::Instance();
    bool isRightPulled = input.GetControllerBindingValue(ControllerBinding::RightTrigger);
    ControllerHand before = SelectedHand;
    if (input.GetControllerBindingValue(ControllerBinding::LeftTrigger)) SelectedHand = ControllerHand::Left;
    else if (isRightPulled) SelectedHand = ControllerHand::Right;
    UpdateControllerHand(SelectedHand);
    // Set when the left trigger interrupts a right one that is still held, and kept until the
    // right one is let go.
    isRightCutOff = isRightCutOff && isRightPulled;
    if (SelectedHand == before) return;
    // The left trigger has priority: a change to the left hand means that its trigger was just pulled, a change to the
    // right hand that the left trigger was just released.
    bool isLeft = SelectedHand == ControllerHand::Left;
    if (wasInputDown) { // a press doesn't move to the other hand: it ends, and the other hand presses again
        // An interrupted right press mustn't click, but letting go of the left trigger is a real
        // release. Both still use the previous hand's hit, because `updateHit` runs only at the
        // end.
        if (isLeft) cancelPress();
        else Release();
        isRightCutOff = isRightCutOff || (isLeft && isRightPulled);
        wasInputDown = isStale = false;
    }
    // If the left trigger is pulled while the right one is held, the left hand presses at once.
    // When the left one is let go first, the right hand is selected again but stale, so its old
    // pull doesn't press a second time.
    if (isRightCutOff) isStale = !isLeft;
    inputDown = IsInputDown = InputReady() && !isStale;
    // The caster has moved to the other hand, so the hit from the start of the frame no longer
    // fits a press that follows.
    updateHit();
}

bool VRUISystem::CameraCasterReady() {
    HOTFIX(bool, CameraCasterReady);
    return cameraCaster && cameraCaster->object().isActive();
}

bool VRUISystem::InputReady() {
    HOTFIX(bool, InputReady);
    InputBridge& input = InputBridge::Instance();
    bool namesGestures =
        !handTrackingCondition.leftHandGesture.empty() || !handTrackingCondition.rightHandGesture.empty();
    if (namesGestures && (input.IsLeftHandTracking() || input.IsRightHandTracking())) return false;
    if (!CameraCasterReady()) return false;
    // Only a value of exactly 1 counts; at 0.9 the bindings decide.
    if (UIInputAction && UIInputAction->value() == 1) return true;
    for (ControllerBinding binding : ControllerInput)
        if (input.GetControllerBindingValue(binding)) return true;
    return false;
}

// --- press, drag, release

Vector3 VRUISystem::aimPoint() const {
    // With the point 10 m ahead, turning the hand by about 0.9 degrees (0.15 / 10 radians) already
    // reaches the drag threshold in `Press`. Without a hand the distance is 0 and no drag starts.
    return originTransform ? originTransform->position() + originTransform->forward() * 10.0f : lastPos;
}

// An object with this component keeps the press and the drag when the ray leaves it, until a
// release or a cancel.
static bool takesLongPresses(const Ref<SceneObject>& object) { return object && object->get<LongPointerPress>(); }

void VRUISystem::PressDown() {
    HOTFIX(void, PressDown);
    eventData->pointerPressRaycast = eventData->pointerCurrentRaycast;
    initialPressObject = handlerAbove<PointerClickHandler>(eventData->pointerPressRaycast.gameObject);
    SetPressingObject(initialPressObject, false);
    // Read back because `SetPressingObject` can refuse the new target.
    heldDown = eventData->pointerPress;
    if (!heldDown) // a slider takes no clicks, but moves its handle to the pressed place
        heldDown = handlerAbove<PointerDownHandler>(eventData->pointerPressRaycast.gameObject);
    send<PointerDownHandler>(heldDown, *eventData);
    canDrag = false;
    // Not updated during the press, so `Press` measures the distance from where it began, not from
    // the previous frame.
    lastPos = aimPoint();
}

// Only an object with all of these components may lose a drag to another target. No control has them all, so a drag
// keeps its target.
static bool hasEverySliderType(SceneObject& object) {
    for (const char* name : {"engine.ScrollView", "ZerArurSlider", "engine.RangeSlider", "Hestan.Slider"}) {
        const Class* type = Class::find(name);
        if (!type || !object.get(*type)) return false;
    }
    return true;
}

void VRUISystem::Press() {
    HOTFIX(void, Press);
    eventData->pointerPressRaycast = eventData->pointerCurrentRaycast;
    SceneObject* over = eventData->pointerPressRaycast.gameObject;
    // The pressed object follows the ray, so if nothing is dragged, letting go can click an
    // element on which the press didn't begin.
    SetPressingObject(handlerAbove<PointerClickHandler>(over), false);
    // Once the threshold is reached, dragging stays allowed even if the hand returns to its
    // starting point.
    canDrag = canDrag || distance(aimPoint(), lastPos) >= 0.15f;
    // Without a drag target this is tried again in each held frame, so a drag can begin on an
    // element that the ray reaches later.
    if (!canDrag || (lastDragObject && !hasEverySliderType(*lastDragObject))) return;
    // Drags the pressed handle, even if the pointer has already left it.
    if (takesLongPresses(lastPressObject)) over = lastPressObject;
    SetDraggingObject(handlerAbove<DragHandler>(over), false);
    send<BeginDragHandler>(eventData->pointerDrag, *eventData);
}

void VRUISystem::Release() {
    HOTFIX(void, Release);
    SetReleasingObject(handlerAbove<PointerClickHandler>(eventData->pointerCurrentRaycast.gameObject));
    // Dragging a list by its rows must not click the row under the ray.
    bool dragsAnother = eventData->pointerDrag && eventData->pointerDrag != eventData->pointerPress;
    if (eventData->pointerPress == ReleasingObject && !dragsAnother) click(eventData->pointerPress, *eventData);
    send<PointerUpHandler>(eventData->pointerPress, *eventData);
    // A slider without a click handler isn't in `pointerPress` and is notified here; the
    // comparison spares other elements a second release.
    if (heldDown != eventData->pointerPress) send<PointerUpHandler>(heldDown, *eventData);
    heldDown = nullptr;
    send<EndDragHandler>(eventData->pointerDrag, *eventData);
    // Has to come last, because it empties the `eventData` fields that name the receivers above.
    ClearAll();
}

// Ends the press without a click, because further input of the trigger isn't received or has another meaning.
void VRUISystem::cancelPress() {
    // Set even without a press, so that a trigger that is already pulled can't start one.
    isStale = true;
    // `eventData` exists whenever there is a press, so this return also covers calls made before
    // it was created.
    if (!inputDown && !wasInputDown) return;
    wasInputDown = inputDown = IsInputDown = false;
    Ref<SceneObject> pressed = eventData->pointerPress, down = std::exchange(heldDown, nullptr),
                     dragged = eventData->pointerDrag;
    // Cleared before the handlers run: if one of them switches input off, this method is entered
    // again and finds no press to cancel.
    ClearAll();
    // Lets handlers tell this from a real release. It is reset afterwards because later presses
    // share the same `eventData`.
    eventData->isCanceled = true;
    send<PointerUpHandler>(pressed, *eventData);
    if (down != pressed) send<PointerUpHandler>(down, *eventData);
    send<EndDragHandler>(dragged, *eventData);
    eventData->isCanceled = false;
}

// Ends the press, and the highlight of the element under the ray, because the ray no longer points at panels.
void VRUISystem::releaseAll() {
    cancelPress();
    ReleasingObject = nullptr;
    if (eventData) handlePointerExitAndEnter(*eventData, nullptr);
}

void VRUISystem::ClearAll() {
    HOTFIX(void, ClearAll);
    SetPressingObject(nullptr, true);
    SetDraggingObject(nullptr, true);
}

void VRUISystem::SetPressingObject(SceneObject* target, bool isRelease) {
    HOTFIX(void, SetPressingObject, target, isRelease);
    // During a press a long-press object refuses any other target; only `isRelease` makes it let
    // go.
    if (lastPressObject == target || (!isRelease && takesLongPresses(lastPressObject))) return;
    // An element that the ray has left would otherwise still look pressed; a dragged element is notified on release.
    if (!isRelease && heldDown && heldDown != target && heldDown != eventData->pointerDrag)
        send<PointerUpHandler>(std::exchange(heldDown, nullptr), *eventData);
    eventData->pointerPress = lastPressObject = PressingObject = target;
}

void VRUISystem::SetDraggingObject(SceneObject* target, bool isRelease) {
    HOTFIX(void, SetDraggingObject, target, isRelease);
    // `lastDragObject` is a frame late, so a drag that ends after its first frame has to be detected by `pointerDrag`.
    bool isDropped = isRelease && eventData->pointerDrag != target;
    // If the trigger is let go in the frame after a drag began, `lastDragObject` is still null and
    // equals the target, but `pointerDrag` names the element, so the clearing goes on.
    if ((lastDragObject == target && !isDropped) || (!isRelease && takesLongPresses(lastDragObject))) return;
    if (!isRelease && eventData->pointerDrag != target) send<EndDragHandler>(eventData->pointerDrag, *eventData);
    eventData->pointerDrag = target;
    // Takes over the previous `DraggingObject`, so after a drop it still names the dropped element
    // until the next `ClearAll`, which an idle frame's `Release` calls.
    lastDragObject = std::exchange(DraggingObject, Ref<SceneObject>(target));
}

void VRUISystem::SetReleasingObject(SceneObject* target) {
    HOTFIX(void, SetReleasingObject, target);
    ReleasingObject = target;
}

}

DESCRIBE(Hestan::VRUISystem, engine::InputModule) {
    PROPERTIES(Instance);
    FIELDS(SelectedHand, LeftPointerTransform, RightPointerTransform, ControllerInput, UIInputAction,
           handTrackingCondition, AddPhysicsRaycaster, PhysicsRaycasterEventMask, RayCastMaskLayer,
           ShowRaycastWhenHitMaskLayer, RightThumbstickScroll, IsInputDown, PressingObject, DraggingObject,
           ReleasingObject, enterUi);
    PROPERTIES(EventData, CameraCaster);
    // Writing this property runs the setter, which also cancels a press and switches the hands.
    property<&Self::allowInput, &Self::setAllowInput>("allowInput");
    METHODS(SetGrabed, SetGraphicLevel, InitEventSystem, Process, DoProcess, HandTrackingProcess, isEnterScrollView,
            InputReady, CameraCasterReady, PressDown, Press, Release, ClearAll, SetPressingObject, SetDraggingObject,
            SetReleasingObject, AssignCameraToAllCanvases, AddCanvas, AddCanvasToCamera, UpdateControllerHand,
            SetUIPointerColor, GetCasterDirection, GetCasterDistance);
}
DESCRIBE(Hestan::VRCanvas, Component) {}
DESCRIBE(LongPointerPress, Component) {}
