/*
 * Keeps a patch of mesh attached to a deforming body, and separately recolours a mesh's material
 * slots. For the patch, `SetDictionary` first pairs its vertices with body vertices; at run time
 * the baker bakes the posed body after each frame, and the chosen patch copies positions and
 * normals through that map. For the colours, `MeshColor` brings the lists of its data into slot
 * order on creation, and its callers then apply a list through copied materials or per-slot
 * blocks.
 */
#include "game/patient/mesh_color.h"

#include "engine/scene/world.h"

#include <algorithm>

using namespace engine;

// --- patches

// Rotates about x, then y, then z.
Vector3 MeshVertexAlign::rotated(Vector3 v, const Vector3& degrees) {
    if (dot(degrees, degrees) < 1e-10f) return v;
    // Turns one coordinate plane. `first` keeps the old `a`, which the second formula still needs.
    // For (1, 0, 0) and 90 degrees about z, x becomes 1*0 - 0*1 = 0 and y becomes 1*1 + 0*0 = 1.
    auto turn = [](float& a, float& b, float angle) {
        if (angle == 0) return;
        float c = std::cos(angle * toRadians), s = std::sin(angle * toRadians), first = a;
        a = first * c - b * s, b = first * s + b * c;
    };
    turn(v.y, v.z, degrees.x);
    // The order z, x rather than x, z keeps the sense of rotation the same as for the other two
    // axes.
    turn(v.z, v.x, degrees.y);
    turn(v.x, v.y, degrees.z);
    return v;
}

void MeshVertexAlign::SetDictionary(const Vector3& rotation, float distance) {
    if (!skinnedMeshRenderer && baker) skinnedMeshRenderer = baker->GetSkinnedMeshRenderer();
    if (!meshFilter) meshFilter = object().get<MeshFilter>();
    originMesh = skinnedMeshRenderer ? skinnedMeshRenderer->sharedMesh : nullptr;
    // Leaves an existing map untouched when a mesh is missing.
    if (!originMesh || !meshFilter || !meshFilter->sharedMesh) return;
    const Mesh& own = *meshFilter->sharedMesh;
    vertexIndexMap.assign(own.vertices.size(), -1);
    for (size_t i = 0; i < vertexIndexMap.size(); ++i) {
        Vector3 at = rotated(own.vertices[i], rotation);
        // Takes the first body vertex closer than `distance`, not the nearest one, so a large
        // distance can pair a vertex with a wrong neighbour. The comparison is strict: a distance
        // of 0 maps nothing. The cost grows with patch vertices times body vertices.
        auto found = std::find_if(originMesh->vertices.begin(), originMesh->vertices.end(),
                                  [&](const Vector3& vertex) { return engine::distance(vertex, at) < distance; });
        if (found != originMesh->vertices.end()) vertexIndexMap[i] = int(found - originMesh->vertices.begin());
    }
}

// Removes the triangles that have an unmapped vertex, because they would become spikes across the body.
void MeshVertexAlign::prepareMesh() {
    // The flag is set before the mesh is looked up, so this work is tried once, even if no mesh is
    // found. The map must be filled before the first `MyUpdate`; later changes to it don't bring
    // removed triangles back.
    if (std::exchange(inited, true)) return;
    if (!meshFilter) meshFilter = object().get<MeshFilter>();
    mesh = meshFilter ? meshFilter->mesh() : nullptr;
    if (!mesh) return;
    mesh->isDynamic = true;
    // A vertex beyond the end of the map counts as unmapped, just like one with -1.
    auto follows = [&](uint32_t vertex) { return vertex < vertexIndexMap.size() && vertexIndexMap[vertex] >= 0; };
    for (int s = 0; s < mesh->submeshCount(); ++s) {
        std::vector<uint32_t> kept, all = mesh->triangles(s);
        for (size_t t = 0; t + 2 < all.size(); t += 3)
            if (follows(all[t]) && follows(all[t + 1]) && follows(all[t + 2]))
                kept.insert(kept.end(), {all[t], all[t + 1], all[t + 2]});
        if (kept.size() != all.size()) mesh->setTriangles(kept, s);
    }
}

void MeshVertexAlign::MyUpdate() {
    prepareMesh();
    if (!mesh || !baker) return;
    constexpr float above = 0.001f; // metres
    auto &positions = mesh->vertices.write(), &directions = mesh->normals.write();
    // A mesh without normals gets room for them here, before they are written by index.
    directions.resize(positions.size());
    const Vector3* mapped = nullptr; // the position for unmapped vertices
    for (size_t i = 0; i < std::min(positions.size(), vertexIndexMap.size()); ++i) {
        size_t from = size_t(vertexIndexMap[i]);
        // The sign is tested first, since -1 turns into a huge `from`. The other tests cover a map
        // made for a body mesh with more vertices than the baked one.
        if (vertexIndexMap[i] < 0 || from >= baker->vertices.size() || from >= baker->normals.size()) continue;
        // Lifts the patch 1 mm along the normal, so that its surface doesn't coincide with the
        // skin.
        positions[i] = baker->vertices[from] + baker->normals[from] * above;
        directions[i] = baker->normals[from];
        mapped = &positions[i];
    }
    // `prepareMesh` has removed the triangles of unmapped vertices, but their positions could
    // still stretch the bounds. They are gathered on the last mapped vertex. The pointer stays
    // valid because `positions` isn't resized.
    for (size_t i = 0; mapped && i < positions.size(); ++i)
        if (i >= vertexIndexMap.size() || vertexIndexMap[i] < 0) positions[i] = *mapped;
    mesh->recalculateBounds();
}

SkinnedMeshRenderer* MeshVertexBaker::GetSkinnedMeshRenderer() {
    return body ? body->get<SkinnedMeshRenderer>() : nullptr;
}

void MeshVertexBaker::onStart() {
    if (!skinnedMeshRenderer) skinnedMeshRenderer = GetSkinnedMeshRenderer();
    bakemesh = make<Mesh>();
    // An illness may have been created before this start; its patch must not be hidden.
    for (auto& align : aligns)
        if (align && (!created || align != chosen())) align->object().setActive(false);
    bakeBody(); // the first call is slow, and would delay the frame in which an illness appears
}

void MeshVertexBaker::bakeBody() {
    if (!skinnedMeshRenderer || !skinnedMeshRenderer->sharedMesh || !bakemesh) return;
    skinnedMeshRenderer->bake(*bakemesh);
    // These copies are what `MyUpdate` reads, so the body has to be baked before a patch is
    // updated.
    vertices = bakemesh->vertices, normals = bakemesh->normals;
}

MeshVertexAlign* MeshVertexBaker::chosen() const {
    return index >= 0 && size_t(index) < aligns.size() ? aligns[size_t(index)].get() : nullptr;
}

int MeshVertexBaker::CreateIllness() {
    if (aligns.empty()) return -1;
    // Has to run before `index` changes, because `Cure` finds the patch to hide through it.
    if (created) Cure(); // hides the previous patch
    index = chance().range(0, int(aligns.size()));
    // The patch isn't shown yet. `onAfterFrame` does that, once the body has been baked.
    created = true;
    texelCounter = chosen() ? chosen()->object().get<Paintable>() : nullptr;
    return index;
}

void MeshVertexBaker::Cure() {
    // `index` and `texelCounter` are kept, so `GetDirty` and `GetDirtyObj` still refer to the last
    // patch after a cure.
    created = false;
    if (chosen()) chosen()->object().setActive(false);
}

int MeshVertexBaker::GetDirty() { return texelCounter ? texelCounter->count(3) : 0; }
SceneObject* MeshVertexBaker::GetDirtyObj() { return chosen() ? &chosen()->object() : nullptr; }

void MeshVertexBaker::onAfterFrame() {
    if (!created || !skinnedMeshRenderer || !skinnedMeshRenderer->sharedMesh || !bakemesh) return;
    // Baking comes before `MyUpdate`; the other way round, the patch would trail the body by one
    // frame.
    bakeBody();
    if (!chosen()) return;
    chosen()->object().setActive(true);
    chosen()->MyUpdate();
}

// --- colours

void MeshColor::onCreate() {
    if (!data) return;
    findSlots();
    for (const ColorList& list : data->colorlists) {
        ColorList& own = colorlists.emplace_back(list);
        // Without a renderer there are no slots to sort by, and the list stays in the order of the
        // data.
        if (indexs.empty()) continue;
        own.colors.clear();
        // Builds the list in slot order: with indexes 0, 1, 0 and the colours red and blue it
        // becomes red, blue, red. An index beyond a short list gives white.
        for (int from : indexs)
            own.colors.push_back(size_t(from) < list.colors.size() ? list.colors[size_t(from)] : Color{1, 1, 1, 1});
    }
}

void MeshColor::findSlots() {
    auto* renderer = object().get<Renderer>();
    if (!renderer) return;
    auto slots = renderer->sharedMaterials();
    // Slots that get no match below use colour 0.
    indexs.assign(slots.size(), 0);
    for (size_t i = 0; i < std::min(data->materials.size(), slots.size()); ++i) {
        auto isIt = [&](const Keep<Material>& slot) {
            return slot && data->materials[i] && slot->name == data->materials[i]->name;
        };
        if (std::any_of(slots.begin(), slots.end(), isIt)) indexs[i] = int(i);
    }
    // The names must be compared before this replacement, since afterwards all slots hold the same
    // material.
    if (!data->unionmaterial) return;
    std::fill(slots.begin(), slots.end(), data->unionmaterial);
    renderer->setSharedMaterials(slots);
}

void MeshColor::UseColorList(const std::vector<Color>& colors) {
    auto* renderer = object().get<Renderer>();
    if (!renderer) return;
    auto slots = renderer->sharedMaterials();
    if (indexs.empty()) indexs.assign(slots.size(), 0);
    for (size_t i = 0; i < std::min({slots.size(), indexs.size(), colors.size()}); ++i) {
        if (!slots[i]) continue;
        std::string name = slots[i]->name;
        // Colours a copy, because other renderers may use the shared material. The old name is put
        // back, so that comparisons by name still work.
        slots[i] = slots[i]->copy();
        slots[i]->name = name;
        slots[i]->setColor("_BaseColor", colors[i]);
    }
    renderer->setSharedMaterials(slots);
}

void MeshColor::UseColorList(const std::vector<Color>& colors, Renderer* target) {
    if (!target) return;
    if (indexs.empty()) indexs.assign(target->sharedMaterials().size(), 0);
    // Writes per-slot overrides and leaves the target's materials as they are, so nothing is
    // copied.
    for (size_t i = 0; i < std::min(indexs.size(), colors.size()); ++i)
        target->writeBlock(int(i)).setColor("_BaseColor", colors[i]);
}

DESCRIBE(MeshVertexAlign, Component) {
    FIELDS(baker, meshFilter, skinnedMeshRenderer, vertexIndexMap, originMesh);
    // The mesh is obtained at run time by `prepareMesh`, so it isn't saved with the component.
    field<&Self::mesh>("mesh").isStored = false;
    METHODS(SetDictionary, MyUpdate);
}
DESCRIBE(MeshVertexBaker, Component) {
    FIELDS(body, skinnedMeshRenderer, aligns);
    METHODS(CreateIllness, Cure, GetDirty, GetDirtyObj, GetSkinnedMeshRenderer);
}
DESCRIBE(ColorList, Record) { field<&Self::colors>("colors"); }
DESCRIBE(MeshColorData, Asset) { FIELDS(unionmaterial, materials, colorlists); }
DESCRIBE(MeshColor, Component) {
    FIELDS(data);
    field<&Self::colorlists>("colorlists").isStored = false;
    field<&Self::indexs>("indexs").isStored = false;
    method<Args<const std::vector<Color>&>::of(&Self::UseColorList)>("UseColorList");
    method<Args<const std::vector<Color>&, Renderer*>::of(&Self::UseColorList)>("UseColorList");
}
