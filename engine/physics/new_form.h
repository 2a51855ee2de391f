#pragma once

#include "engine/physics/collider.h"

namespace engine {

// Sets the collider's mesh, also after its points changed, and builds the shape on another thread. The old shape
// remains for a few frames.
void setMeshAsync(MeshCollider& collider, const Keep<Surface>& mesh);

// Builds the hull of a disabled collider in advance, so that enabling it is cheap. While the result is kept, other
// colliders with the same mesh use the same hull.
struct SharedHull;
std::shared_ptr<const SharedHull> buildHullAhead(MeshCollider& collider);

}
