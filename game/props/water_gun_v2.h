#pragma once

#include "engine/graphics/particles.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/prop_item.h"
#include "game/props/tool_noise.h"

// Shoots a jet of water while its trigger is pulled. The water washes decals off, wets props and the patient, and makes
// puddles. The template connects `PullTrigger` to the trigger.
class WaterGunV2 : public Hestan::GrabbableEvents {
public:
    enum class TriggerMoveType { X, Y, Z };

    float vibrationIntensity = 0.2f;
    bool forceUse = false; // true: fires as with a fully pulled trigger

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
    void updateJet();
    struct Found {
        bool hand = false, body = false, ground = false;
        engine::Vector3 groundPoint{0};
        std::vector<engine::Ref<PropItem>> props; // of the wanted types
    };
    Found wetTargets();

    engine::Ref<engine::ParticleEffect> waterShotParticle; // the jet
    engine::Ref<engine::SceneObject> triggerTransform;
    TriggerMoveType triggerMoveType = TriggerMoveType::X;
    float triggerSensitivity = 0.05f;                     // movement of the fully pulled trigger, metres
    float triggerValueThreshold = 0.3f;                   // the gun fires above this trigger value, 0 to 1
    std::vector<PropType> detectionTypes;                 // types of props that are notified when they get wet
    engine::Ref<engine::SceneObject> waterPointTransform; // the nozzle
    uint32_t waterDetectLayer = engine::allLayers;

    float originColliderForce = 0;
    engine::Ref<PropItem> propItem;
    ToolNoise noise{"event:/gameplay/water_spray"};
    bool isFiring = false;
    engine::Vector3 initialTriggerPosition{0};
    // After a hit on a hand: remaining updates of the jet in which the water exerts no force.
    int shotHandFrameDecay = 0;
    int framesSinceUpdate = 0;
};

// On the jet of a water gun: tells the scripts when drops hit the cotton bud or a hand.
class WatergunCollider : public engine::Component {
public:
    void onStart() override;
    void onFrame() override { wetHands.clear(); }
    void OnParticleCollision(engine::SceneObject* other);

private:
    // Hands hit in this frame. A jet hits several fingers at once, but a hand is reported only once.
    std::vector<engine::Ref<engine::SceneObject>> wetHands;
};
