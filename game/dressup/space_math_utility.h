/*
 * Stateless helpers that mirror points and rotations in a plane, given by a point on it and its
 * unit normal, and that average several rotations.
 */
#pragma once

#include "engine/core/maths.h"

namespace Varnholt::Framework {

struct SpaceMathUtility {
    static engine::Vector3 GetSymmetricPoint(const engine::Vector3& point, const engine::Vector3& center,
                                             const engine::Vector3& normal);
    static engine::Quaternion GetMirrorRotation(const engine::Quaternion& rot, const engine::Vector3& center,
                                                const engine::Vector3& normal);
    static engine::Quaternion AverageRotation(const std::vector<engine::Quaternion>& rotations);
};

}
