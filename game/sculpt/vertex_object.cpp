/*
 * Places marker objects on randomly chosen vertices of a face, keeps them on the moving skin and
 * carries a changed shape over to the face mesh. SetDictionary builds the index map that
 * UpdateVertices needs, and UpdateVertices does nothing until CreatObjects has set the created
 * flag. LateUpdate then follows the skin through a baked mesh.
 */
#include "game/sculpt/vertex_object.h"

#include "engine/scene/lists.h"
#include "game/sculpt/plastrel_model.h"

using namespace engine;

// Finds the renderer once and keeps it. The result is null while it has no mesh, so callers test
// this before they use skinnedRenderer directly.
SkinnedMeshRenderer* VertexObject::renderer() {
    if (!skinnedRenderer && face) skinnedRenderer = face->get<SkinnedMeshRenderer>();
    return skinnedRenderer && skinnedRenderer->sharedMesh ? skinnedRenderer.get() : nullptr;
}

void VertexObject::SetDictionary() {
    if (!renderer() || !originMesh) return;
    const Vertices &own = skinnedRenderer->sharedMesh->vertices, &origin = originMesh->vertices;
    // Maps each own vertex to the first origin vertex within 0.001, or to -1. Own vertices that
    // share a place get the same source and so move together.
    vertexIndexMap.assign(own.size(), -1);
    for (size_t i = 0; i < own.size(); ++i) {
        auto match =
            std::find_if(origin.begin(), origin.end(), [&](const Vector3& v) { return distance(v, own[i]) < 0.001f; });
        if (match != origin.end()) vertexIndexMap[i] = int(match - origin.begin());
    }
}

void VertexObject::UpdateVertices(const Vertices& vertices) {
    if (!created || !renderer()) return;
    // A reference to the renderer's own slot, so assigning the copy below also makes the renderer
    // show it.
    Keep<Mesh>& mesh = skinnedRenderer->sharedMesh;
    // Other characters with this face keep their shape. A face that is sculpted itself already has its own mesh.
    if (mesh != ownMesh && !skinnedRenderer->object().get<Plastrel_Model>()) mesh = ownMesh = mesh->copy();
    Vertices& own = mesh->vertices.write();
    // Vertices without a match or with a source outside the list keep their position.
    for (size_t i = 0; i < std::min(own.size(), vertexIndexMap.size()); ++i)
        if (int from = vertexIndexMap[i]; from >= 0 && size_t(from) < vertices.size()) own[i] = vertices[size_t(from)];
}

std::optional<std::vector<Ref<SceneObject>>> VertexObject::CreatObjects() {
    if (created && !vertexObjects.empty()) return vertexObjects;
    if (created || !renderer() || !vertexObject) return std::nullopt;
    const Vertices& vertices = skinnedRenderer->sharedMesh->vertices;
    Indices places; // valid vertices, without duplicates
    for (int id : vertexIDs)
        if (id >= 0 && size_t(id) < vertices.size()) addOnce(places, id);
    // With a range of 2 to 5 and only 3 valid places, the count is 2 or 3.
    int most = std::min(int(numrange.y), int(places.size())), least = std::min(int(numrange.x), most);
    int count = chance().range(least, most + 1);
    for (int i = 0; i < count; ++i) {
        // Draws from the places not yet used, so no vertex gets two markers.
        std::swap(places[size_t(i)], places[size_t(chance().range(i, int(places.size())))]);
        int id = places[size_t(i)];
        SceneObject& marker = vertexObject->instantiate(world());
        marker.setName(format("Vertex_{0}", id));
        marker.setPosition(face->toWorld(vertices[size_t(id)]));
        marker.setRotation(noRotation);
        marker.setLocalScale(Vector3(chance().range(sizerange.x, sizerange.y)));
        vertexObjects.push_back(marker);
        // Both lists grow together: the marker at index i sits on the vertex at index i.
        usedvertexIDS.push_back(id);
    }
    created = true;
    return vertexObjects;
}

void VertexObject::CureIndexObj(int index) {
    // The slot is emptied, not erased, so that later markers keep their index.
    if (index >= 0 && size_t(index) < vertexObjects.size()) vertexObjects[size_t(index)] = nullptr;
}

void VertexObject::LateUpdate() {
    if (!created || vertexObjects.empty() || !renderer()) return;
    bool hasAny = false;
    for (size_t i = 0; i < vertexObjects.size(); ++i) {
        if (!vertexObjects[i]) continue;
        // Bakes at most once per update, and only if a marker is left to place.
        if (!hasAny) {
            if (!bakemesh) bakemesh = make<Mesh>();
            skinnedRenderer->bake(*bakemesh, true);
        }
        hasAny = true;
        size_t id = size_t(usedvertexIDS[i]);
        if (id >= bakemesh->vertices.size()) continue;
        vertexObjects[i]->setPosition(face->toWorld(bakemesh->vertices[id]));
        if (id < bakemesh->normals.size()) vertexObjects[i]->setForward(face->directionToWorld(bakemesh->normals[id]));
    }
    // Once no marker is left, the lists are emptied and later updates return at the first check.
    if (hasAny) return;
    create = false;
    vertexObjects.clear();
    usedvertexIDS.clear();
}

DESCRIBE(VertexObject, Component) {
    FIELDS(face, ragdollMuscles, vertexIDs, vertexObject, create, sizerange, numrange, deathsize, vertexIndexMap,
           originMesh, created);
    METHODS(SetDictionary, CreatObjects, CureIndexObj, LateUpdate);
}
