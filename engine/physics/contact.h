#pragma once

#include "engine/physics/collider.h"

namespace engine {

struct ContactPoint {
    Vector3 position{0};
    Vector3 normal{0};    // points away from the other collider
    float separation = 0; // metres; negative when the colliders overlap
    float impulse = 0;    // newton seconds in this step
    Ref<Collider> collider, otherCollider;
};

// Two touching colliders, as seen from the component that gets this report.
struct Contact {
    Ref<Collider> ownCollider;
    Ref<Collider> collider;      // the other collider
    Ref<SceneObject> object;     // the object of the other body or, without a body, of the other collider
    Ref<Body> body;              // the other body; null for a static collider
    Vector3 impulse{0};          // on the own collider in this step, newton seconds
    Vector3 relativeVelocity{0}; // of the other collider relative to the own one, before the impact
    std::vector<ContactPoint> points;
};

}
