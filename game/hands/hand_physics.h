#pragma once

#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/hand_body.h"

namespace Hestan {

// Colliders on its object are not copied into a hand that holds it.
class MergeCollisionIgnore : public engine::Component {};

class HandPhysics;

// Hides one of two hand models that stand close together.
class HandRepresentationHelper : public engine::Component {
public:
    engine::Ref<engine::SceneObject> HandToToggle, OtherHandTransform;
    float DistanceToShow = 0.1f;
    void onFrame() override;
};

// On the tracked controller: its hand has left the rig's tree, but goes with the rig.
class HandTether : public engine::Component {
public:
    engine::Ref<HandPhysics> hand;
    void onDisable() override;
    void onDestroy() override;
};

// Hears when a hand runs into something, as what it plays may end there.
class HandAnimations : public engine::Component {
public:
    virtual void OnHitCollider(bool isRight) = 0;
};

// The player's hand as a body: it follows the tracked controller, pushes things, and is stopped by walls and the
// patient.
class HandPhysics : public HandBody {
public:
    using Transform = engine::SceneObject;
    enum class UpdateType { JOINT, RIGID, FORCE };

    ControllerHand controllerHand = ControllerHand::Right;
    engine::Ref<Transform> handPointer, AttachTo; // what it follows
    bool DisableHandCollidersOnGrab = true;
    float SnapBackDistance = 1; // metres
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
    float animationControllerForceCompleteCooldown = 1; // seconds between two reported hits

    bool HoldingObject() const;
    Transform* GrabbableColRoot() const { return grabbableColRoot; }
    void park(); // below the controller, out of sight with it
    void LockTransform();
    void UnlockTransform() { _lockTransform = false; }
    virtual void OnGrabbedObject(Grabbable* item);
    virtual void LockLocalPosition();
    virtual void UnlockLocalPosition();
    virtual void OnReleasedObject(Grabbable* item);
    virtual void LockOffset();
    virtual void UnlockOffset();

    // --- its colliders, and copies of what it holds
    void IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics) override;
    void IgnoreGameObjectCollisions(Transform* go, bool ignorePhysics);
    void IgnoreArrayCollisions(std::vector<engine::Ref<engine::Collider>> colliders, bool ignorePhysics);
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
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

private:
    DESCRIBED;
    bool isReady() const { return AttachTo && rigid; }
    engine::Pose aim() const;
    engine::Pose aimInStep();
    engine::Pose trackingSpace() const;
    void noteTracked();
    void followByVelocity();
    void followByForce();
    void placeModel();
    void beginTeleport(), endTeleport();
    void watchHeldItem();
    void watchFlyingItem();
    void watchEmptyHand();
    bool isReaching() const;
    bool isSmallAndStill(Grabbable& item) const;
    void letSmallThingsPass();
    void predict(float ratio);
    bool touchesSpecial() const;
    bool isValid(engine::Collider* collider) const;
    void OnAfterGrabEvent(Grabbable* item);
    void OnReleaseEvent(Grabbable* item);
    void dropCopies();
    bool copyCollider(engine::Collider& original, Grabbable& item, Transform& root);
    engine::Routine ignorePlayer();
    engine::Routine restoreLater(engine::Ref<Grabbable> item);
    engine::Routine whileInHand(engine::Ref<Grabbable> item);

    engine::Vector3 lastPosition{0}, aimAtStep{0};
    float aimPace = 0;       // metres a second, of the player's own hand
    engine::Pose handOffset; // of the model, local
    engine::Ref<Grabbable> _wasHoldingGrabbable, remoteIgnoredGrabbable;
    engine::Ref<Transform> grabbableColRoot, _priorParent;
    float hitPause = 0;
    float awayFor = 0;                         // seconds that it hangs somewhere, empty
    double lastFixedTime = -1, lastTouch = -1; // game time
    bool _lockTransform = false, isParked = false, isTeleporting = false;
    engine::Pose locked;
    engine::Vector3 _priorLocalOffsetPosition{0};
    std::vector<engine::Ref<Grabbable>> passing; // small things that it may take, and does not push meanwhile
    std::vector<engine::Ref<engine::Collider>> switchedOff; // the held item's own, while copies stand for them
    engine::Pose tracked;                                   // in the last frame, within the tracking space
    uint64_t aimedFrame = 0;
    float stepsToNow = 0; // from the present step
};

}
