#pragma once

#include "engine/physics/physics.h"
#include "game/grab/grabbables_in_trigger.h"

namespace Hestan {

// Finds the items that a hand can grab from afar: those in its trigger, or the one that it points at.
class RemoteGrabber : public engine::Component {
public:
    enum class RemoteGrabType { Trigger, Raycast, Spherecast };
    RemoteGrabType PhysicsCheckType = RemoteGrabType::Trigger;
    bool TriggerRequiresRaycast = true;
    float RaycastLength = 20, SphereCastLength = 20, SphereCastRadius = 0.05f; // metres
    uint32_t RemoteGrabLayers = engine::allLayers; // layers that `Raycast` hits; `Spherecast` ignores them
    engine::Ref<GrabbablesInTrigger> ParentGrabber;
    bool ShowGizmos = true; // unused, kept for existing content

    virtual void ObjectHit(engine::Collider& colliderHit);
    void RemovePreviousHitObject();
    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    engine::Ref<engine::Collider> lastColliderHit;
};

// Reports the position of a knob that slides along its x axis, in whole percent.
class Slider : public engine::Component {
public:
    FloatEvent onSliderChange;
    float slideRangeLow = -1, slideRangeHigh = 5; // metres; a joint's limits replace them
    float SlidePercentage() const { return slidePercentage; }
    virtual void OnSliderChange(float percentage) { onSliderChange.raise(percentage); }
    void onStart() override;
    void onFrame() override;

private:
    float slidePercentage = 0, lastSliderPercentage = 0, slideRange = 0;
};

}
