#pragma once

#include "game/grab/grab_types.h"
#include "game/grab/limb_body.h"
#include "game/grab/prop_item.h"
#include "game/grab/scripted_entity.h"

namespace Hestan {
class Grabbable;
}

// On the object of a `FixJoint`: overrides the values that callers set on the joint.
class FixJointCfgOverride : public engine::Component {
public:
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true;
    bool bMoveForward = true, bSingleDirection = false, bUseDepth = true;
    float puncturePushDepth = 0.02f, puncturePullDepth = -0.02f; // metres
    engine::Ref<engine::SceneObject> fixjointOffSet;
};

// Pins an item to another object, such as a needle in the patient or a clip on a finger. The joint sets the item's pose
// after each frame, so that the item never lags behind a moving bone. A hand can slide the item along one axis, up to a
// limit at which it stops or the joint breaks.
class FixJoint : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> targetPosition, targetRotation;
    engine::Vector3 referencePosition{0};
    engine::Quaternion referenceRotation{1, 0, 0, 0};
    engine::Ref<Transform> springController; // marks the hand's pose at the start of the grab
    float springStiffness = 10, damper = 2;
    engine::Vector3 velocity{0};      // metres per second, in the item's local space
    engine::Vector3 moveForward{0};   // signed direction of the free axis; zero when the item can't slide
    bool bDistanceBreak = false;      // true: pulling the item out past the limit breaks the joint
    float positionResponseFactor = 1; // unused, kept for existing content
    engine::Vector2 maxPositionOffset{0.02f, -0.02f}; // metres: x along `moveForward`, y against it (negative)
    bool bMoveForward = true;
    PunctureType punctureType = PunctureType::None;
    float pullPushDistance = 0;
    double LastPuncturedTime = 0, LastPuncturedDropTime = 0;
    engine::Ref<FixJoint> transFixJoint; // receives the hand's pull while this joint can't slide
    engine::Vector3 transSpring{0};
    bool bUseTransSpringValue = true;
    engine::Vector3 referencePositionSelfOffset{0};
    bool bSingleDirection = false;
    engine::Ref<FixJointCfgOverride> fixJointCfgOverride;
    engine::Event<> OnBreakEvent;
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true;
    engine::Vector3 localPullOffset{0};
    // Called with the item's depth in metres whenever it slides while it is pushed in.
    engine::Callback<void(float)> onTinyItemPullPush;
    bool bCanBreak = true;             // false once the joint has broken
    bool nextFrameForceFollow = false; // unused, kept for existing content
    engine::Ref<engine::Component> puncture;
    bool stepAfterFrame = true; // false: updated by the ragdoll instead, see `RegisterRagdollUpdateEvent`
    engine::Ref<Hestan::Grabber> grabber;
    float autoPullSpeed = 0.01f; // metres per second
    bool autoPullEnabled = false, isAutoPulling = false;
    float autoPullForceMul = 0.2f;

    void SetTarget(Transform* tp, bool resetTp, Transform* tr, bool resetTr, Transform* offset);
    void SetReference(bool resetReferencePosition, bool resetReferenceRotation);
    void SetMaxPushPullDepth(float maxPushDepth, float maxPullDepth);
    void SetBMoveForward(bool forward);
    void SetSingleDirection(bool single);
    void SetContraint(bool x, bool y, bool z);
    void ResetContraint();
    void RefreshConstraint();
    void OnPunctureGrab(Hestan::Grabber* by, Hestan::Grabbable* heldGrabbable);
    void OnPunctureRelease();
    void BreakJoint();
    engine::ListenerKey AddBreakEvent(std::function<void()> e) { return OnBreakEvent.add(std::move(e)); }
    void RemoveBreakEvent(const engine::ListenerKey& e) { OnBreakEvent.removeKey(e); }
    void StartAutoPull() { isAutoPulling = autoPullEnabled = true; }
    void StopAutoPull() { isAutoPulling = autoPullEnabled = false; }
    void ToggleAutoPull() { isAutoPulling = autoPullEnabled = !isAutoPulling; }
    engine::Vector3 GetAutoPullDirection() const {
        return punctureType == PunctureType::Item ? moveForward : -moveForward;
    }
    bool IsFixed() const { return engine::isZero(moveForward); }
    float PushDistance() const { return engine::dot(moveForward, localPullOffset); }
    bool isBroken() const { return hasBroken && !targetPosition; } // true until the item is pinned again
    bool isPunctured() const { return punctured; }
    void setPunctured(bool punctured);
    void ForceUpdateTransform();
    void MoveForce(engine::Vector3 v) { referencePositionSelfOffset = v; }
    void ResetPositionOffset() { pullPushDistance = 0; }
    void SetSpringController(Transform* t) { springController = t; }
    void RegisterRagdollUpdateEvent(LimbBody* ragdoll);
    engine::Routine DelayedBreakCallback();

    // Moves the item to the target's current position immediately, without waiting for the next `StepJoint`. Returns
    // false if there is no valid target.
    bool followTarget();
    void StepJoint();
    void ApplySpring(engine::Vector3& step, Hestan::Grabber* by);
    void ApplyAutoPull(engine::Vector3& step);

    void onStart() override; // runs after the calls that configure a new joint
    void onAfterFrame() override {
        if (stepAfterFrame) StepJoint();
    }
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;

private:
    DESCRIBED;
    void updateAnchors();
    void destroyAnchors();
    void slide(const engine::Vector3& step);
    void limitPull(float maximum);
    void notifyPullOutEnd();
    engine::Vector3 withoutLocked(engine::Vector3 v) const;
    ScriptedEntity* entity();
    engine::Routine addPullOffForce(engine::Vector3 direction, bool wasInZone);

    engine::Ref<Transform> positionAnchor, rotationAnchor; // hidden objects with the targets' poses, but without scale
    std::pair<engine::Ref<Transform>, engine::Ref<Transform>> savedTargets; // the targets while the item is inactive
    bool hasBroken = false, punctured = false, oldLockPositionX = true, oldLockPositionY = true,
         oldLockPositionZ = true;
    engine::Ref<ScriptedEntity> scriptedEntity;
    engine::Ref<LimbBody> subscribedRagdoll;
};
