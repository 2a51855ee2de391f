#pragma once

#include <BulletCollision/CollisionShapes/btConvexShape.h>

#include <limits>

namespace engine {

// The distance of two shapes, exact to a micrometre for all sizes. Bullet's own tests stop early on objects of a
// centimetre, such as fingers.
struct Gap {
    float distance;   // negative when they overlap
    btVector3 normal; // from the second shape to the first one
    btVector3 point;  // on the surface of the second shape
};
// Shapes further apart than `maxDistance` may get a smaller distance than the real one, because the search stops early.
// Without `wantsDepth`, overlapping shapes get no exact depth either.
Gap gapBetween(const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
               const btTransform& transformB, float maxDistance = std::numeric_limits<float>::infinity(),
               bool wantsDepth = true);
bool areWithin(float distance, const btConvexShape& a, const btTransform& transformA, const btConvexShape& b,
               const btTransform& transformB);

}
