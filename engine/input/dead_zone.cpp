/*
 * Rescales stick and trigger readings piecewise linearly, so the output doesn't jump at the edge
 * of the dead zone.
 */
#include "engine/input/dead_zone.h"

#include <algorithm>

namespace engine {

Vector2 withoutDrift(Vector2 stick, float rest) {
    constexpr float full = 0.92f; // worn sticks don't reach 1
    float deflection = length(stick);
    if (deflection <= rest) return Vector2(0);
    // With `rest` at 0.2, a deflection of 0.56 becomes 0.36 / 0.72 = 0.5.
    return stick / deflection * std::min((deflection - rest) / (full - rest), 1.0f);
}

float withFullTravel(float squeeze) {
    constexpr float rest = 0.12f, low = 0.3f, high = 0.8f, full = 0.88f; // unchanged between `low` and `high`
    if (squeeze < low) return lerp(0, low, (squeeze - rest) / (low - rest));
    return squeeze <= high ? squeeze : lerp(high, 1, (squeeze - high) / (full - high));
}

}
