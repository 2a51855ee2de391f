#pragma once

#include "engine/core/maths.h"

#include <BulletCollision/CollisionShapes/btConvexHullShape.h>

#include <memory>
#include <span>
#include <vector>

class btConvexHullComputer;

namespace engine {

struct ColliderState;

// A convex hull that stores its farthest vertex along each face normal, for faster overlap tests.
class Hull : public btConvexHullShape {
public:
    Hull(const btVector3* corners, int count) : btConvexHullShape(&corners->x(), count, int(sizeof(btVector3))) {}
    void findSides(const btConvexHullComputer& hull); // of the hull that this one was made of
    std::unique_ptr<Hull> copy() const;
    std::vector<btVector3> outermost; // the farthest vertex along each face normal
};

constexpr float minRadius = 0.0005f; // metres; for boxes, the minimum of half their thickness
glm::mat3 boxInertia(const Vector3& size);

// Sets the collider's shape to the convex hull of these points. Colliders with the same points share one hull.
void takeHullOf(ColliderState& collider, std::span<const Vector3> points);

}
