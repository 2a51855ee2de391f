#include "engine/input/dead_zone.h"

#include <algorithm>

namespace engine {

Vector2 withoutDrift(Vector2 stick, float rest) {
    constexpr float full = 0.92f; // worn sticks don't reach 1
    float deflection = length(stick);
    if (deflection <= rest) return Vector2(0);
    return stick / deflection * std::min((deflection - rest) / (full - rest), 1.0f);
}

float withEarlyEnd(float squeeze) {
    constexpr float unchanged = 0.8f, full = 0.88f;
    return squeeze <= unchanged ? squeeze : lerp(unchanged, 1, (squeeze - unchanged) / (full - unchanged));
}

}
