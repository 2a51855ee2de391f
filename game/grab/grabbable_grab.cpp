// How a grabbable is taken, shared, passed on and let go.
#include "engine/physics/passing.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/rigid_grab.h"

using namespace engine;

namespace Hestan {

void Grabbable::GrabItem(Grabber& grabbedBy, bool forceEnable, GrabPoint* specifiedPoint) {
    if (!isHolding(grabbedBy)) { // scripts may call it directly
        if (grabbedBy.HeldGrabbable) return;
        grabbedBy.HeldGrabbable = this;
    }
    Ref<Grabbable> self(this);
    Ref<Grabber> by(grabbedBy);
    take(grabbedBy, forceEnable, specifiedPoint);
    if (!self) return;
    settle();
    if (by && isHolding(*by) && std::find(heldByGrabbers.begin(), heldByGrabbers.end(), by) == heldByGrabbers.end())
        by->HeldGrabbable = nullptr; // a listener gave it to somebody else
}

void Grabbable::take(Grabber& grabbedBy, bool forceEnable, GrabPoint* specifiedPoint) {
    Ref<Grabbable> self(this);
    Ref<Grabber> by(grabbedBy);
    bool wasInZone = isInZone();
    OnGrabBeforeEvent.raise(&grabbedBy);
    if (!self || !by || !isHolding(grabbedBy) || (isInZone() && !wasInZone)) return; // a listener had other plans
    if (attachToGrabbable) SwitchToDrag();
    forceEnableGrabTrans = forceEnable;

    bool dual = SecondaryGrabBehavior == OtherGrabBehavior::DualGrab;
    bool handSwitched = BeingHeld && !dual && GetPrimaryGrabber() && GetPrimaryGrabber() != &grabbedBy;
    if (handSwitched) {
        bool lets = !forceEnable && disableGrabTrans;
        Grabber* former = GetPrimaryGrabber();
        DropItem(former, lets, true, !lets);
        if (!self || !by || !isHolding(grabbedBy) || GetPrimaryGrabber()) return;
    }
    bool wasHeld = GetPrimaryGrabber();
    if (!wasHeld) OldParent = object().parent();
    BeingHeld = true;
    if (grabbedBy.IsProp && !IsSnapZoneProxy) BeingHeldByProp = true;
    LastGrabTime = world().clock.time;
    if (!wasHeld) {
        ++holds;
        takeFirst(grabbedBy, specifiedPoint, handSwitched);
    } else if (dual) {
        takeSecond(grabbedBy);
    }
    if (!self || !by || !isHolding(grabbedBy)) return;
    if (HideHandGraphics) grabbedBy.HideHandGraphics();
    journeyLength = distance(grabPosition(), grabbedBy.object().position());
    validGrabbers.clear();
}

void Grabbable::takePose(GrabPoint* point) {
    ActiveGrabPoint = point;
    CustomHandPose = point ? point->HandPose : initialHandPoseId;
    SelectedHandPose = point ? point->SelectedHandPose : initialHandPose;
    handPoseType = point ? point->handPoseType : initialHandPoseType;
}

void Grabbable::takeFirst(Grabber& by, GrabPoint* specifiedPoint, bool handSwitched) {
    if (remoteGrabbing && flyingTo == &by) land(); // caught before it arrived
    ResetGrabbing();
    if (!BeingHeldByProp || IsPimple)
        primaryGrabOffset = specifiedPoint ? &specifiedPoint->object() : GetClosestGrabPoint(&by);
    secondaryGrabOffset = nullptr;
    takePose(primaryGrabOffset ? primaryGrabOffset->get<GrabPoint>() : nullptr);
    addOnce(heldByGrabbers, &by);
    carryBy(by);
    // An arrow that stuck somewhere comes loose.
    if (const Class* projectile = Class::find("Hestan.Projectile"); projectile && object().get(*projectile))
        if (auto* stuck = object().get<FixedJoint>()) SceneObject::destroy(*stuck);
    setupGrab(by);
    stopBody();

    Ref<Grabbable> self(this);
    Ref<Grabber> alive(by);
    tellListeners(events, [&](GrabbableEvents& listener) { listener.OnGrab(alive); });
    if (!self) return;
    OnGrabEvent.raise(alive.get());
    if (!self || !alive || !isHolding(by)) return;
    checkParentHands(&by);
    placeHandModel(by);
    SubscribeRigidGrabEvents(&by);
    SubscribeToMoveEvents();
    if (auto* limb = object().get<RigidGrab>()) limb->OnGrabEvent(by.RigidGrabPoint, handSwitched);
}

// Whatever listeners and other hands did meanwhile: the first of the hands that still hold it carries it.
void Grabbable::settle() {
    removeGrabber(nullptr);
    Grabber* first = GetPrimaryGrabber();
    if (first && (carriedBy != first || isLeading != leads() || isHeldOtherwise())) carryOn(*first);
}
// A script may change how it follows the hand that has it, or have taken it off what held the two of them.
bool Grabbable::isHeldOtherwise() const { return !attachToGrabbable && heldAs != std::pair(GrabPhysics, GrabMechanic); }

void Grabbable::carryOn(Grabber& next) {
    if (carriedBy != &next) primaryGrabOffset = std::exchange(secondaryGrabOffset, nullptr);
    leaveHand();
    if (isHeldOtherwise()) {
        if (object().parent() == &next.GrabbableParent()) object().setParent(originalParent);
        if (rigid && !heldBesides()) {
            bool isMoved =
                GrabPhysics != Hestan::GrabPhysics::None; // also what hovers while nobody has it, as a robot does
            rigid->setKinematic((wasKinematic && !isMoved) || isInZone());
            rigid->setUsesGravity(usedGravity);
        }
    }
    BeingHeldByProp = next.IsProp && !IsSnapZoneProxy;
    carryBy(next);
    setupGrab(next);
    checkParentHands(&next);
    SubscribeToMoveEvents();
}

// The carrier is where the item should be; it hangs on the hand from now on.
void Grabbable::carryBy(Grabber& by) {
    carriedBy = _priorPrimaryGrabber = by;
    if (BeingHeldByProp && !IsPimple) object().setParent(&by.GrabbableParent()); // nothing else moves it along
    SceneObject& carrier = grabTransform();
    carrier.setParent(&by.GrabbableParent());
    by.object().setLocalRotation(inverse(euler(GrabRotationOffset())));
    if (GrabMechanic == GrabType::Precise) {
        carrier.setPose(object().pose());
    } else {
        carrier.setLocalPose(-GrabPositionOffset() * object().localScale(), noRotation);
        if (GrabMechanic == GrabType::SnapThenPrecise) snapEndTime = world().clock.time + snapToPreciseTransitionTime;
    }
}
void Grabbable::setupGrab(Grabber& by) {
    isLeading = leads();
    heldAs = {GrabPhysics, GrabMechanic};
    if (!isLeading || isHandleOnJoint()) return;
    if (heldBesides()) rigid->setKinematic(wasKinematic); // as the other handle had it
    switch (GrabPhysics) {
    case Hestan::GrabPhysics::PhysicsJoint: setupConfigJointGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::Kinematic: setupKinematicGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::FixedJoint: setupFixedJointGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::Velocity: setupVelocityGrab(by, GrabMechanic); break;
    case Hestan::GrabPhysics::None: return;
    }
    if (BeingHeldByProp && rigid) rigid->setKinematic(true); // it is a part of the prop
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

void Grabbable::takeSecond(Grabber& by) {
    secondaryGrabOffset = GetClosestGrabPoint(&by);
    addOnce(heldByGrabbers, &by);
    SceneObject& carrier = grabTransformSecondary();
    carrier.setParent(&by.object());
    if (GrabMechanic == GrabType::Precise) carrier.setPose(object().pose());
    else if (GrabMechanic == GrabType::Snap) carrier.setLocalPose(GrabPositionOffset(), noRotation);
    checkParentHands(&by);
    if (GrabMechanic != GrabType::Precise || !SnapHandModel || !secondaryGrabOffset || !by.HandsGraphics) return;
    by.HandsGraphics->setParent(secondaryGrabOffset);
    by.HandsGraphics->setLocalPose(by.handsGraphicsGrabberOffset, euler(by.handsGraphicsGrabberOffsetRotation));
}

// --- letting go

static void tellRelease(Grabbable& item, const std::vector<Ref<GrabbableEvents>>& events, Ref<Grabber> by) {
    Ref<Grabbable> alive(item);
    tellListeners(events, [](GrabbableEvents& listener) { listener.OnRelease(); });
    if (alive) item.OnReleaseEvent.raise();
    if (alive) item.OnGrabReleaseEvent.raise(by.get());
}

void Grabbable::DropItem(bool resetVelocity, bool resetParent, bool switchHand) {
    DropItem(GetPrimaryGrabber(), resetVelocity, resetParent, switchHand);
}

void Grabbable::DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand) {
    if (!droppedBy) { // nobody holds it, or the hand is gone
        removeGrabber(nullptr);
        if (!heldByGrabbers.empty() || !std::exchange(BeingHeld, false)) return;
        BeingHeldByProp = false;
        if (resetParent) object().setParent(originalParent);
        leaveHand();
        primaryGrabOffset = nullptr;
        takePose(nullptr);
        restoreBody();
        return tellRelease(*this, events, nullptr);
    }
    if (object().layer() == layers::ragdoll)
        if (auto* limb = object().get<LimbGrabbableCondition>())
            (droppedBy->HandSide == ControllerHand::Right ? limb->canRightGrabbed : limb->canLeftGrabbed) = false;

    Ref<Grabbable> self(this);
    bool wasHeld = BeingHeld;
    if (droppedBy == GetPrimaryGrabber()) {
        releasePrimary(*droppedBy, resetVelocity, resetParent, switchHand);
    } else if (isHolding(*droppedBy)) {
        removeGrabber(droppedBy);
        secondaryGrabOffset = nullptr;
        droppedBy->DidDrop();
    }
    if (!self) return;
    settle();
    BeingHeld = !heldByGrabbers.empty();
    if (BeingHeld || !wasHeld) return;
    collisions.clear(); // nobody keeps the list from here on
    if (RestoreOldParent) object().setParent(OldParent);
    OldParent = nullptr;
}

// Whatever ties it to the hand that carries it.
void Grabbable::leaveHand() {
    if (connectedJoint) {
        connectedJoint->setAutomaticAnchor(false);
        connectedJoint->setAnchor(Vector3(0));
        connectedJoint->setConnectedBody(nullptr);
        connectedJoint->setEnabled(false); // without a body it would hold the hand to the world
        connectedJoint = nullptr;
    }
    if (fixedJoint) SceneObject::destroyNow(*fixedJoint);
    UnsubscribeFromMoveEvents();
    clearLookAtTransform();
    didParentHands = false;
    carriedBy = _priorPrimaryGrabber = nullptr;
    if (auto carrier = std::exchange(_grabTransform, nullptr); carrier && isOwnCarrier) carrier->destroy();
}

void Grabbable::releasePrimary(Grabber& by, bool resetVelocity, bool resetParent, bool switchHand) {
    Ref<Grabbable> self(this);
    Ref<Grabber> hand(by);
    bool withTwo = BeingHeldWithTwoHands();
    removeGrabber(&by);
    bool otherHolds = !heldByGrabbers.empty();
    if (otherHolds && (!withTwo || TwoHandedDropBehavior == TwoHandedDropMechanic::None)) return keepWithOtherHand(by);

    if (resetParent || object().parent() == &by.GrabbableParent()) object().setParent(originalParent);
    leaveHand();
    int hold = holds;
    by.DidDrop();
    if (!self || holds != hold) return; // a listener gave it to a hand again
    primaryGrabOffset = nullptr;

    bool passedOn = withTwo && otherHolds && TwoHandedDropBehavior == TwoHandedDropMechanic::Transfer;
    if (withTwo && TwoHandedDropBehavior == TwoHandedDropMechanic::Drop) dropSecondHand();
    if (!self || holds != hold) return; // given back to a hand
    if (passedOn && passOn()) return;
    if (!self) return;

    BeingHeld = BeingHeldByProp = false;
    LastDropTime = world().clock.time;
    restoreBody();
    tellRelease(*this, events, hand);
    if (!self || !heldByGrabbers.empty()) return; // again
    takePose(nullptr);
    if (resetVelocity && hand) throwFrom(*hand);
    auto letGo = [](SceneObject& of, bool switched) {
        if (auto* limb = of.get<RigidGrab>()) {
            limb->targetTransform = nullptr;
            limb->OnReleaseEvent(switched);
        }
    };
    letGo(object(), switchHand);
    if (attachToGrabbable) letGo(attachToGrabbable->object(), false);
}

void Grabbable::removeGrabber(Grabber* grabber) {
    std::erase(heldByGrabbers, grabber);
    std::erase_if(heldByGrabbers, [this](auto& g) { return !g || !isHolding(*g); });
}

// The other hand takes it over: listeners hear of a release and then of a grab.
bool Grabbable::passOn() {
    Ref<Grabbable> self(this);
    Ref<Grabber> next = heldByGrabbers.empty() ? nullptr : heldByGrabbers.front();
    if (!next) return false;
    bool keepsModel = ParentHandModel && GrabMechanic == GrabType::Precise && next->HandsGraphics;
    Pose model = keepsModel ? object().pose().inverse() * next->HandsGraphics->pose() : Pose{};
    DropItem(next);
    if (!self || !next) return true;
    next->GrabGrabbable(this, false, nullptr);
    if (self && next && keepsModel && next->HandsGraphics) next->HandsGraphics->setPose(object().pose() * model);
    return true;
}
void Grabbable::dropSecondHand() {
    if (SecondaryGrabbable && SecondaryGrabbable->BeingHeld) SecondaryGrabbable->DropItem(false, false, false);
    else if (!heldByGrabbers.empty()) DropItem(Ref<Grabber>(heldByGrabbers.front()));
}

// The first hand goes, the second becomes the one that carries it. Nobody hears of a release, as there is none.
void Grabbable::keepWithOtherHand(Grabber& former) {
    Ref<Grabber> next = heldByGrabbers.front();
    carryOn(*next);
    if (auto* limb = object().get<RigidGrab>()) {
        limb->OnReleaseEvent(true);
        limb->OnGrabEvent(next->RigidGrabPoint, true);
    }
    if (auto* limb = attachToGrabbable ? attachToGrabbable->object().get<RigidGrab>() : nullptr)
        limb->OnReleaseEvent(true);
    SubscribeRigidGrabEvents(next);
    former.DidDrop();
}

// What came off something in the hand is no longer dragged there, and the hand takes hold anew.
void Grabbable::beAnyThing() {
    if (!std::exchange(cameOffInHand, false)) return;
    if (_isDragStatus) SwitchToOrigin();
    heldAs.reset();
}
void Grabbable::restoreBody() {
    if (attachToGrabbable) return;
    bool wasMoved = heldAs && heldAs->first != Hestan::GrabPhysics::None; // whatever a script has made of it since
    beAnyThing();
    if (!rigid || heldBesides()) return;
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
    if (isInZone()) rigid->setKinematic(true); // a listener has put it there meanwhile
}
void Grabbable::throwFrom(Grabber& by) {
    if (attachToGrabbable || isHandleOnJoint() || heldBesides() || !rigid || !AddControllerVelocityOnDrop ||
        GrabPhysics == Hestan::GrabPhysics::None || !object().isActive())
        return;
    Body* hand =
        by.rb && !by.rb->isKinematic() ? by.rb.get() : nullptr; // else it moves as the tracker has measured already
    Release(by.GetGrabberAveragedVelocity() + (hand ? hand->velocity() : Vector3(0)),
            by.GetGrabberAveragedAngularVelocity() + (hand ? hand->angularVelocity() : Vector3(0)));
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
    if (rigid && !heldBesides()) {
        rigid->setKinematic(wasKinematic || isInZone());
        if (remoteGrabbing) rigid->setUsesGravity(usedGravity); // else it would float for ever
    }
    heldAs.reset(); // a hand that has it takes hold anew
    flyingTo = nullptr;
    remoteGrabbing = false;
    collisions.clear();
}

void Grabbable::ReGrab() {
    Ref<Grabber> by = GetPrimaryGrabber();
    if (!by) return;
    Ref<Grabbable> self(this);
    DropItem(by);
    if (self && by) by->GrabGrabbable(this, false, nullptr);
}

// --- each frame

void Grabbable::Update() {
    if (!BeingHeld) {
        if (attachToGrabbable && rigid && !rigid->isKinematic()) rigid->setKinematic(true);
        return;
    }
    if (!attachToGrabbable) beAnyThing();
    settle(); // hands may have been destroyed, or emptied by a script
    if (heldByGrabbers.empty()) return DropItem(nullptr, true, true, false);
    double now = world().clock.time;
    auto gone = std::find_if(collisions.begin(), collisions.end(), [](auto& c) { return !c || !c->isActive(); });
    if (gone != collisions.end()) collisions.erase(gone);
    _priorPrimaryGrabber = GetPrimaryGrabber();
    if (collisions.empty()) _lastNoCollisionSeconds += world().clock.frameTime;
    else _lastNoCollisionSeconds = 0, _lastCollisionSeconds = now;
    if (distance(object().position(), previousPosition) > 0.1f) lastItemTeleportTime = now;

    Ref<Grabbable> self(this);
    auto holders = heldByGrabbers;
    for (auto& holder : holders) {
        if (!holder || !isHolding(*holder)) continue;
        if (loseTooFar(*holder)) break;
        callEvents(*holder);
        if (!self) break;
    }
    if (!self) return;
    Grabber* first = GetPrimaryGrabber();
    if (ParentHandModel && !didParentHands) checkParentHands(first);
    if (ParentHandModel && didParentHands && GrabMechanic == GrabType::Snap && first && first->HandsGraphics)
        first->HandsGraphics->setLocalPose(first->handsGraphicsGrabberOffset, noRotation);
    if (TwoHandedRotation == TwoHandedRotationType::LookAtSecondary && GrabPhysics == Hestan::GrabPhysics::PhysicsJoint)
        checkSecondaryLook();
    showInHand();
    previousPosition = object().position();
    if (CheckCanbePulledOff() && self)
        for (auto& holder : std::vector<Ref<Grabber>>(heldByGrabbers))
            if (holder) holder->PullDownGrabbable();
}

bool Grabbable::loseTooFar(Grabber& grabber) {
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
    // While the game stands still the trigger presses a menu's buttons: then what the hand holds only hears of what is
    // let go.
    bool goesOn = world().clock.frameTime > 0;
    using Hook = void (GrabbableEvents::*)();
    const std::pair<bool, Hook> hooks[] = {
        {right ? in.RightTriggerUp : in.LeftTriggerUp, &GrabbableEvents::OnTriggerUp},
        {goesOn && (right ? in.RightTriggerDown : in.LeftTriggerDown), &GrabbableEvents::OnTriggerDown},
        {goesOn && (right ? in.AButton : in.XButton), &GrabbableEvents::OnButton1},
        {goesOn && (right ? in.AButtonDown : in.XButtonDown), &GrabbableEvents::OnButton1Down},
        {right ? in.AButtonUp : in.XButtonUp, &GrabbableEvents::OnButton1Up},
        {goesOn && (right ? in.BButton : in.YButton), &GrabbableEvents::OnButton2},
        {goesOn && (right ? in.BButtonDown : in.YButtonDown), &GrabbableEvents::OnButton2Down},
        {right ? in.BButtonUp : in.YButtonUp, &GrabbableEvents::OnButton2Up},
    };
    Ref<Grabber> by(grabber);
    auto present = events;
    auto tellWhose = [&](Grabber* hand) { // one listener may pass a hook on to another
        for (auto& listener : present)
            if (listener) listener->inputGrabber = hand;
    };
    tellWhose(by);
    tellListeners(events, [&](GrabbableEvents& listener) {
        Ref<GrabbableEvents> alive(listener);
        listener.OnGrip(grip);
        if (alive && goesOn) alive->OnTrigger(trigger);
        for (auto& [isSet, hook] : hooks)
            if (isSet && alive) (alive.get()->*hook)();
    });
    tellWhose(nullptr);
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
