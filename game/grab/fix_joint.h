#pragma once

#include "game/grab/grab_types.h"
#include "game/grab/limb_body.h"
#include "game/grab/prop_item.h"
#include "game/grab/scripted_entity.h"

namespace Hestan {
class Grabbable;
}

// Beside a `FixJoint`: values that win over what callers configure.
class FixJointCfgOverride : public engine::Component {
public:
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true;
    bool bMoveForward = true, bSingleDirection = false, bUseDepth = true;
    float puncturePushDepth = 0.02f, puncturePullDepth = -0.02f; // metres
    engine::Ref<engine::SceneObject> fixjointOffSet;
};

// Pins an item into or onto something: a needle in the patient, a clip on a finger. It writes the item's pose itself
// after each frame, so that it never lags behind a moving bone; a hand may slide it along one axis until it stops or
// breaks.
class FixJoint : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> targetPosition, targetRotation;
    engine::Vector3 referencePosition{0};
    engine::Quaternion referenceRotation{1, 0, 0, 0};
    engine::Ref<Transform> springController; // where the hand was when it took the item
    float springStiffness = 10, damper = 2;
    engine::Vector3 velocity{0};    // in the item's own frame
    engine::Vector3 moveForward{0}; // the free axis with its sign; zero when the item is fixed
    bool bDistanceBreak = false;    // passing the limit on the other side breaks it
    float positionResponseFactor = 1;
    engine::Vector2 maxPositionOffset{0.02f, -0.02f}; // metres along `moveForward` and against it
    bool bMoveForward = true;
    PunctureType punctureType = PunctureType::None;
    float pullPushDistance = 0;
    double LastPuncturedTime = 0, LastPuncturedDropTime = 0;
    engine::Ref<FixJoint> transFixJoint; // gets this one's spring while this one is fixed
    engine::Vector3 transSpring{0};
    bool bUseTransSpringValue = true;
    engine::Vector3 referencePositionSelfOffset{0};
    bool bSingleDirection = false;
    engine::Ref<FixJointCfgOverride> fixJointCfgOverride;
    engine::Event<> OnBreakEvent;
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true;
    engine::Vector3 localPullOffset{0};
    engine::Callback<void(float)> onTinyItemPullPush; // metres that it slid on the allowed side
    bool bCanBreak = true, nextFrameForceFollow = false;
    engine::Ref<engine::Component> puncture;
    bool stepAfterFrame = true; // false: from a ragdoll's notice instead
    engine::Ref<Hestan::Grabber> grabber;
    float autoPullSpeed = 0.01f; // metres a second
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
    bool isBroken() const { return hasBroken && !targetPosition; } // and everybody has heard of it
    bool isPunctured() const { return _isPunctured; }
    void setPunctured(bool punctured);
    void ForceUpdateTransform();
    void MoveForce(engine::Vector3 v) { referencePositionSelfOffset = v; }
    void ResetPositionOffset() { pullPushDistance = 0; }
    void SetSpringController(Transform* t) { springController = t; }
    void RegisterRagdollUpdateEvent(LimbBody* ragdoll);
    engine::Routine DelayedBreakCallback();

    void StepJoint();
    void ApplySpring(engine::Vector3& step, Hestan::Grabber* by);
    void ApplyAutoPull(engine::Vector3& step);

    void onStart() override; // after the calls that configured it
    void onAfterFrame() override {
        if (stepAfterFrame) StepJoint();
    }
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;

private:
    DESCRIBED;
    void placeAnchors();
    void dropAnchors();
    void slide(const engine::Vector3& step);
    void limitTo(float most);
    void tellPullOutEnd();
    engine::Vector3 withoutLocked(engine::Vector3 v) const;
    ScriptedEntity* entity();
    engine::Routine addPullOffForce(engine::Vector3 direction, bool wasInZone);

    engine::Ref<Transform> _targetPosition, _targetRotation;          // the anchors: place and turn without scale
    std::pair<engine::Ref<Transform>, engine::Ref<Transform>> hungOn; // the targets, while it is hidden
    bool hasBroken = false, _isPunctured = false, oldLockPositionX = true, oldLockPositionY = true,
         oldLockPositionZ = true;
    engine::Ref<ScriptedEntity> _enc;
    engine::Ref<LimbBody> _registerToRagdoll;
};
