#pragma once

#include "engine/physics/body.h"
#include "engine/physics/contact.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/hit_collision_reaction.h"
#include "game/patient/patient_ragdoll.h"

// Sets the blackboard variable "fall" when the patient lies on the ground, was carried away, or has been flying for a
// while.
class FallDetector : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Body> rb;
    engine::Ref<Transform> ground;
    float realHeight = 0.8f; // metres above the ground, below which the patient can count as lying
    float fallAngle = 60;    // degrees from upright at which the patient counts as lying
    float fallLast = 1.5f;   // seconds of lying after which the patient has fallen
    engine::Vector3 treatPosition{0};
    float returnToTreatDistance = 2; // metres from `treatPosition` at which the patient counts as carried away
    float farawayLast = 3;           // seconds far away after which the patient has fallen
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

// Reacts to blows against the patient: a blow releases the constraints of the body, and a harder one also pushes it.
// Enabling the component stands the patient up again.
class ColliderController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Vector3 = engine::Vector3;

    engine::Ref<HitCollisionReaction> leftHand, rightHand; // the player's hands
    engine::Ref<engine::Body> rigidbody;
    engine::Freeze originConstraints = engine::Freeze::None;
    engine::Ref<FallDetector> fallDetector;
    engine::Ref<Transform> footTransform, groundTransform;
    float footTouchGroundDistance = 0.487f; // metres between foot and ground while the patient stands
    float maxForce = 2;                     // metres per second that a push can add
    float KnockdownThread = 20;             // momentum in kg m/s, times `forceScale`, that releases the body
    float velocityThread = 40;              // momentum in kg m/s, times `forceScale`, that also pushes the body
    float forceScale = 0.5f, StrikeSpeedScale = 0.5f;
    float lastHitForce = 0;
    engine::Ref<Transform> lastHitObject;
    float strikeInterval = 2; // minimum seconds between two blows that count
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

    Vector3 velocityBeforeStep{0}; // the body's velocity before the current step
};

// Disables the collisions between all colliders at or below its object.
class IgnoreInnerHelper : public engine::Component {
public:
    void onCreate() override;
};
