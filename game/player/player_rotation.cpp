/*
 * Turns the player about the vertical axis from stick input. `onFrame` takes the strongest input
 * and passes it to the snap or the smooth method, which sets `rotationAmount` in degrees and calls
 * `turn` to apply it. `previousXInput` has to be updated after that, because snapping compares the
 * input of this frame with that of the last one. Smooth turning also tells listeners whether the
 * view is turning, and `endSmoothTurn` closes such a turn when the mode changes or input is
 * disallowed.
 */
#include "game/player/player_rotation.h"

#include "engine/physics/teleport.h"
#include "game/controls/player_movement.h"
#include "game/grab/velocity_tracker.h"
#include "game/player/player_controller.h"

using namespace engine;

namespace Hestan {

void PlayerRotation::onFrame() {
    if (uirobotmanager && uirobotmanager->isActive() &&
        distance(uirobotmanager->position(), object().position()) >= dirpos)
        uirobotmanager->setActive(false);
    if (!AllowInput || RotationType != RotationMechanic::Smooth) endSmoothTurn();
    if (!AllowInput) return;
    float xAxis = GetAxisInput();
    if (RotationType == RotationMechanic::Smooth) DoSmoothRotation(xAxis);
    else DoSnapRotation(xAxis);
    previousXInput = xAxis;
}

void PlayerRotation::onDisable() {
    if (object().isActive()) endSmoothTurn();
}

// Notifies the listeners when the stick no longer turns the player. Otherwise the view would stay narrow.
void PlayerRotation::endSmoothTurn() {
    if (std::exchange(isTurning, false)) afterRotateAction.raise();
}

float PlayerRotation::GetAxisInput() {
    float strongest = 0;
    auto consider = [&](float value) {
        // Compares magnitudes but keeps the sign: inputs of 0.5 and -0.8 give -0.8. On a tie, the
        // earlier source wins.
        if (std::abs(value) > std::abs(strongest)) strongest = value;
    };
    for (InputAxis axis : inputAxis) consider(InputBridge::Instance().GetInputAxisValue(axis).x);
    if (RotateAction) consider(RotateAction->value2D().x);
    return strongest;
}

void PlayerRotation::turn() {
    PlayerMovement::beforeTurn->raise(); // hands and held items turn with the player
    auto* rig = object().inParents<HestanPlayerController>();
    SceneObject* eyes = rig && rig->CameraRig ? rig->CenterEyeAnchor.get() : nullptr;
    Vector3 angles = object().eulerAngles(), view = eyes ? eyes->position() : Vector3(0);
    object().setEulerAngles({angles.x, angles.y + rotationAmount, angles.z});
    // The eyes stay in place, also when the player leans over a table that stops the body.
    if (eyes) rig->CameraRig->move(view - eyes->position(), true);
    if (RotationType == RotationMechanic::Snap) markTeleported(object());
    PlayerMovement::afterTurn->raise();
    if (RotationType == RotationMechanic::Snap) // otherwise an item released now would be thrown
        world().each<VelocityTracker>([](VelocityTracker& tracker) { tracker.ignoreJump(); });
}

void PlayerRotation::DoSnapRotation(float xInput) {
    rotationAmount = 0;
    // Turns when the stick crosses the threshold, not while it is held. With a threshold of 0.75,
    // inputs of 0.5, 0.8 and 0.9 in successive frames turn the player once, at 0.8; the stick has
    // to fall below 0.75 before it can turn them again.
    if (xInput >= SnapInputAmount && previousXInput < SnapInputAmount) rotationAmount = SnapRotationAmount;
    else if (xInput <= -SnapInputAmount && previousXInput > -SnapInputAmount) rotationAmount = -SnapRotationAmount;
    if (rotationAmount == 0 || world().clock.frameTime <= 0) return; // while the game is paused, a menu stays in view
    recentSnapTurnTime = world().clock.time;
    turn();
}

// The initial time of -1 keeps this false at time 0, before the first turn.
bool PlayerRotation::RecentlySnapTurned() { return world().clock.time - recentSnapTurnTime <= 0.1; }

void PlayerRotation::DoSmoothRotation(float xInput) {
    // At 40 degrees per second, half stick and a frame of 0.02 seconds, this is 0.4 degrees. In a
    // paused frame it is 0, so listeners hear that the turn is over.
    rotationAmount = std::abs(xInput) >= SmoothTurnMinInput ? SmoothTurnSpeed * xInput * world().clock.frameTime : 0;
    isTurning = std::abs(rotationAmount) > 0.01f;
    (isTurning ? beforeRotateAction : afterRotateAction).raise();
    if (rotationAmount != 0) turn();
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::RotationMechanic, Snap, Smooth);
DESCRIBE(Hestan::PlayerRotation, Component) {
    FIELDS(AllowInput, inputAxis, RotateAction, RotationType, SnapRotationAmount, SnapInputAmount, SmoothTurnSpeed,
           SmoothTurnMinInput, uirobotmanager, dirpos);
    EVENTS(beforeRotateAction, afterRotateAction);
    event<&PlayerMovement::beforeTurn>("OnBeforeRotate");
    event<&PlayerMovement::afterTurn>("OnAfterRotate");
    METHODS(GetAxisInput, DoSnapRotation, RecentlySnapTurned, DoSmoothRotation);
}
