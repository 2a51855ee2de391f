#pragma once

#include "engine/physics/collider.h"

namespace engine {

struct ContactPoint {
    Vector3 position{0};
    Vector3 normal{0};    // away from the other collider
    float separation = 0; // metres; below 0 they overlap
    float impulse = 0;    // newton seconds in this step
    Ref<Collider> collider, otherCollider;
};

// Two colliders that touch. The component that hears of it is on the own side.
struct Contact {
    Ref<Collider> ownCollider;
    Ref<Collider> collider;      // the other one
    Ref<SceneObject> object;     // the other's body's object, else its collider's
    Ref<Body> body;              // the other one; may be none
    Vector3 impulse{0};          // on the own side, the sum of this step, newton seconds
    Vector3 relativeVelocity{0}; // of the other, as seen from here, before they were pushed apart
    std::vector<ContactPoint> points;
};

}
