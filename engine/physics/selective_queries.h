#pragma once

#include "engine/physics/physics.h"

namespace engine {

// Refers to a function that returns whether a query should find a collider.
class ColliderTest {
public:
    template <class Test> ColliderTest(const Test& test)
        : test(&test), call([](const void* test, Collider& collider) -> bool {
              return (*static_cast<const Test*>(test))(collider);
          }) {}
    bool operator()(Collider& collider) const { return call(test, collider); }

private:
    const void* test;
    bool (*call)(const void*, Collider&);
};

// Queries that only find the colliders that `accepts` returns true for, and no triggers.
Hit nearestHit(const Vector3& origin, const Vector3& direction, float length, uint32_t layers,
               const ColliderTest& accepts);
Hit nearestHit(const Vector3& from, const Vector3& to, uint32_t layers, const ColliderTest& accepts);
bool isAnyInSphere(const Vector3& center, float radius, uint32_t layers, const ColliderTest& accepts);
bool isAnyInCapsule(const Vector3& a, const Vector3& b, float radius, uint32_t layers, const ColliderTest& accepts);

// Queries that only find static colliders, such as floors, walls and furniture. Movable objects don't slow them down.
Hit sweepStatic(const Vector3& origin, float radius, const Vector3& displacement); // sweeps a sphere
bool isStaticNear(const Vector3& center, float radius);

}
