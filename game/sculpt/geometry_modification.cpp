/*
 * Edits whole meshes: turns triangles round, snaps nearby vertices onto each other and merges
 * child objects into their parent's mesh. The first two return new lists. The merge changes the
 * scene, so its checks come before it replaces the mesh and destroys the children.
 */
#include "game/sculpt/geometry.h"
#include "game/sculpt/plastrel_model.h"

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

static void tell(const std::string& message, DebugType type) { Plastrel_Debug::Debug(nullptr, message, type); }

// Reverses the order of the triangles as well as their winding: 0 1 2, 3 4 5 becomes 5 4 3, 2 1 0.
Indices GeometryModification::FlipMesh(const Indices& tris) { return {tris.rbegin(), tris.rend()}; }

Vertices GeometryModification::TryCloseSeams(const Vertices& vertices, float lookingDistance, bool viaThread) {
    if (vertices.size() > 7500 && !viaThread) {
        tell(
            "The input vertice count is higher than maximum recommended (7k). The 'TryCloseSeams' method will be terminated",
            DebugType::Information);
        return vertices;
    }
    Vertices result = vertices;
    for (Vector3& own : result)
        for (const Vector3& other : vertices) {
            // Measures from where the vertex is now to the unmoved input, so the last match wins:
            // points at 0 and 1 with a distance of 1.5 both end at 1. The lower bound skips the
            // vertex itself and its copies.
            Vector3 apart = own - other;
            float square = dot(apart, apart);
            if (square >= 9.99999944e-11f && std::sqrt(square) < lookingDistance) own = other;
        }
    return result;
}

bool GeometryModification::CombineChildren(Object* component, Plastrel_Model* model) {
    auto fail = [](const char* why) {
        tell(why, DebugType::Error);
        return false;
    };
    auto* entry = dynamic_cast<MeshFilter*>(component);
    if (!entry || !entry->sharedMesh) return fail("The object doesn't contain mesh component or shared mesh is empty");
    SceneObject& object = entry->object();
    if (object.childCount() == 0) return fail("The object doesn't contain any children to combine");
    std::vector<MeshFilter*> filters = object.allInChildren<MeshFilter>();
    Matrix toOwn = glm::inverse(object.matrix());
    std::vector<Mesh::Part> parts; // collected completely before any child is destroyed
    for (MeshFilter* filter : filters) {
        if (!filter->sharedMesh)
            return fail("One of the children has 'null' mesh in mesh component. Attach method has been terminated");
        // Leads from the child's space through world space into the object's own.
        parts.push_back({filter->sharedMesh, -1, toOwn * filter->object().matrix()});
    }
    auto merged = make<Mesh>();
    merged->combine(parts);
    merged->name = entry->sharedMesh->name;
    entry->sharedMesh = merged;
    std::vector<Ref<SceneObject>> merging;
    for (MeshFilter* filter : filters)
        if (filter != entry) merging.push_back(filter->object());
    // A nested child may already have gone with its parent, so each reference is checked.
    for (auto& child : merging)
        if (child) child->destroyNow();
    if (model) model->RegisterModel(true);
    return true;
}
