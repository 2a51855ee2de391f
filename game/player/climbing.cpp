#include "game/player/climbing.h"

#include "engine/input/input.h"
#include "game/controls/player_movement.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/player/player_gravity.h"
#include "game/player/smooth_locomotion.h"
#include "game/player/tracked_pose.h"

using namespace engine;

namespace Hestan {

void Climbable::onStart() {
    SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
    GrabPhysics = Hestan::GrabPhysics::FixedJoint;
    CanBeSnappedToSnapZone = false;
    TwoHandedDropBehavior = TwoHandedDropMechanic::None;
    if (BreakDistance == 1) BreakDistance = 0;
    if (rigid && rigid->isKinematic()) rigid = nullptr; // moves on as before, for example with an elevator
    findPlayer();
}

void Climbable::findPlayer() {
    if (playerClimbing) return;
    if (Component* player = GetHestanPlayerController()) playerClimbing = player->object().inChildren<PlayerClimbing>();
}

void Climbable::GrabItem(Grabber& grabbedBy, bool forceEnableGrabTrans, GrabPoint* specifiedPoint) {
    findPlayer(); // the player may have been created after the ladder
    if (playerClimbing) playerClimbing->AddClimber(this, &grabbedBy);
    Grabbable::GrabItem(grabbedBy, forceEnableGrabTrans, specifiedPoint);
}

void Climbable::DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand) {
    if (droppedBy && playerClimbing) playerClimbing->RemoveClimber(droppedBy);
    Grabbable::DropItem(droppedBy, resetVelocity, resetParent, switchHand);
}

// --- grips

void PlayerClimbing::onStart() {
    rig = object().inParents<HestanPlayerController>();
    characterController = object().inChildren<CharacterCapsule>();
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    playerGravity = object().inChildren<PlayerGravity>(true);
    playerRigid = object().get<Body>();
    PlayerMovement::beforeTeleport->add(*this, &PlayerClimbing::releaseAll);
    PlayerMovement::beforeTurn->add(*this, &PlayerClimbing::beginTurn);
    PlayerMovement::afterTurn->add(*this, &PlayerClimbing::endTurn);
}

void PlayerClimbing::AddClimber(Climbable* climbable, Grabber* grabber) {
    if (!climbable || !grabber || std::find(climbers.begin(), climbers.end(), grabber) != climbers.end()) return;
    if (!grabber->DummyTransform) {
        grabber->DummyTransform = world().create("DummyTransform", &grabber->object());
        grabber->DummyTransform->setLocalPose(Vector3(0), noRotation);
    }
    grabber->DummyTransform->setParent(&climbable->object());
    grabber->PreviousPosition = grabber->DummyTransform->position();
    // The hand's way to the hold doesn't pull the body.
    bool right = grabber->HandSide == ControllerHand::Right;
    if (SceneObject* controller = right ? RightControllerTransform : LeftControllerTransform)
        (right ? previousRightControllerPosition : previousLeftControllerPosition) = controller->position();
    climbers.push_back(grabber);
    lastHold = climbable;
    pushed = 0;
    if (characterController) pulledFrom = characterController->object().position().y;
}

void PlayerClimbing::RemoveClimber(Grabber* grabber) {
    if (std::erase(climbers, grabber) == 0 || !grabber || !grabber->DummyTransform) return;
    grabber->DummyTransform->setParent(&grabber->object());
    grabber->DummyTransform->setLocalPosition(Vector3(0));
}

bool PlayerClimbing::GrippingAtLeastOneClimbable() {
    for (auto& grabber : climbers) {
        if (!isGripping(grabber)) continue;
        if (loggedClimber != grabber) logInfo("Gripping Climber : {0}", grabber->object().name());
        loggedClimber = grabber;
        return true;
    }
    climbers.clear();
    loggedClimber = nullptr;
    return !landing.empty(); // players who have let go still climb to the place where they will stand
}

void PlayerClimbing::releaseAll() { // also called before teleports, otherwise the hands would stay at their holds
    for (auto& grabber : std::vector<Ref<Grabber>>(climbers))
        if (isGripping(grabber)) grabber->HeldGrabbable->DropItem(grabber);
    isHolding = false;
    landing.clear();
    foothold = {};
}

void PlayerClimbing::onDisable() {
    releaseAll();
    if (std::exchange(wasGrippingClimbable, false)) setClimbing(false);
}

// --- each frame

void PlayerClimbing::onAfterFrame() {
    checkClimbing();
    if (isHolding && IsRigidbodyPlayer()) return; // the previous positions stay those of the grip
    if (LeftControllerTransform) previousLeftControllerPosition = LeftControllerTransform->position();
    if (RightControllerTransform) previousRightControllerPosition = RightControllerTransform->position();
}

// Adds the controllers' positions, multiplied by `sign`, to their previous ones: subtracted before a turn and added
// after it, they cancel its movement, which must not pull the body. Without a headset, scripts keep the hands of
// climbers in place.
void PlayerClimbing::addToPrevious(float sign) {
    const Input& input = world().part<Input>();
    if (LeftControllerTransform && input.device(InputDevice::LeftHand))
        previousLeftControllerPosition += LeftControllerTransform->position() * sign;
    if (RightControllerTransform && input.device(InputDevice::RightHand))
        previousRightControllerPosition += RightControllerTransform->position() * sign;
}

Vector3 PlayerClimbing::gripOf(const Grabber& grabber) {
    return grabber.DummyTransform ? grabber.DummyTransform->position() : grabber.object().position();
}
Grabber* PlayerClimbing::leadingHand() const { // the hand that gripped last
    auto last = std::find_if(climbers.rbegin(), climbers.rend(), isGripping);
    return last == climbers.rend() ? nullptr : last->get();
}

void PlayerClimbing::checkClimbing() {
    Grabber* hand = leadingHand();
    if (hand) landing.clear(), foothold = {};
    if (std::exchange(isHolding, hand != nullptr) && !hand) land();
    GrippingClimbable = GrippingAtLeastOneClimbable();
    if (std::exchange(wasGrippingClimbable, GrippingClimbable) != GrippingClimbable) setClimbing(GrippingClimbable);
    if (hand && IsRigidbodyPlayer()) return DoPhysicalClimbing();
    if (hand) {
        moveBody(stopAtObstacles(pullOf(*hand)));
        climbThroughOpening(gripOf(*hand));
    } else if (!landing.empty()) {
        moveToLanding();
    } else {
        stepDown();
    }
    for (auto& grabber : climbers)
        if (isGripping(grabber)) grabber->PreviousPosition = gripOf(*grabber);
}

void PlayerClimbing::setClimbing(bool gripping) {
    if (smoothLocomotion) gripping ? smoothLocomotion->DisableMovement() : smoothLocomotion->EnableMovement();
    if (playerGravity) playerGravity->ToggleGravity(!gripping);
}

// Returns the displacement for the body: opposite to the hand's own movement, plus the movement of the held object.
Vector3 PlayerClimbing::pullOf(const Grabber& hand) {
    bool right = hand.HandSide == ControllerHand::Right;
    SceneObject* controller = right ? RightControllerTransform : LeftControllerTransform;
    if (!controller) return Vector3(0);
    Vector3 controllerMoveAmount =
        (right ? previousRightControllerPosition : previousLeftControllerPosition) - controller->position();
    auto* tracked = controller->inParents<TrackedPose>();
    if (tracked) controllerMoveAmount += tracked->catchingUp();
    if (hand.handPhysics && hand.handPhysics->isWaiting) controllerMoveAmount = Vector3(0);
    return controllerMoveAmount - (hand.PreviousPosition - gripOf(hand));
}

// Keeps the feet above the ground and the head below ceilings; the short climbing capsule alone would let the player
// sink in up to the hips. A hand that has moved on while the body was stopped has to return by that distance, `pushed`,
// before the body follows it again.
Vector3 PlayerClimbing::stopAtObstacles(Vector3 offset) {
    if (!characterController) return offset;
    constexpr float fastest = 1.5f; // metres per second at which the body follows once there is no obstacle
    constexpr float sunk = 0.2f;    // metres; the feet can be a little below the ground
    float wanted = offset.y - pushed, step = fastest * world().clock.frameTime;
    float lowest = std::min(offset.y, 0.0f) - step, highest = std::max(offset.y, 0.0f) + step;
    Vector3 feet = body().position();
    if (Hit ground = floorBelow(feet + up * sunk, feet.y + lowest)) lowest = std::min(ground.point.y - feet.y, 0.0f);
    offset.y = clamp(wanted, lowest, std::min(highest, headroom()));
    pushed = offset.y - wanted;
    return offset;
}

void PlayerClimbing::moveBody(const Vector3& offset) {
    if (isZero(offset)) return;
    if (smoothLocomotion) smoothLocomotion->MoveCharacter(offset);
    else if (characterController) characterController->move(offset);
}

// --- as a rigid body

bool PlayerClimbing::IsRigidbodyPlayer() {
    if (!hasCheckedRigidPlayer) {
        isRigidPlayer = smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::Rigidbody;
        hasCheckedRigidPlayer = true;
    }
    return isRigidPlayer;
}

// Moves the body so that the controller returns to the place where it gripped.
void PlayerClimbing::DoPhysicalClimbing() {
    Grabber* hand = leadingHand();
    if (!playerRigid) playerRigid = object().get<Body>(); // created by `SmoothLocomotion`
    if (!hand || !playerRigid) return;
    playerRigid->setVelocity(moveTowards(playerRigid->velocity(), pullOf(*hand) * (world().clock.step * 2000), 1));
}

}

using namespace Hestan;
DESCRIBE(Hestan::Climbable, Hestan::Grabbable) {}
DESCRIBE(Hestan::PlayerClimbing, Hestan::ClimbingBody) {
    FIELDS(LeftControllerTransform, RightControllerTransform, ApplyHapticsOnGrab, VibrateFrequency, VibrateAmplitude,
           VibrateDuration);
}
