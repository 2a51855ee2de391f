// Attaches items to others and to ropes, and keeps held items in the hand while the player moves.
#include "engine/physics/teleport.h"
#include "game/controls/player_movement.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/pass_through.h"
#include "game/grab/rigid_grab.h"
#include "game/grab/sweep.h"
#include "game/scripts/game_utility.h"

using namespace engine;

namespace Hestan {

// An object without a `Grabbable`, like a null object, reaches the other overload as null and is
// refused there.
FixJoint* Grabbable::AttachToGrabbable(SceneObject* go, ControllerHand handSide, float distance, bool IsFixed,
                                       SceneObject* targetTransform, PunctureType punctureType) {
    return AttachToGrabbable(go ? go->get<Grabbable>() : nullptr, handSide, distance, IsFixed, targetTransform,
                             punctureType);
}

// Null isn't proof of failure: it is returned for a refused target, but also after a successful
// attachment without `IsFixed`, which creates no joint. An item that is attached elsewhere moves
// straight to the new target, without `OnPullOff` for the former one.
FixJoint* Grabbable::AttachToGrabbable(Grabbable* grabbable, ControllerHand handSide, float distance, bool IsFixed,
                                       SceneObject* targetTransform, PunctureType punctureType) {
    // While `detaching` is set, the current target is accepted again, so a listener can reattach
    // the item to the grabbable that it is just leaving.
    if (!grabbable || grabbable == this || (attachToGrabbable == grabbable && !detaching)) return nullptr;
    // Lets `DetachFromGrabbable` notice a new attachment made by a listener. If it saved 3 and now
    // reads 4, it leaves the new link alone.
    ++attachCount;
    if (attachToGrabbable) std::erase(attachToGrabbable->attachedGrabbables, this);
    passing = passThrough(object(), grabbable->object());
    if (rigid) {
        rigid->setKinematic(true);
        rigid->setUsesGravity(false);
    }
    attachToGrabbable = grabbable;
    grabbable->attachedGrabbables.push_back(this);
    pullOffDis = distance;
    // Remembers whether the former attachment used the joint. Without `IsFixed`, that joint must
    // be cleared below, or it would keep its old target.
    bool wasPinned = std::exchange(hasFixJoint, false);
    if (!IsFixed) {
        if (auto* former = wasPinned ? object().get<FixJoint>() : nullptr)
            former->SetTarget(nullptr, false, nullptr, false, nullptr);
        return nullptr;
    }

    FixJoint& joint = object().getOrAdd<FixJoint>();
    joint.setEnabled(true);
    if (!targetTransform) targetTransform = &grabbable->object();
    alignFixPoint(*grabbable);
    // The offsets come from the target, not from this item. For any other value of `handSide`, the
    // joint gets no offset.
    SceneObject* offset = handSide == ControllerHand::Left    ? grabbable->LeftTweezerGrabFixJointOffSet
                          : handSide == ControllerHand::Right ? grabbable->RightTweezerGrabFixJointOffSet
                                                              : nullptr;
    joint.SetTarget(targetTransform, true, targetTransform, true, offset);
    joint.punctureType = punctureType;
    hasFixJoint = true;
    return &joint;
}

// Moves the item so that its `fixjointOffSet` object lies on the target's fix point.
void Grabbable::alignFixPoint(Grabbable& target) {
    // Items without this component keep their pose. If a fix point is missing, the error is
    // logged, but the caller still connects the joint at the current pose.
    auto* own = object().get<FixJointCfgOverride>();
    if (!own) return;
    if (!own->fixjointOffSet || !target.beJointFixPointOffset)
        return logError("One or more GameObjects are not assigned!");
    // Solves the item's pose from that of its child: the item's rotation times the child's local
    // rotation must give the target's rotation. Without any rotation, a fix point at (1, 2, 0) and
    // a local offset of (0, 0.5, 0) put the item at (1, 1.5, 0). This relies on `fixjointOffSet`
    // being a direct child of an unscaled item.
    Quaternion rotation = target.beJointFixPointOffset->rotation() * inverse(own->fixjointOffSet->localRotation());
    object().setPose(target.beJointFixPointOffset->position() - rotation * own->fixjointOffSet->localPosition(),
                     rotation);
}

// Also removes the item from the target's list. `attachToGrabbable` itself stays set, because
// `DetachFromGrabbable` clears it only after its listeners have run.
void Grabbable::UnsubscribeRigidGrabEvents() {
    if (!attachToGrabbable) return;
    std::erase(attachToGrabbable->attachedGrabbables, this);
    if (auto* limb = attachToGrabbable->object().get<RigidGrab>()) limb->releaseFrom(GetPrimaryGrabber(), false);
}

// Tests the same conditions on the hand as `SubscribeRigidGrabEvents`, but not whether the target
// has a `RigidGrab`.
bool Grabbable::pullsLimb() const {
    Grabber* hand = attachToGrabbable && !forbidSubscribeRigidGrab ? GetPrimaryGrabber() : nullptr;
    return hand && !hand->IsFakeHand() && hand->RigidGrabPoint;
}

void Grabbable::SubscribeRigidGrabEvents(Grabber* grabbedBy) {
    if (!attachToGrabbable || !grabbedBy || grabbedBy->IsFakeHand() || forbidSubscribeRigidGrab) return;
    auto* limb = attachToGrabbable->object().get<RigidGrab>();
    if (!limb || !grabbedBy->RigidGrabPoint) return;
    limb->targetTransform = grabbedBy->RigidGrabPoint;
    limb->OnGrabEvent(grabbedBy->RigidGrabPoint, false);
}

// Listeners run while `attachToGrabbable` and `hasFixJoint` are still set, and the link is cleared
// afterwards. A listener may destroy the item, hence the `isAlive` check after each round of
// calls, or attach it again, hence the comparisons of `attachCount`.
void Grabbable::DetachFromGrabbable(bool resumeCollider) {
    if (detaching) return; // called again by a listener of the joint's `OnBreakEvent`
    detaching = true;
    // Taken before the listeners run, since a new attachment would overwrite `attachToGrabbable`.
    Ref<Grabbable> from = attachToGrabbable;
    Ref<FixJoint> joint = hasFixJoint ? object().get<FixJoint>() : nullptr;
    bool wasBroken = joint && joint->isBroken();
    int attachment = attachCount;
    UnsubscribeRigidGrabEvents();
    notifyListeners(events, [&](GrabbableEvents& listener) { listener.OnPullOff(from); });
    if (!isAlive()) return;
    OnPullOffEvent.raise(from.get());
    if (!isAlive()) return;
    originalParent = nullptr;
    // After a new attachment, `passing` belongs to that one and must not be ended here.
    if (attachCount == attachment) {
        if (from) GameUtility::IgnoreCollision(object(), from->object(), !resumeCollider);
        passing.end();
    }
    if (joint) {
        logInfo("[Grabbable] {0} Detaching from {1} with FixJoint", object().name(), from ? from->object().name() : "");
        // A joint that was broken at the start, or has been broken by a listener since, doesn't
        // get its break event raised from here.
        if (!wasBroken && !joint->isBroken()) joint->OnBreakEvent.raise();
        if (!isAlive()) return;
    }
    if (attachCount != attachment) return void(detaching = false); // a listener has attached the item again
    if (joint) {
        joint->SetTarget(nullptr, false, nullptr, false, nullptr);
        joint->springController = nullptr;
    }
    hasFixJoint = false;
    attachToGrabbable = nullptr;
    detaching = false;
    detachedWhileHeld = BeingHeld;
    if (isDragged && !BeingHeld) SwitchToOrigin();
    // `restoreBody` skips items with `GrabPhysics::None`, but attaching has changed their bodies too.
    if (rigid && GrabPhysics == Hestan::GrabPhysics::None) {
        // An item in a zone stays kinematic even if it wasn't before.
        rigid->setKinematic(wasKinematic || isInZone());
        rigid->setUsesGravity(usedGravity);
    }
    if (!BeingHeld) restoreBody(); // otherwise the release restores the body
}

// Returns true only if this call has detached the item. That takes a `RigidGrab` on the target
// whose spring is controlled but no longer connected; for targets without one, the answer is
// false.
bool Grabbable::CheckCanbePulledOff() {
    if (!attachToGrabbable || !CanPulledOff) return false;
    auto* limb = attachToGrabbable->object().get<RigidGrab>();
    SpringController* spring = limb ? limb->springController.get() : nullptr;
    if (!spring || !spring->isControlled || spring->IsConnected()) return false;
    DetachFromGrabbable(true);
    return true;
}

// --- rope

void Grabbable::LinkToRope(Body* ropePoint, float maxLength) {
    // A null point keeps the existing link. If the point's object has no `Grabbable`,
    // `MoveWithRope` later skips its length check. For a rate of 1.2 and a `maxLength` of 2,
    // `RopeHaywireLength` is 2.4.
    if (!ropePoint) return;
    linkType = RopeLinkType::Following;
    OtherRopePointGrabbable = ropePoint->object().get<Grabbable>();
    RopeMaxLength = maxLength;
    RopeHaywireLength = RopeHaywireRate * maxLength;
}

void Grabbable::MoveWithRope() {
    if (linkType != RopeLinkType::BeFollowed) return;
    stopBody(); // otherwise the end would drift away while the rope is taut
    Vector3 position = object().position();
    // Two limits apply in turn. With the hands 1 unit away, a progress of 0.5 and a maximum of 0.2
    // per frame, the first gives 0.5 and the second cuts it to 0.2.
    Vector3 next = lerp(position, GetGrabbersAveragedPosition(), snapProgress());
    next = moveTowards(position, next, maxMoveDistancePerFrame);
    if (OtherRopePointGrabbable) {
        RopeLinkType other = OtherRopePointGrabbable->linkType;
        Vector3 end = OtherRopePointGrabbable->object().position();
        float gap = distance(next, end);
        bool isFixed = other == RopeLinkType::BeFollowed || other == RopeLinkType::ForceMove;
        // An overstretched rope may still get shorter. With a limit of 2.4 and a last distance of
        // 2.5, a step to 2.45 is allowed, but one to 2.6 is refused, including its rotation.
        // Without the second comparison, the end could get stuck beyond the limit.
        if (isFixed && gap >= RopeHaywireLength && gap >= LastDistanceBetweenTwoPoint) return;
        // Measured from the position before this step, not from `next`.
        LastDistanceBetweenTwoPoint = distance(position, end);
    }
    moveTo({next, grabTransform().rotation()});
}

// --- held items while the player is moved

void Grabbable::SubscribeToMoveEvents() {
    // A filled list means that the handlers are already subscribed; adding them again would call
    // them twice.
    if (!canBeMoved() || !moveSubscriptions.empty() || GrabPhysics == Hestan::GrabPhysics::None) return;
    auto subscribe = [this](Event<>& event, void (Grabbable::*handler)()) {
        moveSubscriptions.emplace_back(
            &event,
            event.Listeners<void()>::add(*this, std::function<void()>([this, handler] { (this->*handler)(); })));
    };
    subscribe(*PlayerMovement::beforeTeleport, &Grabbable::beginTeleport);
    subscribe(*PlayerMovement::afterTeleport, &Grabbable::endTeleport);
    subscribe(*PlayerMovement::beforeTurn, &Grabbable::LockGrabbableWithRotation);
    for (auto* event : {&*PlayerMovement::afterTurn, &*PlayerMovement::afterMove})
        subscribe(*event, &Grabbable::UnlockGrabbable);
    bool withRotation = GrabPhysics == Hestan::GrabPhysics::Kinematic && ParentToHands;
    bool isJointed = GrabPhysics == Hestan::GrabPhysics::FixedJoint || GrabPhysics == Hestan::GrabPhysics::PhysicsJoint;
    // Without a physical hand, the joint alone moves the item along with the player.
    if (Grabber* hand = GetPrimaryGrabber(); isJointed && hand && !hand->handPhysics) return;
    // Subscribed last, so that the return above skips only this handler and keeps those for
    // teleports and turns. The cast selects the overload without parameters.
    subscribe(*PlayerMovement::beforeMove, withRotation
                                               ? &Grabbable::LockGrabbableWithRotation
                                               : static_cast<void (Grabbable::*)()>(&Grabbable::LockGrabbable));
}

// Locking the position alone doesn't count, because it leaves the parent unchanged.
bool Grabbable::isLockedToHand() const {
    return lockRequests > 0 || (grabbableIsLocked && positionLocked && rotationLocked);
}

void Grabbable::UnsubscribeFromMoveEvents() {
    // Remove the stored subscriptions, because the settings may have changed since they were added.
    for (auto& [event, key] : std::exchange(moveSubscriptions, {})) event->removeKey(key);
    // Must run before the counters and flags are reset, as `isLockedToHand` reads them. An item
    // that has been given another parent meanwhile keeps it.
    if (isLockedToHand() && lockingGrabber && movedObject().parent() == &lockingGrabber->GrabbableParent())
        movedObject().setParent(priorParent);
    cargo.release();
    lockRequests = 0;
    grabbableIsLocked = isTeleporting = false;
}

// The player may walk and turn while the view fades, so the item stays locked until the teleport has finished.
void Grabbable::beginTeleport() {
    // Lock first: `LockGrabbable` does nothing once `isTeleporting` is set. For the same reason,
    // `endTeleport` clears the flag before it unlocks.
    LockGrabbableWithRotation();
    isTeleporting = true;
}
void Grabbable::endTeleport() {
    isTeleporting = false;
    UnlockGrabbable();
}

void Grabbable::LockGrabbable(bool lockPosition, bool lockRotation, bool overridePriorLock) {
    if (!BeingHeld || !lockingGrabber || isTeleporting || (grabbableIsLocked && !overridePriorLock)) return;
    SceneObject& hand = lockingGrabber->object();
    // Read before the flags change. When a full lock is overridden, the current parent is already
    // the hand's, and saving it would lose the real `priorParent`.
    bool wasLockedToHand = isLockedToHand();
    positionLocked = lockPosition;
    rotationLocked = lockRotation;
    if (lockPosition) {
        // Kept relative to the hand. With an unrotated, unscaled hand at x = 1 and the item at
        // 1.5, this stores 0.5; once the hand is at 3, `UnlockGrabbable` wants the item at 3.5.
        lockedPosition = hand.toLocal(movedObject().position());
        cargo.find(movedObject());
    }
    if (lockPosition && lockRotation) {
        if (!wasLockedToHand) priorParent = movedObject().parent();
        movedObject().setParent(&lockingGrabber->GrabbableParent());
        cargo.attach();
    }
    grabbableIsLocked = true;
}

void Grabbable::UnlockGrabbable() {
    if (!BeingHeld || !grabbableIsLocked || !lockingGrabber || isTeleporting) return;
    SceneObject& hand = lockingGrabber->object();
    Vector3 place = hand.toWorld(lockedPosition);
    float off = distance(movedObject().position(), place);
    // A fully locked item has moved as a child of the hand, so only a remaining deviation is
    // corrected, without a sweep.
    if (LockPos() && LockRot()) {
        if (off > 0.001f) movedObject().setPosition(place);
    } else if (LockPos()) {
        // Walking moves the item along, but not through obstacles.
        if (off > 0.0005f) {
            // The cargo moves by the distance that the sweep leaves, not by the wanted one. If an
            // obstacle cuts 0.5 to 0.2, both move 0.2 and stay together.
            Vector3 way = sweptPosition(movedObject(), place) - movedObject().position();
            moveAlong(movedObject(), way);
            cargo.moveAlong(way);
        }
    }
    // Restore the parent even if `enableLockPos` or `enableLockRot` has changed since the lock.
    if (positionLocked && rotationLocked) movedObject().setParent(priorParent);
    cargo.release();
    grabbableIsLocked = false;
}

void Grabbable::RequestLockGrabbable() {
    if (RecentlyCollided()) return;
    // Only the first request saves the parent; at later ones the item may already be under the
    // hand.
    if (++lockRequests == 1) priorParent = movedObject().parent();
    if (!lockingGrabber) return;
    movedObject().setParent(&lockingGrabber->GrabbableParent());
    lockedPosition = lockingGrabber->object().toLocal(movedObject().position());
}

// One call ends all requests: after three locks, the count drops from 3 to 0. Shortly after a
// collision it does nothing, and the lock remains.
void Grabbable::RequestUnlockGrabbable() {
    if (!RecentlyCollided()) ResetLockResets();
}

void Grabbable::ResetLockResets() {
    // Without a pending request, `priorParent` may be outdated and must not be applied.
    if (lockRequests <= 0) return;
    movedObject().setParent(priorParent);
    lockRequests = 0;
}

// --- items held by props

SceneObject* Grabbable::GetPropRefPoint(Grabber* grabber) {
    // One point is created and then reused, so a later call also moves the point that earlier
    // callers received. With a null `grabber`, it stays without a parent.
    if (!PropRefTransform) PropRefTransform = world().create("PropRefPoint");
    PropRefTransform->setParent(nullptr);
    PropRefTransform->setPose(object().pose());
    if (grabber) PropRefTransform->setParent(&grabber->object());
    return PropRefTransform;
}

void Grabbable::MoveWithProp() {
    if (primaryGrabOffset) object().setPose(primaryGrabOffset->pose());
}

}
