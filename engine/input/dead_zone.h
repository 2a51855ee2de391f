#pragma once

#include "engine/core/maths.h"

namespace engine {

// Applies a dead zone to a thumbstick, because it doesn't return exactly to the centre. The result is no longer than 1.
Vector2 withoutDrift(Vector2 stick);

}
