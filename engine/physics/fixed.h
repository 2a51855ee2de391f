#pragma once

#include "engine/physics/physics.h"

namespace engine {

// Queries that see what has no body alone: floors, walls and furniture. However many things lie about, they cost no
// more.
Hit fixedInWay(const Vector3& origin, float radius, const Vector3& way); // of a ball
bool isFixedNear(const Vector3& place, float radius);

}
