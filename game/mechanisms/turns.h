#pragma once

#include "engine/core/maths.h"

#include <cmath>

// What levers, sticks and dials read off their turns.
namespace Hestan {

inline float signedDegrees(float degrees) { return degrees > 180 ? degrees - 360 : degrees; }

// The turn about one axis, -180 to 180 degrees; what it turns about others is left out.
inline float turnAbout(const engine::Quaternion& rotation, const engine::Vector3& axis) {
    return engine::deltaAngle(0, 2 * std::atan2(engine::dot({rotation.x, rotation.y, rotation.z}, axis), rotation.w) *
                                     engine::toDegrees);
}

// Where a value stands between two ends, 0 to 1 between them; without a range it is at the beginning.
inline float partOf(float value, float from, float to) { return from == to ? 0 : (value - from) / (to - from); }

// A part of a range as a stick tells it, -1 to 1.
inline float asStick(float part, float deadZone) {
    float value = part < 0 ? -1 : 2 * std::min(part, 1.0f) - 1;
    return std::abs(value) < deadZone ? 0 : value;
}

}
