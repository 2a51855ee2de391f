#pragma once

#include <BulletCollision/CollisionShapes/btConvexShape.h>

#include <limits>

namespace engine {

// How two forms lie to each other, exact to a thousandth of a millimetre whatever their size. The library's own tests
// stop early on things of a centimetre, and fingers are that small.
struct Gap {
    float distance;   // below 0 when they overlap
    btVector3 normal; // from the second one to the first one
    btVector3 point;  // on the second one's surface
};
// What lies farther apart than `most` may count as a little nearer than it is, and is found in less time. So is what
// lies in each other, when nobody wants to know how deep.
Gap gapBetween(const btConvexShape& a, const btTransform& placeA, const btConvexShape& b, const btTransform& placeB,
               float most = std::numeric_limits<float>::infinity(), bool wantsDepth = true);
bool areWithin(float distance, const btConvexShape& a, const btTransform& placeA, const btConvexShape& b,
               const btTransform& placeB);

}
