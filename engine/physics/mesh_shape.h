#pragma once

#include "engine/core/maths.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btTriangleIndexVertexArray.h>

#include <memory>
#include <span>

namespace engine {

// The triangles of a mesh collider with their bounding volume hierarchy. It can be built on any thread.
struct MeshShape {
    std::vector<btVector3> points;
    std::vector<int> indices;
    btTriangleIndexVertexArray triangles;
    btBvhTriangleMeshShape* shape = nullptr; // owned by the collider
    float size = 0;                          // metres; diagonal of the bounding box
};
struct BuiltMesh {
    std::unique_ptr<MeshShape> mesh;
    std::unique_ptr<btCollisionShape> shape;
    Vector3 scale{1};
};
BuiltMesh buildMeshShape(std::span<const Vector3> points, std::span<const uint32_t> triangles, const Vector3& scale,
                         const std::string& objectName);

}
