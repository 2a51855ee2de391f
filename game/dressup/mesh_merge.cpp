/*
 * Joins the vertices, bones, blend shapes and cloth of several items into one target mesh.
 * CombineMeshes first counts, then joins the vertex lists, and then goes through the items again
 * in the same order. In that second pass a running vertex offset shifts triangle corners and blend
 * shape deltas, while TranslateBoneIndex turns an item's bone numbers into merged ones.
 * bonesCollection holds positions in the target's bind poses, so the two are only valid together.
 * Cloth comes last because it reads the joined vertices.
 */
#include "game/dressup/dress_utils.h"
#include "game/dressup/skinned_mesh_combiner.h"

using namespace engine;

// Merges skinned meshes: the vertex lists are joined; bones and blend shapes are matched by name.
namespace Vestiary {

// A negative `index` means that the entry has several bones, kept in `indices`. A number out of
// range throws in both forms.
int BoneIndexEntry::Item(int i) const {
    if (index < 0) return indices.at(size_t(i));
    if (i != 0) throw Error("there is only one bone, no index {0}", i);
    return index;
}

void BoneIndexEntry::AddIndex(int idx) {
    // The second index moves the single one into the list: an entry with index 7 that gets 12 ends
    // with index -1 and indices {7, 12}.
    if (index >= 0) indices = {std::exchange(index, -1)};
    indices.push_back(idx);
}

Keep<DressMeshData> SkinnedMeshCombiner::ShallowInstanceMesh(DressMeshData& source) {
    auto copy = make<DressMeshData>(source);
    copy->clothSkinning.resize(source.clothSkinningSerialized.size());
    // Reads the source's list, so clearing the copy's serialized list afterwards loses nothing.
    for (size_t i = 0; i < copy->clothSkinning.size(); ++i)
        DressUtils::ConvertData(source.clothSkinningSerialized[i], copy->clothSkinning[i]);
    copy->clothSkinningSerialized.clear();
    copy->bones.clear();
    copy->rootBone = nullptr;
    copy->rootBoneName = "Bip001";
    return copy;
}

// --- bones: merged if both their names and their bind poses are equal

static bool CompareSkinningMatrices(const Matrix& a, const Matrix& b) {
    // The last row is left out because it is 0, 0, 0, 1 in an affine matrix. The tolerance keeps
    // rounding noise from splitting one bone into two.
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 3; ++row)
            if (std::abs(a[column][row] - b[column][row]) > 0.0001f) return false;
    return true;
}

// Returns the merged index of an item's bone and adds the bone if needed. If hash 5 is at index 0
// and comes again with another pose while the target has 8 bones, its entry becomes {0, 8} and 8
// is returned.
int SkinnedMeshCombiner::TranslateBoneIndex(int hash, const Matrix& pose, DressMeshData& target) {
    int next = int(target.bindPoses.size());
    auto [entry, isNew] = bonesCollection.try_emplace(hash, BoneIndexEntry{next, {}});
    if (!isNew) {
        for (int i = 0; i < entry->second.Count(); ++i)
            if (CompareSkinningMatrices(target.bindPoses[size_t(entry->second.Item(i))], pose))
                return entry->second.Item(i);
        entry->second.AddIndex(next);
    }
    // Both lists must grow together, since one index is used for both and `next` was taken from
    // the size before this push.
    target.bindPoses.push_back(pose);
    target.boneNameHashes.push_back(hash);
    return next;
}

// --- blend shapes

namespace {
// What must be known about a merged shape before its frames can be made. `index` is its place in
// the list that empty() returns.
struct BlendShapeVertexData {
    bool hasNormals = false, hasTangents = false;
    std::vector<float> frameWeights;
    size_t index = 0;
};
// Plans the merged blend shapes: the constructor collects them by name, empty() makes the target
// shapes and copy() fills in the deltas of one item.
struct Shapes {
    std::map<std::string, BlendShapeVertexData> byName;
    std::vector<std::string> order; // names in the order of their appearance

    Shapes(const std::vector<CombineInstance>& sources, const BlendShapeSettings& settings) {
        if (settings.ignoreBlendShapes) return;
        for (auto& source : sources)
            for (auto& shape : source.meshData->blendShapes) {
                auto known = settings.blendShapes.find(shape.shapeName);
                // A baked shape gets no entry, which is how copy() knows to pass over it.
                if (known != settings.blendShapes.end() && known->second.isBaked) continue;
                auto [entry, isNew] = byName.try_emplace(shape.shapeName);
                if (isNew) entry->second.index = order.size(), order.push_back(shape.shapeName);
                BlendShapeVertexData& data = entry->second;
                if (!shape.frames.empty()) {
                    // One item with normals or tangents is enough for the merged shape to have
                    // them. Only the first frame is asked.
                    data.hasNormals |= shape.frames[0].HasNormals();
                    data.hasTangents |= shape.frames[0].HasTangents();
                }
                // The weights come from the item with the most frames, the earlier one on a tie.
                // With 1, 3 and 3 frames, the second item's weights are kept.
                if (data.frameWeights.size() >= shape.frames.size()) continue;
                data.frameWeights.clear();
                for (auto& frame : shape.frames) data.frameWeights.push_back(frame.frameWeight);
            }
    }

    std::vector<DressBlendShape> empty(int vertexCount) const {
        std::vector<DressBlendShape> made;
        // Follows `order` and not the sorted map, so that each shape lands at its `index`.
        for (auto& name : order) {
            auto& data = byName.at(name);
            DressBlendShape& shape = made.emplace_back();
            shape.shapeName = name;
            for (float weight : data.frameWeights)
                shape.frames.emplace_back(vertexCount, data.hasNormals, data.hasTangents).frameWeight = weight;
        }
        return made;
    }

    void copy(const DressMeshData& from, const BlendShapeSettings& settings, std::vector<DressBlendShape>& to,
              size_t first) const {
        auto copyDeltas = [&](const std::vector<Vector3>& deltas, std::vector<Vector3>& all) {
            // An empty target list means that the merged frame lacks this kind of delta. The count
            // is limited to the item's vertices, or the deltas would run into the next item's
            // range.
            if (!all.empty())
                std::copy_n(deltas.begin(), std::min(deltas.size(), from.vertices.size()),
                            all.begin() + ptrdiff_t(first));
        };
        for (auto& shape : from.blendShapes) {
            if (!settings.loadAllBlendShapes && !settings.blendShapes.contains(shape.shapeName)) continue;
            auto known = byName.find(shape.shapeName);
            if (known == byName.end()) continue; // baked into the mesh
            DressBlendShape& target = to[known->second.index];
            if (target.frames.size() != shape.frames.size())
                return logError("SkinnedMeshCombiner: mesh blendShape frame counts don't match!");
            for (size_t f = 0; f < shape.frames.size(); ++f) {
                copyDeltas(shape.frames[f].deltaVertices, target.frames[f].deltaVertices);
                copyDeltas(shape.frames[f].deltaNormals, target.frames[f].deltaNormals);
                copyDeltas(shape.frames[f].deltaTangents, target.frames[f].deltaTangents);
            }
        }
    }
};

// --- cloth: one coefficient for each distinct vertex position

std::vector<ClothSkinningCoefficient> clothOf(const DressMeshData& whole, const std::vector<CombineInstance>& sources) {
    // `count` becomes the number of distinct positions in the whole mesh, and `positions` maps
    // each vertex to one of them.
    size_t count = 0, first = 0;
    auto positions = distinctPositions(whole.vertices, count);
    std::vector<ClothSkinningCoefficient> coefficients(count);
    for (auto& source : sources) {
        const DressMeshData& from = *source.meshData;
        if (!from.clothSkinningSerialized.empty()) {
            size_t own = 0, seen = 0;
            auto ownPositions = distinctPositions(from.vertices, own);
            // A coefficient is taken only when a vertex has the next unseen position number. With
            // ownPositions 0, 0, 1, vertices 0 and 2 take coefficients 0 and 1. If two items share
            // a position, the later one sets it.
            for (size_t v = 0; v < ownPositions.size() && seen < from.clothSkinningSerialized.size(); ++v)
                if (ownPositions[v] == seen)
                    DressUtils::ConvertData(from.clothSkinningSerialized[seen++], coefficients[positions[first + v]]);
        }
        // Items without cloth count too, or the vertices of later items would be looked up in the
        // wrong place.
        first += from.vertices.size();
    }
    return coefficients;
}
}

static std::vector<DressTransform> merged(const std::vector<DressTransform>& a, const std::vector<DressTransform>& b) {
    std::vector<DressTransform> all;
    all.reserve(a.size() + b.size());
    // Both lists must be sorted by this comparer. An entry found in both is kept once, and the
    // result is sorted again, ready for the next item.
    std::set_union(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(all), DressTransformComparer());
    return all;
}

// Joins a list of all items. If only some items have it, the others get `fallback` for each vertex.
template <class T, class Get> static void append(std::vector<T>& to, const std::vector<CombineInstance>& sources,
                                                 size_t count, const T& fallback, Get&& get,
                                                 bool mustBeComplete = false) {
    to.clear();
    // If no item has the data, the list stays empty and isn't filled with fallbacks.
    if (std::none_of(sources.begin(), sources.end(), [&](auto& source) { return !get(source).empty(); })) return;
    to.reserve(count);
    for (auto& source : sources) {
        const std::vector<T>& from = get(source);
        size_t own = source.meshData->vertices.size();
        // With mustBeComplete a short list is dropped whole: 90 entries for 100 vertices give 100
        // fallbacks.
        if (from.empty() || (mustBeComplete && from.size() < own)) to.insert(to.end(), own, fallback);
        else to.insert(to.end(), from.begin(), from.begin() + ptrdiff_t(std::min(own, from.size())));
    }
    to.resize(count, fallback);
}

// The target must not be one of the sources, because its lists are cleared before the items are
// read.
void SkinnedMeshCombiner::CombineMeshes(DressMeshData& target, const std::vector<CombineInstance>& sources,
                                        const BlendShapeSettings& settings) {
    size_t count = 0, weights = 0;
    std::vector<size_t> indexCounts; // number of indices in each submesh
    bool hasCloth = false;
    for (auto& source : sources) {
        const DressMeshData& mesh = *source.meshData;
        count += mesh.vertices.size(), weights += mesh.ManagedBoneWeights.size();
        hasCloth |= !mesh.clothSkinningSerialized.empty();
        // A part with a negative or no target is dropped, though its vertices are still joined.
        // Targets {0, -1, 2} with 30, 12 and 6 indices give indexCounts {30, 0, 6}, so submesh 1
        // exists but is empty.
        for (size_t part = 0; part < std::min(mesh.submeshes.size(), source.targetSubmeshIndices.size()); ++part) {
            int to = source.targetSubmeshIndices[part];
            if (to < 0) continue;
            if (size_t(to) >= indexCounts.size()) indexCounts.resize(size_t(to) + 1);
            indexCounts[size_t(to)] += mesh.submeshes[part].triangles.size();
        }
    }

    append(
        target.vertices, sources, count, Vector3(0), [](auto& s) -> auto& { return s.meshData->vertices; });
    append(
        target.normals, sources, count, Vector3(0), [](auto& s) -> auto& { return s.meshData->normals; });
    append(
        target.tangents, sources, count, Vector4(0), [](auto& s) -> auto& { return s.meshData->tangents; });
    // Colours set on the CombineInstance win over those of its mesh.
    append(
        target.colors32, sources, count, Color{1, 1, 1, 1},
        [](auto& s) -> auto& { return s.colors32.empty() ? s.meshData->colors32 : s.colors32; });
    append(
        target.uv, sources, count, Vector2(0), [](auto& s) -> auto& { return s.meshData->uv; }, true);
    append(
        target.uv2, sources, count, Vector2(0), [](auto& s) -> auto& { return s.meshData->uv2; }, true);
    append(
        target.uv3, sources, count, Vector2(0), [](auto& s) -> auto& { return s.meshData->uv3; }, true);
    append(
        target.uv4, sources, count, Vector2(0), [](auto& s) -> auto& { return s.meshData->uv4; }, true);

    Shapes shapes(sources, settings);
    if (!settings.ignoreBlendShapes) target.blendShapes = shapes.empty(int(count));
    target.submeshes.assign(indexCounts.size(), {});
    for (size_t i = 0; i < indexCounts.size(); ++i) target.submeshes[i].triangles.reserve(indexCounts[i]);
    target.ManagedBoneWeights.clear(), target.ManagedBonesPerVertex.clear();
    target.ManagedBoneWeights.reserve(weights), target.ManagedBonesPerVertex.reserve(count);
    target.bindPoses.clear(), target.boneNameHashes.clear(), target.dressBones.clear();
    // Old entries would point at bind poses that were just cleared.
    bonesCollection.clear();

    size_t first = 0;
    std::vector<int> mergedBones; // for each bone of the item, its index in the merged mesh
    for (auto& source : sources) {
        const DressMeshData& mesh = *source.meshData;
        mergedBones.clear();
        // Must run before the weights are copied, as they are translated through mergedBones. With
        // fewer bind poses than hashes, at() throws.
        for (size_t k = 0; k < mesh.boneNameHashes.size(); ++k)
            mergedBones.push_back(TranslateBoneIndex(mesh.boneNameHashes[k], mesh.bindPoses.at(k), target));
        target.ManagedBonesPerVertex.insert(target.ManagedBonesPerVertex.end(), mesh.ManagedBonesPerVertex.begin(),
                                            mesh.ManagedBonesPerVertex.end());
        // If the item's bone 1 became bone 5, a weight on 1 now names 5. The number of weights for
        // each vertex stays the same, so that list is copied as it is.
        for (const BoneWeight& weight : mesh.ManagedBoneWeights)
            target.ManagedBoneWeights.push_back({mergedBones.at(size_t(weight.bone)), weight.weight});
        if (!settings.ignoreBlendShapes) shapes.copy(mesh, settings, target.blendShapes, first);
        // The mesh has one pair of cloth values, and the last item with cloth sets it.
        if (!mesh.clothSkinningSerialized.empty())
            target.clothDamping = mesh.clothDamping, target.clothGravity = mesh.clothGravity;
        for (size_t part = 0; part < std::min(mesh.submeshes.size(), source.targetSubmeshIndices.size()); ++part) {
            if (source.targetSubmeshIndices[part] < 0) continue;
            auto& to = target.submeshes[size_t(source.targetSubmeshIndices[part])].triangles;
            // Corners count from the item's own first vertex: after 100 joined vertices, corner 3
            // becomes 103.
            for (uint32_t corner : mesh.submeshes[part].triangles) to.push_back(corner + uint32_t(first));
        }
        target.dressBones = merged(target.dressBones, mesh.dressBones);
        // The first hash that isn't zero stays, even one the target had before the call.
        if (!target.rootBoneHash) target.rootBoneHash = mesh.rootBoneHash;
        first += mesh.vertices.size();
    }
    target.vertexCount = int(count);
    target.subMeshCount = int(target.submeshes.size());
    target.dressBoneCount = int(target.dressBones.size());
    target.clothSkinning = hasCloth ? clothOf(target, sources) : std::vector<ClothSkinningCoefficient>();
}

}
