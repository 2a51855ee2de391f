#pragma once

#include "game/patient/hit_collision_reaction.h"
#include "game/patient/patient_ragdoll.h"
#include "game/sculpt/model_binding_helper.h"
#include "game/sculpt/plastrel_realtime.h"

// What a blow's force comes to; one for all things that hit, or one of its own.
class PlastrelCollisionDeformationConfig : public engine::Asset {
public:
    float maxDistance = 0.1f;           // kept for content
    float sculptingRadiusScale = 0.01f; // metres for each unit of force
    float sculptingIndentity = 0.005f;  // for each unit of force
    bool raiseBrush = true;             // else it dents
    float maxRadius = 0.1f, maxIndentity = 1;
    float unPinScale = 0.5f; // for each unit of force
    float maxUnpin = 1;
};

// On a thing with a `HitCollisionReaction`: its blows bruise the patient, and loosen the muscle that they hit.
class Plastrel_CollisionDeformation : public engine::Component {
public:
    using Collider = engine::Collider;
    using Vector3 = engine::Vector3;

    engine::Ref<Plastrel_Realtime> plastrel_Realtime;
    engine::Ref<HitCollisionReaction> hitCollisionReaction;
    engine::Keep<PlastrelCollisionDeformationConfig> config;
    float radius = 0, indentity = 0; // of the last stroke, as the rest
    Vector3 hitPos{0}, hitNormal{0};
    engine::Ref<Collider> col;
    bool onHit = false; // one waits to be applied
    float hitForce = 0;
    Vector3 rayStart{0}, rayDir{0};

    void OnHitReactionCallback(float force, Collider* col, Vector3 start, Vector3 dir, bool isHit);
    void ApplyForceToModel(float force, Vector3 start, Vector3 direction,
                           engine::SceneObject* obj); // whatever the ragdoll does
    void Hit();
    void onStart() override;

private:
    void bruise(Plastrel_ModelBindingHelper& binding, engine::SceneObject& limb, bool isAlsoLimp);
    void loosen(MuscleCollisionBroadcaster& muscle, bool forcedHit);
};
