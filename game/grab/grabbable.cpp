/*
 * Sets up and tears down an item that hands can hold, and answers questions about it: whether it
 * can be grabbed, which hand holds it, which handle moves the body and which grab point suits a
 * hand. onCreate has to run first, because it finds the body, which may be the parent's, and
 * records the settings that SwitchToOrigin later restores. The queries rest on that body, on the
 * list of holding hands and on the chosen grab point. Switching to drag swaps a whole set of
 * settings at once. The reflection tables at the end expose the fields and methods by name.
 */
#include "game/grab/grabbable.h"

#include "engine/physics/character.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/grab/player_rig.h"
#include "game/grab/rigid_grab.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

// Gathers the components that the item works with and records its initial state. The origin fields
// get their values here, before a drag can replace the settings that they mirror.
void Grabbable::onCreate() {
    col = object().get<Collider>();
    rigid = object().get<Body>();
    input = InputBridge::Instance();
    initialScale = object().localScale();
    for (auto* listener : object().all<GrabbableEvents>()) events.push_back(listener);
    for (auto* condition : object().all<GrabbableCondition>()) grabConditions.push_back(condition);
    originMechanic = GrabMechanic;
    originGrabPhisic = GrabPhysics;
    originUpdateGrabbable = updateGrabbable;
    originParentToHands = ParentToHands;
    originParentHandModel = ParentHandModel;
    originSnapHandModel = SnapHandModel;
    originRemoteGrab = RemoteGrabbable;
    SceneObject* parent = object().parent();
    // An object without a body becomes a handle of its direct parent's body. The search goes one
    // level up, so a handle that is nested deeper finds no body here.
    if (!rigid && parent) rigid = parent->get<Body>();
    if (rigid) {
        // These values describe the body before a hand changes it. They have to be read now, since
        // holding the item can alter the collision mode and the kinematic state.
        initialCollisionMode = rigid->collisionMode();
        initialInterpolationMode = rigid->interpolation();
        wasKinematic = rigid->isKinematic();
        usedGravity = rigid->usesGravity();
        // Raises a lower limit to 25 and leaves a higher one alone: 7 becomes 25, while 40 stays
        // 40.
        rigid->setMaxAngularVelocity(std::max(rigid->maxAngularVelocity(), 25.0f)); // more for a marble, for example
    }
    originalParent = parent;
    // For an item with scale 0.5 under a parent with scale 2 this stores 1, the local scale that
    // gives the same size without a parent.
    originalScale = parent ? object().worldScale() : object().localScale();
    initialHandPoseId = CustomHandPose;
    initialHandPose = SelectedHandPose;
    initialHandPoseType = handPoseType;
    // Colliders whose object has its own Grabbable or marker are skipped. A nested handle thus
    // still resolves to itself, and a part that was assigned by hand keeps its ParentGrabbable.
    if (MakeChildCollidersGrabbable)
        for (Collider* child : object().allInChildren<Collider>())
            if (!child->object().get<Grabbable>() && !child->object().get<GrabbableChild>())
                child->object().add<GrabbableChild>().ParentGrabbable = this;
    IsSnapZoneProxy = object().get<SnapZone>();
}

// Undoes the links to other objects that would outlive the item: hands, grab transforms, move
// events and attached items.
void Grabbable::onDestroy() {
    if (BeingHeld && !quitting) {
        // Release the item from each hand separately, the primary one last; otherwise a hand would keep it.
        for (auto& holder : std::vector<Ref<Grabber>>(heldByGrabbers))
            if (holder && holder != GetPrimaryGrabber()) DropItem(holder, false, false, false);
        // The loop above has left out the primary hand, so this overload releases what is still
        // held.
        DropItem(false, false, false);
    }
    if (remoteGrabbing && !quitting) ResetGrabbing(); // the body may belong to a parent that isn't destroyed
    // As children of the hands, the grab transforms aren't destroyed together with the item.
    for (auto& marker : {ownsGrabTransform ? primaryGrabTransform : nullptr, secondaryGrabTransform})
        if (marker) marker->destroy();
    UnsubscribeFromMoveEvents();
    // Takes this item out of its host's list, so that the host doesn't keep an entry for a
    // destroyed item.
    if (attachToGrabbable) std::erase(attachToGrabbable->attachedGrabbables, this);
    // Detach the items that aren't destroyed together with this one.
    for (auto& attached : std::vector<Ref<Grabbable>>(attachedGrabbables))
        if (attached && !attached->isBeingDestroyed() && !world().isQuitting()) attached->DetachFromGrabbable(true);
}

// The first component found decides: the object's own Grabbable, then a GrabbableChild, then a
// GrabbableReference. A GrabbableChild without a parent set therefore gives null, even if the
// object also has a reference.
Grabbable* grabbableOf(const Collider& collider) {
    SceneObject& touched = collider.object();
    if (auto* own = touched.get<Grabbable>()) return own;
    if (auto* part = touched.get<GrabbableChild>()) return part->ParentGrabbable;
    auto* copy = touched.get<GrabbableReference>();
    return copy ? copy->targetGrabbable.get() : nullptr;
}

// --- state

bool Grabbable::canBeMoved() const {
    // Needs a body that nothing else constrains. A joint on this object, a joint on the body of a
    // handle, or an attachment to another item each rule it out.
    return rigid && !object().get<Joint>() && !isHandleOnJoint() && !attachToGrabbable;
}
// snappedInto keeps pointing to the latest zone after the item has left, so the zone's HeldItem
// has to confirm it.
bool Grabbable::isInZone() const { return snappedInto && snappedInto->HeldItem == this; }
bool Grabbable::isPulledFromZone() const {
    // Comparing the times keeps the answer true after the hand has let go. If the item snapped at
    // 10 s and was grabbed at 12 s, it counts as pulled until it snaps again or leaves the zone.
    if (!isInZone() || !(BeingHeld || LastGrabTime > snappedInto->LastSnapTime)) return false;
    auto* prop = object().get<PropItem>();
    return prop && prop->EnableDistanceRelease;
}

// Clears the stored parents too, because restoring one of them later would put the item back under
// the zone.
void Grabbable::leaveZone(const Transform& zone) {
    if (object().parent() == &zone) object().setParent(nullptr);
    for (auto* before : {&OldParent, &priorParent})
        if (*before == &zone) *before = nullptr;
}

// isHandle() comes first because it also checks that there is a body to ask for a joint.
bool Grabbable::isHandleOnJoint() const { return isHandle() && rigid->object().get<Joint>(); }
Pose Grabbable::bodyPoseFor(const Pose& pose) const {
    // Takes the body's present pose relative to the handle and applies it to the wanted one. If
    // the body is 0.3 m to the left of an unrotated handle, moving the handle to x = 2 puts the
    // body at x = 1.7.
    return isHandle() ? pose * (object().pose().inverse() * movedObject().pose()) : pose;
}
Vector3 Grabbable::gripOnBody() const {
    // The grab offset is in the handle's space, so it goes through world space into the body's.
    // Without a handle both spaces are the same.
    return isHandle() ? movedObject().toLocal(object().toWorld(GrabPositionOffset())) : GrabPositionOffset();
}
bool Grabbable::BeingHeldWithTwoHands() const {
    // Two cases count: two hands on this item in DualGrab mode, or one hand here and another on
    // the SecondaryGrabbable handle.
    return (heldByGrabbers.size() > 1 && SecondaryGrabBehavior == OtherGrabBehavior::DualGrab) ||
           (BeingHeld && SecondaryGrabbable && SecondaryGrabbable->BeingHeld);
}
bool Grabbable::RecentlyCollided() const {
    // Contacts count for another 0.1 s after they end: with the last one at 5.00 s, the result is
    // true at 5.08 s and false at 5.20 s. A negative time means that there has been no contact
    // yet.
    return !collisions.empty() || (lastCollisionTime >= 0 && world().clock.time - lastCollisionTime <= 0.1);
}
Vector3 Grabbable::grabPosition() const {
    return primaryGrabOffset ? primaryGrabOffset->position() : object().position();
}
Vector3 Grabbable::GrabPositionOffset() const {
    // The value is relative to the grab point's parent, so it is an offset from the item when the
    // point is its direct child. Without a grab point the offset is zero and the item's own origin
    // is the grip.
    return primaryGrabOffset ? primaryGrabOffset->localPosition() : Vector3(0);
}
Vector3 Grabbable::GrabRotationOffset() const {
    return primaryGrabOffset ? primaryGrabOffset->localEulerAngles() : Vector3(0);
}

// Creates the marker on first use, so callers get a valid reference without checking. A marker
// that was given through setGrabTransform is returned as it is.
SceneObject& Grabbable::grabTransform() {
    if (!primaryGrabTransform) {
        primaryGrabTransform = world().create(format("{0}'s Grab Transform", object().name()), &object());
        // setGrabTransform clears this flag for a marker that belongs to someone else. The new
        // marker is the item's own, so onDestroy has to destroy it.
        ownsGrabTransform = true;
    }
    return *primaryGrabTransform;
}

SceneObject& Grabbable::grabTransformSecondary() {
    if (!secondaryGrabTransform) {
        secondaryGrabTransform = world().create("Grab Transform Secondary", &object());
        secondaryGrabTransform->isHidden = true;
    }
    return *secondaryGrabTransform;
}

ControllerHand Grabbable::GetControllerHand(Grabber* g) const { return g ? g->HandSide : ControllerHand::None; }

bool Grabbable::CanThisHandGrabbed(bool isRight) {
    // The condition is looked up on the ragdoll layer alone. Objects on other layers, and limbs
    // without the condition, accept either hand.
    auto* limb = object().layer() == layers::ragdoll ? object().get<LimbGrabbableCondition>() : nullptr;
    return !limb || limb->CanThisHandGrabbed(isRight);
}

void Grabbable::IgnoreCollisions(SceneObject* other, bool ignore) {
    if (!other) return;
    // Collected once, before the loops, because each own collider is paired with each of these: 3
    // own and 4 others make 12 pairs.
    auto others = other->allInChildren<Collider>();
    for (Collider* own : object().allInChildren<Collider>())
        for (Collider* one : others) own->ignoreForScripts(*one, ignore);
}

// Looks for the rig below the object tagged as the player first, then anywhere in the world. A
// result is cached; if nothing is found, the next call searches again.
PlayerRig* Grabbable::GetHestanPlayerController() {
    if (player) return player;
    SceneObject* tagged = world().findByTag("Player");
    player = tagged ? tagged->inChildren<PlayerRig>() : nullptr;
    if (!player) player = world().first<PlayerRig>();
    return player;
}

// Refuses as soon as one rule fails. An item in a hand can't be grabbed remotely, but another hand
// may still take it directly, depending on SecondaryGrabBehavior.
bool Grabbable::IsGrabbable(bool isRemoteGrab) {
    if (!isActive() || (isRemoteGrab && BeingHeld)) return false;
    // SwapHands lets the second hand through. DualGrab does so while no SecondaryGrabbable is set;
    // if there is one, the second hand has to take that handle instead.
    if (BeingHeld && (SecondaryGrabBehavior == OtherGrabBehavior::None ||
                      (SecondaryGrabBehavior == OtherGrabBehavior::DualGrab && SecondaryGrabbable)))
        return false;
    if (OtherGrabbableMustBeGrabbed && !OtherGrabbableMustBeGrabbed->BeingHeld) return false;
    // Each condition has a veto. Conditions that no longer exist are skipped.
    for (auto& condition : grabConditions)
        if (condition && !condition->IsGrabbable()) return false;
    return true;
}

// The hand's own record decides, not heldByGrabbers, which can also list a hand that holds the
// item as the second one.
bool Grabbable::isHeldBy(const Grabber& grabber) const { return grabber.HeldGrabbable == this; }

// Returns another held handle of the same body; null if there is none.
Grabbable* Grabbable::otherHeldHandle() const {
    // Comparing the bodies leaves out nested items that have a body of their own, since they move
    // independently.
    if (rigid)
        for (Grabbable* other : rigid->object().allInChildren<Grabbable>())
            if (other != this && other->BeingHeld && other->rigid == rigid) return other;
    return nullptr;
}

// When two handles of a body are held, only one moves it. This is the main handle, whose `SecondaryGrabbable` is the
// other one. If neither is the main handle, it is the one that was grabbed first.
bool Grabbable::leads() const {
    Grabbable* other = otherHeldHandle();
    if (!other) return true;
    // If one handle names the other as its secondary, that link decides, whichever was grabbed
    // first.
    if (SecondaryGrabbable == other || other->SecondaryGrabbable == this) return SecondaryGrabbable == other;
    // The earlier grab wins: 4.0 s leads over 4.5 s. For equal times the addresses are compared,
    // so that the two handles, each asking for itself, still agree on one leader.
    return std::pair(LastGrabTime, this) < std::pair(other->LastGrabTime, static_cast<const Grabbable*>(other));
}

Grabber* Grabbable::GetPrimaryGrabber() const {
    for (auto& grabber : heldByGrabbers)
        if (grabber && isHeldBy(*grabber)) return grabber;
    return nullptr;
}

// Compares the hands in validGrabbers, not those that hold the item. Returns null if the list has
// no live hand within 9999 m of the grab position.
Grabber* Grabbable::GetClosestGrabber() const {
    Grabber* closest = nullptr;
    float nearest = 9999;
    for (auto& grabber : validGrabbers) {
        if (!grabber) continue;
        float gap = distance(grabPosition(), grabber->object().position());
        if (gap < nearest) nearest = gap, closest = grabber;
    }
    return closest;
}

void Grabbable::AddValidGrabber(Grabber* grabber) {
    // A hand may be reported repeatedly, so it is added once at most; a single removal then
    // suffices.
    if (grabber) addOnce(validGrabbers, grabber);
}
void Grabbable::RemoveValidGrabber(Grabber* grabber) { std::erase(validGrabbers, grabber); }

// --- settings that differ while the item is dragged

GrabSettings Grabbable::settings() const {
    // The values follow the order of the fields in GrabSettings. The last three are all bool, so
    // the compiler wouldn't notice if they were swapped; the lists in SwitchToDrag and
    // SwitchToOrigin depend on the same order.
    return {updateGrabbable, GrabPhysics, GrabMechanic, ParentToHands, ParentHandModel, SnapHandModel};
}

void Grabbable::apply(const GrabSettings& s) {
    updateGrabbable = s.updateGrabbable;
    GrabPhysics = s.GrabPhysics;
    GrabMechanic = s.GrabMechanic;
    ParentToHands = s.ParentToHands;
    ParentHandModel = s.ParentHandModel;
    SnapHandModel = s.SnapHandModel;
}

void Grabbable::SwitchToDrag() {
    // A second call has to stop here. It would otherwise store the RemoteGrabbable that the first
    // call set to false, and SwitchToOrigin couldn't bring back true.
    if (std::exchange(isDragged, true)) return;
    apply(
        {dragUpdateGrabbable, dragGrabPhysic, dragMechanic, dragParentToHands, dragParentHandModel, dragSnapHandModel});
    // Saves the current value and turns remote grabs off in one step.
    originRemoteGrab = std::exchange(RemoteGrabbable, false);
}

// Restores the origin fields, not the settings in force when the drag began. A setting that was
// changed after onCreate is lost here unless its origin field was changed too.
void Grabbable::SwitchToOrigin() {
    isDragged = false;
    apply({originUpdateGrabbable, originGrabPhisic, originMechanic, originParentToHands, originParentHandModel,
           originSnapHandModel});
    // If there was no drag before, this is still the value that onCreate stored.
    RemoteGrabbable = originRemoteGrab;
}

// --- grab points

std::vector<Ref<GrabPoint>> Grabbable::GetGrabPoints(ControllerHand handSide) const {
    std::vector<Ref<GrabPoint>> points;
    // Skips empty entries, places without a GrabPoint, and points that aren't meant for this hand.
    for (auto& place : GrabPoints)
        if (GrabPoint* point = place ? place->get<GrabPoint>() : nullptr; point && point->isFor(handSide))
            points.push_back(point);
    return points;
}

// Goes through the points in list order and keeps the best so far by distance and by angle.
// Returns null without a hand, or if no point suits it.
SceneObject* Grabbable::GetClosestGrabPoint(Grabber* grabber) {
    if (!grabber) return nullptr;
    SceneObject* chosen = nullptr;
    Pose hand = grabber->closingPose();
    float nearest = 9999, leastAngle = 360;
    for (auto& place : GrabPoints) {
        GrabPoint* point = place ? place->get<GrabPoint>() : nullptr;
        if (!point || !point->isFor(grabber->HandSide)) continue;
        float gap = distance(place->position(), hand.position);
        float turn = engine::angle(hand.rotation, place->rotation());
        // A point at exactly the same distance passes, so of two equal points the later one wins.
        // The angle limit is the point's own.
        if (gap > nearest || turn > point->MaxDegreeDifferenceAllowed) continue;
        // A point with an angle limit must also be turned no further from the hand than the best
        // so far. After a point at 0.10 m and 20 degrees, one at 0.05 m and 35 degrees is refused
        // if its limit is 90, but chosen if its limit is 360. The order of GrabPoints can thus
        // change the result.
        if (turn > leastAngle && point->MaxDegreeDifferenceAllowed != 360) continue;
        nearest = gap, leastAngle = turn, chosen = place;
    }
    return chosen;
}

void Grabbable::autoAttach(Grabber* grabbedBy) {
    // Has to come before the grab point is chosen, so that the reset can't undo the choice.
    ResetGrabbing();
    primaryGrabOffset = GetClosestGrabPoint(grabbedBy);
    // Without a fitting point null is passed on, and grabPosition() falls back to the item's own
    // position.
    useHandPoseOf(primaryGrabOffset ? primaryGrabOffset->get<GrabPoint>() : nullptr);
}

}

using namespace Hestan;
DESCRIBE(Hestan::LimitSwapHand, Component) { FIELDS(swapDistance, lastNotPassedTime); }
DESCRIBE(Hestan::Grabbable, Component) {
    // Settings
    FIELDS(GrabButton, Grabtype, GrabMechanic, GrabPhysics, GrabSpeed, snapToPreciseTransitionTime, updateGrabbable,
           bGrabbable, CanBeDropped, CanBeSnappedToSnapZone, ExcludeGrabberLayer, OtherGrabbableMustBeGrabbed,
           EnableTeleportGrab, ParentToHands, ParentHandModel, SnapHandModel, HideHandGraphics, snapHandDistance,
           InstantMovement, MakeChildCollidersGrabbable, ForceDisableKinematicOnDrop, RestoreOldParent, BreakDistance,
           CollisionSpring, CollisionSlerp, CollisionLinearMotionX, CollisionLinearMotionY, CollisionLinearMotionZ,
           CollisionAngularMotionX, CollisionAngularMotionY, CollisionAngularMotionZ, ApplyCorrectiveForce,
           MoveVelocityForce, MoveAngularVelocityForce, SecondaryGrabBehavior, TwoHandedPosition,
           TwoHandedPostionLerpAmount, TwoHandedRotation, TwoHandedRotationLerpAmount, TwoHandedDropBehavior,
           TwoHandedLookVector, SecondHandLookSpeed, SecondaryGrabbable, SecondaryLookOffset, SecondaryLookAtTransform,
           limitSwapHand, RemoteGrabbable, RemoteGrabMechanic, RemoteGrabDistance, CheckRaycastHit, FlickForce,
           ThrowForceMultiplier, ThrowForceMultiplierAngular, AddControllerVelocityOnDrop, handPoseType,
           SelectedHandPose, CustomHandPose, HaveSecondHandPose, SecondRightHandPose, SecondLeftHandPose, GrabPoints,
           maxMoveDistancePerFrame, RopeMaxLength, RopeHaywireRate, RopeHaywireLength, LastDistanceBetweenTwoPoint,
           OtherRopePointGrabbable, CanPulledOff, pullOffDis, pullOffForce, pullOffVelocity, couldBePunctured,
           LeftTweezerGrabFixJointOffSet, RightTweezerGrabFixJointOffSet, beJointFixPointOffset,
           forbidSubscribeRigidGrab, dragMechanic, dragUpdateGrabbable, dragGrabPhysic, dragParentToHands,
           dragParentHandModel, dragSnapHandModel, enableLockPos, enableLockRot, IsPimple, disableGrabTrans,
           LuaTypeName, grabPriority, AutoAttach, autoCombineColliders, LocalOffsetTransform, UseCustomInspector);
    // The value is reached through accessors, so it can't be listed with the fields above. It is
    // marked as stored explicitly, unlike the properties further down.
    property<&Self::LinkType, &Self::setLinkType>("LinkType").isStored = true;

    // Current state, which copies don't inherit.
    for (Field* state :
         {&field<&Self::ActiveGrabPoint>("ActiveGrabPoint"), &field<&Self::attachToGrabbable>("attachToGrabbable"),
          &field<&Self::attachedGrabbables>("attachedGrabbables"), &field<&Self::originMechanic>("originMechanic"),
          &field<&Self::originGrabPhisic>("originGrabPhisic"),
          &field<&Self::originUpdateGrabbable>("originUpdateGrabbable"),
          &field<&Self::originParentToHands>("originParentToHands"),
          &field<&Self::originParentHandModel>("originParentHandModel"),
          &field<&Self::originSnapHandModel>("originSnapHandModel"), &field<&Self::BeingHeldByProp>("BeingHeldByProp"),
          &field<&Self::IsSnapZoneProxy>("IsSnapZoneProxy"), &field<&Self::PropRefTransform>("PropRefTransform"),
          &field<&Self::forceEnableGrabTrans>("forceEnableGrabTrans"), &field<&Self::OldParent>("OldParent"),
          &field<&Self::initialScale>("initialScale"), &field<&Self::BeingHeld>("BeingHeld"),
          &field<&Self::LastGrabTime>("LastGrabTime"), &field<&Self::LastDropTime>("LastDropTime"),
          &field<&Self::collisions>("collisions")})
        state->isStored = false;
    EVENTS(OnGrabBeforeEvent, OnGrabEvent, OnGrabFinalEvent, OnReleaseEvent, OnGrabReleaseEvent, OnPullOffEvent,
           OnEquipEvent);

    // These two have setters, so they are registered one by one with both accessors; the list
    // below has getters alone.
    property<&Self::RemoteGrabbing, &Self::setRemoteGrabbing>("RemoteGrabbing");
    property<&Self::grabTransform, &Self::setGrabTransform>("grabTransform");
    PROPERTIES(grabTransformSecondary, BAttachToGrabbable, BeingHeldWithTwoHands, CanBeMoved, DidParentHands,
               FlyingToGrabber, GrabPositionOffset, GrabRotationOffset, HeldByGrabbers, IsBeingDragged, LockPos,
               LockRot, OriginalScale, RecentlyCollided, bHasFixJoint, grabPosition, lastCollisionSeconds,
               lastNoCollisionSeconds, requestSpringTime);
    // Reading the property runs the lookup, so it can find the rig even if nothing has cached it
    // yet.
    property<&Self::GetHestanPlayerController>("player");

    METHODS(AddValidGrabber);
    // An overloaded method can't be named by its address alone. Args picks the overload by its
    // parameter types, and both are registered under the same name; a changed signature has to be
    // changed here as well.
    method<Args<Grabbable*, ControllerHand, float, bool, SceneObject*, PunctureType>::of(&Self::AttachToGrabbable)>(
        "AttachToGrabbable");
    method<Args<SceneObject*, ControllerHand, float, bool, SceneObject*, PunctureType>::of(&Self::AttachToGrabbable)>(
        "AttachToGrabbable");
    METHODS(CanThisHandGrabbed, CheckCanbePulledOff, CheckRemoteGrabFlick, CheckRemoteGrabLinear,
            CheckRemoteGrabVelocity, DetachFromGrabbable);
    method<Args<Grabber*, bool, bool, bool>::of(&Self::DropItem)>("DropItem");
    method<Args<Grabber*>::of(&Self::DropItem)>("DropItem");
    method<Args<bool, bool, bool>::of(&Self::DropItem)>("DropItem");
    METHODS(GetHestanPlayerController, GetClosestGrabPoint, GetClosestGrabber, GetControllerHand, GetGrabPoint,
            GetGrabPoints, GetGrabberQuaternion, GetGrabberVector3, GetGrabberWithGrabPointOffset,
            GetGrabberWithOffsetWorldRotation, GetGrabbersAveragedPosition, GetGrabbersAveragedRotation,
            GetPrimaryGrabber, GetPropRefPoint, GetVelocityToHitTargetByTime);
    // The defaults stand for the last two parameters, so a call by name can pass just the hand.
    // They exist here and not in the C++ declaration.
    method<&Self::GrabItem>("GrabItem").defaults(false, nullptr);
    METHODS(GrabRemoteItem, IgnoreCollisions, InitiateFlick);
    method<&Self::IsGrabbable>("IsGrabbable").defaults(false);
    method<Args<Collider*>::of(&Self::IsValidCollision)>("IsValidCollision");
    method<Args<const Contact&>::of(&Self::IsValidCollision)>("IsValidCollision");
    METHODS(LinkToRope);
    method<Args<>::of(&Self::LockGrabbable)>("LockGrabbable");
    method<Args<bool, bool, bool>::of(&Self::LockGrabbable)>("LockGrabbable");
    METHODS(LockGrabbableWithRotation, MoveWithRope, MoveWithProp, OnEquip, ReGrab, Release, RemoveValidGrabber,
            RequestLockGrabbable, RequestSpringTime, RequestUnlockGrabbable, ResetGrabbing, ResetLockResets,
            ResetParent, ResetScale, SubscribeRigidGrabEvents, SubscribeToMoveEvents, SwitchToDrag, SwitchToOrigin,
            TurnToForceMovePoint, TurnToRopeMainPoint, TurnToRopeNormalPoint, UnlockGrabbable,
            UnsubscribeFromMoveEvents, UnsubscribeRigidGrabEvents, UpdateFixedJoints, UpdateKinematicPhysics);
    method<Args<SceneObject*>::of(&Self::UpdateOriginalParent)>("UpdateOriginalParent");
    method<Args<>::of(&Self::UpdateOriginalParent)>("UpdateOriginalParent");
    METHODS(UpdatePhysicsJoints, UpdateRemoteGrab, UpdateVelocityPhysics, autoAttach, checkParentHands,
            parentHandGraphics, Update, FixedUpdate);
}
