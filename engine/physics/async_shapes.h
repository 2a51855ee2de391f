#pragma once

#include "engine/physics/collider.h"

namespace engine {

// Sets the collider's mesh and builds its shape on another thread; the old shape stays in use for a few frames. Call
// this again after the mesh's points changed.
void setMeshAsync(MeshCollider& collider, const Keep<Surface>& mesh);

// Builds the hull of a disabled collider in advance, so that enabling it is cheap. While the result is kept, other
// colliders with the same mesh use the same hull.
struct SharedHull;
std::shared_ptr<const SharedHull> buildHullAhead(MeshCollider& collider);

}
