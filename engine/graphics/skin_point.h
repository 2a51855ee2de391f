#pragma once

#include "engine/core/task.h"
#include "engine/graphics/renderer.h"

namespace engine {

// A point on a skin that stays on the same spot of the body.
struct SkinPoint {
    int triangle = -1;           // index among all triangles of the mesh; -1: no place found
    Vector3 shares{0};           // barycentric weights of the triangle's corners
    Vector3 point{0}, normal{0}; // in world space, for the body's pose at the time of the call
    Vector2 uv{0};
    float distance = 0; // metres from the requested point
};

// Finds the place on the skin nearest to a touch; `point` is in the limb's space. Searches the skin from the bone with
// the limb's name to the next limb, or all of the skin if there is no such bone. Takes some microseconds.
SkinPoint nearestSkinPoint(SkinnedMeshRenderer& skin, SceneObject& limb, const Vector3& point);
// Returns the place with the point and normal for the body's current pose.
SkinPoint currentPlace(SkinnedMeshRenderer& skin, const SkinPoint& place);
// Returns the triangles that may be within `radius` metres of a point in world space, for the body's current pose.
struct SkinTriangle {
    size_t triangle; // index among all triangles of the mesh
    Vector3 corners[3];
};
std::vector<SkinTriangle> trianglesNear(SkinnedMeshRenderer& skin, const Vector3& point, float radius);
// Returns the matrix that the body's current pose applies to the skin around a place, from mesh to world space.
Matrix deformationAt(SkinnedMeshRenderer& skin, const SkinPoint& place);
// Returns the limb's matrix at its visible bone, because the physics' limb may be ahead of it.
Matrix visibleMatrix(const SkinnedMeshRenderer& skin, const SceneObject& limb);

// Returns the barycentric weights of the point on a triangle that is nearest to `p`.
Vector3 nearestShares(const Vector3& p, const Vector3& a, const Vector3& b, const Vector3& c);

// The first search on a skin has to index the whole mesh, which takes milliseconds. Any thread can do that in advance
// with `indexSkin`, while nothing writes to the mesh. The main thread then stores the index with `keepMap`.
struct SkinMap;
std::shared_ptr<SkinMap> indexSkin(const Mesh& mesh);
void keepMap(Mesh& mesh, std::shared_ptr<SkinMap> map);
// Does both in the background, for a mesh that the main thread may still write to.
Task<void> indexAhead(Ref<Mesh> mesh);

}
