#pragma once

#include "engine/physics/body.h"
#include "engine/physics/contact.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/hit_collision_reaction.h"
#include "game/patient/patient_ragdoll.h"

// Tells the behaviour graph when the patient has fallen: lies there, was carried off, or flies.
class FallDetector : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Body> rb;
    engine::Ref<Transform> ground;
    float realHeight = 0.8f; // metres above the ground; lower ones are near it
    float fallAngle = 60;    // degrees
    float fallLast = 1.5f;   // seconds
    engine::Vector3 treatPosition{0};
    float returnToTreatDistance = 2; // metres
    float farawayLast = 3;           // seconds
    bool fallen = false, touchGround = false, touchChair = false, startTreat = false, flying = false;
    float currentAngle = 0, currentDistance = 0, currentHeight = 0;
    float currentFallLast = 0, currentFarawayLast = 0, currentFlyLast = 0; // seconds

    void StartTreat(const engine::Vector3& position);
    void OnRecoverBalance();
    void StartFly() { flying = true; }

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(engine::Collider& other) override { touch(other, true); }
    void onTriggerExit(engine::Collider& other) override { touch(other, false); }

private:
    void touch(const engine::Collider& other, bool touches);
    void fall();
};

// On the patient's body: a blow frees it, a harder one pushes it. Switched on again, it stands.
class ColliderController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Vector3 = engine::Vector3;

    engine::Ref<HitCollisionReaction> leftHand, rightHand; // of the player
    engine::Ref<engine::Body> rigidbody;
    engine::Freeze originConstraints = engine::Freeze::None;
    engine::Ref<FallDetector> fallDetector;
    engine::Ref<Transform> footTransform, groundTransform;
    float footTouchGroundDistance = 0.487f;          // metres, while it stands
    float maxForce = 2;                              // metres a second that a push adds at most
    float KnockdownThread = 20, velocityThread = 40; // kg m/s that free it, and that push it
    float forceScale = 0.5f, StrikeSpeedScale = 0.5f;
    float lastHitForce = 0;
    engine::Ref<Transform> lastHitObject;
    float strikeInterval = 2; // seconds
    float coolTime = 2;       // seconds until the next blow counts
    bool flying = false;

    void onCreate() override;
    void onStart() override;
    void onEnable() override;
    void onStep() override;
    void onFrame() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    struct Hitter {
        engine::Body* body = nullptr;
        Hestan::VelocityTracker* tracker = nullptr;
    };
    engine::Ref<PatientRagdoll> ragdoll;
    Hitter hitterOf(Transform& touching) const;
    void push(const Vector3& velocity, const Vector3& point);
    void standUp();

    Vector3 before{0}; // its velocity ahead of this step
};

// All colliders below it let each other through.
class IgnoreInnerHelper : public engine::Component {
public:
    void onCreate() override;
};
