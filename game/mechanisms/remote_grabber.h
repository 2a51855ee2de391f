#pragma once

#include "engine/physics/physics.h"
#include "game/grab/grabbables_in_trigger.h"

namespace Hestan {

// Offers a hand what it could take from afar: what is in its trigger, or what it points at.
class RemoteGrabber : public engine::Component {
public:
    enum class RemoteGrabType { Trigger, Raycast, Spherecast };
    RemoteGrabType PhysicsCheckType = RemoteGrabType::Trigger;
    bool TriggerRequiresRaycast = true;
    float RaycastLength = 20, SphereCastLength = 20, SphereCastRadius = 0.05f; // metres
    uint32_t RemoteGrabLayers = engine::allLayers;                             // of the ray
    engine::Ref<GrabbablesInTrigger> ParentGrabber;
    bool ShowGizmos = true; // kept for content, as all that only an editor draws

    virtual void ObjectHit(engine::Collider& colliderHit);
    void RemovePreviousHitObject();
    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    engine::Ref<engine::Collider> _lastColliderHit;
};

// On a knob that slides along its x axis: tells how far it is, in whole percent.
class Slider : public engine::Component {
public:
    FloatEvent onSliderChange;
    float slideRangeLow = -1, slideRangeHigh = 5; // metres; a joint's limits count where there is one
    float SlidePercentage() const { return _slidePercentage; }
    virtual void OnSliderChange(float percentage) { onSliderChange.raise(percentage); }
    void onStart() override;
    void onFrame() override;

private:
    float _slidePercentage = 0, lastSliderPercentage = 0, slideRange = 0;
};

}
