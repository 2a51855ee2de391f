// Moves a held item with one or two hands, in each physics step.
#include "engine/physics/character.h"
#include "engine/physics/min_inertia.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/grab/in_hands.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void Grabbable::moveTo(const Pose& place) {
    if (!rigid) return object().setPose(place);
    Pose body = bodyPoseFor(place);
    rigid->moveTo(body.position);
    rigid->turnTo(body.rotation);
}

// Returns the body that the handle is fixed to, for example the lid of a pot; null if there is none.
static Body* fixedTo(const Body& handle) {
    for (auto* joint : handle.object().all<FixedJoint>())
        if (Body* lid = joint->connectedBody(); lid && !lid->isKinematic()) return lid;
    SceneObject* above = handle.object().parent();
    Body* lid = above ? above->inParents<Body>() : nullptr;
    if (lid && !lid->isKinematic())
        for (auto* joint : lid->object().all<FixedJoint>())
            if (joint->connectedBody() == &handle) return lid;
    return nullptr;
}

static bool isHinged(const Body& lid, const Body& handle) {
    auto joints = lid.object().all<Joint>();
    return std::any_of(joints.begin(), joints.end(), [&](Joint* joint) { return joint->connectedBody() != &handle; });
}

// Pulls the handle towards the hand like a strong spring. Its joint, such as a door's hinge, determines the movement.
void Grabbable::pullHandle() {
    Vector3 handle = object().position(), offset = clampLength(GetGrabbersAveragedPosition() - handle, 0.2f);
    Body* lid = fixedTo(*rigid);
    float mass = rigid->mass() + (lid ? lid->mass() : 0);
    rigid->addForceAt((offset * 150.0f - rigid->velocityAt(handle) * 15.0f) * mass, handle);
    if (!lid || isHinged(*lid, *rigid)) return;
    if (lid->usesGravity()) rigid->addForceAt(physics().gravity * -lid->mass(), handle);
    float degrees;
    Vector3 about;
    toAngleAxis(GetGrabbersAveragedRotation() * inverse(object().rotation()), degrees, about);
    Vector3 turn = about * (deltaAngle(0, degrees) * toRadians);
    for (Body* part : {&*rigid, lid})
        part->addTorque(turn * 300.0f - part->angularVelocity() * 30.0f, ForceMode::Acceleration);
}

bool Grabbable::movesItem() const {
    return updateGrabbable && isLeading && !BeingHeldByProp && (!disableGrabTrans || forceEnableGrabTrans);
}

void Grabbable::FixedUpdate() {
    if (remoteGrabbing) UpdateRemoteGrab();
    if (!BeingHeld) return;
    if (linkType != RopeLinkType::None) return MoveWithRope();
    if (!updateGrabbable) return;
    auto touches = [this](auto&& is) {
        return std::any_of(collisions.begin(), collisions.end(), [&](auto& part) { return part && is(*part); });
    };
    bool touchesLimb = touches([](const Collider& part) { return part.object().layer() == layers::ragdoll; });
    sinceLimbContact = touchesLimb ? 0 : sinceLimbContact + world().clock.step;
    // While the item presses on a limb, on furniture, or on the other hand or its item, it gets more inertia, like the
    // hand. Otherwise a small item would rock from edge to edge, and a long one, such as a pointer, would swing about
    // its tip or slip through the furniture.
    bool isPressed = followStrength() < 1 || touches([](const Collider& p) { return !p.body() || isInHands(p); });
    if (rigid && GrabPhysics == Hestan::GrabPhysics::Velocity && isPressed) setMinInertiaRadius(*rigid, 0.3f);
    collisions.clear(); // filled again by the contacts of this step
    if (!movesItem()) return;
    if (isHandleOnJoint()) return GrabPhysics == Hestan::GrabPhysics::None ? void() : pullHandle();
    switch (GrabPhysics) {
    case Hestan::GrabPhysics::PhysicsJoint: return UpdatePhysicsJoints();
    case Hestan::GrabPhysics::Kinematic: return UpdateKinematicPhysics();
    case Hestan::GrabPhysics::FixedJoint: return UpdateFixedJoints();
    case Hestan::GrabPhysics::Velocity: return UpdateVelocityPhysics();
    case Hestan::GrabPhysics::None: return;
    }
}

// --- target pose

Vector3 Grabbable::GetGrabberWithGrabPointOffset(Grabber* grabber, SceneObject* grabPoint) const {
    if (!grabber) return Vector3(0);
    Vector3 hand = grabber->object().position();
    return grabPoint ? hand + (object().position() - grabPoint->position()) : hand;
}

Quaternion Grabbable::GetGrabberWithOffsetWorldRotation(Grabber* grabber) const {
    return grabber ? grabber->object().rotation() : noRotation;
}

Vector3 Grabbable::GetGrabberVector3(Grabber* grabber, bool isSecondary) {
    if (GrabMechanic == GrabType::Snap)
        return GetGrabberWithGrabPointOffset(grabber, isSecondary ? secondaryGrabOffset : primaryGrabOffset);
    return (isSecondary ? grabTransformSecondary() : grabTransform()).position();
}

Quaternion Grabbable::GetGrabberQuaternion(Grabber* grabber, bool isSecondary) {
    if (GrabMechanic == GrabType::Snap) return GetGrabberWithOffsetWorldRotation(grabber);
    return (isSecondary ? grabTransformSecondary() : grabTransform()).rotation();
}
Grabber* Grabbable::otherHand() const { return heldByGrabbers.size() > 1 ? heldByGrabbers[1].get() : nullptr; }

Vector3 Grabbable::GetGrabbersAveragedPosition() {
    Vector3 first = GetGrabberVector3(GetPrimaryGrabber(), false), second;
    if (SecondaryGrabBehavior != OtherGrabBehavior::DualGrab || TwoHandedPosition != TwoHandedPositionType::Lerp)
        return first;
    if (SecondaryGrabbable && SecondaryGrabbable->BeingHeld)
        second = SecondaryGrabbable->GetGrabberVector3(SecondaryGrabbable->GetPrimaryGrabber(), false);
    else if (otherHand()) second = GetGrabberVector3(otherHand(), true);
    else return first;
    return lerp(first, second, TwoHandedPostionLerpAmount);
}

Quaternion Grabbable::lookAtSecond() {
    Grabber* hand = GetPrimaryGrabber();
    Vector3 offset = GetGrabberVector3(SecondaryGrabbable->GetPrimaryGrabber(), false) - GetGrabberVector3(hand, false);
    if (!hand || isZero(offset)) return GetGrabberQuaternion(hand, false);
    if (TwoHandedLookVector == TwoHandedLookDirection::Horizontal)
        return lookRotation(offset, -hand->object().up()) * angleAxis(180, up) * angleAxis(180, forward);
    return lookRotation(offset, -hand->object().right()) * angleAxis(90, right) * angleAxis(180, forward) *
           angleAxis(-90, up);
}

Quaternion Grabbable::GetGrabbersAveragedRotation() {
    Quaternion first = GetGrabberQuaternion(GetPrimaryGrabber(), false), second;
    bool dual = SecondaryGrabBehavior == OtherGrabBehavior::DualGrab;
    bool otherHeld = SecondaryGrabbable && SecondaryGrabbable->BeingHeld;
    if (dual && TwoHandedRotation == TwoHandedRotationType::LookAtSecondary) return otherHeld ? lookAtSecond() : first;
    bool combines =
        TwoHandedRotation == TwoHandedRotationType::Slerp || (dual && TwoHandedRotation == TwoHandedRotationType::Lerp);
    if (!combines) return first;
    if (otherHeld) second = SecondaryGrabbable->GetGrabberQuaternion(SecondaryGrabbable->GetPrimaryGrabber(), false);
    else if (otherHand()) second = GetGrabberQuaternion(otherHand(), true);
    else return first;
    return TwoHandedRotation == TwoHandedRotationType::Slerp ? slerp(first, second, TwoHandedRotationLerpAmount)
                                                             : lerp(first, second, TwoHandedRotationLerpAmount);
}

// --- setup for each kind of `GrabPhysics`

void Grabbable::makeSpeculative() {
    if (rigid && rigid->collisionMode() == CollisionMode::Discrete)
        rigid->setCollisionMode(CollisionMode::ContinuousSpeculative);
}
static Vector3 palmInSpaceOf(const Joint& joint, const Grabber& hand) {
    return joint.object().toLocal(hand.object().position());
}

// Places an item that a joint is about to connect, so that it keeps the offset to the hand that the player sees. Joints
// use simulated poses, which differ slightly from the displayed ones while the hand moves.
static void placeForJoint(const Grabber& hand, Body& body, const SceneObject& item, const Quaternion& rotation) {
    Pose itemOnBody = body.object().pose().inverse() * item.pose(), place{item.position(), rotation};
    if (Body* palm = hand.handPhysics ? hand.handPhysics->rigid.get() : nullptr)
        place = palm->simulatedPose() * palm->object().pose().inverse() * place;
    body.object().setPose(place * itemOnBody.inverse());
}

// Makes the joint treat the item as the heavier body, so that a wall that stops even a light item also stops the hand.
// An item on a joint of its own is pulled with the hand's full mass.
static void letItemDominate(Joint& joint, const Body& item) {
    constexpr float massRatio = 100; // minimum mass of the item relative to the hand
    float weight = joint.body() ? joint.body()->mass() / item.mass() : 1;
    joint.massScale = item.object().get<Joint>() ? 1 : massRatio * std::max(weight, 1.0f);
}

void Grabbable::setupConfigJointGrab(Grabber& grabbedBy, GrabType grabType) {
    connectedJoint = grabbedBy.joint;
    if (!connectedJoint || !rigid) return;
    connectedJoint->setEnabled(true);
    letItemDominate(*connectedJoint, *rigid);
    placeForJoint(grabbedBy, *rigid, object(),
                  grabType == GrabType::Precise ? object().rotation() : grabTransform().rotation());
    if (grabType == GrabType::Precise) {
        connectedJoint->setAutomaticAnchor(true);
        connectedJoint->setConnectedBody(rigid);
    } else {
        connectedJoint->setAutomaticAnchor(false);
        connectedJoint->setConnectedBody(rigid);
        connectedJoint->setAnchor(palmInSpaceOf(*connectedJoint, grabbedBy));
        connectedJoint->setConnectedAnchor(gripOnBody());
    }
    rigid->setUsesGravity(false); // the hand carries its weight
    makeSpeculative();
}

void Grabbable::setupFixedJointGrab(Grabber& grabbedBy, GrabType grabType) {
    if (!rigid) return; // the joint would fix the hand to the world
    placeForJoint(grabbedBy, *rigid, object(),
                  grabType == GrabType::Precise ? object().rotation() : grabTransform().rotation());
    FixedJoint& joint =
        (grabbedBy.handPhysics ? grabbedBy.handPhysics->object() : grabbedBy.object()).add<FixedJoint>();
    fixedJoint = joint;
    letItemDominate(joint, *rigid);
    joint.setAutomaticAnchor(grabType == GrabType::Precise);
    joint.setConnectedBody(rigid);
    if (grabType != GrabType::Precise) {
        joint.setAnchor(palmInSpaceOf(joint, grabbedBy));
        joint.setConnectedAnchor(gripOnBody());
    }
    rigid->setUsesGravity(false);
    makeSpeculative();
}

void Grabbable::setupKinematicGrab(Grabber& grabbedBy, GrabType) {
    if (ParentToHands && !isHandle()) object().setParent(&grabbedBy.GrabbableParent());
    if (!rigid) return;
    rigid->setCollisionMode(CollisionMode::ContinuousSpeculative);
    rigid->setKinematic(true);
}

void Grabbable::setupVelocityGrab(Grabber&, GrabType) {
    if (!rigid) return;
    rigid->setUsesGravity(false);
    makeSpeculative();
}

// --- each physics step

void Grabbable::setCollisionModeWhileHeld() {
    rigid->setCollisionMode(rigid->isKinematic() ? CollisionMode::Discrete : CollisionMode::ContinuousDynamic);
}

void Grabbable::UpdatePhysicsJoints() {
    if (!connectedJoint || !rigid) return;
    ConfigurableJoint& joint = *connectedJoint;
    setCollisionModeWhileHeld();
    if (Grabber* hand = GetPrimaryGrabber(); hand && GrabMechanic == GrabType::Snap) {
        joint.setAnchor(palmInSpaceOf(joint, *hand));
        joint.setConnectedAnchor(gripOnBody());
    }
    bool isFree = (collisions.empty() && timeWithoutCollision >= 0.1f) || BeingHeldWithTwoHands();
    joint.rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
    auto slerpDrive = [&](float spring, float damper) {
        joint.slerpDrive.spring = spring, joint.slerpDrive.damper = damper;
    };
    if (!isFree || world().clock.time < springUntil) { // the joint yields to obstacles
        joint.xMotion = CollisionLinearMotionX;
        joint.yMotion = CollisionLinearMotionY;
        joint.zMotion = CollisionLinearMotionZ;
        joint.angularXMotion = CollisionAngularMotionX;
        joint.angularYMotion = CollisionAngularMotionY;
        joint.angularZMotion = CollisionAngularMotionZ;
        joint.setLinearDrives(CollisionSpring, 5);
        slerpDrive(CollisionSlerp, 5);
    } else { // the joint is nearly rigid
        joint.setMotions(JointMotion::Limited, JointMotion::Limited);
        joint.setLinearDrives(CollisionSpring, 10);
        slerpDrive(CollisionSlerp, 10);
        if (ApplyCorrectiveForce) moveWithVelocity();
    }
    if (BeingHeldWithTwoHands() && SecondaryLookAtTransform) {
        joint.angularXMotion = JointMotion::Free;
        joint.angularYMotion = joint.angularZMotion = JointMotion::Limited;
        slerpDrive(1000, 2);
        if (TwoHandedRotation == TwoHandedRotationType::LookAtSecondary) checkSecondaryLook();
    }
    if (!isTurnedInHand(*this)) return;
    joint.angularXMotion = joint.angularYMotion = joint.angularZMotion = JointMotion::Free;
    slerpDrive(0, 0); // the physical hand turns the item
}

void Grabbable::UpdateFixedJoints() {
    if (!rigid) return;
    setCollisionModeWhileHeld();
    if (ApplyCorrectiveForce) moveWithVelocity();
}

// Progress of a snapped item towards the hand, 0 to 1.
float Grabbable::snapProgress() const {
    return journeyLength > 0 ? clamp01(float(world().clock.time - LastGrabTime) * GrabSpeed / journeyLength) : 1;
}

void Grabbable::UpdateKinematicPhysics() {
    SceneObject& marker = grabTransform();
    Grabber* hand = GetPrimaryGrabber();
    float step = world().clock.step;
    // A child of the hand moves with it.
    bool isPartOfHand = ParentToHands && !isHandle() && marker.parent() && object().parent() == marker.parent();
    auto follow = [&] {
        isPartOfHand ? object().setLocalPose(marker.localPosition(), marker.localRotation()) : moveTo(marker.pose());
    };
    if (GrabMechanic == GrabType::Precise) return follow();
    if (GrabMechanic == GrabType::SnapThenPrecise) {
        float duration = snapToPreciseTransitionTime;
        float t = duration > 0 ? clamp01((world().clock.time - snapEndTime + duration) / duration) : 1;
        if (t >= 0.99999f || !hand) return follow();
        movedObject().setPose(
            bodyPoseFor({lerp(hand->object().toWorld(-GrabPositionOffset()), marker.position(), t),
                         slerp(hand->object().rotation() * euler(GrabRotationOffset()), marker.rotation(), t)}));
        return;
    }
    Vector3 target = GetGrabbersAveragedPosition();
    if (!hand) {
        moveTo({target, object().rotation()});
        object().setLocalRotation(marker.localRotation());
    } else if (isPartOfHand) {
        object().setLocalPose(lerp(object().localPosition(), marker.localPosition(), snapProgress()),
                              lerp(object().localRotation(), marker.localRotation(), 10 * step));
    } else {
        moveTo({lerp(object().position(), target, snapProgress()),
                lerp(object().rotation(), marker.rotation(), 20 * step)});
    }
}

// True when a rope's end can't follow the hand to `place`, because the rope is taut or the step would be too long.
static bool isKeptByRope(const Grabbable& end, const Body& body, const Vector3& place) {
    if (end.LinkType() == RopeLinkType::None) return false;
    const Grabbable* other = end.OtherRopePointGrabbable;
    bool isHeld =
        other && (other->LinkType() == RopeLinkType::BeFollowed || other->LinkType() == RopeLinkType::ForceMove);
    bool isTaut = isHeld && distance(place, other->object().position()) >= end.RopeHaywireLength;
    return isTaut || distance(body.simulatedPose().position, place) > end.maxMoveDistancePerFrame;
}

// Displays a kinematic item at the hand's current pose in every frame, not only after physics steps.
void Grabbable::showInHand() {
    // While the game is paused, this applies to all held items; otherwise the hand's model would stay behind with the
    // item.
    bool isPaused = world().clock.frameTime <= 0 && GrabPhysics != Hestan::GrabPhysics::None;
    bool isRigid = (isPaused || GrabPhysics == Hestan::GrabPhysics::Kinematic) && rigid && BeingHeld && movesItem() &&
                   !ParentToHands;
    if (!isRigid || attachToGrabbable || isHandleOnJoint()) return;
    Pose place = grabTransform().pose();
    if (GrabMechanic == GrabType::Snap && BeingHeldWithTwoHands()) place.position = GetGrabbersAveragedPosition();
    constexpr float turnTime = 0.25f; // seconds until a snapped item has reached the hand's rotation
    bool flies = GrabMechanic == GrabType::Snap
                     ? snapProgress() < 1 || world().clock.time - LastGrabTime < turnTime
                     : GrabMechanic == GrabType::SnapThenPrecise && world().clock.time < snapEndTime;
    Pose body = bodyPoseFor(place);
    if (!flies && !isKeptByRope(*this, *rigid, body.position)) movedObject().showAt(body.position, body.rotation);
}

void Grabbable::UpdateVelocityPhysics() {
    if (connectedJoint) {
        connectedJoint->setMotions(JointMotion::Free, JointMotion::Free);
        connectedJoint->setLinearDrives(0, 0.5f);
        connectedJoint->slerpDrive.spring = 5;
        connectedJoint->slerpDrive.damper = 0.5f;
    }
    if (rigid) {
        setCollisionModeWhileHeld();
        if (fixedTo(*rigid)) return pullHandle(); // moving only the light handle wouldn't move the lid
        rotateWithVelocity();                     // first, because rotation also moves the item around the hand
        moveWithVelocity();
        if (RecentlyCollided()) stopMovingAway();
    }
    if (!ParentToHands || isHandle()) return;
    Grabber* hand = GetPrimaryGrabber();
    if (!collisions.empty() || timeWithoutCollision < 0.2f) object().setParent(nullptr);
    else if (hand) object().setParent(&hand->GrabbableParent());
}

// Softens the pull at a limb; otherwise an item that is pressed on a round limb would rattle, and the hand with it.
float Grabbable::followStrength() const { return sinceLimbContact < 0.05f ? 0.15f : 1; }

// Returns the highest speed from which a body whose speed changes by up to `change` per step can stop within the
// distance. A faster body would oscillate around its target.
float Grabbable::maxApproachSpeed(float offset, float change, float step) {
    return change * (std::sqrt(1 + 8 * offset / (change * step)) - 1) / 2;
}

// Keeps an item that touches something from moving away from the hand. `moveWithVelocity` compensates for the item's
// rotation. If an obstacle blocks that rotation, the compensation alone would press a flat item on the table from which
// it is lifted.
void Grabbable::stopMovingAway() {
    constexpr float near = 0.02f; // metres to the hand
    Vector3 offset = GetGrabbersAveragedPosition() - object().position();
    if (rigid->isKinematic() || length(offset) < near) return;
    float approach = dot(rigid->velocity() - handVelocity, normalize(offset));
    if (approach < 0) rigid->setVelocity(rigid->velocity() - normalize(offset) * approach);
}

void Grabbable::moveWithVelocity() {
    if (!rigid || rigid->isKinematic()) return;
    float pace = handPace(world().clock), step = world().clock.step;
    float change = followStrength() * pace; // metres per second, in each step
    Vector3 offset = GetGrabbersAveragedPosition() - object().position();
    Grabber* by = GetPrimaryGrabber();
    Body* hand = by && by->handPhysics ? by->handPhysics->rigid.get() : nullptr;
    // The point of the item that is pulled to the hand.
    Vector3 held = GrabMechanic == GrabType::Snap ? grabPosition() : object().position();
    Vector3 along = hand ? hand->velocityAt(held) : Vector3(0);
    // The item speeds up and brakes together with the hand; otherwise it would swing past a hand that stops.
    float handChange = followStrength() * distance(along, std::exchange(handVelocity, along));
    if (length(offset) > 0.002f) {
        float fastest = maxApproachSpeed(length(offset), change, step);
        Vector3 wanted = along + clampLength(offset * (MoveVelocityForce * step * pace * pace), fastest);
        Vector3 speed = rigid->velocityAt(held);
        // Removes excess speed at once in two cases: an item whose colliders are copied to the hand stops together with
        // the hand, and an item at a limb is pulled too softly to brake in time and would oscillate.
        bool stopsAtOnce = (!ParentHandModel && autoCombineColliders) || followStrength() < 1;
        Vector3 from = speed, ahead = speed - along;
        if (stopsAtOnce) from = along + (dot(ahead, offset) > 0 ? clampLength(ahead, fastest) : Vector3(0));
        rigid->setVelocity(rigid->velocity() + moveTowards(from, wanted, change + handChange) - speed);
    } else {
        rigid->moveTo(rigid->object().position() + offset);
        rigid->setVelocity(rigid->velocity() + along - rigid->velocityAt(held));
    }
}

void Grabbable::rotateWithVelocity() {
    if (!rigid || rigid->isKinematic()) return;
    float step = world().clock.step;
    Quaternion target = GetGrabbersAveragedRotation(), current = object().rotation();
    auto turnTo = [&](const Quaternion& rotation) {
        rigid->turnTo(rotation * inverse(current) * rigid->object().rotation());
    };
    if (InstantMovement && collisions.empty() && timeWithoutCollision >= 0.5f)
        return turnTo(slerp(current, target, step * SecondHandLookSpeed));
    toAngleAxis(target * inverse(current), angle, axis);
    if (angle > 180) angle -= 360;
    if (world().clock.time < springUntil) { // the hand yields to a recoil, and returns the item like a damped spring
        constexpr float rate = 60;          // per second
        Vector3 pull = axis * (angle * toRadians * rate * rate * step);
        return rigid->setAngularVelocity((rigid->angularVelocity() + pull) / ((1 + rate * step) * (1 + rate * step)));
    }
    if (angle == 0) return rigid->setAngularVelocity(Vector3(0));
    // Limited so that the item doesn't turn past the target within one step, which would make it shake.
    float pace = handPace(world().clock), force = MoveAngularVelocityForce * pace;
    angularTarget = axis * (angle * (followStrength() * std::min(force * pace * step, toRadians / step)));
    angularMovement = moveTowards(rigid->angularVelocity(), angularTarget, force);
    if (length(angularMovement) > 0.05f) rigid->setAngularVelocity(angularMovement);
    if (std::abs(angle) < 1 && !RecentlyCollided()) { // otherwise the item would rotate into an obstacle
        turnTo(target);
        rigid->setAngularVelocity(Vector3(0));
    }
}

void Grabbable::RequestSpringTime(float seconds) { springUntil = std::max(springUntil, world().clock.time + seconds); }

// --- the first hand points at the second one

void Grabbable::makeLookAtTarget() {
    Grabber* second = SecondaryGrabbable->GetPrimaryGrabber();
    if (!second) return;
    SceneObject& target = world().create("LookAtTransformTemp");
    SecondaryLookAtTransform = target;
    bool precise = SecondaryGrabbable->GrabMechanic == GrabType::Precise;
    target.setPosition(precise ? second->object().position() : SecondaryGrabbable->object().position());
    if (Grabber* hand = GetPrimaryGrabber()) {
        target.setParent(&hand->object());
        target.setLocalPose({0, 0, target.localPosition().z}, noRotation);
        target.setParent(&second->object());
    }
}

void Grabbable::checkSecondaryLook() {
    if (BeingHeldWithTwoHands() && SecondaryGrabbable && !SecondaryLookAtTransform) makeLookAtTarget();
    if (SecondaryGrabbable && !SecondaryGrabbable->BeingHeld) clearLookAtTransform();
    Grabber* grabber = GetPrimaryGrabber();
    if (!grabber) return;
    SceneObject& hand = grabber->object();
    float time = world().clock.delta();
    if (!SecondaryLookAtTransform)
        return hand.setLocalRotation(slerp(hand.localRotation(), inverse(euler(GrabRotationOffset())), time * 20));
    float roll = hand.localEulerAngles().z;
    Vector3 offset = SecondaryLookAtTransform->position() - hand.position();
    if (isZero(offset)) return;
    hand.setRotation(slerp(hand.rotation(), lookRotation(offset), time * SecondHandLookSpeed));
    Vector3 angles = hand.localEulerAngles();
    hand.setLocalEulerAngles({angles.x, angles.y, roll});
}

void Grabbable::clearLookAtTransform() {
    if (SecondaryLookAtTransform && SecondaryLookAtTransform->name() == "LookAtTransformTemp")
        SecondaryLookAtTransform->destroy();
    SecondaryLookAtTransform = nullptr;
}

// --- contacts

bool Grabbable::IsValidCollision(Collider* collider) const {
    if (!collider) return false;
    for (const char* part : {"Projectile", "Bullet", "Clip", "Joint"})
        if (collider->object().name().find(part) != std::string::npos) return false;
    return !collider->object().get<CharacterCapsule>();
}

void Grabbable::addCollision(Collider* collider) {
    if (IsValidCollision(collider)) addOnce(collisions, collider);
}
void Grabbable::onContactBegin(const Contact& contact) {
    if (BeingHeld) addCollision(contact.collider);
}
void Grabbable::onContactStay(const Contact& contact) {
    if (!BeingHeld) return;
    for (auto& point : contact.points) addCollision(point.otherCollider);
}
void Grabbable::onContactEnd(const Contact& contact) {
    if (BeingHeld) std::erase(collisions, contact.collider);
}

}
