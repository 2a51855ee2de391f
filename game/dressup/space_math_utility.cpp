/*
 * Works on directions instead of quaternion components: a rotation is split into its forward and
 * up vectors, and lookRotation builds the result from the changed pair.
 */
#include "game/dressup/space_math_utility.h"

using namespace engine;

namespace Varnholt::Framework {

// The normal must have length 1. With the plane through x = 1 facing along x, a point at x = 3
// lands at 3 - 2 * 2 = -1.
Vector3 SpaceMathUtility::GetSymmetricPoint(const Vector3& point, const Vector3& center, const Vector3& normal) {
    return point - normal * (2 * dot(point - center, normal));
}
Quaternion SpaceMathUtility::GetMirrorRotation(const Quaternion& rot, const Vector3& center, const Vector3& normal) {
    return lookRotation(GetSymmetricPoint(rot * forward, center, normal), GetSymmetricPoint(rot * up, center, normal));
}

Quaternion SpaceMathUtility::AverageRotation(const std::vector<Quaternion>& rotations) {
    Vector3 ahead(0), above(0);
    for (const Quaternion& rotation : rotations) ahead += rotation * forward, above += rotation * up;
    return lookRotation(normalized(ahead), normalized(above));
}

}

DESCRIBE(Varnholt::Framework::SpaceMathUtility, Record) {
    METHODS(GetSymmetricPoint, GetMirrorRotation, AverageRotation);
}
