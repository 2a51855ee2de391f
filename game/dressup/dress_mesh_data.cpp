/*
 * Turns a skinned mesh into plain lists and builds a new mesh from them for an avatar's skeleton.
 * RetrieveDataFromMesh copies the vertex data, and for a renderer it goes on to UpdateBones, which
 * records the bones by the hashes of their names. ApplyDataToMesh later adds those bones to the
 * skeleton, fills a fresh mesh and connects it to the renderer. Cloth settings are read by a
 * separate call. Bone weights refer to bones by index, so bindPoses, bones and boneNameHashes must
 * keep the same order.
 */
#include "game/dressup/dress_mesh_data.h"

#include "engine/graphics/skin_point.h"
#include "game/dressup/dress_utils.h"

#include <unordered_set>

using namespace engine;

namespace Vestiary {

// Normals and tangents that the frame lacks get empty lists instead of zeros, because HasNormals
// and HasTangents only test for emptiness.
DressBlendFrame::DressBlendFrame(int vertexCount, bool hasNormals, bool hasTangents)
    : deltaVertices(size_t(vertexCount), Vector3(0)), deltaNormals(hasNormals ? size_t(vertexCount) : 0, Vector3(0)),
      deltaTangents(hasTangents ? size_t(vertexCount) : 0, Vector3(0)) {}
// An empty list counts as zero too. Squared lengths are compared: (0.005, 0, 0) gives 0.000025 and
// passes, while (0.02, 0, 0) gives 0.0004 and doesn't.
bool DressBlendFrame::isAllZero(const std::vector<Vector3>& array) {
    return std::all_of(array.begin(), array.end(), [](const Vector3& v) { return lengthSquared(v) <= 1e-4f; });
}

// Reads only the mesh, not the bones, so UpdateBones must follow before the data can be worn by
// name. A renderer without a mesh leaves the lists empty and throws nothing.
DressMeshData::DressMeshData(SkinnedMeshRenderer& renderer) {
    if (renderer.sharedMesh) RetrieveDataFromMesh(*renderer.sharedMesh);
}

// --- from a mesh

void DressMeshData::RetrieveDataFromMesh(SkinnedMeshRenderer& renderer) {
    if (!renderer.sharedMesh) throw Error("{0} has no mesh", renderer.object().name());
    RetrieveDataFromMesh(*renderer.sharedMesh);
    // Comes last and may still throw; the vertex lists have been replaced by then.
    UpdateBones(renderer.rootBone, renderer.bones);
}

// Replaces the mesh lists but leaves dressBones, boneNameHashes and the root untouched. After a
// different mesh, UpdateBones has to run again, or validationError may find that the numbers of
// bones and bind poses differ.
void DressMeshData::RetrieveDataFromMesh(Mesh& mesh) {
    bindPoses = mesh.bindPoses;
    ManagedBonesPerVertex = mesh.bonesPerVertex;
    ManagedBoneWeights = mesh.boneWeights;
    vertices = mesh.vertices, normals = mesh.normals, tangents = mesh.tangents, colors32 = mesh.colors;
    vertexCount = int(vertices.size());
    for (size_t i = 0; i < 4; ++i) *uvs()[i] = mesh.uv[i];
    subMeshCount = mesh.submeshCount();
    submeshes.clear();
    for (int i = 0; i < subMeshCount; ++i) submeshes.push_back({mesh.triangles(i)});
    blendShapes.clear();
    for (const BlendShape& shape : mesh.blendShapes) {
        DressBlendShape& own = blendShapes.emplace_back();
        own.shapeName = shape.name;
        for (const BlendShapeFrame& frame : shape.frames) {
            DressBlendFrame& made = own.frames.emplace_back();
            made.frameWeight = frame.weight;
            made.deltaVertices = frame.positions;
            // Negligible deltas are dropped here, which saves a vector per vertex. Position deltas
            // are kept even if they are zero.
            if (!DressBlendFrame::isAllZero(frame.normals)) made.deltaNormals = frame.normals;
            if (!DressBlendFrame::isAllZero(frame.tangents)) made.deltaTangents = frame.tangents;
        }
    }
}

void DressMeshData::RetrieveDataFromCloth(Cloth& cloth) {
    clothSkinning = cloth.measured();
    clothDamping = cloth.damping, clothGravity = cloth.gravity;
    // Both forms have the same length, and entry i of one is the converted entry i of the other.
    clothSkinningSerialized.resize(clothSkinning.size());
    for (size_t i = 0; i < clothSkinning.size(); ++i)
        DressUtils::ConvertData(clothSkinning[i], clothSkinningSerialized[i]);
}

// Searches the parents first, because the rest of the tree may contain another figure with such a root.
SceneObject* DressMeshData::findRoot(SceneObject* from) const {
    for (SceneObject* at = from; at; at = at->parent())
        if (at->name() == rootBoneName) return at;
    SceneObject& top = from->root();
    return top.name() == rootBoneName ? &top : top.descendant(rootBoneName);
}

// The given start is only where the search for the root begins; the root itself is the object
// called rootBoneName. Rebuilds dressBones, the parents between each bone and the root included,
// and boneNameHashes.
void DressMeshData::UpdateBones(SceneObject* start, const std::vector<Ref<SceneObject>>& given) {
    // Without a start, the first bone that exists takes its place.
    for (size_t i = 0; !start && i < given.size(); ++i) start = given[i];
    if (!start) throw Error("a mesh without bones can't be worn");
    SceneObject* root = findRoot(start);
    if (!root) throw Error("there is no {0} above or beside {1}", rootBoneName, start->name());
    rootBoneName = root->name();
    // ApplyDataToMesh looks up the root by this hash when the original object is gone.
    rootBoneHash = DressUtils::StringToHash(rootBoneName);

    // Lets bones share their parents. With root > arm > hand > finger, the hand records hand and
    // arm; the finger then stops at the hand and adds only itself.
    std::unordered_set<const SceneObject*> recorded;
    dressBones.clear();
    for (const Ref<SceneObject>& bone : given) {
        if (!bone) continue;
        std::vector<SceneObject*> path;
        SceneObject* at = bone;
        // The root is not put on the path, so it gets no entry in dressBones.
        while (at && at != root && at->name() != rootBoneName && !recorded.contains(at)) {
            path.push_back(at);
            at = at->parent();
        }
        // The climb went past the top of the tree without meeting the root. Nothing of this path
        // is recorded, but the bone keeps its place in boneNameHashes below.
        if (!at) {
            logError("{0} is left out, because it is not below {1}", bone->name(), rootBoneName);
            continue;
        }
        // Each link has a parent here, because the climb ended at an existing object above the
        // last one.
        for (SceneObject* link : path) {
            recorded.insert(link);
            dressBones.emplace_back(*link, DressUtils::StringToHash(link->name()),
                                    DressUtils::StringToHash(link->parent()->name()));
        }
    }
    // Sorting brings equal hashes together, which std::unique needs as it compares only
    // neighbours. Because the sort is stable, the bone recorded first survives among those with
    // the same name.
    std::stable_sort(dressBones.begin(), dressBones.end(), DressTransformComparer());
    auto isDuplicate = [](const DressTransform& a, const DressTransform& b) { return a.hash == b.hash; };
    dressBones.erase(std::unique(dressBones.begin(), dressBones.end(), isDuplicate), dressBones.end());
    dressBoneCount = int(dressBones.size());
    // A missing bone is replaced by the root's hash, not skipped; otherwise the later bones would
    // shift and the weights would point to the wrong ones.
    boneNameHashes.clear();
    for (const Ref<SceneObject>& bone : given)
        boneNameHashes.push_back(bone ? DressUtils::StringToHash(bone->name()) : rootBoneHash);
    rootBone = root;
    bones = given;
}

// Two bind poses give eight vectors, the first matrix's columns in front.
std::vector<Vector4> DressMeshData::poseColumns() const {
    std::vector<Vector4> columns;
    for (const Matrix& pose : bindPoses) columns.insert(columns.end(), {pose[0], pose[1], pose[2], pose[3]});
    return columns;
}

void DressMeshData::setPoseColumns(const std::vector<Vector4>& columns) {
    bindPoses.clear();
    // An incomplete matrix at the end is ignored: ten columns give two matrices, and the last two
    // columns are dropped.
    for (size_t i = 0; i + 3 < columns.size(); i += 4)
        bindPoses.emplace_back(columns[i], columns[i + 1], columns[i + 2], columns[i + 3]);
}

// Reports the first problem found. ApplyDataToMesh doesn't call this, so it is up to the caller to
// check.
std::string DressMeshData::validationError() const {
    size_t count = vertices.size();
    if (!count) return "it has no vertices";
    // An empty list means that the mesh lacks this attribute, which is allowed.
    auto fits = [&](size_t size) { return size == 0 || size == count; };
    if (!fits(normals.size()) || !fits(tangents.size()) || !fits(colors32.size()))
        return "its vertex lists differ in length";
    if (ManagedBonesPerVertex.size() != count) return "the number of bones is missing for some vertices";
    // The weights lie in one list, so the counts must add up to its length: counts of 2, 1 and 4
    // need seven weights.
    size_t weights = 0;
    for (uint8_t number : ManagedBonesPerVertex) weights += number;
    if (weights != ManagedBoneWeights.size()) return "the number of its bone weights doesn't match its vertices";
    if (boneNameHashes.size() != bindPoses.size()) return "its numbers of bones and bind poses differ";
    for (const BoneWeight& weight : ManagedBoneWeights)
        if (weight.bone < 0 || size_t(weight.bone) >= bindPoses.size())
            return "it refers to a bone that it doesn't have";
    // The count is stored apart from the list, so the two can disagree in loaded data.
    if (submeshes.size() != size_t(subMeshCount)) return "the number of its submeshes is wrong";
    for (const SubMeshTriangles& part : submeshes)
        for (uint32_t index : part.triangles)
            if (index >= count) return "a triangle refers to a vertex that doesn't exist";
    return "";
}

// --- onto an avatar

std::vector<uint32_t> DressMeshData::GetSubmeshBuffer(int size, int) const {
    return std::vector<uint32_t>(size_t(std::max(size, 0)));
}

void DressMeshData::setBoneWeights(Mesh& mesh) const {
    // The caller skips this for a mesh that has neither list, so the message means that just one
    // of them is missing.
    if (ManagedBonesPerVertex.empty() || ManagedBoneWeights.empty())
        return logError("Error! Boneweights and BonesPerVertex is invalid. The slot must be regenerated.");
    mesh.bonesPerVertex = ManagedBonesPerVertex;
    mesh.boneWeights = ManagedBoneWeights;
}

// Bounds of the skinned vertices, enlarged because the bones move. If they are smaller than a centimetre, the mesh's
// own bounds are enlarged by a factor that depends on the renderer's name.
Bounds DressMeshData::boundsFor(const Mesh& mesh, const std::string& renderer) const {
    // Inverted limits, so that the first included vertex sets both. If they are still inverted
    // after the loop, no vertex was included.
    Vector3 least(std::numeric_limits<float>::max()), most = -least;
    size_t next = 0;
    // `next` runs on through the weights from vertex to vertex. The inner loop must therefore pass
    // over a vertex's weights to the end, even after one has been large enough. Vertices without
    // weights are included as well.
    for (size_t v = 0; v < vertices.size(); ++v) {
        size_t count = v < mesh.bonesPerVertex.size() ? mesh.bonesPerVertex[v] : 0;
        bool isIncluded = count == 0;
        for (size_t end = std::min(next + count, mesh.boneWeights.size()); next < end; ++next)
            isIncluded |= mesh.boneWeights[next].weight > 0.001f;
        if (isIncluded) least = glm::min(least, vertices[v]), most = glm::max(most, vertices[v]);
    }
    Bounds whole = least.x <= most.x ? Bounds::between(least, most) : Bounds();
    if (length(whole.extents * 2.0f) > 0.01f) return {whole.center, whole.extents * 1.3f};
    Bounds plain = mesh.bounds;
    std::string name = lowered(renderer);
    static constexpr std::pair<const char*, float> factors[] = {{"face", 1.2f},   {"head", 1.2f},  {"hand", 1.3f},
                                                                {"finger", 1.3f}, {"foot", 1.4f},  {"shoe", 1.4f},
                                                                {"hair", 1.8f},   {"cloth", 1.7f}, {"dress", 1.7f}};
    float largest = std::max({plain.extents.x, plain.extents.y, plain.extents.z});
    // Used when no part name matches: a largest extent of 0.05 gives 1.2, 0.5 gives 1.5, and 2
    // gives 1.8.
    float factor = largest < 0.1f ? 1.2f : largest <= 1 ? 1.5f : 1.8f;
    // The first match wins, so the order of the table matters: "Headdress" contains both "head"
    // and "dress" and gets 1.2.
    for (auto& [part, partFactor] : factors)
        if (name.find(part) != name.npos) {
            factor = partFactor;
            break;
        }
    return {plain.center, plain.extents * factor};
}

void DressMeshData::ApplyDataToMesh(SkinnedMeshRenderer* renderer, DressSkeleton& skeleton) {
    if (!renderer) return logError("Renderer is null!");
    // Bones are sorted by hash, so a child may come before its parent. That is why the hierarchy
    // is handled only after this loop.
    for (int i = 0; i < std::min(dressBoneCount, int(dressBones.size())); ++i)
        skeleton.EnsureBone(dressBones[size_t(i)]);
    skeleton.EnsureBoneHierarchy();

    // A new mesh, so that the one the renderer shows now isn't altered for others that share it.
    auto mesh = make<Mesh>();
    if (renderer->sharedMesh) mesh->name = renderer->sharedMesh->name;
    // Set before the vertices; otherwise each submesh would recalculate the bounds.
    mesh->setSubmeshCount(int(submeshes.size()));
    for (size_t i = 0; i < submeshes.size(); ++i) mesh->setTriangles(submeshes[i].triangles, int(i));
    // With 65536 vertices the highest index is 65535, which still fits into 16 bits.
    mesh->wideIndices = vertices.size() > 65536;
    mesh->vertices = vertices;
    if (!ManagedBoneWeights.empty() || !ManagedBonesPerVertex.empty()) setBoneWeights(*mesh);
    mesh->normals = normals, mesh->tangents = tangents, mesh->colors = colors32;
    for (size_t i = 0; i < 4; ++i) mesh->uv[i] = *uvs()[i];
    mesh->bindPoses = bindPoses;
    for (const DressBlendShape& shape : blendShapes) {
        BlendShape& made = mesh->blendShapes.emplace_back();
        made.name = shape.shapeName;
        for (const DressBlendFrame& frame : shape.frames)
            made.frames.push_back(
                {frame.frameWeight, frame.deltaVertices,
                 DressBlendFrame::isAllZero(frame.deltaNormals) ? std::vector<Vector3>() : frame.deltaNormals,
                 DressBlendFrame::isAllZero(frame.deltaTangents) ? std::vector<Vector3>() : frame.deltaTangents});
    }
    // Must precede boundsFor, which falls back on the mesh's own bounds for tiny meshes.
    mesh->recalculateBounds();
    mesh->bounds = boundsFor(*mesh, renderer->object().name());
    indexAhead(*mesh); // for the first sticker or wound on these clothes

    // The original bones are used only if none is missing. Otherwise the whole list is looked up
    // in the skeleton by name hash, as for loaded data, where `bones` is empty.
    bool isLive = !bones.empty() && std::all_of(bones.begin(), bones.end(), [](auto& bone) { return bool(bone); });
    renderer->bones = isLive ? bones : skeleton.HashesToTransforms(boneNameHashes);
    renderer->sharedMesh = mesh;
    // If neither the original root nor one with its hash exists, the renderer keeps the root it
    // had.
    if (rootBone) renderer->rootBone = rootBone;
    else if (skeleton.BoneExists(rootBoneHash)) renderer->rootBone = skeleton.GetBoneTransform(rootBoneHash);

    // Removed even if the new mesh has no cloth; the former coefficients belong to the former
    // mesh's vertices.
    for (Cloth* former : renderer->object().all<Cloth>()) SceneObject::destroyNow(*former);
    if (!clothSkinning.empty()) {
        Cloth& cloth = renderer->object().add<Cloth>();
        cloth.coefficients = clothSkinning;
        cloth.damping = clothDamping, cloth.gravity = clothGravity;
    }
    if (!renderer->isEnabled()) renderer->setEnabled(true);
}

}

using namespace Vestiary;
DESCRIBE(Vestiary::SubMeshTriangles, Record) { field<&Self::triangles>("triangles"); }
DESCRIBE(Vestiary::DressBlendFrame, Record) { FIELDS(frameWeight, deltaVertices, deltaNormals, deltaTangents); }

DESCRIBE(Vestiary::DressBlendShape, Record) { FIELDS(shapeName, frames); }

DESCRIBE(Vestiary::DressMeshData, Object) {
    constructor<>();
    // Stored through the two column methods, so loading rebuilds the matrices from groups of four
    // vectors.
    property<&Self::poseColumns, &Self::setPoseColumns>("bindPoses").isStored = true;
    FIELDS(ManagedBoneWeights, ManagedBonesPerVertex, vertices, normals, tangents, colors32, uv, uv2, uv3, uv4,
           blendShapes, clothSkinning, clothSkinningSerialized, submeshes);
    field<&Self::bones>("bones").isStored = false; // they belong to an object in the scene
    field<&Self::rootBone>("rootBone").isStored = false;
    // These take the place of the scene references after loading: the hashes and the recorded
    // bones are enough to connect the mesh to a skeleton.
    FIELDS(dressBones, dressBoneCount, rootBoneHash, boneNameHashes, subMeshCount, vertexCount, rootBoneName);
    // The argument type selects the overload, since the bare name would be ambiguous.
    method<Args<SkinnedMeshRenderer&>::of(&Self::RetrieveDataFromMesh)>("RetrieveDataFromMesh");
    method<Args<Mesh&>::of(&Self::RetrieveDataFromMesh)>("RetrieveDataFromMesh");
    METHODS(RetrieveDataFromCloth, UpdateBones, ApplyDataToMesh);
}
