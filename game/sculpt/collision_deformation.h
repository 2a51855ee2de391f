#pragma once

#include "game/patient/hit_collision_reaction.h"
#include "game/patient/patient_ragdoll.h"
#include "game/sculpt/model_binding_helper.h"
#include "game/sculpt/plastrel_realtime.h"

// Converts the force of a blow to the size of its bruise. Objects without a configuration of their own share one.
class PlastrelCollisionDeformationConfig : public engine::Asset {
public:
    float maxDistance = 0.1f;           // unused, kept for existing content
    float sculptingRadiusScale = 0.01f; // radius of a bruise: metres per unit of force
    float sculptingIndentity = 0.005f;  // strength of a bruise per unit of force
    // Selects the collider that limits the swelling: the model's raiseLimitCollider or lowerLimitCollider.
    bool raiseBrush = true;
    float maxRadius = 0.1f, maxIndentity = 1;
    float unPinScale = 0.5f; // loosening of the muscle per unit of force
    float maxUnpin = 1;
};

// Makes the blows of an object with a `HitCollisionReaction` bruise the patient and loosen the muscle that is hit.
class Plastrel_CollisionDeformation : public engine::Component {
public:
    using Collider = engine::Collider;
    using Vector3 = engine::Vector3;

    engine::Ref<Plastrel_Realtime> plastrel_Realtime;
    engine::Ref<HitCollisionReaction> hitCollisionReaction;
    engine::Keep<PlastrelCollisionDeformationConfig> config;
    float radius = 0, indentity = 0; // radius and strength of the latest bruise
    Vector3 hitPos{0}, hitNormal{0};
    engine::Ref<Collider> col;
    bool onHit = false; // true: a blow is waiting to be applied
    float hitForce = 0;
    Vector3 rayStart{0}, rayDir{0};

    void OnHitReactionCallback(float force, Collider* col, Vector3 start, Vector3 dir, bool isHit);
    // Bruises the patient even if the ragdoll is not active.
    void ApplyForceToModel(float force, Vector3 start, Vector3 direction, engine::SceneObject* obj);
    void Hit();
    void onStart() override;

private:
    void bruise(Plastrel_ModelBindingHelper& binding, engine::SceneObject& limb, bool evenIfLimp);
    void loosen(MuscleCollisionBroadcaster& muscle, bool forcedHit);
};
