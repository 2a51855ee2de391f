#pragma once

#include "engine/physics/ignored_collisions.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "game/grab/cargo.h"
#include "game/grab/fix_joint.h"
#include "game/grab/grab_condition.h"
#include "game/grab/grab_point.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/limit_swap_hand.h"

namespace Hestan {

class PlayerRig;

// One set of the settings that differ between a free item and one that is dragged while attached.
struct GrabSettings {
    bool updateGrabbable = true;
    Hestan::GrabPhysics GrabPhysics = Hestan::GrabPhysics::Velocity;
    GrabType GrabMechanic = GrabType::Precise;
    bool ParentToHands = false, ParentHandModel = true, SnapHandModel = true;
};

// Lets hands grab, hold and release an object. Every prop, tool and limb that can be held has one.
class Grabbable : public engine::Component {
public:
    using Transform = engine::SceneObject;

    // --- grabbing
    Hestan::GrabButton GrabButton = Hestan::GrabButton::Inherit;
    HoldType Grabtype = HoldType::Inherit;
    GrabType GrabMechanic = GrabType::Precise;
    Hestan::GrabPhysics GrabPhysics = Hestan::GrabPhysics::Velocity;
    float GrabSpeed = 15;
    float snapToPreciseTransitionTime = 0.4f; // seconds
    bool updateGrabbable = true;              // false: this component doesn't move the item
    bool bGrabbable = true;                   // false: only a forced grab works, not the player's input
    bool CanBeDropped = true, CanBeSnappedToSnapZone = true;
    uint32_t ExcludeGrabberLayer = 0;
    engine::Ref<Grabbable> OtherGrabbableMustBeGrabbed;
    bool EnableTeleportGrab = false; // true: a remote grab moves the hand to the item instead of the item to the hand
    bool ParentToHands = false, ParentHandModel = true, SnapHandModel = true, HideHandGraphics = false;
    float snapHandDistance = 0.001f; // metres
    bool InstantMovement = false, MakeChildCollidersGrabbable = false, ForceDisableKinematicOnDrop = false;
    bool RestoreOldParent = false;
    float BreakDistance = 0; // metres between hand and grab position at which the item is dropped; 0: never

    // --- following the hand
    float CollisionSpring = 3000, CollisionSlerp = 500;
    engine::JointMotion CollisionLinearMotionX = engine::JointMotion::Free,
                        CollisionLinearMotionY = engine::JointMotion::Free,
                        CollisionLinearMotionZ = engine::JointMotion::Free,
                        CollisionAngularMotionX = engine::JointMotion::Free,
                        CollisionAngularMotionY = engine::JointMotion::Free,
                        CollisionAngularMotionZ = engine::JointMotion::Free;
    bool ApplyCorrectiveForce = true;
    float MoveVelocityForce = 3000, MoveAngularVelocityForce = 90;

    // --- two hands
    OtherGrabBehavior SecondaryGrabBehavior = OtherGrabBehavior::None; // None: a second hand can't grab the item
    TwoHandedPositionType TwoHandedPosition = TwoHandedPositionType::Lerp;
    float TwoHandedPostionLerpAmount = 0.5f;
    TwoHandedRotationType TwoHandedRotation = TwoHandedRotationType::Slerp; // LookAtSecondary needs PhysicsJoint
    float TwoHandedRotationLerpAmount = 0.5f;
    TwoHandedDropMechanic TwoHandedDropBehavior = TwoHandedDropMechanic::Drop; // None: the second hand keeps the item
    TwoHandedLookDirection TwoHandedLookVector = TwoHandedLookDirection::Horizontal;
    float SecondHandLookSpeed = 40;
    engine::Ref<Grabbable> SecondaryGrabbable; // a handle of this item; a hand that holds it counts as the second hand
    engine::Vector3 SecondaryLookOffset{0};    // unused, kept for existing content
    engine::Ref<Transform> SecondaryLookAtTransform;
    engine::Ref<LimitSwapHand> limitSwapHand;

    // --- remote grabs and throwing
    bool RemoteGrabbable = false;
    RemoteGrabMovement RemoteGrabMechanic = RemoteGrabMovement::Linear;
    float RemoteGrabDistance = 2;
    bool CheckRaycastHit = false; // unused, kept for existing content
    float FlickForce = 1;         // unused, kept for existing content
    float ThrowForceMultiplier = 2, ThrowForceMultiplierAngular = 1.5f;
    bool AddControllerVelocityOnDrop = true;

    // --- hand pose
    HandPoseType handPoseType = HandPoseType::HandPose;
    engine::Keep<HandPose> SelectedHandPose; // set in the template, or by a script while the item is held
    HandPoseId CustomHandPose = HandPoseId::Default;
    bool HaveSecondHandPose = false;
    engine::Keep<HandPose> SecondRightHandPose, SecondLeftHandPose;
    std::vector<engine::Ref<Transform>> GrabPoints;
    engine::Ref<GrabPoint> ActiveGrabPoint;

    // --- rope
    float maxMoveDistancePerFrame = 0.05f; // metres per physics step
    float RopeMaxLength = 0, RopeHaywireRate = 0.9f, RopeHaywireLength = 0, LastDistanceBetweenTwoPoint = 0;
    engine::Ref<Grabbable> OtherRopePointGrabbable;

    // --- attached to another item, and dragged while attached
    engine::Ref<Grabbable> attachToGrabbable;
    std::vector<engine::Ref<Grabbable>> attachedGrabbables;
    bool CanPulledOff = true;
    float pullOffDis = 0.5f, pullOffForce = 0, pullOffVelocity = 0;
    bool couldBePunctured = true;
    engine::Ref<Transform> LeftTweezerGrabFixJointOffSet, RightTweezerGrabFixJointOffSet, beJointFixPointOffset;
    bool forbidSubscribeRigidGrab = false;
    GrabType dragMechanic = GrabType::Snap;
    bool dragUpdateGrabbable = true;
    Hestan::GrabPhysics dragGrabPhysic = Hestan::GrabPhysics::Kinematic;
    bool dragParentToHands = false, dragParentHandModel = true, dragSnapHandModel = false;
    GrabType originMechanic = GrabType::Precise;
    Hestan::GrabPhysics originGrabPhisic = Hestan::GrabPhysics::Velocity;
    bool originUpdateGrabbable = true, originParentToHands = false, originParentHandModel = true,
         originSnapHandModel = true;
    bool enableLockPos = true, enableLockRot = true;

    // --- held by props
    bool BeingHeldByProp = false, IsSnapZoneProxy = false, IsPimple = false;
    engine::Ref<Transform> PropRefTransform;
    bool disableGrabTrans = false, forceEnableGrabTrans = false;
    engine::Ref<Transform> OldParent;

    // --- other
    std::string LuaTypeName = "Grabbable";
    int grabPriority = 0; // items with higher values come off a limb first
    bool AutoAttach = false, autoCombineColliders = true;
    engine::Vector3 initialScale{1};
    engine::Ref<Transform> LocalOffsetTransform; // unused, kept for existing content
    bool UseCustomInspector = true;              // unused, kept for existing content
    bool BeingHeld = false;
    double LastGrabTime = 0, LastDropTime = 0;
    std::vector<engine::Ref<engine::Collider>> collisions; // colliders that touch the held item
    engine::Ref<SnapZone> snappedInto;                     // the latest snap zone that held the item

    GrabberEvent OnGrabBeforeEvent, OnGrabEvent, OnGrabFinalEvent;
    engine::Event<> OnReleaseEvent;
    GrabberEvent OnGrabReleaseEvent;
    GrabbableEvent OnPullOffEvent;
    engine::Event<RigidGrab*> OnEquipEvent;

    // --- state
    bool BeingHeldWithTwoHands() const;
    std::vector<engine::Ref<Grabber>>& HeldByGrabbers() { return heldByGrabbers; }
    bool RecentlyCollided() const;
    bool CanBeMoved() const { return canBeMoved(); }
    engine::Vector3 grabPosition() const;
    engine::Vector3 GrabPositionOffset() const;
    engine::Vector3 GrabRotationOffset() const;
    Transform& grabTransform(); // target pose of the item; a child of the hand
    void setGrabTransform(Transform* marker) { primaryGrabTransform = marker, ownsGrabTransform = false; }
    Transform& grabTransformSecondary();
    bool LockPos() const { return positionLocked && enableLockPos; }
    bool LockRot() const { return rotationLocked && enableLockRot; }
    bool BAttachToGrabbable() const { return bool(attachToGrabbable); }
    bool IsBeingDragged() const { return isDragged; }
    bool bHasFixJoint() const { return hasFixJoint; }
    bool DidParentHands() const { return didParentHands; }
    engine::Vector3 OriginalScale() const { return originalScale; }
    RopeLinkType LinkType() const { return linkType; }
    void setLinkType(RopeLinkType type) { linkType = type; }
    bool RemoteGrabbing() const { return remoteGrabbing; }
    void setRemoteGrabbing(bool flying);
    Grabber* FlyingToGrabber() const { return flyingTo; }
    double lastCollisionSeconds() const { return lastCollisionTime; }
    float lastNoCollisionSeconds() const { return timeWithoutCollision; }
    double requestSpringTime() const { return springUntil; }
    ControllerHand GetControllerHand(Grabber* g) const;
    bool CanThisHandGrabbed(bool isRight);
    void ResetScale() { object().setLocalScale(originalScale); }
    void UpdateOriginalParent(Transform* newOriginalParent) { originalParent = newOriginalParent; }
    void UpdateOriginalParent() { originalParent = object().parent(); }
    bool WasKinematic() const { return wasKinematic; } // whether the body is kinematic while neither held nor attached
    bool isInZone() const;
    bool isPulledFromZone() const;         // by a hand; the zone releases it at a distance, or when the hand has let go
    void leaveZone(const Transform& zone); // removes the zone as the item's current and stored parent
    void IgnoreCollisions(Transform* other, bool ignore);

    // --- grabbing and releasing
    virtual void Update(); // each frame
    virtual bool IsGrabbable(bool isRemoteGrab);
    virtual void GrabItem(Grabber& grabbedBy, bool forceEnableGrabTrans, GrabPoint* specifiedPoint);
    virtual void DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand);
    virtual void DropItem(Grabber* droppedBy) { DropItem(droppedBy, true, true, false); }
    virtual void DropItem(bool resetVelocity, bool resetParent, bool switchHand);
    virtual void Release(engine::Vector3 velocity, engine::Vector3 angularVelocity);
    virtual void ResetGrabbing();
    virtual Grabber* GetPrimaryGrabber() const;
    virtual Grabber* GetClosestGrabber() const;
    virtual void AddValidGrabber(Grabber* grabber);
    virtual void RemoveValidGrabber(Grabber* grabber);
    virtual void parentHandGraphics(Grabber* g);
    void checkParentHands(Grabber* g);
    Transform* GetGrabPoint() const { return primaryGrabOffset; }
    void ReGrab();
    void ResetParent() { object().setParent(originalParent); }

    // --- following the hand
    virtual void FixedUpdate(); // each physics step
    virtual engine::Vector3 GetGrabberWithGrabPointOffset(Grabber* grabber, Transform* grabPoint) const;
    virtual engine::Quaternion GetGrabberWithOffsetWorldRotation(Grabber* grabber) const;
    virtual engine::Vector3 GetGrabberVector3(Grabber* grabber, bool isSecondary);
    virtual engine::Quaternion GetGrabberQuaternion(Grabber* grabber, bool isSecondary);
    engine::Vector3 GetGrabbersAveragedPosition();
    engine::Quaternion GetGrabbersAveragedRotation();
    virtual void setupConfigJointGrab(Grabber& grabbedBy, GrabType grabType);
    virtual void setupFixedJointGrab(Grabber& grabbedBy, GrabType grabType);
    virtual void setupKinematicGrab(Grabber& grabbedBy, GrabType grabType);
    virtual void setupVelocityGrab(Grabber& grabbedBy, GrabType grabType);
    virtual void UpdatePhysicsJoints();
    virtual void UpdateFixedJoints();
    virtual void UpdateKinematicPhysics();
    virtual void UpdateVelocityPhysics();
    void showInHand(); // updates the displayed pose after the hand's pose has changed
    virtual void RequestSpringTime(float seconds);
    virtual bool IsValidCollision(const engine::Contact& collision) {
        return IsValidCollision(collision.collider.get());
    }
    virtual bool IsValidCollision(engine::Collider* col) const;

    // --- remote grabs: the item flies to the hand
    virtual void GrabRemoteItem(Grabber& grabbedBy);
    virtual void UpdateRemoteGrab();
    virtual void CheckRemoteGrabLinear();
    virtual void CheckRemoteGrabVelocity();
    virtual void CheckRemoteGrabFlick();
    virtual void InitiateFlick();
    engine::Vector3 GetVelocityToHitTargetByTime(engine::Vector3 startPosition, engine::Vector3 targetPosition,
                                                 engine::Vector3 gravityBase, float timeToTarget) const;

    // --- attaching, dragging and ropes
    FixJoint* AttachToGrabbable(Grabbable* grabbable, ControllerHand handSide, float pullOffDis, bool IsFixed,
                                Transform* targetTransform, PunctureType punctureType);
    FixJoint* AttachToGrabbable(Transform* go, ControllerHand handSide, float pullOffDis, bool IsFixed,
                                Transform* targetTransform, PunctureType punctureType);
    void DetachFromGrabbable(bool resumeCollider);
    bool CheckCanbePulledOff();
    void SubscribeRigidGrabEvents(Grabber* grabbedBy);
    void UnsubscribeRigidGrabEvents();
    bool pullsLimb() const; // true while a hand holds this item and thereby moves the limb that it is attached to
    void OnEquip(RigidGrab* rigidGrab) { OnEquipEvent.raise(rigidGrab); }
    void SwitchToDrag();
    void SwitchToOrigin();
    void LinkToRope(engine::Body* ropePoint, float maxLength);
    void TurnToRopeMainPoint() { linkType = RopeLinkType::BeFollowed; }
    void TurnToRopeNormalPoint() { linkType = RopeLinkType::Following; }
    void TurnToForceMovePoint() { linkType = RopeLinkType::ForceMove; }
    void MoveWithRope();
    Transform* GetPropRefPoint(Grabber* grabber);
    void MoveWithProp();

    // --- held items while the player is moved
    virtual void SubscribeToMoveEvents();
    virtual void UnsubscribeFromMoveEvents();
    virtual void LockGrabbable() { LockGrabbable(true, false, false); }
    virtual void LockGrabbableWithRotation() { LockGrabbable(true, true, true); }
    virtual void LockGrabbable(bool lockPosition, bool lockRotation, bool overridePriorLock);
    virtual void UnlockGrabbable();
    virtual void RequestLockGrabbable();
    virtual void RequestUnlockGrabbable();
    virtual void ResetLockResets();

    // --- grab points
    std::vector<engine::Ref<GrabPoint>> GetGrabPoints(ControllerHand handSide) const;
    virtual Transform* GetClosestGrabPoint(Grabber* grabber);
    void autoAttach(Grabber* grabbedBy);
    virtual PlayerRig* GetHestanPlayerController();

    void onCreate() override;
    void onFrame() override { Update(); }
    void onStep() override { FixedUpdate(); }
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;
    void onDestroy() override;
    void onQuit() override { quitting = true; }

protected:
    DESCRIBED;
    bool canBeMoved() const;
    bool isHeldBy(const Grabber& grabber) const;
    // A handle moves its parent, which has the body.
    Transform& movedObject() const { return rigid ? rigid->object() : object(); }
    bool isHandle() const { return rigid && &rigid->object() != &object(); }
    bool isHandleOnJoint() const;                             // such as a door's handle
    engine::Pose bodyPoseFor(const engine::Pose& pose) const; // the body's pose when this object has `pose`
    engine::Vector3 gripOnBody() const;
    bool movesItem() const;
    Grabbable* otherHeldHandle() const;
    bool leads() const;
    GrabSettings settings() const;
    void apply(const GrabSettings& settings);

    // grabbable_grab.cpp
    void take(Grabber& by, bool forceEnable, GrabPoint* specifiedPoint);
    void updateCarriedBy();
    bool needsNewHold() const;
    void continueWith(Grabber& next);
    void grabWithFirstHand(Grabber& by, GrabPoint* specifiedPoint, bool handSwitched);
    void grabWithSecondHand(Grabber& by);
    void useHandPoseOf(GrabPoint* point);
    void carryBy(Grabber& by);
    void setupGrab(Grabber& by);
    void placeHandModel(Grabber& by);
    void releasePrimary(Grabber& by, bool resetVelocity, bool resetParent, bool switchHand);
    bool transferToOtherHand();
    void dropSecondHand();
    void keepWithOtherHand(Grabber& former);
    void detachFromHand();
    void endDragAfterDetach();
    void restoreBody();
    void throwFrom(Grabber& by);
    void removeGrabber(Grabber* grabber);
    void callEvents(Grabber& grabber);
    bool dropIfTooFar(Grabber& grabber);
    void stopBody();

    // grabbable_movement.cpp
    void moveTo(const engine::Pose& place);
    void pullHandle();
    void setCollisionModeWhileHeld();
    void makeSpeculative();
    float followStrength() const; // 0 to 1; lower while the item touches a limb
    static float maxApproachSpeed(float distance, float change, float step);
    void moveWithVelocity();
    void rotateWithVelocity();
    void stopMovingAway();
    void checkSecondaryLook();
    void makeLookAtTarget();
    void clearLookAtTransform();
    engine::Quaternion lookAtSecond();
    Grabber* otherHand() const;
    float snapProgress() const;
    void addCollision(engine::Collider* collider);

    // grabbable_remote.cpp
    void remoteTarget(engine::Vector3& position, engine::Quaternion& rotation);
    void moveToTarget(), finishRemoteGrab();

    // grabbable_attach.cpp
    void beginTeleport(), endTeleport();
    bool isLockedToHand() const; // true while the item is a child of the hand, because the player is moved
    void alignFixPoint(Grabbable& target);

    std::vector<engine::Ref<Grabber>> heldByGrabbers, validGrabbers;
    std::vector<engine::Ref<GrabbableEvents>> events;
    std::vector<engine::Ref<GrabbableCondition>> grabConditions;
    engine::Ref<engine::Collider> col;
    engine::Ref<engine::Body> rigid;   // the object's own or its parent's
    engine::IgnoredCollisions passing; // this item passes through `attachToGrabbable`
    engine::Ref<InputBridge> input;
    bool wasKinematic = false, usedGravity = true;
    engine::CollisionMode initialCollisionMode{};
    engine::Interpolation initialInterpolationMode{};
    engine::Ref<Transform> originalParent, primaryGrabOffset, secondaryGrabOffset, primaryGrabTransform,
        secondaryGrabTransform;
    engine::Ref<engine::ConfigurableJoint> connectedJoint;
    engine::Ref<engine::FixedJoint> fixedJoint; // joint on the holding hand
    bool remoteGrabbing = false;
    engine::Ref<Grabber> flyingTo, carriedBy;
    float journeyLength = 0;
    double snapEndTime = 0;
    engine::Vector3 previousPosition{0}, originalScale{1};
    double lastItemTeleportTime = -1;
    double lastCollisionTime = -1, springUntil = -1;
    float timeWithoutCollision = 0;
    float sinceLimbContact = 1;      // seconds since the item touched a patient's limb
    engine::Vector3 handVelocity{0}; // of the hand's point that holds the item, in the previous physics step
    bool didParentHands = false, ownsGrabTransform = true;
    // Incremented by each grab and each attachment, so that a caller notices when a listener has grabbed or attached
    // the item again.
    int grabCount = 0, attachCount = 0;
    bool isLeading = true; // true: this handle moves the item if several handles are held
    std::optional<std::pair<Hestan::GrabPhysics, GrabType>> heldAs; // settings with which the current hold was set up
    engine::Keep<HandPose> initialHandPose;
    HandPoseId initialHandPoseId{};
    HandPoseType initialHandPoseType{};
    float angle = 0;
    engine::Vector3 axis{0}, angularTarget{0}, angularMovement{0};
    bool initiatedFlick = false;
    float flickDuration = 0.5f; // seconds
    double lastFlickTime = 0;
    bool isDragged = false, hasFixJoint = false, originRemoteGrab = false, detaching = false;
    bool detachedWhileHeld = false; // true: the item was detached while held, and keeps its drag settings for now
    RopeLinkType linkType = RopeLinkType::None;
    bool positionLocked = false, rotationLocked = false, grabbableIsLocked = false, isTeleporting = false;
    int lockRequests = 0;
    Cargo cargo;
    engine::Ref<Transform> priorParent;
    engine::Vector3 lockedPosition{0};
    engine::Ref<Grabber> lockingGrabber;
    std::vector<std::pair<engine::Event<>*, engine::ListenerKey>> moveSubscriptions;
    engine::Ref<PlayerRig> player;
    bool quitting = false;
};

// Returns the grabbable that a collider belongs to, also if the collider is a hand's copy of the item's own. Null if
// there is none.
Grabbable* grabbableOf(const engine::Collider& collider);

}
