#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"
#include "game/grab/velocity_tracker.h"

// Thresholds for blows, shared by all objects that can hit the patient.
class HitCollisionReactionConfig : public engine::Asset {
public:
    float velocityThread = 1.5f;      // metres per second; a blow of at least half this speed is a real hit
    float soundVelocityThread = 0.3f; // metres per second; slower contacts are ignored
    float maxVelocity = 6;            // metres per second; faster blows have no greater force
    float coolTime = 0.5f;            // seconds until the next blow is reported
};

// Reports the force, point and direction when its object hits the patient.
class HitCollisionReaction : public engine::Component {
public:
    using Collider = engine::Collider;
    using Vector3 = engine::Vector3;

    int ragdollLayer = 0; // mask of the patient's layers
    float forceScale = 1;
    engine::Keep<HitCollisionReactionConfig> config;
    engine::Ref<Hestan::VelocityTracker> velocityTracker; // measures the speed of objects that no hand holds
    float forceMagnitude = 0;                             // force of the last blow
    Vector3 relativeVelocity{0};
    // Raised with the force, the collider that was hit, the point, the direction, and whether it was a real hit.
    engine::Event<float, Collider*, Vector3, Vector3, bool> onHitReactionCallback;

    bool BeingHeld() const { return grab && grab->BeingHeld; }

    void onStart() override;
    void onStep() override;
    void onFrame() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;

private:
    bool findConfig();
    bool isPatient(const engine::Contact& contact) const;
    Vector3 velocity() const;
    void touch();

    engine::Ref<Hestan::Grabbable> grab;
    engine::Ref<engine::Body> body;
    Vector3 velocityBeforeStep{0}; // the body's velocity before the current step, because a blow slows it
    double lastTouch = -1e9;       // game time of the last contact with the patient while no hand held the object
    float cooling = 0;
};
