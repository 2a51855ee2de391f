#pragma once

#include "engine/ragdoll/ragdoll.h"

class MovingPlatform;

// The patient's body. Its muscles are the parts below it that carry a `MuscleCollisionBroadcaster`.
class PatientRagdoll : public engine::RagdollController {
public:
    double hit_time = 0; // real seconds since the game's start; blows are ignored for 30 s after this time
    // Raised with force and point, whether the blow killed, and whether it counts as a hit.
    engine::Event<engine::Vector3, engine::Vector3, bool, bool> OnHitEvent;

    engine::Event<engine::Contact> onTouched; // raised when anything but the patient touches a body part

    bool bHitCD();
    void OnHit(const engine::Vector3& hitForce, const engine::Vector3& hitPoint, bool isDead, bool isHit);
    static PatientRagdoll* of(const engine::SceneObject& figure); // finds the ragdoll below or beside the figure

    void onStart() override;
    void onFrame() override;
    void onStep() override;

private:
    void ride(const MovingPlatform& platform);
    bool areLimbsTangled();
    void swapJointLimits();
    void letLimbsCross(bool mayCross);

    struct Limits {
        engine::JointMotion x = engine::JointMotion::Free, y = engine::JointMotion::Free, z = engine::JointMotion::Free;
    };
    std::vector<Limits> otherLimits; // of the joints: none, or the original ones while limbs are tangled
    engine::IgnoredCollisions crossingLimbs;
    float awayTime = 0;                           // seconds that a free limb has been away from its animated pose
    float risingTime = 0;                         // seconds that the patient has been getting up
    bool wereTangled = false, couldCross = false; // in the last step
};

// Receives the blows against one part of the body, and counts them towards the patient's death.
class MuscleCollisionBroadcaster : public engine::MuscleRelay {
public:
    static constexpr int CumulativeRandomMin = 10, CumulativeRandomMax = 100, maxCumulativeTimes = 4;

    float deathThreshold = 10; // at 0 or less, blows never kill
    float forceScale = 1, unPinScale = 1;
    bool lockPinWeight = false; // unused, like the next two; kept for existing content
    engine::Ref<MuscleCollisionBroadcaster> otherBroadcaster;
    float connectDistance = 0;
    engine::Event<engine::Vector3, engine::Vector3, bool, bool> OnHitCallback;
    float _cumulativeForce = 0;
    int _cumulativeTimes = 0;
    float _cumulativeMulti = 0.5f;
    bool debugCumulative = false;

    void Hit(float unPin, engine::Vector3 force, engine::Vector3 position, bool noUnPin = false, bool isHit = true,
             bool forcedHit = false);
    float RandomForce();

    void onContactBegin(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

    std::vector<engine::Ref<engine::Collider>> others; // what touches this part, except the patient's own body

    PatientRagdoll* ragdoll() const { return dynamic_cast<PatientRagdoll*>(controller.get()); }

private:
    bool isFatal(const engine::Vector3& force, bool forcedHit);
    void reportHit(const engine::Vector3& force, const engine::Vector3& position, bool isDead, bool isHit);
};
