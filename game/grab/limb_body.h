#pragma once

#include "engine/scene/world.h"

namespace Hestan {
class Grabber;
}

// What a held limb asks of the body that it belongs to; the patient's muscles answer. It stands on an object above the
// limbs, or is found through one.
class LimbBody : public engine::Component {
public:
    static constexpr int noMuscle = -1;

    virtual int muscleOf(const engine::SceneObject& limb) = 0;   // or `noMuscle`
    virtual engine::SceneObject* animatedTarget(int muscle) = 0; // where the animation wants the limb
    virtual engine::SceneObject* joint(int muscle) = 0;          // the limb itself
    virtual engine::SceneObject* customTarget(int muscle) = 0;   // the grab point that it is pinned to, if any
    virtual engine::Vector3 force(int muscle) = 0;               // accumulated
    virtual void hit(int muscle, float unPin, const engine::Vector3& force, const engine::Vector3& point) = 0;

    virtual void OnGrabbedEvent(int muscle, engine::SceneObject& grabPoint) = 0;
    virtual void OnReleaseEvent(int muscle) = 0;
    virtual bool hasPinnedMuscles() = 0;
    virtual void OnDisPulledOff(engine::SceneObject& limb, engine::SceneObject& item, Hestan::Grabber* grabber) = 0;

    engine::Event<engine::Vector3, engine::Vector3, bool, bool>
        OnHitEvent; // force, point, whether it killed, whether it counts

    engine::Event<> BeforeUpdate; // ahead of its own after-frame work, with this frame's animation in the bones

    static LimbBody* of(const engine::SceneObject& limb); // the nearest: several may stand below one object
};
