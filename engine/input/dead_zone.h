#pragma once

#include "engine/core/maths.h"

namespace engine {

// Corrects a thumbstick that doesn't return exactly to the centre, or doesn't reach its full deflection. The result is
// 0 up to a deflection of `rest`, and no longer than 1.
Vector2 withoutDrift(Vector2 stick, float rest = 0.2f);

// Returns 1 before the end of the travel of a grip or trigger, because some players never squeeze it that far, and worn
// ones don't reach it.
float withEarlyEnd(float squeeze);

}
