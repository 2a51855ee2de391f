#include "game/hands/hand_physics.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/heavy.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/player_movement.h"
#include "game/controls/vr_ui_system.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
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
    if (HandModel) handOffset = {HandModel->localPosition(), HandModel->localRotation()};
    handColliders.clear();
    for (Collider* collider : object().allInChildren<Collider>())
        if (collider->isEnabled() && !collider->isTrigger()) {
            handColliders.push_back(collider);
            if (ColliderMaterial) collider->setMaterial(ColliderMaterial);
        }
    _priorParent = object().parent();
    if (_priorParent) _priorParent->add<HandTether>().hand = this;
    object().survivesScenes = object().root().survivesScenes;
    object().setParent(nullptr); // from here on only physics moves it
    lastPosition = object().position();
    // The rig and the pointer's system keep one hand for each side.
    if (controllerHand == ControllerHand::None) return;
    bool isRight = controllerHand == ControllerHand::Right;
    if (auto* rig = world().first<PlayerRig>()) (isRight ? rig->rightHandPhysics : rig->leftHandPhysics) = this;
    if (auto* ui = handPointer ? world().first<VRUISystem>() : nullptr)
        (isRight ? ui->RightPointerTransform : ui->LeftPointerTransform) = handPointer;
}

void HandPhysics::onEnable() {
    start(ignorePlayer());
    if (std::exchange(isTeleporting, false)) isParked = true; // it was away at the arrival; the next frame frees it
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
    dropCopies(); // others may take over what it holds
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
    hitPause = std::max(0.0f, hitPause - world().clock.frameTime);
    noteTracked();
    placeModel();
    watchFlyingItem();
    if (SnapBackDistance > 0 && distance(AttachTo->position(), object().position()) > SnapBackDistance) {
        object().setPosition(AttachTo->position());
        bringAlong(ThisGrabber, Vector3(0));
    }
    if (!AttachTo->isActive()) return park(); // the controller is out of sight
    if (std::exchange(isParked, false)) object().setParent(nullptr);
    watchHeldItem();
    watchEmptyHand();
    rigidVelocity = length(rigid->velocity());
    angularVelocity = length(rigid->angularVelocity());
    Vector3 position = object().position();
    if (world().clock.frameTime > 0) velocity = distance(position, lastPosition) / world().clock.frameTime;
    lastPosition = position;
}
// One that was below a desk hangs there while the player has his own above it.
void HandPhysics::watchEmptyHand() {
    bool isAway = !HoldingObject() && distance(AttachTo->position(), object().position()) > farAway;
    awayFor = isAway ? awayFor + world().clock.frameTime : 0;
    if (awayFor > longAway) comeRound(*this);
}
void HandPhysics::park() {
    if (!AttachTo) return;
    isParked = true;
    object().setParent(AttachTo);
    object().setLocalPose(Vector3(0), noRotation);
}
void HandPhysics::placeModel() {
    if (!HandModelOffset || !ThisGrabber) return;
    GrabbablesInTrigger* reach = ThisGrabber->GrabsInTrigger();
    bool sticks = reach && reach->ClosestGrabbable && reach->ClosestGrabbable->AutoAttach;
    SceneObject* grip = HoldingObject() || sticks ? ThisGrabber->HandsGraphics.get() : nullptr;
    if ((HoldingObject() || sticks) && !grip) return;
    // A thing that a script hides or shrinks does not take the hand along.
    Vector3 scale = grip ? glm::abs(grip->worldScale()) : Vector3(1);
    bool isGone =
        grip && ((grip->isActiveSelf() && !grip->isActive()) || std::min({scale.x, scale.y, scale.z}) < 0.01f);
    if (grip && !isGone) {
        HandModelOffset->setParent(grip);
        HandModelOffset->setLocalPose(handOffset.position / scale, handOffset.rotation);
        HandModelOffset->setLocalScale(Vector3(1) / glm::abs(inverse(handOffset.rotation) * scale));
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
    case UpdateType::JOINT:
        if (configJoint) {
            configJoint->targetPosition = aim().position;
            configJoint->targetRotation = aim().rotation;
        }
        break;
    case UpdateType::RIGID: followByVelocity(); break;
    case UpdateType::FORCE: followByForce(); break;
    }
    letSmallThingsPass();
    if (!collisions.empty()) lastTouch = world().clock.time;
    collisions.clear(); // the contacts of this step fill it again
}

bool HandPhysics::touchesSpecial() const {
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

static Grabbable* onJoint(const Grabber* hand) {
    Grabbable* held = hand ? hand->HeldGrabbable.get() : nullptr;
    bool isJointed =
        held && (held->GrabPhysics == GrabPhysics::FixedJoint || held->GrabPhysics == GrabPhysics::PhysicsJoint);
    return isJointed && held->GetPrimaryGrabber() == hand ? held : nullptr;
}
// What hangs on a hand by a joint moves as a part of it; else a light hand would swing with a heavy thing for long.
// `change`: metres a second in one step. What it touches may stop it, and the joint then stops the hand.
static void takeAlong(const Body& hand, const Grabbable& held, float change) {
    Body* thing = held.object().inParents<Body>();
    if (!thing || thing == &hand || thing->object().get<Joint>()) return;
    thing->setVelocity(moveTowards(thing->velocity(), hand.velocityAt(thing->worldCenterOfMass()), change));
    thing->setAngularVelocity(hand.angularVelocity());
}
Pose HandPhysics::aim() const { return *PlayerMovement::asSeen * AttachTo->pose(); }
// The devices are tracked in a room that goes with the player.
Pose HandPhysics::trackingSpace() const {
    Camera* eyes = Camera::main();
    SceneObject* space = eyes ? eyes->object().parent() : nullptr;
    return space && AttachTo->isBelow(*space) ? space->pose() : Pose{};
}
void HandPhysics::noteTracked() { tracked = trackingSpace().inverse() * AttachTo->pose(); }
// A step lies between two frames, and aims where the player's hand was at its time. Else the hand would come in jerks,
// as some steps have more frames between them than others, and what it holds can't follow that.
Pose HandPhysics::aimInStep() {
    auto& clock = world().clock;
    if (std::exchange(aimedFrame, clock.frame) != clock.frame)
        stepsToNow = float(clock.blend) + clock.frameTime / clock.step; // the blend is still that of the frame before
    --stepsToNow;
    Pose goal = aim(), before = *PlayerMovement::asSeen * trackingSpace() * tracked;
    constexpr float fastest = 8; // metres a second; whose hand is farther on was put there
    if (stepsToNow <= 0 || distance(before.position, goal.position) >= fastest * clock.frameTime) return goal;
    float back = std::min(stepsToNow * clock.step / clock.frameTime, 1.0f);
    return {lerp(goal.position, before.position, back), slerp(goal.rotation, before.rotation, back)};
}
void HandPhysics::followByVelocity() {
    Pose goal = aimInStep();
    goal.position.y += riseOf(*this, goal);
    float step = world().clock.step;
    Grabbable* jointed = onJoint(ThisGrabber);
    bool thingTouches = jointed && jointed->RecentlyCollided(); // and stops this hand
    Vector3 way = goal.position - object().position();
    float off = length(way);
    if (off > 1) {
        bringAlong(ThisGrabber, way);
        rigid->moveTo(goal.position);
    } else {
        Vector3 approach = way * (step * 1200);
        if (touchesSpecial()) approach *= 0.1f;
        else if (!collisions.empty() || thingTouches)
            approach = way * (clamp(maxMoveThreshold / std::max(off, 1e-6f), 0.1f, 1) * step * 1500);
        Vector3 wanted = clampLength(approach, smoothPositionSpeed);
        rigid->setVelocity(moveTowards(rigid->velocity(), wanted, 5));
    }
    float degrees;
    Vector3 axis;
    toAngleAxis(goal.rotation * inverse(object().rotation()), degrees, axis);
    if (degrees > 180) degrees -= 360;
    if (degrees != 0)
        rigid->setAngularVelocity(
            moveTowards(rigid->angularVelocity(), axis * (degrees * smoothRotationSpeed * step), 60));
    if (jointed) takeAlong(*rigid, *jointed, thingTouches ? 1 : unlimited);
    else if (HoldingObject() && touchesLimb(collisions))
        turnHeavily(*rigid, 0.1f); // or the tweezers in it would rock on him from edge to edge
    lastFixedTime = world().clock.time;
    aimPace =
        lerp(aimPace, distance(goal.position, aimAtStep) / step, 0.3f); // frames and steps differ: it comes in jerks
    aimAtStep = goal.position;
}
void HandPhysics::followByForce() {
    float step = world().clock.step;
    const Pose goal = aim(), body = rigid->simulatedPose();
    rigid->addForce(clampLength(goal.position - body.position, maxDistance) * (forceMultiplier * step));
    float degrees;
    Vector3 axis;
    toAngleAxis(goal.rotation * inverse(body.rotation), degrees, axis);
    rigid->addTorque(axis * (degrees * torqueMultiplier * step));
}

// --- what is seen: ahead of the last physics step, as the display is faster than that

void HandPhysics::LockTransform() {
    _lockTransform = true;
    locked = object().pose();
}
void HandPhysics::onAfterFrame() {
    if (!isReady() || isParked) return;
    if (HandModelOffset && !HandModelOffset->isActive()) placeModel(); // its thing was hidden in this very frame
    if (_lockTransform) return object().showAt(locked.position, locked.rotation);
    float ratio = lastFixedTime < 0 ? 0 : float(world().clock.blend);
    bool isPaused = world().clock.frameTime <= 0; // the player still moves, and may point at a menu
    if (isPaused) object().showAt(AttachTo->position(), AttachTo->rotation());
    else if (lastFixedTime >= 0 && ratio < 1.5f && !*PlayerMovement::isMovedByStick) predict(ratio);
    if (HoldingObject()) ThisGrabber->HeldGrabbable->showInHand();
    showAtColliders(*this);
}

void HandPhysics::predict(float ratio) {
    Pose body = rigid->simulatedPose();
    Grabbable* jointed = onJoint(ThisGrabber);
    // A contact is often lost for a single step; without this pause the visible hand would flip towards the controller
    // and back.
    constexpr float apart = 0.1f; // seconds
    bool isTouching = !collisions.empty() || world().clock.time - lastTouch < apart;
    if (isTouching || (jointed && jointed->RecentlyCollided())) return;
    float step = world().clock.step, time = step * ratio;
    Vector3 target = AttachTo->position() + up * riseOf(*this, AttachTo->pose()), speed = rigid->velocity(),
            way = target - body.position;
    float off = length(way);

    Vector3 acceleration{0};
    Vector3 wayAtStep = aimAtStep - body.position;
    if (off >= 0.001f) acceleration = (clampLength(wayAtStep * (step * 1200), smoothPositionSpeed) - speed) / step;
    Vector3 byPhysics = body.position + speed * time + acceleration * (0.5f * time * time);

    Vector3 byTarget = body.position;
    if (off >= 0.001f) {
        float reach = off / smoothPositionSpeed;
        byTarget += reach <= step ? way : way / off * (smoothPositionSpeed * step);
    }
    float closeness = off / 0.1f > 1 ? 0.5f : 1 - 0.5f * off / 0.1f;
    float pace = clamp01(length(speed) / smoothPositionSpeed);
    float align = clamp01((dot(normalized(speed), normalized(way)) + 1) * 0.5f);
    float weight = clamp01(closeness * (pace + std::min(length(acceleration) / 10, 1.0f) + align) / 3);

    Vector3 turning = rigid->angularVelocity();
    float spin = length(turning);
    Quaternion rotation;
    if (spin > 0.001f) {
        Quaternion predicted = normalized(angleAxis(time * spin * toDegrees, turning) * body.rotation);
        float byTurn = std::min(spin / 5, 1.0f) * (1 - 0.5f * clamp01(angle(body.rotation, AttachTo->rotation()) / 45));
        rotation = slerp(AttachTo->rotation(), predicted, byTurn);
    } else {
        rotation = slerp(body.rotation, AttachTo->rotation(), ratio);
    }
    // Not yet in what will stop it.
    Vector3 ahead = byTarget + (byPhysics - byTarget) * weight - body.position, seen = object().position();
    float most =
        grabbableColRoot ? 0.002f : 0.02f; // metres; below it the fingers hide it, but not what sticks out of them
    if (length(ahead) > most) ahead = sweptPlace(object(), seen + ahead) - seen;
    object().showAt(body.position + ahead, rotation);
}

// --- while the player is moved

// The view fades for a while, and the player may turn meanwhile: the hand is carried along until the arrival.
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
    _priorParent = object().parent();
    object().setParent(AttachTo);
}
void HandPhysics::UnlockLocalPosition() {
    if (isParked || isTeleporting) return;
    if (AttachTo) noteTracked();
    object().setParent(_priorParent);
    comeOutOfWall(*this);
}
void HandPhysics::LockOffset() {
    if (AttachTo) _priorLocalOffsetPosition = AttachTo->toLocal(object().position());
}
void HandPhysics::UnlockOffset() {
    if (!AttachTo || isParked) return;
    noteTracked();
    Vector3 place = AttachTo->toWorld(_priorLocalOffsetPosition);
    // Carried along with the player, but not into a wall.
    if (distance(object().position(), place) > 0.0005f) object().setPosition(sweptPlace(object(), place));
}

// --- what it touches

bool HandPhysics::isValid(Collider* collider) const {
    if (!collider) return false;
    SceneObject* parent = collider->object().parent();
    SceneObject* above = parent ? parent->parent() : nullptr;
    Grabbable* held = ThisGrabber ? ThisGrabber->HeldGrabbable.get() : nullptr;
    return !above || !held || above->name() != held->object().name();
}
void HandPhysics::onContactBegin(const Contact&) {
    if (!animationController || hitPause > 0) return;
    animationController->OnHitCollider(controllerHand != ControllerHand::Left);
    hitPause = animationControllerForceCompleteCooldown;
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
DESCRIBE(Hestan::HandRepresentationHelper, Component) {
    field<&Self::HandToToggle>("HandToToggle");
    field<&Self::OtherHandTransform>("OtherHandTransform");
    field<&Self::DistanceToShow>("DistanceToShow");
}
DESCRIBE(Hestan::HandPhysics, Hestan::HandBody) {
    field<&Self::controllerHand>("controllerHand");
    field<&Self::handPointer>("handPointer");
    field<&Self::AttachTo>("AttachTo");
    field<&Self::DisableHandCollidersOnGrab>("DisableHandCollidersOnGrab");
    field<&Self::SnapBackDistance>("SnapBackDistance");
    field<&Self::ThisGrabber>("ThisGrabber");
    field<&Self::DisableGrabber>("DisableGrabber");
    field<&Self::ColliderMaterial>("ColliderMaterial");
    field<&Self::HandCollision>("HandCollision");
    field<&Self::HandModel>("HandModel");
    field<&Self::HandModelOffset>("HandModelOffset");
    field<&Self::HandMeshRenderer>("HandMeshRenderer");
    field<&Self::updateType>("updateType");
    field<&Self::smoothPositionSpeed>("smoothPositionSpeed");
    field<&Self::smoothRotationSpeed>("smoothRotationSpeed");
    field<&Self::maxMoveThreshold>("maxMoveThreshold");
    field<&Self::forceMultiplier>("forceMultiplier");
    field<&Self::torqueMultiplier>("torqueMultiplier");
    field<&Self::maxDistance>("maxDistance");
    field<&Self::grabbableColRootName>("grabbableColRootName");
    field<&Self::animationController>("animationController");
    field<&Self::animationControllerForceCompleteCooldown>("animationControllerForceCompleteCooldown");
    readOnly<&Self::rigidVelocity>("rigidVelocity").isStored = false;
    readOnly<&Self::velocity>("velocity").isStored = false;
    readOnly<&Self::angularVelocity>("angularVelocity").isStored = false;
    property<&Self::HoldingObject>("HoldingObject");
    property<&Self::GrabbableColRoot>("GrabbableColRoot");
    method<&Self::LockTransform>("LockTransform");
    method<&Self::UnlockTransform>("UnlockTransform");
    method<&Self::IgnoreGrabbableCollisions>("IgnoreGrabbableCollisions");
    method<&Self::IgnoreGameObjectCollisions>("IgnoreGameObjectCollisions");
    method<&Self::IgnoreArrayCollisions>("IgnoreArrayCollisions");
    method<&Self::DisableHandColliders>("DisableHandColliders");
    method<&Self::EnableHandColliders>("EnableHandColliders");
    method<&Self::CombineGrabbableColliders>("CombineGrabbableColliders");
    method<&Self::HideHandModel>("HideHandModel");
    method<&Self::ShowHandModel>("ShowHandModel");
}
