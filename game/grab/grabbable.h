#pragma once

#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "game/grab/fix_joint.h"
#include "game/grab/grab_condition.h"
#include "game/grab/grab_point.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/limit_swap_hand.h"

namespace Hestan {

class PlayerRig;

// The settings that an item has once for the free hand and once for being dragged while it is attached.
struct GrabSettings {
    bool updateGrabbable = true;
    Hestan::GrabPhysics GrabPhysics = Hestan::GrabPhysics::Velocity;
    GrabType GrabMechanic = GrabType::Precise;
    bool ParentToHands = false, ParentHandModel = true, SnapHandModel = true;
};

// Makes an object something that a hand can pick up: the contract of every prop, tool and limb.
class Grabbable : public engine::Component {
public:
    using Transform = engine::SceneObject;

    // --- how it is taken
    Hestan::GrabButton GrabButton = Hestan::GrabButton::Inherit;
    HoldType Grabtype = HoldType::Inherit;
    GrabType GrabMechanic = GrabType::Precise;
    Hestan::GrabPhysics GrabPhysics = Hestan::GrabPhysics::Velocity;
    float GrabSpeed = 15;
    float snapToPreciseTransitionTime = 0.4f; // seconds
    bool updateGrabbable = true;              // false: this component never moves it
    bool bGrabbable = true;                   // false: input never takes it; a forced grab does
    bool CanBeDropped = true, CanBeSnappedToSnapZone = true;
    uint32_t ExcludeGrabberLayer = 0;
    engine::Ref<Grabbable> OtherGrabbableMustBeGrabbed;
    bool EnableTeleportGrab = false; // a remote grab brings the hand to the item
    bool ParentToHands = false, ParentHandModel = true, SnapHandModel = true, HideHandGraphics = false;
    float snapHandDistance = 0.001f; // metres
    bool InstantMovement = false, MakeChildCollidersGrabbable = false, ForceDisableKinematicOnDrop = false;
    bool RestoreOldParent = false;
    float BreakDistance = 0; // metres between hand and grab position; 0: never

    // --- how it follows the hand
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
    OtherGrabBehavior SecondaryGrabBehavior = OtherGrabBehavior::None;
    TwoHandedPositionType TwoHandedPosition = TwoHandedPositionType::Lerp;
    float TwoHandedPostionLerpAmount = 0.5f;
    TwoHandedRotationType TwoHandedRotation = TwoHandedRotationType::Slerp;
    float TwoHandedRotationLerpAmount = 0.5f;
    TwoHandedDropMechanic TwoHandedDropBehavior = TwoHandedDropMechanic::Drop;
    TwoHandedLookDirection TwoHandedLookVector = TwoHandedLookDirection::Horizontal;
    float SecondHandLookSpeed = 40;
    engine::Ref<Grabbable> SecondaryGrabbable; // a handle whose holder counts as the second hand
    engine::Vector3 SecondaryLookOffset{0};
    engine::Ref<Transform> SecondaryLookAtTransform;
    engine::Ref<LimitSwapHand> limitSwapHand;

    // --- from afar, and thrown
    bool RemoteGrabbable = false;
    RemoteGrabMovement RemoteGrabMechanic = RemoteGrabMovement::Linear;
    float RemoteGrabDistance = 2;
    bool CheckRaycastHit = false;
    float FlickForce = 1, ThrowForceMultiplier = 2, ThrowForceMultiplierAngular = 1.5f;
    bool AddControllerVelocityOnDrop = true;

    // --- hand pose
    HandPoseType handPoseType = HandPoseType::HandPose;
    engine::Keep<HandPose> SelectedHandPose;
    HandPoseId CustomHandPose = HandPoseId::Default;
    bool HaveSecondHandPose = false;
    engine::Keep<HandPose> SecondRightHandPose, SecondLeftHandPose;
    std::vector<engine::Ref<Transform>> GrabPoints;
    engine::Ref<GrabPoint> ActiveGrabPoint;

    // --- rope
    float maxMoveDistancePerFrame = 0.05f; // metres in a physics step
    float RopeMaxLength = 0, RopeHaywireRate = 0.9f, RopeHaywireLength = 0, LastDistanceBetweenTwoPoint = 0;
    engine::Ref<Grabbable> OtherRopePointGrabbable;

    // --- attached to another thing, and dragged there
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

    // --- and the rest
    std::string LuaTypeName = "Grabbable";
    int grabPriority = 0; // lower ones are equipped first
    bool AutoAttach = false, autoCombineColliders = true;
    engine::Vector3 initialScale{1};
    engine::Ref<Transform> LocalOffsetTransform;
    bool UseCustomInspector = true;
    bool BeingHeld = false;
    double LastGrabTime = 0, LastDropTime = 0;
    std::vector<engine::Ref<engine::Collider>> collisions; // those that touch the held item
    engine::Ref<SnapZone> snappedInto;                     // the latest zone that took it

    GrabberEvent OnGrabBeforeEvent, OnGrabEvent, OnGrabFinalEvent;
    engine::Event<> OnReleaseEvent;
    GrabberEvent OnGrabReleaseEvent;
    GrabbableEvent OnPullOffEvent;
    engine::Event<RigidGrab*> OnEquipEvent;

    // --- questions
    bool BeingHeldWithTwoHands() const;
    std::vector<engine::Ref<Grabber>>& HeldByGrabbers() { return heldByGrabbers; }
    bool RecentlyCollided() const;
    bool CanBeMoved() const { return canBeMoved(); }
    engine::Vector3 grabPosition() const;
    engine::Vector3 GrabPositionOffset() const;
    engine::Vector3 GrabRotationOffset() const;
    Transform& grabTransform(); // where the item should be, carried by the hand
    void setGrabTransform(Transform* carrier) { _grabTransform = carrier, isOwnCarrier = false; }
    Transform& grabTransformSecondary();
    bool LockPos() const { return _lockPos && enableLockPos; }
    bool LockRot() const { return _lockRot && enableLockRot; }
    bool BAttachToGrabbable() const { return bool(attachToGrabbable); }
    bool IsBeingDragged() const { return _isDragStatus; }
    bool bHasFixJoint() const { return _bHasFixJoint; }
    bool DidParentHands() const { return didParentHands; }
    engine::Vector3 OriginalScale() const { return originalScale; }
    RopeLinkType LinkType() const { return _linkType; }
    void setLinkType(RopeLinkType type) { _linkType = type; }
    bool RemoteGrabbing() const { return remoteGrabbing; }
    void setRemoteGrabbing(bool flying);
    Grabber* FlyingToGrabber() const { return flyingTo; }
    double lastCollisionSeconds() const { return _lastCollisionSeconds; }
    float lastNoCollisionSeconds() const { return _lastNoCollisionSeconds; }
    double requestSpringTime() const { return _requestSpringTime; }
    ControllerHand GetControllerHand(Grabber* g) const;
    bool CanThisHandGrabbed(bool isRight);
    void ResetScale() { object().setLocalScale(originalScale); }
    void UpdateOriginalParent(Transform* newOriginalParent) { originalParent = newOriginalParent; }
    void UpdateOriginalParent() { originalParent = object().parent(); }
    bool WasKinematic() const { return wasKinematic; } // as it is in nobody's hand, and on nothing
    bool isInZone() const;
    void leaveZone(const Transform& zone); // which is no parent to come back to
    void IgnoreCollisions(Transform* other, bool ignore);

    // --- taking and letting go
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
    void showInHand(); // after the hand was moved or shown elsewhere
    virtual void RequestSpringTime(float seconds);
    virtual bool IsValidCollision(const engine::Contact& collision) {
        return IsValidCollision(collision.collider.get());
    }
    virtual bool IsValidCollision(engine::Collider* col) const;

    // --- flying to a hand
    virtual void GrabRemoteItem(Grabber& grabbedBy);
    virtual void UpdateRemoteGrab();
    virtual void CheckRemoteGrabLinear();
    virtual void CheckRemoteGrabVelocity();
    virtual void CheckRemoteGrabFlick();
    virtual void InitiateFlick();
    engine::Vector3 GetVelocityToHitTargetByTime(engine::Vector3 startPosition, engine::Vector3 targetPosition,
                                                 engine::Vector3 gravityBase, float timeToTarget) const;

    // --- attached, dragged, roped
    FixJoint* AttachToGrabbable(Grabbable* grabbable, ControllerHand handSide, float pullOffDis, bool IsFixed,
                                Transform* targetTransform, PunctureType punctureType);
    FixJoint* AttachToGrabbable(Transform* go, ControllerHand handSide, float pullOffDis, bool IsFixed,
                                Transform* targetTransform, PunctureType punctureType);
    void DetachFromGrabbable(bool resumeCollider);
    bool CheckCanbePulledOff();
    void SubscribeRigidGrabEvents(Grabber* grabbedBy);
    void UnsubscribeRigidGrabEvents();
    void OnEquip(RigidGrab* rigidGrab) { OnEquipEvent.raise(rigidGrab); }
    void SwitchToDrag();
    void SwitchToOrigin();
    void LinkToRope(engine::Body* ropePoint, float maxLength);
    void TurnToRopeMainPoint() { _linkType = RopeLinkType::BeFollowed; }
    void TurnToRopeNormalPoint() { _linkType = RopeLinkType::Following; }
    void TurnToForceMovePoint() { _linkType = RopeLinkType::ForceMove; }
    void MoveWithRope();
    Transform* GetPropRefPoint(Grabber* grabber);
    void MoveWithProp();

    // --- while the player is moved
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
    bool isHolding(const Grabber& grabber) const;
    Transform& carried() const { return rigid ? rigid->object() : object(); } // a handle takes its whole thing along
    bool isHandle() const { return rigid && &rigid->object() != &object(); }
    bool isHandleOnJoint() const;                         // as that of a door
    engine::Pose bodyAt(const engine::Pose& place) const; // where its body is once it stands there itself
    engine::Vector3 gripOnBody() const;
    bool isMovedHere() const;
    Grabbable* heldBesides() const;
    bool leads() const;
    GrabSettings settings() const;
    void apply(const GrabSettings& settings);

    // grabbable_grab.cpp
    void take(Grabber& by, bool forceEnable, GrabPoint* specifiedPoint);
    void settle();
    bool isHeldOtherwise() const;
    void carryOn(Grabber& next);
    void takeFirst(Grabber& by, GrabPoint* specifiedPoint, bool handSwitched);
    void takeSecond(Grabber& by);
    void takePose(GrabPoint* point);
    void carryBy(Grabber& by);
    void setupGrab(Grabber& by);
    void placeHandModel(Grabber& by);
    void releasePrimary(Grabber& by, bool resetVelocity, bool resetParent, bool switchHand);
    bool passOn();
    void dropSecondHand();
    void keepWithOtherHand(Grabber& former);
    void leaveHand();
    void beAnyThing();
    void restoreBody();
    void throwFrom(Grabber& by);
    void removeGrabber(Grabber* grabber);
    void callEvents(Grabber& grabber);
    bool loseTooFar(Grabber& grabber);
    void stopBody();

    // grabbable_movement.cpp
    void moveTo(const engine::Pose& place);
    void pullHandle();
    void setCollisionModeWhileHeld();
    void makeSpeculative();
    float eagerness() const; // of the way to the hand, 0 to 1
    static float fastestTo(float way, float change, float step);
    void moveWithVelocity();
    void rotateWithVelocity();
    void checkSecondaryLook();
    void makeLookAtTarget();
    void clearLookAtTransform();
    engine::Quaternion lookAtSecond();
    Grabber* otherHand() const;
    float snapProgress() const;
    void noteCollision(engine::Collider* collider);

    // grabbable_remote.cpp
    void remoteTarget(engine::Vector3& position, engine::Quaternion& rotation);
    void land(), arrive();

    // grabbable_attach.cpp
    void beginTeleport(), endTeleport();
    void alignFixPoint(Grabbable& target);
    void ignoreAttached(Grabbable& target, bool ignore);

    std::vector<engine::Ref<Grabber>> heldByGrabbers, validGrabbers;
    std::vector<engine::Ref<GrabbableEvents>> events;
    std::vector<engine::Ref<GrabbableCondition>> grabConditions;
    engine::Ref<engine::Collider> col;
    engine::Ref<engine::Body> rigid; // maybe the parent's
    engine::Ref<InputBridge> input;
    bool wasKinematic = false, usedGravity = true;
    engine::CollisionMode initialCollisionMode{};
    engine::Interpolation initialInterpolationMode{};
    engine::Ref<Transform> originalParent, primaryGrabOffset, secondaryGrabOffset, _grabTransform,
        _grabTransformSecondary;
    engine::Ref<engine::ConfigurableJoint> connectedJoint;
    engine::Ref<engine::FixedJoint> fixedJoint; // on the hand
    bool remoteGrabbing = false;
    engine::Ref<Grabber> flyingTo, carriedBy;
    float journeyLength = 0;
    double snapEndTime = 0;
    engine::Vector3 previousPosition{0}, originalScale{1};
    double lastItemTeleportTime = -1;
    double _lastCollisionSeconds = -1, _requestSpringTime = -1;
    float _lastNoCollisionSeconds = 0;
    float offLimb = 1; // seconds since it touched a patient
    bool didParentHands = false, isOwnCarrier = true;
    int holds = 0;         // how often it was taken; a caller sees by it that a listener took it anew
    int attachments = 0;   // the same for what it is attached to
    bool isLeading = true; // of the held handles of one thing
    std::optional<std::pair<Hestan::GrabPhysics, GrabType>> heldAs; // by the hand that carries it
    engine::Keep<HandPose> initialHandPose;
    HandPoseId initialHandPoseId{};
    HandPoseType initialHandPoseType{};
    float angle = 0;
    engine::Vector3 axis{0}, angularTarget{0}, angularMovement{0};
    bool initiatedFlick = false;
    float flickStartVelocity = 1.5f, FlickSpeed = 0.5f; // seconds of flight
    double lastFlickTime = 0;
    bool _isDragStatus = false, _bHasFixJoint = false, originRemoteGrab = false, detaching = false;
    bool cameOffInHand = false; // which still drags it
    RopeLinkType _linkType = RopeLinkType::None;
    bool _lockPos = false, _lockRot = false, grabbableIsLocked = false, isTeleporting = false;
    int lockRequests = 0;
    engine::Ref<Transform> _priorParent;
    engine::Vector3 _priorLocalOffsetPosition{0};
    engine::Quaternion _priorLocalOffsetRotation{1, 0, 0, 0};
    engine::Ref<Grabber> _priorPrimaryGrabber;
    std::vector<std::pair<engine::Event<>*, engine::ListenerKey>> moveSubscriptions;
    engine::Ref<PlayerRig> _player;
    bool quitting = false;
};

// The thing that a collider is of, or stands in for in a hand; none when it is of none.
Grabbable* grabbableOf(const engine::Collider& collider);

}
