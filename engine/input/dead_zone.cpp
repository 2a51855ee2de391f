#include "engine/input/dead_zone.h"

#include <algorithm>

namespace engine {

Vector2 withoutDrift(Vector2 stick) {
    constexpr float drift = 0.12f;
    float deflection = length(stick);
    if (deflection <= drift) return Vector2(0);
    return stick / deflection * std::min((deflection - drift) / (1 - drift), 1.0f);
}

}
