#include "engine/graphics/drape.h"
#include "engine/graphics/renderer.h"
#include "engine/graphics/skin_point.h"
#include "engine/graphics/skin_pose.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

// Four numbers that the processor handles in one instruction.
using Four = float __attribute__((vector_size(16)));
struct BoneColumns {
    Four column[4];
};
static BoneColumns columnsOf(const Matrix& m) {
    BoneColumns columns;
    for (int i = 0; i < 4; ++i) columns.column[i] = Four{m[i].x, m[i].y, m[i].z, m[i].w};
    return columns;
}
static Four times(Four a, float b) { return a * Four{b, b, b, b}; }
// True if the scales of the axes differ by more than 2 %; less isn't visible.
static bool isSquashed(const Matrix& m) {
    float x = glm::length(Vector3(m[0])), y = glm::length(Vector3(m[1])), z = glm::length(Vector3(m[2]));
    return std::abs(x - y) > 0.02f * x || std::abs(x - z) > 0.02f * x;
}

// Returns the matrix for normals on a bone with uneven scale: the inverse transpose, up to a factor.
static BoneColumns normalColumnsOf(const Matrix& m) {
    Vector3 a(m[0]), b(m[1]), c(m[2]), bc = cross(b, c);
    float side = dot(a, bc) < 0 ? -1.0f : 1.0f;
    return columnsOf(
        Matrix(Vector4(bc * side, 0), Vector4(cross(c, a) * side, 0), Vector4(cross(a, b) * side, 0), Vector4(0)));
}

void SkinnedMeshRenderer::setBlendShapeWeight(int index, float weight) {
    if (index < 0 || (sharedMesh && index >= sharedMesh->blendShapeCount()))
        throw Error("{0} has no blend shape {1}", object().name(), index);
    if (size_t(index) >= weights.size()) weights.resize(size_t(index) + 1);
    if (weights[size_t(index)] == weight) return;
    weights[size_t(index)] = weight;
    shapesChanged = true;
}

// Adds a blend shape: interpolates between two frames, and extrapolates beyond the last one.
static void addShape(const BlendShape& shape, float weight, std::vector<Vector3>& vertices,
                     std::vector<Vector3>& normals) {
    auto add = [&](const BlendShapeFrame& frame, float part) {
        if (part == 0) return;
        for (size_t i = 0; i < std::min(vertices.size(), frame.positions.size()); ++i)
            vertices[i] += frame.positions[i] * part;
        for (size_t i = 0; i < std::min(normals.size(), frame.normals.size()); ++i)
            normals[i] += frame.normals[i] * part;
    };
    auto& frames = shape.frames;
    if (frames.empty() || weight == 0) return;
    size_t above = 0;
    while (above + 1 < frames.size() && frames[above].weight < weight) ++above;
    if (above == 0) return add(frames[0], frames[0].weight ? weight / frames[0].weight : 1);
    float low = frames[above - 1].weight, part = (weight - low) / (frames[above].weight - low);
    add(frames[above - 1], 1 - part);
    add(frames[above], part);
}

void SkinnedMeshRenderer::applyShapes() {
    uint32_t version = sharedMesh->version();
    if (!shapesChanged && shapedVersion == version) return;
    bool any = false;
    for (size_t i = 0; i < std::min(weights.size(), sharedMesh->blendShapes.size()); ++i) any |= weights[i] != 0;
    shapedVertices.clear(), shapedNormals.clear();
    if (any) {
        shapedVertices = sharedMesh->vertices, shapedNormals = sharedMesh->normals;
        for (size_t i = 0; i < std::min(weights.size(), sharedMesh->blendShapes.size()); ++i)
            addShape(sharedMesh->blendShapes[i], weights[i], shapedVertices, shapedNormals);
    }
    shapedVersion = version;
    shapesChanged = false;
    shownPose.clear();
}

void SkinnedMeshRenderer::takePose(std::vector<Matrix>& into, const Matrix& toTarget) {
    const auto& bindPoses = sharedMesh->bindPoses;
    Matrix own = toTarget * object().matrix();
    into.resize(std::max<size_t>(bindPoses.size(), 1));
    into[0] = own;
    for (size_t i = 0; i < bindPoses.size(); ++i) {
        SceneObject* bone = i < bones.size() ? bones[i].get() : nullptr;
        into[i] = bone ? toTarget * bone->matrix() * bindPoses[i] : own;
    }
}

void SkinnedMeshRenderer::deform(Mesh& into, const std::vector<Matrix>& places) {
    const Mesh& from = *sharedMesh;
    const auto& vertices = shapedVertices.empty() ? from.vertices.list() : shapedVertices;
    const auto& normals = shapedVertices.empty() ? from.normals.list() : shapedNormals;
    size_t count = vertices.size();
    bool hasNormals = normals.size() == count, hasTangents = from.tangents.size() == count;
    bool hasBones = from.bonesPerVertex.size() == count && !from.bindPoses.empty();

    // The last element of both lists is zero, for bones that don't exist.
    static thread_local std::vector<BoneColumns> columns, normalColumns;
    columns.resize(places.size() + 1), normalColumns.resize(places.size() + 1);
    for (size_t i = 0; i < places.size(); ++i) {
        columns[i] = columnsOf(places[i]);
        columns[i].column[0][3] = isSquashed(places[i]); // stores the flag in the unused fourth value of a direction
        normalColumns[i] = columns[i].column[0][3] ? normalColumnsOf(places[i]) : columns[i];
    }
    columns.back() = normalColumns.back() = {};
    auto numberOf = [&](const BoneWeight& weight) { return std::min(size_t(weight.bone), places.size()); };
    auto boneOf = [&](const BoneWeight& weight) -> const BoneColumns& { return columns[numberOf(weight)]; };

    auto& toVertices = into.vertices.write();
    auto& toNormals = into.normals.write();
    auto& toTangents = into.tangents.write();
    toVertices.resize(count), toNormals.resize(hasNormals ? count : 0), toTangents.resize(hasTangents ? count : 0);
    Four low = {1e30f, 1e30f, 1e30f, 0}, high = -low;
    const BoneWeight* weight = from.boneWeights.data();
    for (size_t v = 0; v < count; ++v) {
        int boneCount = hasBones ? from.bonesPerVertex[v] : 0;
        const BoneColumns& first = boneCount ? boneOf(*weight) : columns[0];
        Four x = first.column[0], y = first.column[1], z = first.column[2], origin = first.column[3];
        if (boneCount > 1 || (boneCount && weight->weight != 1)) { // most vertices have a single bone
            float share = weight->weight;
            x = times(x, share), y = times(y, share), z = times(z, share), origin = times(origin, share);
            for (int i = 1; i < boneCount; ++i) {
                const BoneColumns& other = boneOf(weight[i]);
                share = weight[i].weight;
                x += times(other.column[0], share), y += times(other.column[1], share),
                    z += times(other.column[2], share);
                origin += times(other.column[3], share);
            }
        }
        weight += boneCount;
        const Vector3& p = vertices[v];
        Four place = times(x, p.x) + times(y, p.y) + times(z, p.z) + origin;
        toVertices[v] = {place[0], place[1], place[2]};
        low = place < low ? place : low, high = place > high ? place : high;
        auto turn = [&](const Vector3& d) {
            Four turned = times(x, d.x) + times(y, d.y) + times(z, d.z);
            return Vector3(turned[0], turned[1], turned[2]);
        };
        if (hasNormals && x[3] == 0) {
            toNormals[v] = turn(normals[v]);
        } else if (hasNormals) {
            const Vector3& n = normals[v];
            auto transformNormal = [&](const BoneColumns& bone) {
                return times(bone.column[0], n.x) + times(bone.column[1], n.y) + times(bone.column[2], n.z);
            };
            Four sum = boneCount ? Four{} : transformNormal(normalColumns[0]);
            for (const BoneWeight* each = weight - boneCount; each != weight; ++each)
                sum += times(transformNormal(normalColumns[numberOf(*each)]), each->weight);
            Four squares = sum * sum;
            sum = times(sum, 1 / std::sqrt(std::max(squares[0] + squares[1] + squares[2], 1e-10f)));
            toNormals[v] = {sum[0], sum[1], sum[2]};
        }
        if (hasTangents) toTangents[v] = Vector4(turn(Vector3(from.tangents[v])), from.tangents[v].w);
    }
    into.bounds = count ? Bounds::between({low[0], low[1], low[2]}, {high[0], high[1], high[2]}) : Bounds{};
}

// Copies the lists that bones don't change, if they have changed since the last call.
static void copyRest(const Mesh& from, Mesh& into, std::array<uint32_t, 10>& copied) {
    auto changed = [&](size_t slot, uint32_t version) { return std::exchange(copied[slot], version) != version; };
    if (changed(0, from.indices().version)) into.takeIndices(from);
    if (changed(1, from.colors.version))
        // Reuses the memory, because a bruise changes the colours in every frame.
        into.colors.write() = from.colors.list();
    for (size_t i = 0; i < from.uv.size(); ++i)
        if (changed(i + 2, from.uv[i].version)) into.uv[i] = from.uv[i];
}

Mesh* SkinnedMeshRenderer::shownMesh(const Camera* seenBy) {
    if (!sharedMesh) return nullptr;
    if (shownOf != sharedMesh.get() || shownVersion != sharedMesh->version())
        isFaulty = !sharedMesh->validationError().empty();
    if (isFaulty) return sharedMesh; // drawing it logs the fault
    if (!shown || shownOf != sharedMesh.get()) {
        shown = make<Mesh>();
        shown->name = sharedMesh->name;
        shown->isDynamic = true;
        shownOf = sharedMesh.get();
        shownPose.clear();
        shapedVersion = boundsVersion = shownVersion = 0; // another mesh may have the same version numbers
        copied = {};
    }
    applyShapes();
    takePose(pose, Matrix(1));
    uint32_t version = sharedMesh->version();
    if (version != shownVersion || pose != shownPose) {
        if (version != shownVersion) copyRest(*sharedMesh, *shown, copied);
        deform(*shown, pose);
        shownPose = pose;
        shownVersion = version;
    }
    if (auto* drapes = seenBy ? world().findPart<Drapes>() : nullptr)
        if (auto found = drapes->list.find(&object()); found != drapes->list.end()) found->second->deform(*shown);
    return shown;
}

void SkinnedMeshRenderer::bake(Mesh& into, bool useScale) {
    if (!sharedMesh) throw Error("{0} has no mesh to bake", object().name());
    if (std::string why = sharedMesh->validationError(); !why.empty())
        throw Error("{0} can't be baked: {1}", sharedMesh->name, why);
    applyShapes();
    Matrix own = useScale ? object().matrix() : placement(object().position(), object().rotation(), Vector3(1));
    std::vector<Matrix> places;
    takePose(places, glm::inverse(own));
    Keep<Mesh> source = sharedMesh; // `into` may be the same mesh
    if (&into != source.get()) {
        std::vector<Vector3> vertices = std::move(into.vertices.write()), normals = std::move(into.normals.write());
        std::vector<Vector4> tangents = std::move(into.tangents.write());
        into.clear(); // keeps the memory of these lists, because some meshes are baked in every frame
        into.vertices = std::move(vertices), into.normals = std::move(normals), into.tangents = std::move(tangents);
        std::array<uint32_t, 10> none{};
        copyRest(*source, into, none);
        deform(into, places);
    } else {
        auto baked = make<Mesh>();
        deform(*baked, places);
        into.vertices = baked->vertices;
        into.normals = baked->normals;
        into.tangents = baked->tangents;
        into.bounds = baked->bounds;
    }
}

SkinPose currentPose(SkinnedMeshRenderer& skin) {
    if (!skin.sharedMesh) throw Error("{0} has no mesh to pose", skin.object().name());
    const auto& bindPoses = skin.sharedMesh->bindPoses;
    Matrix here = glm::inverse(skin.object().matrix());
    SkinPose now{skin.sharedMesh, std::vector<Matrix>(std::max<size_t>(bindPoses.size(), 1), Matrix(1)), {}};
    for (size_t i = 0; i < std::min(bindPoses.size(), skin.bones.size()); ++i)
        if (skin.bones[i]) now.bones[i] = here * skin.bones[i]->matrix() * bindPoses[i];
    for (int i = 0; i < skin.sharedMesh->blendShapeCount(); ++i)
        if (float weight = skin.blendShapeWeight(i); weight != 0) now.shapes.emplace_back(i, weight);
    return now;
}

std::vector<Vector3> SkinPose::bend(std::vector<Vector3> vertices) const {
    std::vector<Vector3> none;
    for (auto& [shape, weight] : shapes) addShape(mesh->blendShapes[size_t(shape)], weight, vertices, none);
    std::vector<BoneColumns> columns;
    for (const Matrix& bone : bones) columns.push_back(columnsOf(bone));
    bool hasBones = mesh->bonesPerVertex.size() == vertices.size() && !mesh->bindPoses.empty();
    const BoneWeight* weight = mesh->boneWeights.data();
    const BoneWeight* end = weight + mesh->boneWeights.size();
    for (size_t v = 0; v < vertices.size(); ++v) {
        const Vector3 p = vertices[v];
        auto placed = [&](const BoneColumns& m) {
            return times(m.column[0], p.x) + times(m.column[1], p.y) + times(m.column[2], p.z) + m.column[3];
        };
        Four place{};
        if (!hasBones || !mesh->bonesPerVertex[v]) place = placed(columns[0]);
        else
            for (int left = mesh->bonesPerVertex[v]; left && weight != end; --left, ++weight)
                if (size_t(weight->bone) < columns.size())
                    place += times(placed(columns[size_t(weight->bone)]), weight->weight);
        vertices[v] = {place[0], place[1], place[2]};
    }
    return vertices;
}

// Computes a box for each bone around its vertices. The boxes move with the bones, so that invisible skins need not be
// deformed to find their bounds.
void SkinnedMeshRenderer::measureBones() {
    const Mesh& from = *sharedMesh;
    // Another mesh may have the same version numbers.
    if (shownOf != &from) shown = nullptr, shownOf = sharedMesh, boundsVersion = shownVersion = 0;
    uint32_t version = from.vertices.version + from.boneWeights.version + from.bindPoses.version;
    if (boundsVersion == version) return;
    boundsVersion = version;
    std::vector<std::pair<Four, Four>> boxes(from.bindPoses.size(),
                                             {Four{1e30f, 1e30f, 1e30f}, Four{-1e30f, -1e30f, -1e30f}});
    const BoneWeight* weight = from.boneWeights.data();
    const BoneWeight* end = weight + from.boneWeights.size();
    for (size_t v = 0; v < std::min(from.vertices.size(), from.bonesPerVertex.size()); ++v) {
        const Vector3& p = from.vertices[v];
        Four place = {p.x, p.y, p.z, 0};
        for (int left = from.bonesPerVertex[v]; left && weight != end; --left, ++weight) {
            if (size_t(weight->bone) >= boxes.size() || weight->weight <= 0) continue;
            auto& [low, high] = boxes[size_t(weight->bone)];
            low = place < low ? place : low, high = place > high ? place : high;
        }
    }
    boneBounds.clear();
    for (auto& [low, high] : boxes)
        boneBounds.push_back(Bounds::between({low[0], low[1], low[2]}, {high[0], high[1], high[2]}));
}

Bounds SkinnedMeshRenderer::bounds() {
    if (localBounds.extents != Vector3(0)) return localBounds.transformed((rootBone ? *rootBone : object()).matrix());
    if (!sharedMesh) return {object().position(), Vector3(0)};
    measureBones();
    takePose(pose, Matrix(1));
    Bounds whole{Vector3(0), Vector3(-1)};
    for (size_t i = 0; i < boneBounds.size(); ++i) {
        if (boneBounds[i].extents.x < 0) continue;
        Bounds box = boneBounds[i].transformed(pose[i]);
        if (whole.extents.x < 0) whole = box;
        else whole.include(box);
    }
    return whole.extents.x < 0 ? sharedMesh->bounds.transformed(object().matrix()) : whole;
}

}

using namespace engine;
DESCRIBE(engine::SkinnedMeshRenderer, engine::Renderer) {
    FIELDS(sharedMesh, bones, rootBone, localBounds, quality, updateWhenOffscreen, skinnedMotionVectors);
    field<&Self::weights>("blendShapeWeights");
    method<&Self::blendShapeWeight>("GetBlendShapeWeight");
    method<&Self::setBlendShapeWeight>("SetBlendShapeWeight");
    method<&Self::bake>("BakeMesh").defaults(false);
    extension<nearestSkinPoint>("NearestPlace");
    extension<currentPlace>("PlaceNow");
}
