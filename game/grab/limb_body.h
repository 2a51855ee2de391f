#pragma once

#include "engine/scene/world.h"

namespace Hestan {
class Grabber;
}

// Interface of the body that a held limb belongs to; implemented by the patient's muscles. The component is on an
// ancestor of the limbs, or on a child of such an ancestor.
class LimbBody : public engine::Component {
public:
    static constexpr int noMuscle = -1;

    virtual int muscleOf(const engine::SceneObject& limb) = 0;   // index of the limb's muscle, or `noMuscle`
    virtual engine::SceneObject* animatedTarget(int muscle) = 0; // an object at the limb's animated pose
    virtual engine::SceneObject* joint(int muscle) = 0;          // the limb itself
    virtual engine::SceneObject* customTarget(int muscle) = 0;   // the grab point that the limb is pinned to, or null
    virtual engine::Vector3 force(int muscle) = 0;               // sum of the forces on the muscle
    virtual void hit(int muscle, float unPin, const engine::Vector3& force, const engine::Vector3& point) = 0;

    virtual void OnGrabbedEvent(int muscle, engine::SceneObject& grabPoint) = 0;
    virtual void OnReleaseEvent(int muscle) = 0;
    virtual bool hasPinnedMuscles() = 0;
    virtual void OnDisPulledOff(engine::SceneObject& limb, engine::SceneObject& item, Hestan::Grabber* grabber) = 0;

    engine::Event<engine::Vector3, engine::Vector3, bool, bool>
        OnHitEvent; // force, point, whether the hit was fatal, whether it affects the muscles

    // Raised before the body's own after-frame update, when the bones have this frame's animation.
    engine::Event<> BeforeUpdate;

    static LimbBody* of(const engine::SceneObject& limb); // returns the nearest of several bodies
};
