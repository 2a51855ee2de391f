#include "game/player/vr_emulator.h"

#include "engine/graphics/camera.h"
#include "engine/ui/canvas.h"
#include "engine/ui/event_system.h"
#include "game/base/layers.h"
#include "game/controls/controller_changes.h"
#include "game/controls/dot_pointer.h"
#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"
#include "game/player/tracked_pose.h"
#include "game/touch/mobile_input_manager.h"

using namespace engine;
using Palmvane::MobileInputManager;

namespace Hestan {

// --- finding the rig's parts by name

static SceneObject* findCameraRig(SceneObject& above) {
    SceneObject* rig = above.descendant("CameraRig");
    return rig ? rig : above.descendant("HeadsetCameraRig");
}
static void place(SceneObject* object, const Vector3& position) {
    if (object) object->setLocalPose(position, noRotation);
}

void VREmulator::onCreate() {
    cameraRig = findCameraRig(object());
    trackingSpace = cameraRig ? cameraRig->childAt(0) : nullptr;
    if (trackingSpace) trackingSpaceRest = trackingSpace->localPosition();
    eyes = object().descendant("CenterEyeAnchor");
    leftController = object().descendant("LeftControllerAnchor");
    rightController = object().descendant("RightControllerAnchor");
    findRig();
}

void VREmulator::findRig() {
    if (!player) player = object().inChildren<HestanPlayerController>(true);
    if (!player) player = HestanPlayerController::player();
    if (!player) return;
    originalHeight = player->ElevateCameraHeight;
    if (!smoothLocomotion) smoothLocomotion = player->object().inChildren<SmoothLocomotion>(true);
    if (!playerTeleport) playerTeleport = player->object().inChildren<PlayerTeleport>(true);
    if (playerTeleport) priorStraightSetting = playerTeleport->ForceStraightArrow;
    if (!smoothLocomotion)
        return logInfo(
            "No Smooth Locomotion component found. Will not be able to use SmoothLocomotion without calling it manually.");
    if (!smoothLocomotion->isActive()) smoothLocomotion->CheckControllerReferences();
    if (!smoothLocomotion->MoveAction)
        logInfo(
            "Smooth Locomotion Move Action has not been assigned. Make sure to assign this in the inspector if you want to be able to "
            "move around using the VR Emulator.");
}

void VREmulator::onEnable() {
    if (EmulatorActionSet) EmulatorActionSet->enable();
    InputBridge::OnInputsUpdated->add(*this, &VREmulator::UpdateInputs);
    if (EnableMobileInput) listening = start(listenToFingers());
}

Routine VREmulator::listenToFingers() {
    while (!*MobileInputManager::Instance) co_await seconds(0.1f);
    logInfo("[VREmulator] Registering mobile input events");
    MobileInputManager::OnDragStart->add(*this, &VREmulator::OnMobileDragStart);
    MobileInputManager::OnDrag->add(*this, &VREmulator::OnMobileDrag);
    MobileInputManager::OnDragEnd->add(*this, &VREmulator::OnMobileDragEnd);
    MobileInputManager::OnWorldTouch->add(*this, &VREmulator::OnMobileWorldTouch);
}

void VREmulator::onDisable() {
    if (EmulatorActionSet) EmulatorActionSet->disable();
    world().each<VREmulator>([&](VREmulator& other) { // the rig that replaces this one shares the actions
        if (&other != this && other.isActive() && other.EmulatorActionSet) other.EmulatorActionSet->enable();
    });
    if (world().isQuitting()) return;
    ResetAll();
    stopLooking();
    if (listening) listening->stop();
    InputBridge::OnInputsUpdated->remove(*this, &VREmulator::UpdateInputs);
    MobileInputManager::OnDragStart->remove(*this, &VREmulator::OnMobileDragStart);
    MobileInputManager::OnDrag->remove(*this, &VREmulator::OnMobileDrag);
    MobileInputManager::OnDragEnd->remove(*this, &VREmulator::OnMobileDragEnd);
    MobileInputManager::OnWorldTouch->remove(*this, &VREmulator::OnMobileWorldTouch);
}

// Stops looking around, because the release of the finger or key won't be noticed.
void VREmulator::stopLooking() {
    dragFinger = nextDragFinger = -1;
    speed = targetDelta = Vector2(0);
    Input& input = world().part<Input>();
    input.showsCursor = true;
    input.locksCursor = false;
}

bool VREmulator::HasRequiredFocus() const { return !EditorOnly || !RequireGameFocus || world().isFocused; }

// --- each frame

void VREmulator::onFrame() {
    detectDevices();
    if (!EmulatorEnabled || !HasRequiredFocus()) return;
    controlHead();
    if (!EditorOnly && !isHeadReal) controlPlayer();
    if (EnableMobileInput && EnableMobileSmoothing) smoothDrag();
    placeHead();
    widenView();
    UpdateControllerPositions();
}

static bool isPadUsed(const Input& input) {
    for (int control = 0; control < int(Control::Count); ++control)
        if (length(input.largest(InputDevice::GameController, Control(control))) > 0.5f) return true;
    return false;
}

// Gives control of head and hands to their devices once these are tracked. This is permanent, because head and hands
// keep their last pose when tracking is lost for a moment.
void VREmulator::detectDevices() {
    const Input& input = world().part<Input>();
    auto isFound = [&](uint32_t traits, bool isReal) {
        InputDevice* device = isReal ? nullptr : input.device(traits);
        return device && device->isTracked();
    };
    bool isLeftFound = isFound(InputDevice::LeftHand, isLeftReal),
         isRightFound = isFound(InputDevice::RightHand, isRightReal),
         isHeadFound = isFound(InputDevice::Head, headset); // also when it was taken off and is put on again
    if (isLeftFound || isRightFound || isHeadFound)
        changeDevices([&] {
            if (isLeftFound) place(leftController, Vector3(0));
            if (isRightFound) place(rightController, Vector3(0));
            isLeftReal |= isLeftFound, isRightReal |= isRightFound;
            if (isHeadFound) putOnHeadset(*input.device(InputDevice::Head));
        });
    // After the headset was unplugged, the first key, click or button of a game controller switches to desktop control.
    else if (isHeadReal && (input.keys.any() || input.mouse.any() || isPadUsed(input))) switchToDesktop();
    world().part<ControllerChanges>().isHeadsetTakenOff = isHeadReal && !headset;
}

void VREmulator::putOnHeadset(InputDevice& found) {
    headset = found;
    isHeadReal = true;
    if (player) player->ElevateCameraIfNoHMDPresent = false;
    if (!std::exchange(isHeadEmulated, false)) return;
    place(trackingSpace, restingPosition());
    mouseRotationY = 0;
    if (playerTeleport) playerTeleport->ForceStraightArrow = priorStraightSetting;
}

void VREmulator::switchToDesktop() {
    const Input& input = world().part<Input>();
    if (!isHeadReal || !input.emulatesHeadset || input.device(InputDevice::Head)) return;
    auto rest = [](SceneObject* part) {
        if (auto* driver = part ? part->inParents<TrackedPose>() : nullptr)
            driver->object().setLocalPose(driver->initialLocalPosition, driver->initialLocalRotation);
    };
    changeDevices([&] {
        isHeadReal = false;
        rest(eyes);
        if (trackingSpace)
            trackingSpace->setLocalPosition(trackingSpaceRest); // it drifts while the player walks and turns
        if (!input.device(InputDevice::LeftHand) && std::exchange(isLeftReal, false)) rest(leftController);
        if (!input.device(InputDevice::RightHand) && std::exchange(isRightReal, false)) rest(rightController);
    });
}

// Calls `change`, which changes the devices that control head and hands. The player stays where they are and looks in
// the same direction, even if they put on the headset at another place or turned round. Hands and held items move with
// their controllers as in a teleport; on their way through the room they would hit a patient.
void VREmulator::changeDevices(const std::function<void()>& change) {
    auto drivers = object().allInChildren<TrackedPose>();
    auto swapPoses = [&] {
        for (TrackedPose* driver : drivers) driver->swapPoses();
    };
    bool wasHeadReal = isHeadReal;
    swapPoses(); // the drivers already follow the new devices
    PlayerMovement::beforeTeleport->raise();
    Pose view = eyes ? eyes->pose() : Pose{};
    swapPoses();
    change();
    keepView(view);
    placeHead();
    UpdateControllerPositions();
    if (wasHeadReal && !isHeadReal) stepBack();
    PlayerMovement::afterTeleport->raise();
}

// Turns and moves the rig, so that the eyes are above or below their previous position and face the same way.
void VREmulator::keepView(const Pose& previous) {
    if (!cameraRig || !trackingSpace || !eyes) return;
    // The head's right side shows where it faces, even when it looks straight down.
    auto side = [](const Quaternion& rotation) { return projectOnPlane(rotation * right, up); };
    trackingSpace->turnAround(eyes->position(), up, signedAngle(side(eyes->rotation()), side(previous.rotation), up));
    Vector3 offset = previous.position - eyes->position();
    cameraRig->move({offset.x, 0, offset.z}, true);
}

// Moves the player back while the emulated hands are inside a patient, because they would knock the patient over.
void VREmulator::stepBack() {
    constexpr float fist = 0.2f, step = 0.05f, maximum = 0.8f; // metres
    if (!cameraRig || !eyes || !player) return;
    Vector3 back = eyes->forward() * Vector3(-1, 0, -1);
    auto isInPatient = [&](SceneObject* hand) {
        return hand && physics().checkSphere(hand->position(), fist, 1u << layers::ragdoll, Triggers::Ignore);
    };
    for (float moved = 0; moved < maximum && (isInPatient(leftController) || isInPatient(rightController));
         moved += step) {
        if (physics().ray(eyes->position(), back, 0.3f, player->GroundedLayers, Triggers::Ignore)) return; // at a wall
        cameraRig->move(back * step, true);
    }
}

// The pointer of a game controller, or null.
static DotPointer* dotPointer() {
    EventSystem* panels = *EventSystem::current;
    return panels ? panels->object().get<DotPointer>() : nullptr;
}

void VREmulator::controlHead() {
    Input& input = world().part<Input>();
    constexpr float tiltSpeed = 90; // degrees per second
    float tilt = float(input.plays(Key::UpArrow)) - float(input.plays(Key::DownArrow));
    if (tilt == 0) tilt = input.largest(InputDevice::GameController, Control::RightStick).y;
    const Clock& clock = world().clock;
    bool isPaused = clock.frameTime <= 0;
    if (tilt != 0 && !isHeadReal && !isPaused)
        look(0, -tilt * tiltSpeed * clock.frameTime / clock.scale, 1, 1); // slow motion doesn't slow the view
    if (!LockCameraAction) return;
    bool isLooking = !isHeadReal && LockCameraAction->value() == 1;
    DotPointer* dot = dotPointer();
    input.showsCursor = !isLooking && !(dot && dot->isOnScreen()); // players on a sofa don't need the mouse's arrow
    input.locksCursor = isLooking;
    if (!isLooking) return;
    Vector2 offset = CameraLookAction ? CameraLookAction->value2D() : input.mouseDelta;
    look(offset.x, -offset.y, CameraLookSensitivityX, CameraLookSensitivityY);
}

void VREmulator::controlPlayer() {
    auto isHeld = [](const Action& action) { return action && action->value() == 1; };
    if (player && player->seatedOffset) {
        player->ElevateCameraHeight = originalHeight; // sitting down ends a crouch; both can have the same key
    } else if (player && AllowUpDownControls) {
        float up = isHeld(PlayerUpAction) ? 1.0f : isHeld(PlayerDownAction) ? -1.0f : 0.0f; // m/s
        float& height = player->ElevateCameraHeight;
        bool isUnderCeiling =
            up > 0 && trackingSpace &&
            physics().ray(trackingSpace->position(), engine::up, 0.15f, player->GroundedLayers, Triggers::Ignore);
        if (up != 0 && !isUnderCeiling)
            height = clamp(height + up * world().clock.frameTime, MinPlayerHeight, MaxPlayerHeight);
    }
    if (ForceStraightTeleportRotation && playerTeleport) playerTeleport->ForceStraightArrow = true;
    if (!smoothLocomotion || smoothLocomotion->isEnabled()) return;
    smoothLocomotion->CheckControllerReferences();
    smoothLocomotion->UpdateInputs();
    if (!smoothLocomotion->UpdateMovement) return; // the player climbs
    if (smoothLocomotion->ControllerType == PlayerControllerType::CharacterController)
        smoothLocomotion->MoveCharacter();
    else smoothLocomotion->MoveRigidCharacter();
}

// Raises the emulated head to the player's height. The head is the origin of the tracking space, so that pitch turns
// the view around the eyes. Real hands are measured from the floor, so with them only the eyes are raised.
void VREmulator::placeHead() {
    if (isHeadReal || !player) return;
    player->ElevateCameraIfNoHMDPresent = true;
    if (!trackingSpace) return;
    isHeadEmulated = true;
    bool hasHands = eyes && (isLeftReal || isRightReal);
    if (hasHands) place(trackingSpace, restingPosition());
    SceneObject& head = hasHands ? *eyes : *trackingSpace;
    Vector3 raised = head.position();
    raised.y = player->object().position().y + player->ElevateCameraHeight + player->seatedOffset.value_or(0);
    head.setPosition(raised);
}

Vector3 VREmulator::restingPosition() const {
    return trackingSpaceRest + Vector3(0, player ? player->seatedOffset.value_or(0) : 0, 0);
}

// Enlarges the vertical field of view on narrow screens. An upright phone would otherwise show neither the hands nor a
// patient beside the middle.
void VREmulator::widenView() {
    Camera* camera = eyes ? eyes->get<Camera>() : nullptr;
    if (!camera) return;
    constexpr float half = pi / 360;
    if (camera->fieldOfView != appliedFieldOfView) normalFieldOfView = camera->fieldOfView; // changed by other code
    float growth = isHeadReal ? 1 : leastAspect / camera->aspect();
    camera->fieldOfView = appliedFieldOfView =
        growth <= 1 ? normalFieldOfView : std::atan(std::tan(normalFieldOfView * half) * growth) / half;
}

void VREmulator::look(float dx, float dy, float sensitivityX, float sensitivityY) {
    float pitch = isHeadReal ? 0 : clamp(mouseRotationY + dy * sensitivityY, MinimumCameraY, MaximumCameraY);
    if (isFinite(pitch)) mouseRotationY = pitch;
    if (!cameraRig) return logWarning("[VREmulator] Main Camera Transform not found. Cannot apply camera rotation.");
    if (trackingSpace && !isHeadReal)
        trackingSpace->setLocalEulerAngles({mouseRotationY, trackingSpace->localEulerAngles().y, 0});
    float yaw = dx * sensitivityX;
    if (!player || yaw == 0 || !isFinite(yaw)) return;
    PlayerMovement::beforeTurn->raise(); // hands and held items turn with the player
    player->object().turn({0, yaw, 0});
    PlayerMovement::afterTurn->raise();
}

// --- grips and triggers, right after the devices have been read

std::vector<VREmulator::Emulated> VREmulator::emulatedInputs() {
    using B = InputBridge;
    return {{&VREmulator::LeftTriggerAction, InputDevice::LeftHand, &B::LeftTrigger, &B::LeftTriggerDown,
             &B::LeftTriggerUp},
            {&VREmulator::LeftGripAction, InputDevice::LeftHand, &B::LeftGrip, &B::LeftGripDown, &B::LeftGripUp},
            {&VREmulator::RightTriggerAction, InputDevice::RightHand, &B::RightTrigger, &B::RightTriggerDown,
             &B::RightTriggerUp},
            {&VREmulator::RightGripAction, InputDevice::RightHand, &B::RightGrip, &B::RightGripDown, &B::RightGripUp}};
}

// True if a press of this pointer would operate a UI element.
static bool isOverControl(const PointerEvent& pointer) {
    SceneObject* over = pointer.pointerEnter;
    return handlerAbove<PointerDownHandler>(over) || handlerAbove<PointerClickHandler>(over);
}

// True while the mouse presses a UI element, or the dot of a game controller is on one. Such a press must not count as
// a grip as well.
static bool isPanelClicked(World& world) {
    EventSystem* panels = *EventSystem::current;
    auto* module = panels ? panels->object().get<ScreenInput>() : nullptr;
    DotPointer* dots = dotPointer();
    PointerEvent* dot = dots ? dots->pointer(DotPointer::id) : nullptr;
    if (dot && (dot->pointerPress || dot->pointerDrag || isOverControl(*dot))) return true;
    PointerEvent* mouse = module ? module->pointer(-1) : nullptr;
    if (!mouse) return false;
    // The element under the mouse gets a new press later in this frame.
    if (world.part<Input>().mouse.wentDown(MouseButton::Left)) return isOverControl(*mouse);
    return mouse->pointerPress || mouse->pointerDrag;
}

void VREmulator::UpdateInputs() {
    if (!EmulatorEnabled || HMDIsActive || !HasRequiredFocus()) return;
    InputBridge& input = InputBridge::Instance();
    float pressed = input.DownThreshold();
    auto isConnected = [&](uint32_t hand) { return world().part<Input>().device(hand); }; // tracked or not
    bool isClick = isPanelClicked(world());
    for (Emulated& e : emulated) {
        const Action& action = this->*e.action;
        if (!action) continue;
        bool isReal = isConnected(e.hand), wasReleased = e.previous < pressed;
        float previous = std::exchange(e.previous, isReal                   ? input.*e.value
                                                   : isClick && wasReleased ? 0
                                                                            : action->value());
        if (isReal) continue;
        input.*e.value = e.previous;
        input.*e.down = previous < pressed && e.previous >= pressed;
        input.*e.up = previous >= pressed && e.previous < pressed;
    }
    if (LeftThumbNearAction && !isConnected(InputDevice::LeftHand))
        input.LeftThumbNear = LeftThumbNearAction->value() == 1;
    if (RightThumbNearAction && !isConnected(InputDevice::RightHand))
        input.RightThumbNear = RightThumbNearAction->value() == 1;
}

// Places the emulated hands in front of the eyes, but above the floor also when a crouching player looks down.
void VREmulator::UpdateControllerPositions() {
    constexpr float palm = 0.06f; // metres
    float lowest = player ? player->object().position().y + palm : -unlimited;
    Pose view = eyes && eyes->parent() == trackingSpace ? Pose{eyes->localPosition(), eyes->localRotation()} : Pose{};
    auto placeBeforeEyes = [&](SceneObject* controller, const Vector3& position) {
        if (!controller) return;
        controller->setLocalPose(view.position + view.rotation * position, view.rotation);
        Vector3 hand = controller->position();
        if (hand.y < lowest) controller->setPosition({hand.x, lowest, hand.z});
    };
    if (!isLeftReal) placeBeforeEyes(leftController, LeftControllerPosition);
    if (!isRightReal) placeBeforeEyes(rightController, RightControllerPosition);
}

void VREmulator::ResetHands() {
    place(leftController, Vector3(0));
    place(rightController, Vector3(0));
}

void VREmulator::ResetAll() {
    ResetHands();
    if (cameraRig) cameraRig->setLocalRotation(noRotation);
    if (player) player->ElevateCameraHeight = originalHeight;
    if (playerTeleport && ForceStraightTeleportRotation) playerTeleport->ForceStraightArrow = priorStraightSetting;
}

// --- fingers

bool VREmulator::IsPositionOverUI(Vector2 screenPosition) {
    return MobileInputManager::IsPointerOverUI(screenPosition);
}

// True on a panel in the room, unless the element there reacts to drags, such as a slider or a list. A panel can fill
// the whole view of a player who stands in front of it, so a finger that drags across it turns the view.
static bool isOnPanelInRoom(Vector2 screenPosition) {
    auto elements = MobileInputManager::GetUIElementsUnderPointer(screenPosition);
    SceneObject* first = elements.empty() ? nullptr : elements.front().get();
    Canvas* canvas = first ? first->inParents<Canvas>() : nullptr;
    return canvas && canvas->mode() == CanvasMode::World && !handlerAbove<DragHandler>(first);
}

int VREmulator::fingerAt(Vector2 position) const {
    if (MobileInputManager* manager = *MobileInputManager::Instance)
        for (auto& touch : manager->GetAllTouchInfo())
            if (touch.position == position) return touch.fingerId;
    return -1;
}

void VREmulator::OnMobileDragStart(Vector2 startPosition, Vector2 currentPosition) {
    MobileInputManager* manager = *MobileInputManager::Instance;
    int finger = fingerAt(currentPosition);
    // A stored finger that the manager no longer reports has been lifted.
    bool isBusy = dragFinger >= 0 && dragFinger != finger && manager && manager->GetTouchInfo(dragFinger);
    if (IsPositionOverUI(startPosition) && !isOnPanelInRoom(startPosition)) return;
    if (isBusy) return void(nextDragFinger = finger);
    dragFinger = finger;
    world().part<Input>().showsCursor = false;
}

void VREmulator::OnMobileDrag(Vector2 currentPosition, Vector2 deltaPosition) {
    // Ignore other fingers, for example on the joystick.
    if (dragFinger < 0 || fingerAt(currentPosition) != dragFinger) return;
    if (!player) findRig();
    if (!player) return logInfo("[VREmulator] Player not found. Cannot apply mobile camera rotation");
    if (!EnableMobileSmoothing)
        look(deltaPosition.x, -deltaPosition.y, MobileCameraSensitivityX, MobileCameraSensitivityY);
}

void VREmulator::OnMobileDragEnd(Vector2 endPosition) {
    int finger = fingerAt(endPosition);
    if (finger == nextDragFinger) nextDragFinger = -1;
    if (dragFinger < 0 || finger != dragFinger) return;
    dragFinger = std::exchange(nextDragFinger, -1);
    if (dragFinger >= 0) return;
    world().part<Input>().showsCursor = true;
    if (EnableMobileSmoothing && length(speed) > 1) targetDelta = speed * 0.3f; // the view keeps turning for a moment
}

// Returns the finger's movement in this frame. On a fast screen, `OnDrag` isn't raised in every frame.
Vector2 VREmulator::dragDelta() const {
    for (const Touch& touch : world().part<Input>().touches())
        if (touch.finger == dragFinger && fingerAt(touch.position) == dragFinger)
            return {touch.delta.x, -touch.delta.y};
    return Vector2(0);
}

void VREmulator::smoothDrag() {
    if (Vector2 offset = dragDelta(); offset != Vector2(0)) {
        targetDelta = offset;
    } else {
        speed *= InputDecayRate;
        targetDelta *= InputDecayRate;
        if (length(speed) < 0.01f) {
            speed = targetDelta = Vector2(0);
            return;
        }
    }
    speed += (targetDelta - speed) * clamp01(1 - MobileSmoothingFactor);
    if (length(speed) > MaxRotationSpeedPerFrame) speed = normalized(speed) * MaxRotationSpeedPerFrame;
    if (length(speed) > InputDeadzone) look(speed.x, speed.y, MobileCameraSensitivityX, MobileCameraSensitivityY);
}

// --- received poses

void RPCEmulator::onStart() {
    cameraRig = findCameraRig(object());
    leftController = object().descendant("LeftControllerAnchor");
    rightController = object().descendant("RightControllerAnchor");
    player = world().first<HestanPlayerController>();
    if (!player) return;
    startingHeight = player->ElevateCameraHeight;
    smoothLocomotion = player->object().inChildren<SmoothLocomotion>(true);
}

void RPCEmulator::onFrame() {
    if (!std::exchange(didFirstActivate, true)) UpdateControllerPositions();
}

void RPCEmulator::CheckUpdateDeviceTransform(TrackableDevice device, const Vector3& position,
                                             const Quaternion& rotation) {
    if (device == TrackableDevice::HMD) {
        logInfo("update head position:{0}", position);
        if (cameraRig) cameraRig->setLocalPose(position, rotation);
        return;
    }
    (device == TrackableDevice::LeftController ? receivedLeft : receivedRight) = Pose{position, rotation};
    UpdateControllerPositions();
}

void RPCEmulator::CheckUpdateTransofrm(const Vector3& position, const Quaternion& rotation) {
    if (!smoothLocomotion) return;
    smoothLocomotion->object().setRotation(rotation);
    smoothLocomotion->CheckControllerReferences();
    smoothLocomotion->MoveCharacter(position - smoothLocomotion->object().position());
}

void RPCEmulator::UpdateControllerHeight(const Vector3& position) {
    if (SceneObject* first = object().childAt(0)) first->setLocalPosition(position);
}

void RPCEmulator::UpdateControllerPositions() {
    auto hold = [](SceneObject* controller, const std::optional<Pose>& received, const Vector3& fallback) {
        Pose pose = received.value_or(Pose{fallback});
        if (controller) controller->setLocalPose(pose.position, pose.rotation);
    };
    hold(leftController, receivedLeft, LeftControllerPosition);
    hold(rightController, receivedRight, RightControllerPosition);
}

void RPCEmulator::ResetHands() {
    receivedLeft = receivedRight = {};
    place(leftController, Vector3(0));
    place(rightController, Vector3(0));
}

void RPCEmulator::ResetAll() {
    ResetHands();
    if (player) player->ElevateCameraHeight = startingHeight;
    didFirstActivate = false;
}

}

DESCRIBE(Hestan::VREmulator, engine::Component) {
    FIELDS(EmulatorEnabled, EditorOnly, RequireGameFocus, EmulatorActionSet, ForceStraightTeleportRotation,
           AllowUpDownControls, PlayerUpAction, PlayerDownAction, MinPlayerHeight, MaxPlayerHeight, LockCameraAction,
           CameraLookAction, CameraLookSensitivityX, CameraLookSensitivityY, MinimumCameraY, MaximumCameraY,
           LeftGripAction, LeftTriggerAction, LeftThumbNearAction, RightGripAction, RightTriggerAction,
           RightThumbNearAction, EnableMobileInput, MobileCameraSensitivityX, MobileCameraSensitivityY,
           EnableMobileSmoothing, MobileSmoothingFactor, MaxRotationSpeedPerFrame, InputDeadzone, InputDecayRate,
           leastAspect, HMDIsActive, LeftControllerPosition, RightControllerPosition);
    property<&Self::MouseRotationY, &Self::SetMouseRotationY>("mouseRotationY");
    FIELDS(player, smoothLocomotion, playerTeleport);
}
DESCRIBE(Hestan::RPCEmulator, engine::Component) { FIELDS(LeftControllerPosition, RightControllerPosition); }
