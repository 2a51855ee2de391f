#pragma once

#include "engine/core/maths.h"

namespace engine {

// Corrects a thumbstick that doesn't return exactly to the centre, or doesn't reach its full deflection. The result is
// 0 up to a deflection of `rest`, and no longer than 1.
Vector2 withoutDrift(Vector2 stick, float rest = 0.2f);

// Corrects a grip or trigger that doesn't return to 0 or doesn't reach 1. Some players never squeeze it to the end
// either.
float withFullTravel(float squeeze);

}
