/*
 * Turns input into changes to the player's rig and to scene objects: a press or release condition,
 * an object switched on and off, walking by arm swinging, height calibration and scaling.
 * Switching and repeated calibration react to an action's `performed` event, while arm swinging
 * and scaling read `InputBridge` in each frame. The first calibration runs as a routine that waits
 * for a usable camera height and saves the old offset before replacing it.
 */
#include "game/player/body_helpers.h"

#include "engine/input/input.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

// A press is only noticed if a call falls within it. For `OnReleased`, calls that find the action
// up, down, up, up return false, false, true, true; the last value repeats until `ResetComponent`
// clears `triggered`. A missing action counts as not pressed.
bool XRInputCondition::ExecuteAction() {
    bool isPressed = MetAction && MetAction->isPressed();
    if (triggerType == TriggerType::OnPressed) return isPressed;
    triggered |= isPressed;
    return triggered && !isPressed;
}

void XRInputCondition::Validation() {
    if (triggerType == TriggerType::OnReleased && !triggerBox) triggerBox = object().get<TriggerBox>();
}

void ToggleActiveOnInputAction::onEnable() {
    if (!InputAction) return;
    InputAction->enable();
    // `onDisable` removes this same handler. If it stayed, enabling the component again could add
    // a second one, and two toggles for one press would cancel out.
    InputAction->performed.add(*this, &ToggleActiveOnInputAction::toggle);
}

void ToggleActiveOnInputAction::onDisable() {
    if (InputAction) InputAction->performed.remove(*this, &ToggleActiveOnInputAction::toggle);
}
void ToggleActiveOnInputAction::toggle(engine::InputAction*) {
    if (ToggleObject) ToggleObject->setActive(!ToggleObject->isActiveSelf());
}

// --- arm swinging

void ArmSwingLocomotion::onStart() {
    if (!characterController) characterController = object().inChildren<CharacterCapsule>();
    if (!ForwardDirection) ForwardDirection = object();
}

void ArmSwingLocomotion::onFrame() {
    InputBridge& input = InputBridge::Instance();
    // A hand that isn't ready counts as still, so the other hand can move the player alone.
    leftVelocity = LeftInputReady() ? length(input.GetControllerVelocity(ControllerHand::Left)) : 0;
    rightVelocity = RightInputReady() ? length(input.GetControllerVelocity(ControllerHand::Right)) : 0;
    UpdateMovement();
}

void ArmSwingLocomotion::UpdateMovement() {
    // With the default modifier of 5, hands at 0.5 and 0.7 metres per second give 6 metres per
    // second; `frameTime` turns that into this frame's distance.
    if (characterController && ForwardDirection && VelocitySum() > MinInput)
        characterController->move(ForwardDirection->forward() *
                                  (VelocitySum() * SpeedModifier * world().clock.frameTime));
}

// A control that isn't required is ignored; a required one passes from 0.1 upwards.
static bool isReady(bool mustGrip, float grip, bool mustPull, float trigger) {
    return !(mustGrip && grip < 0.1f) && !(mustPull && trigger < 0.1f);
}
bool ArmSwingLocomotion::LeftInputReady() {
    InputBridge& input = InputBridge::Instance();
    return isReady(MustBeHoldingLeftGrip, input.LeftGrip, MustBeHoldingLeftTrigger, input.LeftTrigger);
}
bool ArmSwingLocomotion::RightInputReady() {
    InputBridge& input = InputBridge::Instance();
    return isReady(MustBeHoldingRightGrip, input.RightGrip, MustBeHoldingRightTrigger, input.RightTrigger);
}

// --- height

void CalibratePlayerHeight::onStart() {
    if (CalibrateHeightAction) {
        CalibrateHeightAction->enable();
        CalibrateHeightAction->performed.add(*this, &CalibratePlayerHeight::onCalibrateAction);
    }
    if (!PlayerController) PlayerController = object().inChildren<HestanPlayerController>();
    if (CalibrateOnStart) calibrating = start(calibrateOnceTracked());
}

void CalibratePlayerHeight::onEnable() { // restarts a calibration that was interrupted before the head was tracked
    // The handle is set only while a calibration is pending, so one that has finished isn't
    // repeated.
    if (calibrating && !calibrating->isRunning()) calibrating = start(calibrateOnceTracked());
}

Routine CalibratePlayerHeight::calibrateOnceTracked() {
    co_await seconds(0.1);
    // An untracked head is at floor level.
    co_await until([this] { return GetCurrentPlayerHeight() > 0.1f; });
    calibrating = nullptr;
    // Must come before the calibration, otherwise `ResetPlayerHeight` would restore the calibrated
    // offset.
    SetInitialOffset();
    CalibrateHeight();
}

void CalibratePlayerHeight::CalibrateHeight(float height) {
    // Replaces the offset rather than adding to it: a wanted height of 1.8 at a camera height of
    // 1.6 gives 0.2.
    if (PlayerController) PlayerController->CharacterControllerYOffset = height - GetCurrentPlayerHeight();
}
void CalibratePlayerHeight::SetInitialOffset() {
    if (PlayerController) initialOffset = PlayerController->CharacterControllerYOffset;
}
void CalibratePlayerHeight::ResetPlayerHeight() {
    if (PlayerController) PlayerController->CharacterControllerYOffset = initialOffset;
}

void PlayerScaler::onFrame() {
    float stick = InputBridge::Instance().RightThumbstickAxis.y, passed = world().clock.frameTime;
    auto& keys = world().part<Input>().keys;
    // The scale changes by 1 per second, so growing from 1 to the limit of 2 takes one second.
    // Shrinking is tested first and wins if both keys are held.
    if (stick < -0.5f || keys.isHeld(Key::H)) Scale -= passed;
    else if (stick > 0.5f || keys.isHeld(Key::J)) Scale += passed;
    Scale = clamp(Scale, 0.1f, 2);
    for (auto& scaled : ScaleObjects)
        if (scaled) scaled->setLocalScale(Vector3(Scale));
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::XRInputCondition::TriggerType, OnPressed, OnReleased);
DESCRIBE(Hestan::XRInputCondition, TriggerCondition) { FIELDS(MetAction, triggerType, triggerBox); }
DESCRIBE(Hestan::ToggleActiveOnInputAction, Component) { FIELDS(InputAction, ToggleObject); }
DESCRIBE(Hestan::ArmSwingLocomotion, Component) {
    FIELDS(characterController, SpeedModifier, ForwardDirection, MinInput, MustBeHoldingLeftTrigger,
           MustBeHoldingRightTrigger, MustBeHoldingLeftGrip, MustBeHoldingRightGrip);
}
DESCRIBE(Hestan::CalibratePlayerHeight, Component) {
    FIELDS(DesiredPlayerHeight, PlayerController, CalibrateOnStart, CalibrateHeightAction);
}
DESCRIBE(Hestan::PlayerScaler, Component) { FIELDS(ScaleObjects, Scale, scaleSpeed); }
DESCRIBE(Hestan::Seat, Component) { field<&Self::index>("index"); }
