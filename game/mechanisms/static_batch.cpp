/*
 * Joins the meshes found below an object into a single mesh at start and switches the merged
 * children off, so that one renderer draws them all with one material.
 */
#include "game/mechanisms/static_batch.h"

#include "engine/graphics/renderer.h"

using namespace engine;

namespace Hestan {

void StaticBatch::onStart() {
    if (!CombineMaterial) return logInfo("No material specified for mesh combine. Was it left out in the scene?");
    // A renderer that is already here keeps its own material.
    if (!object().get<MeshRenderer>()) object().add<MeshRenderer>().setSharedMaterial(CombineMaterial);
    std::vector<MeshFilter*> filters = object().allInChildren<MeshFilter>();
    std::vector<Mesh::Part> parts;
    Matrix toHere = object().inverseMatrix();
    // Skips the first filter, which is normally on this object; otherwise that child remains a separate mesh.
    for (size_t i = 1; i < filters.size(); ++i) {
        SceneObject& part = filters[i]->object();
        // The product takes a vertex from the part's local space through world space into this
        // object's, so the part stays where it was.
        if (filters[i]->sharedMesh) parts.push_back({filters[i]->sharedMesh, -1, toHere * part.matrix()});
        part.setActive(false);
    }
    auto merged = make<Mesh>();
    merged->combine(parts);
    object().getOrAdd<MeshFilter>().setMesh(merged);
    object().setActive(true);
}

}

DESCRIBE(Hestan::StaticBatch, Component) { field<&Self::CombineMaterial>("CombineMaterial"); }
