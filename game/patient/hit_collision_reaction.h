#pragma once

#include "engine/physics/contact.h"
#include "game/grab/grabbable.h"
#include "game/grab/velocity_tracker.h"

// How hard a blow has to be; one for all things that hit.
class HitCollisionReactionConfig : public engine::Asset {
public:
    float velocityThread = 1.5f;      // metres a second
    float soundVelocityThread = 0.3f; // slower touches are none
    float maxVelocity = 6;            // faster ones hit no harder
    float coolTime = 0.5f;            // seconds: one blow is told once
};

// On a thing that can hit the patient: tells how hard, where and in which direction it did.
class HitCollisionReaction : public engine::Component {
public:
    using Collider = engine::Collider;
    using Vector3 = engine::Vector3;

    int ragdollLayer = 0; // a mask of the layers that are the patient
    float forceScale = 1;
    engine::Keep<HitCollisionReactionConfig> config;
    engine::Ref<Hestan::VelocityTracker> velocityTracker; // for things that no hand holds
    float forceMagnitude = 0;                             // of the last blow
    Vector3 relativeVelocity{0};
    engine::Event<float, Collider*, Vector3, Vector3, bool>
        onHitReactionCallback; // force, who, where, direction, a real hit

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

    engine::Ref<Hestan::Grabbable> grab;
    engine::Ref<engine::Body> body;
    Vector3 before{0};      // the body's velocity ahead of this step: a blow has slowed it when it is told
    bool isPressed = false; // on the patient already: then it is he who pushes it, and no blow
    float cooling = 0;
};
