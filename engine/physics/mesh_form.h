/*
 * Keeps the points and indices in memory beside Bullet's triangle array, which refers to such data
 * instead of copying it.
 */
#pragma once

#include "engine/core/maths.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btTriangleIndexVertexArray.h>

namespace engine {

struct MeshForm {
    std::vector<btVector3> points;
    std::vector<int> indices;
    btTriangleIndexVertexArray triangles;
    btBvhTriangleMeshShape* shape = nullptr; // the collider owns it
};

}
