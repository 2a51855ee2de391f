#pragma once

#include "engine/physics/physics.h"

namespace engine {

// Queries that only see colliders without a body: floors, walls and furniture. Loose objects don't slow them down.
Hit sweepStatic(const Vector3& origin, float radius, const Vector3& way); // sweeps a sphere
bool isStaticNear(const Vector3& place, float radius);

}
