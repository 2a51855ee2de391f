#pragma once

#include "engine/physics/collider.h"

namespace engine {

// Returns how far the collider can move along a straight path before it hits something solid: 0 to 1.
float freePathFraction(const Collider& collider, const Vector3& displacement);

}
