#pragma once

#include "engine/physics/collider.h"

namespace engine {

// Gives a collider this mesh, also after its points changed, and lets another thread make its form: some frames long
// the former one counts.
void renewMesh(MeshCollider& collider, const Keep<Surface>& mesh);

// Makes the hull of a collider that is still switched off, so that switching it on costs little. While somebody keeps
// what it answers, others of the same mesh have it at once.
struct ReadyHull;
std::shared_ptr<const ReadyHull> prepareHull(MeshCollider& collider);

}
