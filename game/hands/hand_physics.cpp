#include "game/hands/hand_physics.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/min_inertia.h"
#include "engine/physics/teleport.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/player_movement.h"
#include "game/controls/vr_ui_system.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/in_hands.h"
#include "game/grab/player_rig.h"
#include "game/grab/sweep.h"
#include "game/hands/hand_reach.h"
#include "game/hands/hand_rest.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void HandRepresentationHelper::onFrame() {
    if (HandToToggle && OtherHandTransform)
        HandToToggle->setActive(distance(HandToToggle->position(), OtherHandTransform->position()) >= DistanceToShow);
}

void HandTether::onDisable() {
    if (hand && !object().isActive()) hand->park();
}
void HandTether::onDestroy() {
    if (hand) hand->object().destroyNow();
}

bool HandPhysics::HoldingObject() const { return ThisGrabber && ThisGrabber->HoldingItem(); }

void HandPhysics::onStart() {
    rigid = object().get<Body>();
    for (auto* joint : object().all<ConfigurableJoint>())
        if (!configJoint && !(ThisGrabber && ThisGrabber->joint == joint)) configJoint = joint;
    logInfo("Hand Physics Initialized: {0}, localPosition: {1}, localEulerAngles: {2}", object().name(),
            object().localPosition(), object().localEulerAngles());
    if (!AttachTo) AttachTo = world().create("AttachToTransform");
    AttachTo->setParent(object().parent());
    AttachTo->setLocalPose(Vector3(0), noRotation);
    if (!AttachTo->get<Body>()) {
        Body& anchor = AttachTo->add<Body>();
        anchor.setKinematic(true);
        anchor.setUsesGravity(false);
        anchor.setConstraints(Freeze::All);
    }
    if (updateType == UpdateType::JOINT && configJoint) {
        configJoint->setConnectedBody(AttachTo->get<Body>());
        configJoint->setMotions(JointMotion::Locked, JointMotion::Free);
        configJoint->rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
        configJoint->slerpDrive = {1000, 50, 1000};
    } else if (configJoint) {
        SceneObject::destroy(*configJoint);
    }
    if (HandModel) modelPose = {HandModel->localPosition(), HandModel->localRotation()};
    handColliders.clear();
    for (Collider* collider : object().allInChildren<Collider>())
        if (collider->isEnabled() && !collider->isTrigger()) {
            handColliders.push_back(collider);
            if (ColliderMaterial) collider->setMaterial(ColliderMaterial);
        }
    // The player's hands pass through each other; otherwise their fingers would interlock when they cross.
    for (auto* other : world().all<HandPhysics>(true))
        for (auto& theirs : other->handColliders)
            for (auto& own : handColliders)
                if (other != this && theirs) own->ignore(*theirs);
    if (SceneObject* controller = object().parent()) controller->add<HandTether>().hand = this;
    object().survivesScenes = object().root().survivesScenes;
    object().setParent(nullptr); // from now on only physics moves the hand
    lastPosition = object().position();
    // The rig and the UI system store one hand per side.
    if (controllerHand == ControllerHand::None) return;
    bool isRight = controllerHand == ControllerHand::Right;
    if (auto* rig = world().first<PlayerRig>()) (isRight ? rig->rightHandPhysics : rig->leftHandPhysics) = this;
    if (!handPointer) return;
    VRUISystem& ui = VRUISystem::Instance();
    (isRight ? ui.RightPointerTransform : ui.LeftPointerTransform) = handPointer;
}

void HandPhysics::onEnable() {
    start(ignorePlayer());
    if (std::exchange(isTeleporting, false))
        isParked = true; // the hand missed the end of the teleport; the next frame detaches it
    if (DisableGrabber) DisableGrabber->setEnabled(false);
    if (ThisGrabber) {
        ThisGrabber->setEnabled(true);
        ThisGrabber->onAfterGrabEvent.add(*this, &HandPhysics::OnAfterGrabEvent);
        ThisGrabber->onReleaseEvent.add(*this, &HandPhysics::OnReleaseEvent);
        if (HoldingObject()) OnAfterGrabEvent(ThisGrabber->HeldGrabbable);
    }
    PlayerMovement::beforeTeleport->add(*this, &HandPhysics::beginTeleport);
    PlayerMovement::afterTeleport->add(*this, &HandPhysics::endTeleport);
    PlayerMovement::beforeTurn->add(*this, &HandPhysics::LockLocalPosition);
    PlayerMovement::afterTurn->add(*this, &HandPhysics::UnlockLocalPosition);
    PlayerMovement::beforeMove->add(*this, &HandPhysics::LockOffset);
    PlayerMovement::afterMove->add(*this, &HandPhysics::UnlockOffset);
}

void HandPhysics::onDisable() {
    if (rigid) { // otherwise the hand would drift away
        rigid->setVelocity(Vector3(0));
        rigid->setAngularVelocity(Vector3(0));
    }
    removeColliderCopies(); // another hand may take over the held item
    if (ThisGrabber) {
        ThisGrabber->onAfterGrabEvent.remove(*this, &HandPhysics::OnAfterGrabEvent);
        ThisGrabber->onReleaseEvent.remove(*this, &HandPhysics::OnReleaseEvent);
        ThisGrabber->setEnabled(false);
    }
    if (DisableGrabber) DisableGrabber->setEnabled(true);
    PlayerMovement::beforeTeleport->remove(*this, &HandPhysics::beginTeleport);
    PlayerMovement::afterTeleport->remove(*this, &HandPhysics::endTeleport);
    PlayerMovement::beforeTurn->remove(*this, &HandPhysics::LockLocalPosition);
    PlayerMovement::afterTurn->remove(*this, &HandPhysics::UnlockLocalPosition);
    PlayerMovement::beforeMove->remove(*this, &HandPhysics::LockOffset);
    PlayerMovement::afterMove->remove(*this, &HandPhysics::UnlockOffset);
}

// --- each frame

void HandPhysics::onFrame() {
    if (!isReady()) return;
    hitCooldown = std::max(0.0f, hitCooldown - world().clock.frameTime);
    waitDuringPause();
    storeTrackedPose();
    placeModel();
    watchFlyingItem();
    if (Vector3 target = controllerPose().position;
        SnapBackDistance > 0 && distance(target, object().position()) > SnapBackDistance) {
        object().setPosition(target);
        moveHeldItem(ThisGrabber, Vector3(0));
    }
    if (!AttachTo->isActive()) return park(); // the controller is hidden
    if (std::exchange(isParked, false)) object().setParent(nullptr);
    watchHeldItem();
    returnStuckHand();
    rigidVelocity = length(rigid->velocity());
    angularVelocity = length(rigid->angularVelocity());
    Vector3 position = object().position();
    if (world().clock.frameTime > 0) velocity = distance(position, lastPosition) / world().clock.frameTime;
    lastPosition = position;
}

// False for an end of a rope and for a part of an item in the other hand, because both move with the hands.
static bool isFixedInRoom(const Grabbable& item) {
    SceneObject* parent = item.object().parent();
    Grabbable* whole = parent ? parent->inParents<Grabbable>() : nullptr;
    bool isCarried = whole && whole->BeingHeld && whole->CanBeMoved();
    return !isCarried && item.LinkType() == RopeLinkType::None;
}

void HandPhysics::waitDuringPause() {
    constexpr float near = 0.1f; // metres
    if (!holdsImmovableItem(*this) || !isFixedInRoom(*ThisGrabber->HeldGrabbable)) isWaiting = false;
    else if (world().clock.frameTime <= 0) isWaiting = true;
    else if (isWaiting) isWaiting = distance(AttachTo->position(), controllerPose().position) > near;
}

// An empty hand can get stuck, for example below a desk; move it back once the way is clear.
void HandPhysics::returnStuckHand() {
    float gap = HoldingObject() ? 0 : distance(AttachTo->position(), object().position());
    awayTime = gap > stuckDistance ? awayTime + world().clock.frameTime : 0;
    if (awayTime > stuckTime || gap > lostDistance) returnToController(*this);
}

void HandPhysics::park() {
    if (!AttachTo) return;
    isParked = true;
    object().setParent(AttachTo);
    object().setLocalPose(Vector3(0), noRotation);
}

void HandPhysics::placeModel() {
    if (!HandModelOffset || !ThisGrabber) return;
    GrabbablesInTrigger* near = ThisGrabber->GrabsInTrigger();
    bool isAutoAttached = near && near->ClosestGrabbable && near->ClosestGrabbable->AutoAttach;
    SceneObject* grip = HoldingObject() || isAutoAttached ? ThisGrabber->HandsGraphics.get() : nullptr;
    if ((HoldingObject() || isAutoAttached) && !grip) return;
    // The hand stays visible when a script hides or shrinks the item.
    Vector3 scale = grip ? glm::abs(grip->worldScale()) : Vector3(1);
    bool isHidden =
        grip && ((grip->isActiveSelf() && !grip->isActive()) || std::min({scale.x, scale.y, scale.z}) < 0.01f);
    if (grip && !isHidden) {
        HandModelOffset->setParent(grip);
        HandModelOffset->setLocalPose(modelPose.position / scale, modelPose.rotation);
        HandModelOffset->setLocalScale(Vector3(1) / glm::abs(inverse(modelPose.rotation) * scale));
    } else if (HandModel) {
        HandModelOffset->setParent(HandModel);
        HandModelOffset->setLocalPose(Vector3(0), noRotation);
        HandModelOffset->setLocalScale(Vector3(1));
    }
}

// --- each physics step

void HandPhysics::onStep() {
    if (!isReady() || isParked) return;
    switch (updateType) {
    case UpdateType::JOINT: break; // the joint connects the hand to `AttachTo`
    case UpdateType::RIGID: followByVelocity(); break;
    case UpdateType::FORCE: followByForce(); break;
    }
    ignoreSmallItems();
    if (!collisions.empty()) lastTouch = world().clock.time;
    collisions.clear(); // filled again by the contacts of this step
}

bool HandPhysics::isSlowedByContact() const {
    Grabbable* held = ThisGrabber ? ThisGrabber->HeldGrabbable.get() : nullptr;
    bool ice = held && held->object().name() == "ice_broken(Clone)";
    for (auto& collider : collisions) {
        if (!collider) continue;
        const std::string& name = collider->object().name();
        if (name == "poop_eaten(Clone)" || (ice && name == "Bip001 Head")) return true;
    }
    return false;
}

static bool touchesLimb(const std::vector<Ref<Collider>>& collisions) {
    return std::any_of(collisions.begin(), collisions.end(),
                       [](auto& part) { return part && part->object().layer() == layers::ragdoll; });
}

static bool touchesHand(const std::vector<Ref<Collider>>& collisions) {
    return std::any_of(collisions.begin(), collisions.end(), [](auto& part) { return part && isInHands(*part); });
}

static Grabbable* itemOnJoint(const Grabber* hand) {
    Grabbable* held = hand ? hand->HeldGrabbable.get() : nullptr;
    bool isJointed =
        held && (held->GrabPhysics == GrabPhysics::FixedJoint || held->GrabPhysics == GrabPhysics::PhysicsJoint);
    return isJointed && held->GetPrimaryGrabber() == hand ? held : nullptr;
}

// Returns the angular velocity, relative to the hand, that turns the item to the direction in which its grabber points.
static Vector3 turnOf(Grabbable& held) {
    constexpr float share = 0.5f;                            // of the remaining angle, in each step
    const float maxSpeed = held.RecentlyCollided() ? 2 : 20; // radians per second
    float degrees;
    Vector3 axis;
    toAngleAxis(held.grabTransform().rotation() * inverse(held.object().rotation()), degrees, axis);
    return clampLength(axis * (deltaAngle(0, degrees) * toRadians * share / held.world().clock.step), maxSpeed);
}

// Gives an item on a joint the hand's velocity; otherwise the light hand would keep swinging with a heavy item.
// `maxChange`: metres per second in one step; when it is small, an obstacle can stop the item and thereby the hand.
static void matchHandVelocity(const Body& hand, Grabbable& held, float maxChange) {
    Body* item = held.object().inParents<Body>();
    if (!item || item == &hand || item->object().get<Joint>()) return;
    Vector3 turn = isTurnedInHand(held) ? turnOf(held) : Vector3(0), center = item->worldCenterOfMass();
    Vector3 velocity = hand.velocityAt(center) + cross(turn, center - hand.object().position());
    item->setVelocity(moveTowards(item->velocity(), velocity, maxChange));
    // Weight of the hand's rotation in each physics step. It is lower during a recoil, so that the weapon tilts.
    float weight = held.requestSpringTime() > held.world().clock.time ? 0.7f : 1;
    item->setAngularVelocity(lerp(item->angularVelocity(), hand.angularVelocity() + turn, weight));
}

// While the hand waits, the pose that the controller had before the pause.
Pose HandPhysics::controllerPose() const { return isWaiting ? trackingSpace() * trackedPose : AttachTo->pose(); }

Pose HandPhysics::closingPose() const {
    constexpr float acceleration = 0.2f; // metres per second above the average speed
    // A controller that speeds up is already carrying the item away that the hand has closed around.
    bool isLeaving = ThisGrabber && targetSpeed > length(ThisGrabber->GetGrabberAveragedVelocity()) + acceleration;
    // At a patient, the controller may already be deep inside the body, next to another limb.
    bool usesController = isReady() && !isLeaving && !touchesLimb(collisions);
    return usesController ? controllerPose() : object().pose();
}

Pose HandPhysics::targetPose() const { return *PlayerMovement::simulatedToDisplayed * controllerPose(); }

// The space in which devices are tracked. It moves with the player.
Pose HandPhysics::trackingSpace() const {
    Camera* eyes = Camera::main();
    SceneObject* space = eyes ? eyes->object().parent() : nullptr;
    return space && AttachTo->isBelow(*space) ? space->pose() : Pose{};
}

void HandPhysics::storeTrackedPose() {
    if (!isWaiting) trackedPose = trackingSpace().inverse() * AttachTo->pose();
}

// The controller's pose at the time of the current physics step, interpolated between the last two frames. Otherwise
// the hand would move in jerks that the held item can't follow, because the number of frames between two steps varies.
Pose HandPhysics::targetPoseInStep() {
    auto& clock = world().clock;
    if (std::exchange(targetFrame, clock.frame) != clock.frame)
        stepsLeft = float(clock.blend) + clock.frameTime / clock.step; // `blend` is still that of the previous frame
    --stepsLeft;
    Pose goal = targetPose(), previous = *PlayerMovement::simulatedToDisplayed * trackingSpace() * trackedPose;
    constexpr float maxSpeed = 8; // metres per second; a faster hand was teleported
    if (stepsLeft <= 0 || distance(previous.position, goal.position) >= maxSpeed * clock.frameTime) return goal;
    float previousWeight = std::min(stepsLeft * clock.step / clock.frameTime, 1.0f);
    return {lerp(goal.position, previous.position, previousWeight),
            slerp(goal.rotation, previous.rotation, previousWeight)};
}

// Returns the velocity at which the hand moves to a target at `offset`.
static Vector3 approachVelocity(const HandPhysics& hand, const Vector3& offset, float gain = 1200) {
    const Clock& clock = hand.world().clock;
    float pace = handPace(clock);
    return clampLength(offset * (gain * clock.step * pace * pace), hand.smoothPositionSpeed * pace);
}

void HandPhysics::followByVelocity() {
    Pose goal = targetPoseInStep();
    goal.position.y += riseAboveFurniture(*this, goal);
    float step = world().clock.step, pace = handPace(world().clock), gain = step * pace * pace;
    Grabbable* jointed = itemOnJoint(ThisGrabber);
    bool itemTouches = jointed && jointed->RecentlyCollided(); // a blocked item also stops the hand
    bool isAtLimb = !jointed && touchesLimb(collisions);
    Vector3 offset = goal.position - object().position();
    float gap = length(offset);
    if (gap > 1) {
        moveHeldItem(ThisGrabber, offset);
        rigid->moveTo(goal.position);
    } else {
        Vector3 wanted = approachVelocity(*this, offset);
        if (isSlowedByContact()) wanted = approachVelocity(*this, offset * 0.1f);
        else if (!collisions.empty() || itemTouches)
            wanted = approachVelocity(*this, offset * clamp(maxMoveThreshold / std::max(gap, 1e-6f), 0.1f, 1), 1500);
        Vector3 next = moveTowards(rigid->velocity(), wanted, 5 * pace);
        // Limbs are simulated in substeps. A force presses the hand on in all of them; a new velocity would be stopped
        // in the first one, and the hand would slide along the limb in the others.
        if (isAtLimb) rigid->addForce((next - rigid->velocity()) / step, ForceMode::Acceleration);
        else rigid->setVelocity(next);
    }
    float degrees;
    Vector3 axis;
    toAngleAxis(goal.rotation * inverse(object().rotation()), degrees, axis);
    if (degrees > 180) degrees -= 360;
    if (degrees != 0)
        rigid->setAngularVelocity(
            moveTowards(rigid->angularVelocity(), axis * (degrees * smoothRotationSpeed * gain), 60 * pace));
    if (jointed) matchHandVelocity(*rigid, *jointed, itemTouches ? 1 : unlimited);
    else if (HoldingObject() && (isAtLimb || touchesHand(collisions)))
        setMinInertiaRadius(*rigid, 0.1f); // otherwise held tweezers would rock on the obstacle from edge to edge
    lastFixedTime = world().clock.time;
    // Smoothed, because the target moves unevenly from step to step.
    targetSpeed = lerp(targetSpeed, distance(goal.position, targetAtStep) / step, 0.3f);
    targetAtStep = goal.position;
}

void HandPhysics::followByForce() {
    float step = world().clock.step;
    const Pose goal = targetPose(), body = rigid->simulatedPose();
    rigid->addForce(clampLength(goal.position - body.position, maxDistance) * (forceMultiplier * step));
    float degrees;
    Vector3 axis;
    toAngleAxis(goal.rotation * inverse(body.rotation), degrees, axis);
    rigid->addTorque(axis * (degrees * torqueMultiplier * step));
}

// --- display: the hand's pose is predicted between physics steps, because frames are more frequent

void HandPhysics::LockTransform() {
    isLocked = true;
    lockedPose = object().pose();
}

void HandPhysics::onAfterFrame() {
    if (!isReady() || isParked) return;
    if (HandModelOffset && !HandModelOffset->isActive()) placeModel(); // the held item was hidden in this frame
    if (isLocked) return object().showAt(lockedPose.position, lockedPose.rotation);
    float ratio = lastFixedTime < 0 ? 0 : float(world().clock.blend);
    bool isPaused = world().clock.frameTime <= 0; // the hand still follows the player, who may point at a menu
    if (isPaused && isWaiting) return;
    if (isPaused) object().showAt(AttachTo->position(), AttachTo->rotation());
    else if (lastFixedTime >= 0 && ratio < 1.5f && !*PlayerMovement::isMovedByStick) predict(ratio);
    if (HoldingObject()) ThisGrabber->HeldGrabbable->showInHand();
    showItemAtColliders(*this);
    // Otherwise the hand and its item would jump back when the game continues, and a released item immediately.
    if (isPaused && !holdsImmovableItem(*this)) returnToController(*this);
}

// Keeps a part of the patient, such as the tongue, between the fingers. Since `onAfterFrame`, it has moved with the
// patient's bones.
void HandPhysics::onBeforeRender() {
    if (!isReady() || isParked || !HoldingObject()) return;
    if (Grabbable& item = *ThisGrabber->HeldGrabbable; item.GrabPhysics == GrabPhysics::Kinematic) item.showInHand();
}

void HandPhysics::predict(float ratio) {
    Pose body = rigid->simulatedPose();
    Grabbable* jointed = itemOnJoint(ThisGrabber);
    // A contact is often lost for a single step; without this grace time the visible hand would flip towards the
    // controller and back.
    constexpr float contactGrace = 0.1f; // seconds
    bool isTouching = !collisions.empty() || world().clock.time - lastTouch < contactGrace;
    if (isTouching || (jointed && jointed->RecentlyCollided())) return;
    float step = world().clock.step, time = step * ratio;
    Pose controller = controllerPose();
    Vector3 target = controller.position + up * riseAboveFurniture(*this, controller), speed = rigid->velocity(),
            offset = target - body.position;
    float gap = length(offset);

    Vector3 acceleration{0};
    if (gap >= 0.001f) acceleration = (approachVelocity(*this, targetAtStep - body.position) - speed) / step;
    Vector3 byPhysics = body.position + speed * time + acceleration * (0.5f * time * time);

    Vector3 byTarget = body.position;
    if (gap >= 0.001f) {
        float duration = gap / smoothPositionSpeed;
        byTarget += duration <= step ? offset : offset / gap * (smoothPositionSpeed * step);
    }
    float closeness = gap / 0.1f > 1 ? 0.5f : 1 - 0.5f * gap / 0.1f;
    float pace = clamp01(length(speed) / smoothPositionSpeed);
    float align = clamp01((dot(normalized(speed), normalized(offset)) + 1) * 0.5f);
    float weight = clamp01(closeness * (pace + std::min(length(acceleration) / 10, 1.0f) + align) / 3);

    Vector3 turning = rigid->angularVelocity();
    float spin = length(turning);
    Quaternion rotation;
    if (spin > 0.001f) {
        Quaternion predicted = normalized(angleAxis(time * spin * toDegrees, turning) * body.rotation);
        float byTurn = std::min(spin / 5, 1.0f) * (1 - 0.5f * clamp01(angle(body.rotation, controller.rotation) / 45));
        rotation = slerp(controller.rotation, predicted, byTurn);
    } else {
        rotation = slerp(body.rotation, controller.rotation, ratio);
    }
    // Don't show the hand inside an obstacle that will stop it.
    Vector3 ahead = byTarget + (byPhysics - byTarget) * weight - body.position, displayed = object().position();
    // The fingers hide a small overlap with an obstacle; an item that sticks out of them doesn't.
    float tolerance = grabbableColRoot ? 0.002f : 0.02f; // metres
    if (length(ahead) > tolerance) ahead = sweptPosition(object(), displayed + ahead) - displayed;
    object().showAt(body.position + ahead, rotation);
}

// --- while the player is moved

// The hand is a child of the controller until the arrival, because the player may turn while the view fades.
void HandPhysics::beginTeleport() {
    LockLocalPosition();
    isTeleporting = true;
}
void HandPhysics::endTeleport() {
    isTeleporting = false;
    UnlockLocalPosition();
}

void HandPhysics::LockLocalPosition() {
    if (isParked || isTeleporting || !AttachTo) return;
    priorParent = object().parent();
    object().setParent(AttachTo);
}

void HandPhysics::UnlockLocalPosition() {
    if (isParked || isTeleporting) return;
    if (AttachTo) storeTrackedPose();
    object().setParent(priorParent);
    moveOutOfWall(*this);
}

void HandPhysics::LockOffset() {
    if (AttachTo) priorLocalPosition = AttachTo->toLocal(object().position());
}

void HandPhysics::UnlockOffset() {
    if (!AttachTo || isParked) return;
    storeTrackedPose();
    Vector3 target = AttachTo->toWorld(priorLocalPosition);
    // Move the hand with the player, but not into a wall.
    if (distance(object().position(), target) > 0.0005f)
        moveAlong(object(), sweptPosition(object(), target) - object().position());
}

// --- contacts

bool HandPhysics::isValid(Collider* collider) const {
    if (!collider) return false;
    SceneObject* parent = collider->object().parent();
    SceneObject* above = parent ? parent->parent() : nullptr;
    Grabbable* held = ThisGrabber ? ThisGrabber->HeldGrabbable.get() : nullptr;
    return !above || !held || above->name() != held->object().name();
}

void HandPhysics::onContactBegin(const Contact&) {
    if (!animationController || hitCooldown > 0) return;
    animationController->OnHitCollider(controllerHand != ControllerHand::Left);
    hitCooldown = animationControllerForceCompleteCooldown;
}

void HandPhysics::onContactStay(const Contact& contact) {
    for (auto& point : contact.points)
        if (isValid(point.otherCollider)) addOnce(collisions, point.otherCollider);
}
void HandPhysics::onContactEnd(const Contact& contact) {
    if (isValid(contact.collider)) std::erase(collisions, contact.collider);
}
void HandPhysics::HideHandModel() {
    if (HandMeshRenderer) HandMeshRenderer->setEnabled(false);
}
void HandPhysics::ShowHandModel() {
    if (HandMeshRenderer) HandMeshRenderer->setEnabled(true);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::HandPhysics::UpdateType, JOINT, RIGID, FORCE);
DESCRIBE(Hestan::MergeCollisionIgnore, Component) {}
DESCRIBE(Hestan::HandTether, Component) {}
DESCRIBE(Hestan::HandAnimations, Component) {}
DESCRIBE(Hestan::HandRepresentationHelper, Component) { FIELDS(HandToToggle, OtherHandTransform, DistanceToShow); }
DESCRIBE(Hestan::HandPhysics, Hestan::HandBody) {
    FIELDS(controllerHand, handPointer, AttachTo, DisableHandCollidersOnGrab, SnapBackDistance, ThisGrabber,
           DisableGrabber, ColliderMaterial, HandCollision, HandModel, HandModelOffset, HandMeshRenderer, updateType,
           smoothPositionSpeed, smoothRotationSpeed, maxMoveThreshold, forceMultiplier, torqueMultiplier, maxDistance,
           grabbableColRootName, animationController, animationControllerForceCompleteCooldown);
    readOnly<&Self::rigidVelocity>("rigidVelocity").isStored = false;
    readOnly<&Self::velocity>("velocity").isStored = false;
    readOnly<&Self::angularVelocity>("angularVelocity").isStored = false;
    PROPERTIES(HoldingObject, GrabbableColRoot);
    METHODS(LockTransform, UnlockTransform, IgnoreGrabbableCollisions, IgnoreGameObjectCollisions,
            IgnoreArrayCollisions, DisableHandColliders, EnableHandColliders, CombineGrabbableColliders, HideHandModel,
            ShowHandModel);
}
