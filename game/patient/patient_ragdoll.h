#pragma once

#include "engine/ragdoll/ragdoll.h"

// The patient's body. Its muscles are the parts below it that carry a `MuscleCollisionBroadcaster`.
class PatientRagdoll : public engine::RagdollController {
public:
    double hit_time = 0; // real seconds since the start; for 30 s from then on no blow counts
    engine::Event<engine::Vector3, engine::Vector3, bool, bool>
        OnHitEvent; // force, point, whether it killed, whether it counts

    engine::Event<engine::Contact> onTouched; // whatever comes against one of its parts, but itself

    bool bHitCD();
    void OnHit(const engine::Vector3& hitForce, const engine::Vector3& hitPoint, bool isDead, bool isHit);
    static PatientRagdoll* of(const engine::SceneObject& figure); // below it or beside it

    void onStart() override;
    void onStep() override;

private:
    bool areLegsLoose = false;
};

// On each part of the body: takes blows for its muscle, and counts them towards a death.
class MuscleCollisionBroadcaster : public engine::MuscleRelay {
public:
    static constexpr int CumulativeRandomMin = 10, CumulativeRandomMax = 100, maxCumulativeTimes = 4;

    float deathThreshold = 10; // 0 or less: blows never kill
    float forceScale = 1, unPinScale = 1;
    bool lockPinWeight = false;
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

    PatientRagdoll* ragdoll() const { return dynamic_cast<PatientRagdoll*>(controller.get()); }

private:
    bool decides(const engine::Vector3& force, bool forcedHit);
    void tell(const engine::Vector3& force, const engine::Vector3& position, bool isDead, bool isHit);
};
