#pragma once

#include "engine/core/maths.h"

#include <BulletCollision/CollisionShapes/btConvexHullShape.h>

#include <memory>
#include <span>
#include <vector>

namespace engine {

struct ColliderState;

// Knows its farthest corner towards each of its sides: whoever sits in it asks for all of them.
class Hull : public btConvexHullShape {
public:
    Hull(const btVector3* corners, int count) : btConvexHullShape(&corners->x(), count, int(sizeof(btVector3))) {}
    void findSides();
    std::unique_ptr<Hull> copy() const;
    std::vector<btVector3> outermost; // one for each side
};

constexpr float smallest = 0.0005f; // metres; a flat box is so thick
glm::mat3 boxInertia(const Vector3& size);

// Gives a collider the hull of these points: the one that another has of the same, or a new one.
void takeHullOf(ColliderState& collider, std::span<const Vector3> points);

}
