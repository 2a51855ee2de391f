#pragma once

#include "engine/physics/collider.h"

namespace engine {

// The share of a straight way that this form comes, until something solid is in it: 0 to 1.
float freeWay(const Collider& collider, const Vector3& way);

}
