/*
 * Turns the patient by 90 degrees when a grabbed shoulder is dragged far enough around the root. A
 * grab records the horizontal direction to the shoulder; each frame compares the current direction
 * with it, and past the threshold the hand is made to let go and the root rotates at a limited
 * speed. While a turn runs, no new drag is judged, and its end takes a new reference direction. A
 * separate coroutine brings the patient back to the resting direction.
 */
#include "game/patient/npc_turn_controller.h"

#include "engine/scene/world.h"
#include "game/controls/haptic_pulse.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/patient/patient_ragdoll.h"

using namespace engine;
using Hestan::ControllerHand;

void NPCTurnController::onStart() {
    activeShoulderJoint = leftShoulderJoint;
    initialShoulderDirection = shoulderDirection();
    if (leftGrabHandle) {
        leftGrabHandle->OnGrabEvent.add(*this, &NPCTurnController::OnLeftGrab);
        leftGrabHandle->OnReleaseEvent.add(*this, &NPCTurnController::OnLeftRelease);
    }
    if (!rightGrabHandle) return;
    rightGrabHandle->OnGrabEvent.add(*this, &NPCTurnController::OnRightGrab);
    rightGrabHandle->OnReleaseEvent.add(*this, &NPCTurnController::OnRightRelease);
}

void NPCTurnController::SetTurnParameters(float threshold, float speed, float cooldown) {
    turnThresholdAngle = threshold;
    turnSpeed = speed;
    turnCooldown = cooldown;
}

Vector3 NPCTurnController::shoulderDirection() const {
    if (!activeShoulderJoint || !npcRoot) return forward;
    Vector3 offset = activeShoulderJoint->position() - npcRoot->position();
    // Height is dropped, so lifting or lowering the shoulder doesn't count as dragging.
    return normalized(Vector3(offset.x, 0, offset.z));
}

float NPCTurnController::GetCurrentAngle() const {
    return isGrabbed && activeShoulderJoint ? signedAngle(initialShoulderDirection, shoulderDirection(), up) : 0;
}

void NPCTurnController::grabbed(Grabber* hand, bool left) {
    isGrabbed = true;
    // Anything but a right hand, including no hand, is stored as 2.
    handside = hand && hand->HandSide == ControllerHand::Right ? 1 : 2;
    grabbedLeft = left;
    grabbedRight = !left;
    activeShoulderJoint = left ? leftShoulderJoint : rightShoulderJoint;
    // Must follow the choice of the joint, which `shoulderDirection` reads.
    initialShoulderDirection = shoulderDirection();
}

void NPCTurnController::onFrame() {
    if (isGrabbed && !isTurning) checkForTurn();
    // Tested separately rather than with `else`, so a turn that has just begun moves in the same
    // frame.
    if (isTurning) turn();
}

void NPCTurnController::checkForTurn() {
    if (world().clock.time - lastTurnTime < double(turnCooldown)) return;
    float dragged = signedAngle(initialShoulderDirection, shoulderDirection(), up);
    // The turn follows the drag for both shoulders. Left at +65: `turnLeft` is true and equals
    // `grabbedLeft`, giving +90. Right at +65: `turnLeft` is false and so is `grabbedLeft`, again
    // +90. At -65 the two differ in both cases, giving -90.
    if (std::abs(dragged) >= turnThresholdAngle) startTurn(grabbedLeft ? dragged > 0 : dragged < 0);
}

void NPCTurnController::startTurn(bool turnLeft) {
    if (isTurning || !npcRoot) return;
    isTurning = true;
    lastTurnTime = world().clock.time;
    if (!grabbedLeft && !grabbedRight) return;
    // Computed before the release, whose handlers clear `grabbedLeft` and `grabbedRight`. The sum
    // may leave the usual range, as in 350 + 90 = 440, so `turn` compares angles with
    // `deltaAngle`.
    targetYRotation = eulerAngles(npcRoot->rotation()).y + (turnLeft == grabbedLeft ? 90.0f : -90.0f);
    release(grabbedLeft ? leftGrabHandle : rightGrabHandle);
}

void NPCTurnController::release(Hestan::Grabbable* handle) {
    Grabber* hand = handle ? handle->GetPrimaryGrabber() : nullptr;
    if (!hand) return;
    // Read before the drop, because the release handlers reset `handside` to 0.
    auto side = handside == 2 ? ControllerHand::Left : ControllerHand::Right;
    if (handside)
        Hestan::InputBridge::Instance().VibrateController(Constant::GrabbableHapticsFrequency,
                                                          Constant::GrabbableHapticsAmplitude,
                                                          Constant::GrabbableHapticsDuration, side);
    handle->DropItem(hand);
}

bool NPCTurnController::hasFallen() const {
    auto* body = PatientRagdoll::of(*npcRoot);
    return body && !body->isBalanced();
}

void NPCTurnController::turn() {
    // The root is tested first, since `hasFallen` dereferences it.
    if (!npcRoot || hasFallen()) return CompleteTurn(); // a fallen patient isn't turned
    float now = eulerAngles(npcRoot->rotation()).y, maxStep = turnSpeed * world().clock.frameTime;
    // At 90 degrees per second and 0.02 s per frame a step is at most 1.8 degrees, so a quarter
    // turn takes about 50 frames. The clamp also prevents overshooting the target.
    now += std::clamp(deltaAngle(now, targetYRotation), -maxStep, maxStep);
    // Sets the tilt about x and z to 0.
    npcRoot->setRotation(euler(0, now, 0));
    if (std::abs(deltaAngle(now, targetYRotation)) < 1) CompleteTurn();
}

void NPCTurnController::CompleteTurn() {
    isTurning = false;
    // Without a new reference, the angle just turned would count as a drag if the shoulder is
    // still held.
    initialShoulderDirection = shoulderDirection();
}

void NPCTurnController::RestoreInitialRotation() {
    // Two routines would otherwise set the rotation in turn.
    if (restoreRoutine) restoreRoutine->stop();
    restoreRoutine = npcRoot ? start(restore()) : nullptr;
}

Routine NPCTurnController::restore() {
    Quaternion from = npcRoot->rotation(), to = euler(0, initAngle, 0);
    // A duration of 0 skips the loop, and with it the division.
    for (float time = 0; time < restoreDuration; time += world().clock.frameTime) {
        npcRoot->setRotation(slerp(from, to, time / restoreDuration));
        co_await nextFrame();
        if (!npcRoot) co_return;
    }
    // The last step of the loop falls short of the end, so the exact rotation is set here.
    npcRoot->setRotation(to);
    CompleteTurn();
}

DESCRIBE(NPCTurnController, Component) {
    FIELDS(npcRoot, leftShoulderJoint, rightShoulderJoint, leftGrabHandle, rightGrabHandle, turnThresholdAngle,
           turnSpeed, turnCooldown, showDebugLines, initAngle, restoreDuration);
    METHODS(SetTurnParameters, ForceTurn, RestoreInitialRotation, CompleteTurn, IsBeingGrabbed, IsTurning,
            GetCurrentAngle);
}
