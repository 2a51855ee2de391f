#pragma once

#include "engine/physics/collider.h"

namespace engine {

// A form, and what stands still and has it in it.
struct Sunk {
    Ref<Collider> own, other;
};
// All that stands still and has more than `depth` metres of this body in it; below 0 it may be as far beside it. What
// is only a surface has no inside.
std::vector<Sunk> sunkIn(const Body& body, float depth);
bool areNear(const Collider& a, const Collider& b, float distance); // metres

}
