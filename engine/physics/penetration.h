#pragma once

#include "engine/physics/collider.h"

namespace engine {

// A collider of a body, and the static or kinematic one that it is stuck in.
struct Penetration {
    Ref<Collider> own, other;
};
// Returns the body's colliders that are more than `depth` metres deep in static or kinematic ones. A negative depth
// also finds colliders that are up to that distance apart. Triangle meshes have no inside, so they don't count.
std::vector<Penetration> findPenetrations(const Body& body, float depth);
bool areNear(const Collider& a, const Collider& b, float distance); // metres

}
