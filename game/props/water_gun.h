#pragma once

#include "engine/graphics/particles.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/prop_item.h"
#include "game/props/tool_noise.h"

// Shoots a jet of water while its trigger is pulled: it washes marks off, wets props and the patient, and makes
// puddles. The template wires `PullTrigger` to the trigger.
class WaterGunV2 : public Hestan::GrabbableEvents {
public:
    enum class TriggerMoveType { X, Y, Z };

    float vibrationIntensity = 0.2f;
    bool forceUse = false; // as with a fully pulled trigger

    void PullTrigger(float value);
    void ForceStopFire();

    void OnGrab(Hestan::Grabber* grabber) override;
    void OnRelease() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override { ForceStopFire(); }

private:
    DESCRIBED;
    void pull(float value);
    void fire();
    void look();
    struct Found {
        bool hand = false, body = false, ground = false;
        engine::Vector3 groundPoint{0};
    };
    Found wet();

    engine::Ref<engine::ParticleEffect> waterShotParticle; // the jet
    engine::Ref<engine::SceneObject> triggerTransform;
    TriggerMoveType triggerMoveType = TriggerMoveType::X;
    float triggerSensitivity = 0.05f;                     // metres of a full pull
    float triggerValueThreshold = 0.3f;                   // it fires above
    std::vector<PropType> detectionTypes;                 // that are told that they get wet
    engine::Ref<engine::SceneObject> waterPointTransform; // the nozzle
    uint32_t waterDetectLayer = engine::allLayers;

    float originColliderForce = 0;
    engine::Ref<PropItem> propItem;
    ToolNoise noise{"event:/gameplay/water_spray"};
    bool isFiring = false;
    engine::Vector3 initialTriggerPosition{0};
    int shotHandFrameDecay = 0; // looks that the water goes without force
    int step = 0;
};

// On the jet of a water gun: tells the scripts when drops hit the cotton bud or a hand.
class WatergunCollider : public engine::Component {
public:
    void onStart() override;
    void onFrame() override { wet.clear(); }
    void OnParticleCollision(engine::SceneObject* other);

private:
    std::vector<engine::Ref<engine::SceneObject>> wet; // hands, in this frame: a jet hits several fingers at once
};
