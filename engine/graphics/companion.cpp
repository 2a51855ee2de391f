/*
 * Lets a companion skin take over the deformed vertices of its source. It asks both renderers for
 * their shown meshes and copies the list if either version has changed since the last copy.
 */
#include "engine/graphics/companion.h"

#include "engine/reflect/describe.h"

namespace engine {

// Copies the vertices of the source, because cloth may have moved them after the skinning.
Mesh* CompanionSkin::shownMesh(const Camera* camera) {
    if (!isShown()) return nullptr;
    Mesh* own = SkinnedMeshRenderer::shownMesh(camera);
    Mesh* seen = source ? source->shownMesh(camera) : nullptr;
    // Without a matching source the skin's own mesh is shown as it is. The shared mesh is left
    // alone, because writing to it would change the asset itself.
    if (!own || !seen || own == sharedMesh.get() || seen->vertices.size() != own->vertices.size()) return own;
    if (seen->vertices.version == sourceVersion && own->vertices.version == ownVersion) return own;
    own->vertices.write() = seen->vertices.list();
    // The own version is read after the write, so that the copy doesn't count as a new change.
    sourceVersion = seen->vertices.version, ownVersion = own->vertices.version;
    return own;
}

}

DESCRIBE(engine::CompanionMesh, engine::MeshRenderer) {}
DESCRIBE(engine::CompanionSkin, engine::SkinnedMeshRenderer) {}
