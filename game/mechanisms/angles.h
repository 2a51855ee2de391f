#pragma once

#include "engine/core/maths.h"

#include <cmath>

// Helpers that convert the rotations of levers, joysticks and dials.
namespace Hestan {

inline float signedDegrees(float degrees) { return degrees > 180 ? degrees - 360 : degrees; }

// Returns the rotation about one axis, -180 to 180 degrees, without the rotation about other axes.
inline float angleAbout(const engine::Quaternion& rotation, const engine::Vector3& axis) {
    return engine::deltaAngle(0, 2 * std::atan2(engine::dot({rotation.x, rotation.y, rotation.z}, axis), rotation.w) *
                                     engine::toDegrees);
}

// Returns the position of a value in a range: 0 at `from`, 1 at `to`. An empty range gives 0.
inline float fractionOf(float value, float from, float to) { return from == to ? 0 : (value - from) / (to - from); }

// Converts a fraction of a range to a joystick axis, -1 to 1.
inline float toStickAxis(float fraction, float deadZone) {
    float value = fraction < 0 ? -1 : 2 * std::min(fraction, 1.0f) - 1;
    return std::abs(value) < deadZone ? 0 : value;
}

}
