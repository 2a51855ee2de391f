#pragma once

#include <BulletCollision/CollisionShapes/btConvexShape.h>

#include <limits>

namespace engine {

// The distance of two shapes, exact to a micrometre for all sizes. Bullet's own tests are too inaccurate for small
// objects such as fingers.
struct Gap {
    float distance;   // negative when they overlap
    btVector3 normal; // from the second shape to the first one
    btVector3 point;  // on the surface of the second shape
};
// For shapes further apart than `maxDistance`, the result may be too small, because the search stops early. Without
// `wantsDepth`, the depth of overlapping shapes is not exact.
Gap gapBetween(const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
               const btTransform& transformB, float maxDistance = std::numeric_limits<float>::infinity(),
               bool wantsDepth = true);
bool areWithin(float distance, const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
               const btTransform& transformB);

}
