#pragma once

#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/hand_body.h"

namespace Hestan {

// Marks an object whose colliders are not copied to a hand that holds it.
class MergeCollisionIgnore : public engine::Component {};

class HandPhysics;

// Hides a hand model while the other hand model is closer to it than `DistanceToShow`.
class HandRepresentationHelper : public engine::Component {
public:
    engine::Ref<engine::SceneObject> HandToToggle, OtherHandTransform;
    float DistanceToShow = 0.1f;
    void onFrame() override;
};

// On the tracked controller: hides or destroys the physical hand together with the controller, because the hand is
// no longer its child.
class HandTether : public engine::Component {
public:
    engine::Ref<HandPhysics> hand;
    void onDisable() override;
    void onDestroy() override;
};

// Notified when a hand hits something, so that it can end its animation.
class HandAnimations : public engine::Component {
public:
    virtual void OnHitCollider(bool isRight) = 0;
};

// The player's physical hand: it follows the tracked controller, pushes objects, and is stopped by walls and patients.
class HandPhysics : public HandBody {
public:
    using Transform = engine::SceneObject;
    enum class UpdateType { JOINT, RIGID, FORCE };

    ControllerHand controllerHand = ControllerHand::Right;
    engine::Ref<Transform> handPointer, AttachTo; // handPointer points at menus; the hand follows AttachTo
    bool DisableHandCollidersOnGrab = true;
    float SnapBackDistance = 1; // metres from the controller at which the hand jumps back
    engine::Ref<Grabber> ThisGrabber, DisableGrabber;
    engine::Keep<engine::PhysicsMaterial> ColliderMaterial;
    engine::Ref<engine::Component> HandCollision;
    engine::Ref<Transform> HandModel, HandModelOffset;
    engine::Ref<engine::Component> HandMeshRenderer;
    UpdateType updateType = UpdateType::RIGID;
    float smoothPositionSpeed = 15, smoothRotationSpeed = 20;
    float maxMoveThreshold = 0.05f; // metres
    float forceMultiplier = 500, torqueMultiplier = 100, maxDistance = 0.1f;
    float rigidVelocity = 0, velocity = 0, angularVelocity = 0;
    std::vector<engine::Ref<engine::Collider>> collisions;
    engine::Ref<engine::ConfigurableJoint> configJoint;
    engine::Ref<Grabbable> heldGrabbable;
    std::string grabbableColRootName = "GrabbableColRoot";
    engine::Ref<HandAnimations> animationController;
    float animationControllerForceCompleteCooldown = 1; // minimum seconds between two reported hits

    bool HoldingObject() const;
    engine::Pose closingPose() const override;
    Transform* GrabbableColRoot() const { return grabbableColRoot; }
    void park(); // makes the hand a child of its controller, so that it is hidden together with it
    void LockTransform();
    void UnlockTransform() { isLocked = false; }
    virtual void OnGrabbedObject(Grabbable* item);
    virtual void LockLocalPosition();
    virtual void UnlockLocalPosition();
    virtual void OnReleasedObject(Grabbable* item);
    virtual void LockOffset();
    virtual void UnlockOffset();

    // --- for scripts; the held item is ignored automatically
    void IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics);
    void IgnoreGameObjectCollisions(Transform* go, bool ignorePhysics);
    void IgnoreArrayCollisions(std::vector<engine::Ref<engine::Collider>> colliders, bool ignorePhysics);
    // --- the hand's colliders, and copies of those of the held item
    void DisableHandColliders();
    void EnableHandColliders();
    void CombineGrabbableColliders(Grabbable* item);
    void CopyColliders(Grabbable* sourceGrabbable, Transform* targetTransform);
    void HideHandModel();
    void ShowHandModel();

    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFrame() override;
    void onStep() override;
    void onAfterFrame() override;
    void onBeforeRender() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

private:
    DESCRIBED;
    bool isReady() const { return AttachTo && rigid; }
    engine::Pose controllerPose() const;
    engine::Pose targetPose() const;
    engine::Pose targetPoseInStep();
    engine::Pose trackingSpace() const;
    void storeTrackedPose();
    void waitDuringPause();
    void followByVelocity();
    void followByForce();
    void placeModel();
    void beginTeleport(), endTeleport();
    void watchHeldItem();
    void watchFlyingItem();
    void returnStuckHand();
    bool isReaching() const;
    bool isSmallAndStill(Grabbable& item) const;
    void ignoreSmallItems();
    void predict(float ratio);
    bool isSlowedByContact() const;
    bool isValid(engine::Collider* collider) const;
    void OnAfterGrabEvent(Grabbable* item);
    void OnReleaseEvent(Grabbable* item);
    void removeColliderCopies();
    void copyCollider(engine::Collider& original, Grabbable& item, Transform& root);
    engine::Routine ignorePlayer();
    engine::Routine passReleasedItem(engine::Ref<Grabbable> item);
    engine::Routine whileInHand(engine::Ref<Grabbable> item);

    engine::Vector3 lastPosition{0}, targetAtStep{0};
    float targetSpeed = 0;  // metres per second, of the tracked controller
    engine::Pose modelPose; // the model's local pose
    engine::Ref<Grabbable> previousGrabbable, remoteIgnoredGrabbable;
    engine::Ref<Transform> grabbableColRoot, priorParent;
    float hitCooldown = 0;                     // seconds until the next hit may be reported
    float awayTime = 0;                        // seconds that the empty hand has been away from the controller
    double lastFixedTime = -1, lastTouch = -1; // game time
    bool isLocked = false, isParked = false, isTeleporting = false;
    engine::Pose lockedPose;
    engine::Vector3 priorLocalPosition{0};
    engine::IgnoredCollisions passingHeldItem, passingFlyingItem;
    using Items = std::unordered_map<engine::Ref<Grabbable>, engine::IgnoredCollisions, engine::SameObject<Grabbable>,
                                     engine::SameObject<Grabbable>>;
    Items passingSmallItems;                                      // small items that pass through the reaching hand
    std::vector<engine::Ref<engine::Collider>> disabledColliders; // the held item's colliders, replaced by copies
    engine::Pose trackedPose; // controller's pose in the previous frame, relative to the tracking space
    uint64_t targetFrame = 0;
    float stepsLeft = 0; // physics steps until the time of the current frame
};

}
