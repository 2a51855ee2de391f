#pragma once

#include "engine/physics/physics.h"

namespace engine {

// Queries that only find static colliders, such as floors, walls and furniture. Movable objects don't slow them down.
Hit sweepStatic(const Vector3& origin, float radius, const Vector3& displacement); // sweeps a sphere
bool isStaticNear(const Vector3& center, float radius);

}
