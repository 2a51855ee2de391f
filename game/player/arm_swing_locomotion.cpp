/*
 * Turns the speed of the player's hands into forward movement, frame by frame. A hand counts only
 * while its required grip and trigger are held; the sum of both speeds must exceed `MinInput` to
 * move the capsule.
 */
#include "game/player/arm_swing_locomotion.h"

#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void ArmSwingLocomotion::onStart() {
    if (!characterController) characterController = object().inChildren<CharacterCapsule>();
    if (!ForwardDirection) ForwardDirection = object();
}

void ArmSwingLocomotion::onFrame() {
    InputBridge& input = InputBridge::Instance();
    // Only the length of the velocity is used, so a backward swing drives the player forwards too.
    leftVelocity = LeftInputReady() ? length(input.GetControllerVelocity(ControllerHand::Left)) : 0;
    rightVelocity = RightInputReady() ? length(input.GetControllerVelocity(ControllerHand::Right)) : 0;
    UpdateMovement();
}

void ArmSwingLocomotion::UpdateMovement() {
    // Hands at 0.8 and 0.4 with a modifier of 5 give 6 metres per second, or 0.06 metres in a
    // frame of 0.01 seconds.
    if (characterController && ForwardDirection && VelocitySum() > MinInput)
        characterController->move(ForwardDirection->forward() *
                                  (VelocitySum() * SpeedModifier * world().clock.frameTime));
}
// A control that isn't required never blocks the hand.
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

}

DESCRIBE(Hestan::ArmSwingLocomotion, Component) {
    FIELDS(characterController, SpeedModifier, ForwardDirection, MinInput, MustBeHoldingLeftTrigger,
           MustBeHoldingRightTrigger, MustBeHoldingLeftGrip, MustBeHoldingRightGrip);
}
