#include "game/player/vr_emulator.h"

#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"
#include "game/player/mobile_input_manager.h"
#include "game/player/tracked_pose.h"

using namespace engine;
using Palmvane::MobileInputManager;

namespace Hestan {

// --- the rig, by the names of its parts

static SceneObject* findCameraRig(SceneObject& above) {
    SceneObject* rig = above.descendant("CameraRig");
    return rig ? rig : above.descendant("HeadsetCameraRig");
}
static void place(SceneObject* object, const Vector3& position) {
    if (object) object->setLocalPose(position, noRotation);
}

// A device that vanished has left its anchor where it was seen last, and the emulated one starts from the anchor's own place.
static void bringBack(SceneObject* part) {
    if (auto* anchor = part ? part->inParents<TrackedPose>() : nullptr)
        anchor->object().setLocalPose(anchor->initialLocalPosition, anchor->initialLocalRotation);
}

void VREmulator::onCreate() {
    cameraRig = findCameraRig(object());
    trackingSpace = cameraRig ? cameraRig->childAt(0) : nullptr;
    if (trackingSpace) trackingSpaceRest = trackingSpace->localPosition();
    leftController = object().descendant("LeftControllerAnchor");
    rightController = object().descendant("RightControllerAnchor");
    findRig();
}

void VREmulator::findRig() {
    if (!player) player = world().first<HestanPlayerController>();
    if (!player) return;
    originalHeight = player->ElevateCameraHeight;
    if (!smoothLocomotion) smoothLocomotion = player->object().inChildren<SmoothLocomotion>(true);
    if (!playerTeleport) playerTeleport = player->object().inChildren<PlayerTeleport>(true);
    if (playerTeleport) priorStraightSetting = playerTeleport->ForceStraightArrow;
    if (!smoothLocomotion)
        return logInfo("No Smooth Locomotion component found. Will not be able to use SmoothLocomotion without calling it manually.");
    if (!smoothLocomotion->isActive()) smoothLocomotion->CheckControllerReferences();
    if (!smoothLocomotion->MoveAction)
        logInfo("Smooth Locomotion Move Action has not been assigned. Make sure to assign this in the inspector if you want to be able to "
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
    if (world().isQuitting()) return;
    ResetAll();
    letGo();
    if (listening) listening->stop();
    InputBridge::OnInputsUpdated->remove(*this, &VREmulator::UpdateInputs);
    MobileInputManager::OnDragStart->remove(*this, &VREmulator::OnMobileDragStart);
    MobileInputManager::OnDrag->remove(*this, &VREmulator::OnMobileDrag);
    MobileInputManager::OnDragEnd->remove(*this, &VREmulator::OnMobileDragEnd);
    MobileInputManager::OnWorldTouch->remove(*this, &VREmulator::OnMobileWorldTouch);
}

// Of the view: nobody will hear when the finger or the key comes up.
void VREmulator::letGo() {
    dragFinger = -1;
    hasDragged = false;
    speed = targetDelta = Vector2(0);
    Input& input = world().part<Input>();
    input.showsCursor = true;
    input.locksCursor = false;
}

bool VREmulator::HasRequiredFocus() const { return !EditorOnly || !RequireGameFocus || world().isFocused; }
bool VREmulator::isTracked(uint32_t traits) const {
    InputDevice* device = world().part<Input>().device(traits);
    return device && device->isTracked();
}

// --- each frame

void VREmulator::onFrame() {
    if (!EmulatorEnabled || !HasRequiredFocus()) return;
    controlHead();
    if (!EditorOnly && !isTracked(InputDevice::Head)) controlPlayer();
    if (EnableMobileInput && EnableMobileSmoothing) smoothDrag();
    placeHead();
    placeHands();
}

void VREmulator::controlHead() {
    if (!LockCameraAction) return;
    Input& input = world().part<Input>();
    bool isLooking = LockCameraAction->value() == 1;
    input.showsCursor = !isLooking;
    input.locksCursor = isLooking;
    if (!isLooking) return;
    Vector2 way = CameraLookAction ? CameraLookAction->value2D() : input.mouseDelta;
    look(way.x, -way.y, CameraLookSensitivityX, CameraLookSensitivityY);
}

void VREmulator::controlPlayer() {
    auto isHeld = [](const Action& action) { return action && action->value() == 1; };
    if (player && AllowUpDownControls) {
        float up = isHeld(PlayerUpAction) ? 1.0f : isHeld(PlayerDownAction) ? -1.0f : 0.0f; // m/s
        float& height = player->ElevateCameraHeight;
        bool isUnderCeiling = up > 0 && trackingSpace && physics().ray(trackingSpace->position(), engine::up, 0.15f, player->GroundedLayers, Triggers::Ignore);
        if (up != 0 && !isUnderCeiling) height = clamp(height + up * world().clock.frameTime, MinPlayerHeight, MaxPlayerHeight);
    }
    if (ForceStraightTeleportRotation && playerTeleport) playerTeleport->ForceStraightArrow = true;
    if (!smoothLocomotion || smoothLocomotion->isEnabled()) return;
    smoothLocomotion->CheckControllerReferences();
    smoothLocomotion->UpdateInputs();
    if (smoothLocomotion->ControllerType == PlayerControllerType::CharacterController) smoothLocomotion->MoveCharacter();
    else smoothLocomotion->MoveRigidCharacter();
}

// The emulated head is the origin of the tracking space, so that pitch turns the view about the eyes.
void VREmulator::placeHead() {
    bool isEmulated = !isTracked(InputDevice::Head);
    if (player) player->ElevateCameraIfNoHMDPresent = isEmulated;
    if (!trackingSpace) return;
    if (isEmulated && player) {
        if (!isHeadEmulated) bringBack(player->CenterEyeAnchor);
        Vector3 eyes = trackingSpace->position();
        eyes.y = player->object().position().y + player->ElevateCameraHeight;
        trackingSpace->setPosition(eyes);
    } else if (isHeadEmulated) {
        place(trackingSpace, trackingSpaceRest);
        mouseRotationY = 0;
        if (playerTeleport) playerTeleport->ForceStraightArrow = priorStraightSetting;
    }
    isHeadEmulated = isEmulated && player;
}

void VREmulator::placeHands() {
    bool areEmulated = !isTracked(InputDevice::LeftHand) && !isTracked(InputDevice::RightHand);
    if (areEmulated && !areHandsEmulated)
        for (SceneObject* hand : {leftController.get(), rightController.get()}) bringBack(hand);
    if (areEmulated) UpdateControllerPositions();
    else if (areHandsEmulated) ResetHands();
    areHandsEmulated = areEmulated;
}

void VREmulator::look(float dx, float dy, float sensitivityX, float sensitivityY) {
    float pitch = clamp(mouseRotationY + dy * sensitivityY, MinimumCameraY, MaximumCameraY);
    if (isFinite(pitch)) mouseRotationY = pitch;
    if (!cameraRig) return logWarning("[VREmulator] Main Camera Transform not found. Cannot apply camera rotation.");
    if (trackingSpace && !isTracked(InputDevice::Head))
        trackingSpace->setLocalEulerAngles({mouseRotationY, trackingSpace->localEulerAngles().y, 0});
    float yaw = dx * sensitivityX;
    if (!player || yaw == 0 || !isFinite(yaw)) return;
    PlayerMovement::beforeTurn->raise(); // hands and what they hold turn along
    player->object().turn({0, yaw, 0});
    PlayerMovement::afterTurn->raise();
}

// --- grips and triggers, right after the devices have been read

std::vector<VREmulator::Emulated> VREmulator::emulatedInputs() {
    using B = InputBridge;
    return {{&VREmulator::LeftTriggerAction, InputDevice::LeftHand, &B::LeftTrigger, &B::LeftTriggerDown, &B::LeftTriggerUp},
            {&VREmulator::LeftGripAction, InputDevice::LeftHand, &B::LeftGrip, &B::LeftGripDown, &B::LeftGripUp},
            {&VREmulator::RightTriggerAction, InputDevice::RightHand, &B::RightTrigger, &B::RightTriggerDown, &B::RightTriggerUp},
            {&VREmulator::RightGripAction, InputDevice::RightHand, &B::RightGrip, &B::RightGripDown, &B::RightGripUp}};
}

void VREmulator::UpdateInputs() {
    if (!EmulatorEnabled || HMDIsActive || !HasRequiredFocus()) return;
    InputBridge& input = InputBridge::Instance();
    float pressed = input.DownThreshold();
    for (Emulated& e : emulated) {
        const Action& action = this->*e.action;
        if (!action || isTracked(e.hand)) continue;
        float before = std::exchange(e.before, action->value());
        input.*e.value = e.before;
        input.*e.down = before < pressed && e.before >= pressed;
        input.*e.up = before >= pressed && e.before < pressed;
    }
    if (LeftThumbNearAction && !isTracked(InputDevice::LeftHand)) input.LeftThumbNear = LeftThumbNearAction->value() == 1;
    if (RightThumbNearAction && !isTracked(InputDevice::RightHand)) input.RightThumbNear = RightThumbNearAction->value() == 1;
}

void VREmulator::UpdateControllerPositions() {
    place(leftController, LeftControllerPosition);
    place(rightController, RightControllerPosition);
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

bool VREmulator::IsPositionOverUI(Vector2 screenPosition) { return MobileInputManager::IsPointerOverUI(screenPosition); }

int VREmulator::fingerAt(Vector2 position) const {
    if (MobileInputManager* manager = *MobileInputManager::Instance)
        for (auto& touch : manager->GetAllTouchInfo())
            if (touch.position == position) return touch.fingerId;
    return -1;
}

void VREmulator::OnMobileDragStart(Vector2 startPosition, Vector2 currentPosition) {
    if (dragFinger >= 0 || IsPositionOverUI(startPosition)) return;
    dragFinger = fingerAt(currentPosition);
    world().part<Input>().showsCursor = false;
}
void VREmulator::OnMobileDrag(Vector2 currentPosition, Vector2 deltaPosition) {
    if (dragFinger < 0 || fingerAt(currentPosition) != dragFinger) return; // another one holds the joystick
    if (!player) findRig();
    if (!player) return logInfo("[VREmulator] Player not found. Cannot apply mobile camera rotation");
    Vector2 way(deltaPosition.x, -deltaPosition.y);
    if (!EnableMobileSmoothing) return look(way.x, way.y, MobileCameraSensitivityX, MobileCameraSensitivityY);
    targetDelta = way;
    hasDragged = true;
}
void VREmulator::OnMobileDragEnd(Vector2 endPosition) {
    if (dragFinger < 0 || fingerAt(endPosition) != dragFinger) return;
    dragFinger = -1;
    hasDragged = false;
    world().part<Input>().showsCursor = true;
    if (EnableMobileSmoothing && length(speed) > 1) targetDelta = speed * 0.3f; // it swings on a little
}

void VREmulator::smoothDrag() {
    if (!std::exchange(hasDragged, false)) {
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

// --- poses from elsewhere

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

void RPCEmulator::CheckUpdateDeviceTransform(TrackableDevice device, const Vector3& position, const Quaternion& rotation) {
    SceneObject* moved = device == TrackableDevice::HMD              ? cameraRig.get()
                         : device == TrackableDevice::LeftController ? leftController.get()
                                                                     : rightController.get();
    if (device == TrackableDevice::HMD) logInfo("update head position:{0}", position);
    if (moved) moved->setLocalPose(position, rotation);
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
    place(leftController, LeftControllerPosition);
    place(rightController, RightControllerPosition);
}
void RPCEmulator::ResetHands() {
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
    field<&Self::EmulatorEnabled>("EmulatorEnabled");
    field<&Self::EditorOnly>("EditorOnly");
    field<&Self::RequireGameFocus>("RequireGameFocus");
    field<&Self::EmulatorActionSet>("EmulatorActionSet");
    field<&Self::ForceStraightTeleportRotation>("ForceStraightTeleportRotation");
    field<&Self::AllowUpDownControls>("AllowUpDownControls");
    field<&Self::PlayerUpAction>("PlayerUpAction");
    field<&Self::PlayerDownAction>("PlayerDownAction");
    field<&Self::MinPlayerHeight>("MinPlayerHeight");
    field<&Self::MaxPlayerHeight>("MaxPlayerHeight");
    field<&Self::LockCameraAction>("LockCameraAction");
    field<&Self::CameraLookAction>("CameraLookAction");
    field<&Self::CameraLookSensitivityX>("CameraLookSensitivityX");
    field<&Self::CameraLookSensitivityY>("CameraLookSensitivityY");
    field<&Self::MinimumCameraY>("MinimumCameraY");
    field<&Self::MaximumCameraY>("MaximumCameraY");
    field<&Self::LeftGripAction>("LeftGripAction");
    field<&Self::LeftTriggerAction>("LeftTriggerAction");
    field<&Self::LeftThumbNearAction>("LeftThumbNearAction");
    field<&Self::RightGripAction>("RightGripAction");
    field<&Self::RightTriggerAction>("RightTriggerAction");
    field<&Self::RightThumbNearAction>("RightThumbNearAction");
    field<&Self::EnableMobileInput>("EnableMobileInput");
    field<&Self::MobileCameraSensitivityX>("MobileCameraSensitivityX");
    field<&Self::MobileCameraSensitivityY>("MobileCameraSensitivityY");
    field<&Self::EnableMobileSmoothing>("EnableMobileSmoothing");
    field<&Self::MobileSmoothingFactor>("MobileSmoothingFactor");
    field<&Self::MaxRotationSpeedPerFrame>("MaxRotationSpeedPerFrame");
    field<&Self::InputDeadzone>("InputDeadzone");
    field<&Self::InputDecayRate>("InputDecayRate");
    field<&Self::HMDIsActive>("HMDIsActive");
    field<&Self::LeftControllerPosition>("LeftControllerPosition");
    field<&Self::RightControllerPosition>("RightControllerPosition");
    field<&Self::player>("player");
    field<&Self::smoothLocomotion>("smoothLocomotion");
    field<&Self::playerTeleport>("playerTeleport");
}
DESCRIBE(Hestan::RPCEmulator, engine::Component) {
    field<&Self::LeftControllerPosition>("LeftControllerPosition");
    field<&Self::RightControllerPosition>("RightControllerPosition");
}
