// Grabbing an item, sharing it between two hands, handing it over and releasing it.
#include "engine/physics/passing.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/rigid_grab.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

static bool isFixedInZone(const Grabbable& item) {
    bool isMoved = item.isPulledFromZone() && item.GrabPhysics != GrabPhysics::None;
    return item.isInZone() && !(isMoved && item.snappedInto->isActive()); // a hidden zone doesn't release the item
}

void Grabbable::GrabItem(Grabber& grabbedBy, bool forceEnable, GrabPoint* specifiedPoint) {
    if (!isHeldBy(grabbedBy)) { // scripts may call this directly
        if (grabbedBy.HeldGrabbable) return;
        grabbedBy.HeldGrabbable = this;
    }
    Ref<Grabber> by(grabbedBy);
    take(grabbedBy, forceEnable, specifiedPoint);
    if (!isAlive()) return;
    updateCarriedBy();
    if (by && isHeldBy(*by) && std::find(heldByGrabbers.begin(), heldByGrabbers.end(), by) == heldByGrabbers.end())
        by->HeldGrabbable = nullptr; // a listener gave the item to another hand
}

void Grabbable::take(Grabber& grabbedBy, bool forceEnable, GrabPoint* specifiedPoint) {
    Ref<Grabber> by(grabbedBy);
    bool wasInZone = isInZone();
    OnGrabBeforeEvent.raise(&grabbedBy);
    // A listener may have moved the item elsewhere.
    if (!isAlive() || !by || !isHeldBy(grabbedBy) || (isInZone() && !wasInZone)) return;
    if (attachToGrabbable) SwitchToDrag();
    forceEnableGrabTrans = forceEnable;

    bool dual = SecondaryGrabBehavior == OtherGrabBehavior::DualGrab;
    bool handSwitched = BeingHeld && !dual && GetPrimaryGrabber() && GetPrimaryGrabber() != &grabbedBy;
    if (handSwitched) {
        bool isFullRelease = !forceEnable && disableGrabTrans;
        Grabber* former = GetPrimaryGrabber();
        DropItem(former, isFullRelease, true, !isFullRelease);
        if (!isAlive() || !by || !isHeldBy(grabbedBy) || GetPrimaryGrabber()) return;
    }
    bool wasHeld = GetPrimaryGrabber();
    if (!wasHeld) OldParent = object().parent();
    BeingHeld = true;
    if (!wasHeld) BeingHeldByProp = grabbedBy.IsProp && !IsSnapZoneProxy;
    LastGrabTime = world().clock.time;
    if (!wasHeld) {
        ++grabCount;
        grabWithFirstHand(grabbedBy, specifiedPoint, handSwitched);
    } else if (dual) {
        grabWithSecondHand(grabbedBy);
    }
    if (!isAlive() || !by || !isHeldBy(grabbedBy)) return;
    if (HideHandGraphics) grabbedBy.HideHandGraphics();
    journeyLength = distance(grabPosition(), grabbedBy.object().position());
    validGrabbers.clear();
}

void Grabbable::useHandPoseOf(GrabPoint* point) {
    ActiveGrabPoint = point;
    CustomHandPose = point ? point->HandPose : initialHandPoseId;
    SelectedHandPose = point ? point->SelectedHandPose : initialHandPose;
    handPoseType = point ? point->handPoseType : initialHandPoseType;
}

void Grabbable::grabWithFirstHand(Grabber& by, GrabPoint* specifiedPoint, bool handSwitched) {
    if (remoteGrabbing && flyingTo == &by) moveToTarget(); // grabbed before the item arrived at the hand
    ResetGrabbing();
    if (!BeingHeldByProp || IsPimple)
        primaryGrabOffset = specifiedPoint ? &specifiedPoint->object() : GetClosestGrabPoint(&by);
    secondaryGrabOffset = nullptr;
    useHandPoseOf(primaryGrabOffset ? primaryGrabOffset->get<GrabPoint>() : nullptr);
    addOnce(heldByGrabbers, &by);
    carryBy(by);
    // Detach an arrow that is stuck in another object.
    if (const Class* projectile = Class::find("Hestan.Projectile"); projectile && object().get(*projectile))
        if (auto* stuck = object().get<FixedJoint>()) SceneObject::destroy(*stuck);
    setupGrab(by);
    stopBody();

    Ref<Grabber> alive(by);
    notifyListeners(events, [&](GrabbableEvents& listener) { listener.OnGrab(alive); });
    if (!isAlive()) return;
    OnGrabEvent.raise(alive.get());
    if (!isAlive() || !alive || !isHeldBy(by)) return;
    checkParentHands(&by);
    placeHandModel(by);
    SubscribeRigidGrabEvents(&by);
    SubscribeToMoveEvents();
    if (auto* limb = object().get<RigidGrab>()) limb->OnGrabEvent(by.RigidGrabPoint, handSwitched);
}

// Makes the first of the hands that still hold the item carry it. Listeners may have changed the hands or the settings.
void Grabbable::updateCarriedBy() {
    removeGrabber(nullptr);
    Grabber* first = GetPrimaryGrabber();
    if (first && (carriedBy != first || isLeading != leads() || needsNewHold())) continueWith(*first);
}

// True when the hold has to be set up again, because a script has changed the settings or detached the item.
bool Grabbable::needsNewHold() const { return !attachToGrabbable && heldAs != std::pair(GrabPhysics, GrabMechanic); }

void Grabbable::continueWith(Grabber& next) {
    if (carriedBy != &next) primaryGrabOffset = std::exchange(secondaryGrabOffset, nullptr);
    bool isHeldByProp = next.IsProp && !IsSnapZoneProxy;
    if (std::exchange(BeingHeldByProp, isHeldByProp) != isHeldByProp) {
        if (carriedBy && object().parent() == &carriedBy->GrabbableParent()) object().setParent(originalParent);
        heldAs.reset();
    }
    detachFromHand();
    if (needsNewHold()) {
        if (object().parent() == &next.GrabbableParent()) object().setParent(originalParent);
        if (rigid && !otherHeldHandle()) {
            // A held item isn't kinematic, even if it is when released, such as a hovering robot.
            bool isMoved = GrabPhysics != Hestan::GrabPhysics::None;
            rigid->setKinematic((wasKinematic && !isMoved) || isFixedInZone(*this));
            rigid->setUsesGravity(usedGravity);
        }
    }
    carryBy(next);
    setupGrab(next);
    checkParentHands(&next);
    SubscribeToMoveEvents();
}

// Attaches the grab transform, which marks the item's target pose, to the hand.
void Grabbable::carryBy(Grabber& by) {
    carriedBy = lockingGrabber = by;
    if (BeingHeldByProp && !IsPimple) object().setParent(&by.GrabbableParent()); // nothing else moves it with the prop
    SceneObject& marker = grabTransform();
    marker.setParent(&by.GrabbableParent());
    by.object().setLocalRotation(inverse(euler(GrabRotationOffset())));
    if (GrabMechanic == GrabType::Precise) {
        marker.setPose(object().pose());
    } else {
        marker.setLocalPose(-GrabPositionOffset() * object().localScale(), noRotation);
        if (GrabMechanic == GrabType::SnapThenPrecise) snapEndTime = world().clock.time + snapToPreciseTransitionTime;
    }
}

void Grabbable::setupGrab(Grabber& by) {
    isLeading = leads();
    heldAs = {GrabPhysics, GrabMechanic};
    if (!isLeading || isHandleOnJoint()) return;
    if (otherHeldHandle()) rigid->setKinematic(wasKinematic); // undoes the setup for the other handle
    switch (GrabPhysics) {
    case Hestan::GrabPhysics::PhysicsJoint: setupConfigJointGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::Kinematic: setupKinematicGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::FixedJoint: setupFixedJointGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::Velocity: setupVelocityGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::None: return;
    }
    if (BeingHeldByProp && rigid) rigid->setKinematic(true); // the item moves as a part of the prop
}

void Grabbable::stopBody() {
    if (!rigid || !isLeading || rigid->isKinematic()) return; // a kinematic body has no velocity of its own
    rigid->setVelocity(Vector3(0));
    rigid->setAngularVelocity(Vector3(0));
}

void Grabbable::placeHandModel(Grabber& by) {
    if (GrabMechanic != GrabType::Precise || !SnapHandModel || !by.HandsGraphics) return;
    SceneObject& hand = *by.HandsGraphics;
    if (primaryGrabOffset) {
        hand.setParent(primaryGrabOffset);
        hand.setLocalPose(by.handsGraphicsGrabberOffset, euler(by.handsGraphicsGrabberOffsetRotation));
        return;
    }
    auto* limb = object().layer() == layers::ragdoll ? object().get<LimbGrabbableCondition>() : nullptr;
    if (!limb) return;
    bool isRight = by.HandSide == ControllerHand::Right;
    Vector3 point = limb->GetHitPointPosition(isRight), normal = limb->GetHitPointNormal(isRight);
    if (isZero(point) || isZero(normal)) return;
    hand.setPosition(point + normalized(normal) * limb->grabOffset + (hand.position() - by.object().position()));
}

void Grabbable::grabWithSecondHand(Grabber& by) {
    secondaryGrabOffset = GetClosestGrabPoint(&by);
    addOnce(heldByGrabbers, &by);
    SceneObject& marker = grabTransformSecondary();
    marker.setParent(&by.object());
    if (GrabMechanic == GrabType::Precise) marker.setPose(object().pose());
    else if (GrabMechanic == GrabType::Snap) marker.setLocalPose(GrabPositionOffset(), noRotation);
    checkParentHands(&by);
    if (GrabMechanic != GrabType::Precise || !SnapHandModel || !secondaryGrabOffset || !by.HandsGraphics) return;
    by.HandsGraphics->setParent(secondaryGrabOffset);
    by.HandsGraphics->setLocalPose(by.handsGraphicsGrabberOffset, euler(by.handsGraphicsGrabberOffsetRotation));
}

// --- releasing

static void notifyRelease(Grabbable& item, const std::vector<Ref<GrabbableEvents>>& events, Ref<Grabber> by) {
    Ref<Grabbable> alive(item);
    notifyListeners(events, [](GrabbableEvents& listener) { listener.OnRelease(); });
    if (alive) item.OnReleaseEvent.raise();
    if (alive) item.OnGrabReleaseEvent.raise(by.get());
}

void Grabbable::DropItem(bool resetVelocity, bool resetParent, bool switchHand) {
    DropItem(GetPrimaryGrabber(), resetVelocity, resetParent, switchHand);
}

void Grabbable::DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand) {
    if (!droppedBy) { // the item isn't held, or its hand was destroyed
        removeGrabber(nullptr);
        if (!heldByGrabbers.empty() || !std::exchange(BeingHeld, false)) return;
        BeingHeldByProp = false;
        if (resetParent) object().setParent(originalParent);
        detachFromHand();
        primaryGrabOffset = nullptr;
        useHandPoseOf(nullptr);
        restoreBody();
        return notifyRelease(*this, events, nullptr);
    }
    if (object().layer() == layers::ragdoll)
        if (auto* limb = object().get<LimbGrabbableCondition>())
            (droppedBy->HandSide == ControllerHand::Right ? limb->canRightGrabbed : limb->canLeftGrabbed) = false;

    bool wasHeld = BeingHeld;
    if (droppedBy == GetPrimaryGrabber()) {
        releasePrimary(*droppedBy, resetVelocity, resetParent, switchHand);
    } else if (isHeldBy(*droppedBy)) {
        removeGrabber(droppedBy);
        secondaryGrabOffset = nullptr;
        droppedBy->DidDrop();
    }
    if (!isAlive()) return;
    updateCarriedBy();
    BeingHeld = !heldByGrabbers.empty();
    if (BeingHeld || !wasHeld) return;
    collisions.clear(); // not updated after the release
    if (RestoreOldParent) object().setParent(OldParent);
    OldParent = nullptr;
}

// Removes everything that ties the item to the hand that carries it.
void Grabbable::detachFromHand() {
    if (connectedJoint) {
        connectedJoint->setAutomaticAnchor(false);
        connectedJoint->setAnchor(Vector3(0));
        connectedJoint->setConnectedBody(nullptr);
        connectedJoint->setEnabled(false); // without a connected body, the joint would fix the hand to the world
        connectedJoint = nullptr;
    }
    if (fixedJoint) SceneObject::destroyNow(*fixedJoint);
    UnsubscribeFromMoveEvents();
    clearLookAtTransform();
    didParentHands = false;
    carriedBy = lockingGrabber = nullptr;
    if (auto marker = std::exchange(primaryGrabTransform, nullptr); marker && ownsGrabTransform) marker->destroy();
}

void Grabbable::releasePrimary(Grabber& by, bool resetVelocity, bool resetParent, bool switchHand) {
    Ref<Grabber> hand(by);
    bool withTwo = BeingHeldWithTwoHands();
    removeGrabber(&by);
    bool otherHolds = !heldByGrabbers.empty();
    if (otherHolds && (!withTwo || TwoHandedDropBehavior == TwoHandedDropMechanic::None)) return keepWithOtherHand(by);

    if (resetParent || object().parent() == &by.GrabbableParent()) object().setParent(originalParent);
    detachFromHand();
    int hold = grabCount;
    by.DidDrop();
    if (!isAlive() || grabCount != hold) return; // a listener has made a hand grab the item again
    primaryGrabOffset = nullptr;

    bool passedOn = withTwo && otherHolds && TwoHandedDropBehavior == TwoHandedDropMechanic::Transfer;
    if (withTwo && TwoHandedDropBehavior == TwoHandedDropMechanic::Drop) dropSecondHand();
    if (!isAlive() || grabCount != hold) return; // grabbed again
    if (passedOn && transferToOtherHand()) return;
    if (!isAlive()) return;

    BeingHeld = BeingHeldByProp = false;
    LastDropTime = world().clock.time;
    restoreBody();
    notifyRelease(*this, events, hand);
    if (!isAlive() || !heldByGrabbers.empty()) return; // grabbed again
    useHandPoseOf(nullptr);
    if (resetVelocity && hand) throwFrom(*hand);
    if (auto* limb = object().get<RigidGrab>()) limb->releaseFrom(hand, switchHand);
    if (auto* limb = attachToGrabbable ? attachToGrabbable->object().get<RigidGrab>() : nullptr)
        limb->releaseFrom(hand, false);
}

void Grabbable::removeGrabber(Grabber* grabber) {
    std::erase(heldByGrabbers, grabber);
    std::erase_if(heldByGrabbers, [this](auto& g) { return !g || !isHeldBy(*g); });
}

// Hands the item over to the other hand. Listeners are notified of a release and a grab.
bool Grabbable::transferToOtherHand() {
    Ref<Grabber> next = heldByGrabbers.empty() ? nullptr : heldByGrabbers.front();
    if (!next) return false;
    bool keepsModel = ParentHandModel && GrabMechanic == GrabType::Precise && next->HandsGraphics;
    Pose model = keepsModel ? object().pose().inverse() * next->HandsGraphics->pose() : Pose{};
    DropItem(next);
    if (!isAlive() || !next) return true;
    next->GrabGrabbable(this, false, nullptr);
    if (isAlive() && next && keepsModel && next->HandsGraphics) next->HandsGraphics->setPose(object().pose() * model);
    return true;
}

void Grabbable::dropSecondHand() {
    if (SecondaryGrabbable && SecondaryGrabbable->BeingHeld) SecondaryGrabbable->DropItem(false, false, false);
    else if (!heldByGrabbers.empty()) DropItem(Ref<Grabber>(heldByGrabbers.front()));
}

// Makes the second hand carry the item. Listeners aren't notified, because the item is still held.
void Grabbable::keepWithOtherHand(Grabber& former) {
    Ref<Grabber> next = heldByGrabbers.front();
    continueWith(*next);
    if (auto* limb = object().get<RigidGrab>()) {
        limb->OnReleaseEvent(true);
        limb->OnGrabEvent(next->RigidGrabPoint, true);
    }
    if (auto* limb = attachToGrabbable ? attachToGrabbable->object().get<RigidGrab>() : nullptr)
        limb->OnReleaseEvent(true);
    SubscribeRigidGrabEvents(next);
    former.DidDrop();
}

// Ends the drag of an item that was detached while a hand held it. `updateCarriedBy` then sets up the hold again.
void Grabbable::endDragAfterDetach() {
    if (!std::exchange(detachedWhileHeld, false)) return;
    if (isDragged) SwitchToOrigin();
    heldAs.reset();
}

void Grabbable::restoreBody() {
    if (attachToGrabbable) return;
    // Uses the settings of the hold, because a script may have changed `GrabPhysics` since.
    bool wasMoved = heldAs && heldAs->first != Hestan::GrabPhysics::None;
    endDragAfterDetach();
    if (!rigid || otherHeldHandle()) return;
    if (wasMoved || GrabPhysics != Hestan::GrabPhysics::None) {
        rigid->setKinematic(wasKinematic);
        rigid->setUsesGravity(usedGravity);
        rigid->setInterpolation(initialInterpolationMode);
        rigid->setCollisionMode(initialCollisionMode);
    }
    if (ForceDisableKinematicOnDrop) {
        rigid->setKinematic(false);
        if (rigid->constraints() == Freeze::All) rigid->setConstraints(Freeze::None);
    }
    if (isFixedInZone(*this)) rigid->setKinematic(true); // a listener has put the item into a snap zone
}

void Grabbable::throwFrom(Grabber& by) {
    if (attachToGrabbable || isHandleOnJoint() || otherHeldHandle() || !rigid || !AddControllerVelocityOnDrop ||
        GrabPhysics == Hestan::GrabPhysics::None || !object().isActive())
        return;
    // The velocity tracker already includes the motion of a kinematic hand.
    Body* hand = by.rb && !by.rb->isKinematic() ? by.rb.get() : nullptr;
    Vector3 velocity = by.GetGrabberAveragedVelocity() + (hand ? hand->velocity() : Vector3(0));
    // `Release` amplifies the throw, but not the motion of a player who walks or rides an elevator.
    if (by.velocityTracker && ThrowForceMultiplier > 0)
        velocity -= by.velocityTracker->carriedVelocity() * (1 - 1 / ThrowForceMultiplier);
    Release(velocity, by.GetGrabberAveragedAngularVelocity() + (hand ? hand->angularVelocity() : Vector3(0)));
}

void Grabbable::Release(Vector3 velocity, Vector3 angularVelocity) {
    velocity *= ThrowForceMultiplier;
    angularVelocity *= ThrowForceMultiplierAngular;
    if (!rigid || rigid->isKinematic() || !isFinite(velocity) || !isFinite(angularVelocity)) return;
    rigid->setVelocity(velocity);
    rigid->setAngularVelocity(angularVelocity);
}

void Grabbable::ResetGrabbing() {
    if (rigid) setPassing(*rigid, false);
    if (rigid && !otherHeldHandle()) {
        rigid->setKinematic(wasKinematic || isFixedInZone(*this));
        if (remoteGrabbing) rigid->setUsesGravity(usedGravity); // gravity was off during the flight
    }
    heldAs.reset(); // a hand that holds the item sets up the hold again
    flyingTo = nullptr;
    remoteGrabbing = false;
    collisions.clear();
}

void Grabbable::ReGrab() {
    Ref<Grabber> by = GetPrimaryGrabber();
    if (!by) return;
    DropItem(by);
    if (isAlive() && by) by->GrabGrabbable(this, false, nullptr);
}

// --- each frame

void Grabbable::Update() {
    if (!BeingHeld) {
        if (attachToGrabbable && rigid && !rigid->isKinematic()) rigid->setKinematic(true);
        return;
    }
    if (!attachToGrabbable) endDragAfterDetach();
    updateCarriedBy(); // hands may have been destroyed, or emptied by a script
    if (heldByGrabbers.empty()) return DropItem(nullptr, true, true, false);
    double now = world().clock.time;
    auto gone = std::find_if(collisions.begin(), collisions.end(), [](auto& c) { return !c || !c->isActive(); });
    if (gone != collisions.end()) collisions.erase(gone);
    lockingGrabber = GetPrimaryGrabber();
    if (collisions.empty()) timeWithoutCollision += world().clock.frameTime;
    else timeWithoutCollision = 0, lastCollisionTime = now;
    if (distance(object().position(), previousPosition) > 0.1f) lastItemTeleportTime = now;

    auto holders = heldByGrabbers;
    for (auto& holder : holders) {
        if (!holder || !isHeldBy(*holder)) continue;
        if (dropIfTooFar(*holder)) break;
        callEvents(*holder);
    }
    if (!isAlive()) return;
    Grabber* first = GetPrimaryGrabber();
    if (ParentHandModel && !didParentHands) checkParentHands(first);
    if (ParentHandModel && didParentHands && GrabMechanic == GrabType::Snap && first && first->HandsGraphics)
        first->HandsGraphics->setLocalPose(first->handsGraphicsGrabberOffset, noRotation);
    if (TwoHandedRotation == TwoHandedRotationType::LookAtSecondary && GrabPhysics == Hestan::GrabPhysics::PhysicsJoint)
        checkSecondaryLook();
    showInHand();
    previousPosition = object().position();
    if (CheckCanbePulledOff() && isAlive())
        for (auto& holder : std::vector<Ref<Grabber>>(heldByGrabbers))
            if (holder) holder->PullDownGrabbable();
}

bool Grabbable::dropIfTooFar(Grabber& grabber) {
    bool recentlyTeleported = lastItemTeleportTime >= 0 && world().clock.time - lastItemTeleportTime < 0.2;
    bool tooFar = !recentlyTeleported && BreakDistance > 0 &&
                  distance(grabPosition(), grabber.object().position()) > BreakDistance;
    bool otherGone =
        OtherGrabbableMustBeGrabbed && !OtherGrabbableMustBeGrabbed->BeingHeld && object().get<ConfigurableJoint>();
    if (!tooFar && !otherGone) return false;
    if (tooFar) logInfo("Break Distance Exceeded. Dropping item.");
    DropItem(&grabber, true, true, false);
    return true;
}

void Grabbable::callEvents(Grabber& grabber) {
    if (events.empty() || grabber.HandSide == ControllerHand::None) return;
    if (!input) input = InputBridge::Instance();
    const InputBridge& in = *input;
    bool right = grabber.HandSide == ControllerHand::Right;
    float grip = right ? in.RightGrip : in.LeftGrip, trigger = right ? in.RightTrigger : in.LeftTrigger;
    // While the game is paused, the trigger operates a menu, so the held item is only notified of released buttons.
    bool isRunning = world().clock.frameTime > 0;
    using Hook = void (GrabbableEvents::*)();
    const std::pair<bool, Hook> hooks[] = {
        {right ? in.RightTriggerUp : in.LeftTriggerUp, &GrabbableEvents::OnTriggerUp},
        {isRunning && (right ? in.RightTriggerDown : in.LeftTriggerDown), &GrabbableEvents::OnTriggerDown},
        {isRunning && (right ? in.AButton : in.XButton), &GrabbableEvents::OnButton1},
        {isRunning && (right ? in.AButtonDown : in.XButtonDown), &GrabbableEvents::OnButton1Down},
        {right ? in.AButtonUp : in.XButtonUp, &GrabbableEvents::OnButton1Up},
        {isRunning && (right ? in.BButton : in.YButton), &GrabbableEvents::OnButton2},
        {isRunning && (right ? in.BButtonDown : in.YButtonDown), &GrabbableEvents::OnButton2Down},
        {right ? in.BButtonUp : in.YButtonUp, &GrabbableEvents::OnButton2Up},
    };
    Ref<Grabber> by(grabber);
    auto listeners = events;
    auto setInputGrabber = [&](Grabber* hand) { // sets all, because a listener may forward a hook to another one
        for (auto& listener : listeners)
            if (listener) listener->inputGrabber = hand;
    };
    setInputGrabber(by);
    notifyListeners(events, [&](GrabbableEvents& listener) {
        Ref<GrabbableEvents> alive(listener);
        // A listener may release the item. The next ones have then been notified, and must not start the tool again.
        auto isNotified = [&] { return alive && by && isHeldBy(*by); };
        if (isNotified()) alive->OnGrip(grip);
        if (isNotified() && isRunning) alive->OnTrigger(trigger);
        for (auto& [isSet, hook] : hooks)
            if (isSet && isNotified()) (alive.get()->*hook)();
    });
    setInputGrabber(nullptr);
}

// --- the hand's model

void Grabbable::parentHandGraphics(Grabber* g) {
    if (!g || !g->HandsGraphics) return;
    g->HandsGraphics->setParent(primaryGrabOffset ? primaryGrabOffset.get() : &object());
    didParentHands = true;
}

void Grabbable::checkParentHands(Grabber* g) {
    if (!ParentHandModel || !g) return;
    if (GrabMechanic == GrabType::Precise) return parentHandGraphics(g);
    if (canBeMoved() && distance(object().position(), grabTransform().position()) >= snapHandDistance) return;
    parentHandGraphics(g);
    if (g->HandsGraphics) g->HandsGraphics->setLocalPose(g->handsGraphicsGrabberOffset, noRotation);
}

}
