// Attached to another thing, dragged there, tied to a rope; and kept in the hand while the player is moved.
#include "game/controls/player_movement.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/passing.h"
#include "game/grab/rigid_grab.h"
#include "game/grab/sweep.h"

using namespace engine;

namespace Hestan {

void Grabbable::ignoreAttached(Grabbable& target, bool ignore) { letPass(object(), target.object(), ignore); }

FixJoint* Grabbable::AttachToGrabbable(SceneObject* go, ControllerHand handSide, float distance, bool IsFixed,
                                       SceneObject* targetTransform, PunctureType punctureType) {
    return AttachToGrabbable(go ? go->get<Grabbable>() : nullptr, handSide, distance, IsFixed, targetTransform,
                             punctureType);
}

FixJoint* Grabbable::AttachToGrabbable(Grabbable* grabbable, ControllerHand handSide, float distance, bool IsFixed,
                                       SceneObject* targetTransform, PunctureType punctureType) {
    if (!grabbable || grabbable == this || (attachToGrabbable == grabbable && !detaching)) return nullptr;
    ++attachments;
    if (attachToGrabbable) {
        std::erase(attachToGrabbable->attachedGrabbables, this);
        ignoreAttached(*attachToGrabbable, false);
    }
    ignoreAttached(*grabbable, true);
    if (rigid) {
        rigid->setKinematic(true);
        rigid->setUsesGravity(false);
    }
    attachToGrabbable = grabbable;
    grabbable->attachedGrabbables.push_back(this);
    pullOffDis = distance;
    bool wasPinned = std::exchange(_bHasFixJoint, false);
    if (!IsFixed) {
        if (auto* former = wasPinned ? object().get<FixJoint>() : nullptr)
            former->SetTarget(nullptr, false, nullptr, false, nullptr);
        return nullptr;
    }

    FixJoint& joint = object().getOrAdd<FixJoint>();
    joint.setEnabled(true);
    if (!targetTransform) targetTransform = &grabbable->object();
    alignFixPoint(*grabbable);
    SceneObject* offset = handSide == ControllerHand::Left    ? grabbable->LeftTweezerGrabFixJointOffSet
                          : handSide == ControllerHand::Right ? grabbable->RightTweezerGrabFixJointOffSet
                                                              : nullptr;
    joint.SetTarget(targetTransform, true, targetTransform, true, offset);
    joint.punctureType = punctureType;
    _bHasFixJoint = true;
    return &joint;
}

// Puts the item so that its own offset object lies on the target's fix point.
void Grabbable::alignFixPoint(Grabbable& target) {
    auto* own = object().get<FixJointCfgOverride>();
    if (!own) return;
    if (!own->fixjointOffSet || !target.beJointFixPointOffset)
        return logError("One or more GameObjects are not assigned!");
    Quaternion rotation = target.beJointFixPointOffset->rotation() * inverse(own->fixjointOffSet->localRotation());
    object().setPose(target.beJointFixPointOffset->position() - rotation * own->fixjointOffSet->localPosition(),
                     rotation);
}

void Grabbable::UnsubscribeRigidGrabEvents() {
    if (!attachToGrabbable) return;
    std::erase(attachToGrabbable->attachedGrabbables, this);
    if (auto* limb = attachToGrabbable->object().get<RigidGrab>()) {
        limb->targetTransform = nullptr;
        limb->OnReleaseEvent(false);
    }
}
void Grabbable::SubscribeRigidGrabEvents(Grabber* grabbedBy) {
    if (!attachToGrabbable || !grabbedBy || grabbedBy->IsFakeHand() || forbidSubscribeRigidGrab) return;
    auto* limb = attachToGrabbable->object().get<RigidGrab>();
    if (!limb || !grabbedBy->RigidGrabPoint) return;
    limb->targetTransform = grabbedBy->RigidGrabPoint;
    limb->OnGrabEvent(grabbedBy->RigidGrabPoint, false);
}

void Grabbable::DetachFromGrabbable(bool resumeCollider) {
    if (detaching) return; // a listener of the joint's break asks for it too
    detaching = true;
    Ref<Grabbable> self(this), from = attachToGrabbable;
    Ref<FixJoint> joint = _bHasFixJoint ? object().get<FixJoint>() : nullptr;
    bool wasBroken = joint && joint->isBroken();
    int attachment = attachments;
    UnsubscribeRigidGrabEvents();
    tellListeners(events, [&](GrabbableEvents& listener) { listener.OnPullOff(from); });
    if (!self) return;
    OnPullOffEvent.raise(from.get());
    if (!self) return;
    originalParent = nullptr;
    if (resumeCollider && from && attachments == attachment) ignoreAttached(*from, false);
    if (joint) {
        logInfo("[Grabbable] {0} Detaching from {1} with FixJoint", object().name(), from ? from->object().name() : "");
        if (!wasBroken && !joint->isBroken()) joint->OnBreakEvent.raise();
        if (!self) return;
    }
    if (attachments != attachment) return void(detaching = false); // a listener has put it onto something
    if (joint) {
        joint->SetTarget(nullptr, false, nullptr, false, nullptr);
        joint->springController = nullptr;
    }
    _bHasFixJoint = false;
    attachToGrabbable = nullptr;
    detaching = false;
    cameOffInHand = BeingHeld;
    if (_isDragStatus && !BeingHeld) SwitchToOrigin();
    if (rigid && GrabPhysics == Hestan::GrabPhysics::None) { // hands never touch these, but the attaching has
        rigid->setKinematic(wasKinematic || isInZone());
        rigid->setUsesGravity(usedGravity);
    }
    if (!BeingHeld) restoreBody(); // else the hand's letting go does that
}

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
    if (!ropePoint) return;
    _linkType = RopeLinkType::Following;
    OtherRopePointGrabbable = ropePoint->object().get<Grabbable>();
    RopeMaxLength = maxLength;
    RopeHaywireLength = RopeHaywireRate * maxLength;
}
void Grabbable::MoveWithRope() {
    if (_linkType != RopeLinkType::BeFollowed) return;
    Vector3 position = object().position();
    Vector3 next = lerp(position, GetGrabbersAveragedPosition(), snapProgress());
    next = moveTowards(position, next, maxMoveDistancePerFrame);
    if (OtherRopePointGrabbable) {
        RopeLinkType other = OtherRopePointGrabbable->_linkType;
        Vector3 end = OtherRopePointGrabbable->object().position();
        float way = distance(next, end);
        bool isFixed = other == RopeLinkType::BeFollowed || other == RopeLinkType::ForceMove;
        if (isFixed && way >= RopeHaywireLength && way >= LastDistanceBetweenTwoPoint) return;
        LastDistanceBetweenTwoPoint = distance(position, end);
    }
    moveTo({next, grabTransform().rotation()});
}

// --- while the player is moved

void Grabbable::SubscribeToMoveEvents() {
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
    if (Grabber* hand = GetPrimaryGrabber(); isJointed && hand && !hand->handPhysics) return; // the joint carries it
    subscribe(*PlayerMovement::beforeMove, withRotation
                                               ? &Grabbable::LockGrabbableWithRotation
                                               : static_cast<void (Grabbable::*)()>(&Grabbable::LockGrabbable));
}
void Grabbable::UnsubscribeFromMoveEvents() {
    // Exactly those that were added: the settings may have changed meanwhile.
    for (auto& [event, key] : std::exchange(moveSubscriptions, {})) event->removeKey(key);
    bool isCarried = lockRequests > 0 || (grabbableIsLocked && _lockPos && _lockRot);
    if (isCarried && _priorPrimaryGrabber && carried().parent() == &_priorPrimaryGrabber->GrabbableParent())
        carried().setParent(_priorParent);
    lockRequests = 0;
    grabbableIsLocked = isTeleporting = false;
}

// The view fades for a while, and the player may walk and turn meanwhile: the item stays locked until the arrival.
void Grabbable::beginTeleport() {
    LockGrabbableWithRotation();
    isTeleporting = true;
}
void Grabbable::endTeleport() {
    isTeleporting = false;
    UnlockGrabbable();
}

void Grabbable::LockGrabbable(bool lockPosition, bool lockRotation, bool overridePriorLock) {
    if (!BeingHeld || !_priorPrimaryGrabber || isTeleporting || (grabbableIsLocked && !overridePriorLock)) return;
    SceneObject& hand = _priorPrimaryGrabber->object();
    bool isCarried = lockRequests > 0 || (grabbableIsLocked && _lockPos && _lockRot);
    _lockPos = lockPosition;
    _lockRot = lockRotation;
    if (lockPosition) _priorLocalOffsetPosition = hand.toLocal(carried().position());
    if (lockPosition && lockRotation) {
        if (!isCarried) _priorParent = carried().parent();
        carried().setParent(&_priorPrimaryGrabber->GrabbableParent());
    } else if (lockRotation) {
        _priorLocalOffsetRotation = fromTo(carried().forward(), hand.forward());
    }
    grabbableIsLocked = true;
}
void Grabbable::UnlockGrabbable() {
    if (!BeingHeld || !grabbableIsLocked || !_priorPrimaryGrabber || isTeleporting) return;
    SceneObject& hand = _priorPrimaryGrabber->object();
    Vector3 place = hand.toWorld(_priorLocalOffsetPosition);
    float off = distance(carried().position(), place);
    if (LockPos() && LockRot()) {
        if (off > 0.001f) carried().setPosition(place);
    } else if (LockPos()) {
        // A walk carries it along, but not into what stands in the way.
        if (off > 0.0005f) carried().setPosition(sweptPlace(carried(), place));
        if (LockRot()) carried().setRotation(hand.rotation() * _priorLocalOffsetRotation);
    }
    if (_lockPos && _lockRot)
        carried().setParent(_priorParent); // whatever `enableLockPos` and `enableLockRot` say by now
    grabbableIsLocked = false;
}
void Grabbable::RequestLockGrabbable() {
    if (RecentlyCollided()) return;
    if (++lockRequests == 1) _priorParent = carried().parent();
    if (!_priorPrimaryGrabber) return;
    carried().setParent(&_priorPrimaryGrabber->GrabbableParent());
    _priorLocalOffsetPosition = _priorPrimaryGrabber->object().toLocal(carried().position());
}
void Grabbable::RequestUnlockGrabbable() {
    if (!RecentlyCollided()) ResetLockResets();
}
void Grabbable::ResetLockResets() {
    if (lockRequests <= 0) return;
    carried().setParent(_priorParent);
    lockRequests = 0;
}

// --- props that hold things

SceneObject* Grabbable::GetPropRefPoint(Grabber* grabber) {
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
