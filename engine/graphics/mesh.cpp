/*
 * Edits and derives the data of a mesh: index ranges, bounds, normals, tangents, bone weights,
 * blend shapes, and several meshes joined into one. The submeshes lie one after another in a
 * single index list, and each also records the span of vertices it uses; setIndices updates both,
 * and later steps use that span to check or cut out vertices without walking the indices again.
 * Lists may disagree in length while a mesh is being built, so the methods for normals and
 * tangents skip submeshes that reach past the vertices, and validationError reports a mismatch.
 * combine validates its parts, builds a separate mesh and then takes over its lists.
 */
#include "engine/graphics/mesh.h"

#include "engine/core/error.h"

#include <algorithm>
#include <numeric>

namespace engine {

// --- indices

void Mesh::setSubmeshCount(int count) {
    constexpr int most = 1 << 16; // a wrong number in a script would otherwise take all memory
    if (count < 0 || count > most) throw Error("a mesh can't have {0} submeshes", count);
    // The first submesh to be dropped marks where the kept indices end. With submeshes starting at
    // 0, 6 and 9, a count of 1 keeps the first 6 indices.
    if (size_t(count) < submeshes.size()) {
        uint32_t left = count ? submeshes[size_t(count)].firstIndex : 0;
        theIndices.write().resize(left);
    }
    // Added submeshes are empty and start at the end of the index list, so setIndices can insert
    // there and the ranges stay in order.
    Submesh next;
    next.firstIndex = uint32_t(theIndices.size());
    submeshes.resize(size_t(count), next);
}

// Returns a copy of the submesh's indices whatever its topology, so lines and points come back
// too. A wrong index throws from the bounds check in submesh.
std::vector<uint32_t> Mesh::triangles(int index) const {
    const Submesh& part = submesh(index);
    auto first = theIndices.begin() + part.firstIndex;
    return {first, first + part.indexCount};
}

// The span points into the mesh itself, either at the index list or at the cached `solid`. It must
// not be kept across a change of the indices or, for a mesh with lines or points, another call,
// which refills the cache.
std::span<const uint32_t> Mesh::triangles() const {
    auto isSolid = [](const Submesh& part) { return part.topology == Topology::Triangles; };
    if (std::all_of(submeshes.begin(), submeshes.end(), isSolid)) return theIndices.list();
    solid.clear();
    for (int i = 0; i < submeshCount(); ++i)
        if (isSolid(submesh(i)))
            for (uint32_t index : triangles(i)) solid.push_back(index);
    return solid;
}

// All checks come before the first write, so a refused list leaves the mesh as it was. Indices
// aren't compared with the vertices here, because the vertices may be set later.
void Mesh::setIndices(const std::vector<uint32_t>& indices, Topology topology, int index) {
    if (index < 0 || size_t(index) >= submeshes.size())
        throw Error("{0} has {1} submeshes, there is no {2}", name, submeshes.size(), index);
    if (topology == Topology::Triangles && indices.size() % 3)
        throw Error("{0} indices don't form whole triangles", indices.size());
    uint32_t lowest = UINT32_MAX, highest = 0;
    for (uint32_t vertex : indices) lowest = std::min(lowest, vertex), highest = std::max(highest, vertex);
    if (highest == UINT32_MAX)
        throw Error("the vertex index {0} is too large", highest); // `highest + 1` would overflow
    Submesh& part = submeshes[size_t(index)];
    auto& all = theIndices.write();
    // With an unchanged length the other submeshes stay where they are, and the indices are
    // overwritten in place.
    if (indices.size() == part.indexCount) {
        std::copy(indices.begin(), indices.end(), all.begin() + part.firstIndex);
    } else {
        auto first = all.erase(all.begin() + part.firstIndex, all.begin() + part.firstIndex + part.indexCount);
        all.insert(first, indices.begin(), indices.end());
        // Later submeshes move by the difference in length. When the list shrinks, the unsigned
        // difference wraps around, and adding it still gives the right start: going from 6 to 3
        // indices moves a start of 6 to 3. This needs the old indexCount, so that is updated
        // afterwards.
        for (size_t i = size_t(index) + 1; i < submeshes.size(); ++i)
            submeshes[i].firstIndex += uint32_t(indices.size()) - part.indexCount;
    }
    part.indexCount = uint32_t(indices.size());
    part.topology = topology;
    // The range also covers unused vertices in between: indices 4, 5 and 7 give firstVertex 4 and
    // vertexCount 4. An empty list needs its own case, since lowest and highest still hold their
    // starting values.
    part.firstVertex = indices.empty() ? 0 : lowest;
    part.vertexCount = indices.empty() ? 0 : highest - lowest + 1;
    if (!vertices.empty()) recalculateBounds();
}

// --- data derived from the vertices

void Mesh::recalculateBounds() {
    if (vertices.empty()) {
        bounds = {};
        return;
    }
    Vector3 low = vertices[0], high = vertices[0];
    for (const Vector3& v : vertices) low = glm::min(low, v), high = glm::max(high, v);
    bounds = Bounds::between(low, high);
}

void Mesh::recalculateNormals() {
    const auto& positions = vertices.list();
    auto& made = normals.write();
    made.assign(positions.size(), Vector3(0));
    const auto& all = theIndices.list();
    for (const Submesh& part : submeshes) {
        // Vertices and indices can be set in any order, so a submesh may refer to vertices that
        // don't exist yet. Its recorded range shows this without a look at each index.
        if (part.topology != Topology::Triangles || part.firstVertex + part.vertexCount > positions.size()) continue;
        for (size_t i = part.firstIndex; i + 2 < size_t(part.firstIndex) + part.indexCount; i += 3) {
            const Vector3 &a = positions[all[i]], &b = positions[all[i + 1]], &c = positions[all[i + 2]];
            Vector3 area = glm::cross(b - a, c - a); // its length weights the normal by the triangle's area
            made[all[i]] += area, made[all[i + 1]] += area, made[all[i + 2]] += area;
        }
    }
    for (Vector3& normal : made) {
        float size = glm::dot(normal, normal);
        // A vertex without triangles, or with only degenerate ones, keeps a zero normal; dividing
        // by its length would give NaN.
        if (size > 0) normal /= std::sqrt(size);
    }
}

void Mesh::recalculateTangents() {
    const auto& positions = vertices.list();
    const auto& pictures = uv[0].list();
    // Each tangent is made perpendicular to its normal below, so there must be one normal per
    // vertex. Existing normals of the right number are kept.
    if (normals.size() != positions.size()) recalculateNormals();
    std::vector<Vector3> along(positions.size(), Vector3(0)), across(positions.size(), Vector3(0));
    const auto& all = theIndices.list();
    for (const Submesh& part : submeshes) {
        // Without matching texture coordinates the sums stay zero, and each vertex gets the
        // substitute tangent further down.
        if (part.topology != Topology::Triangles || part.firstVertex + part.vertexCount > positions.size() ||
            pictures.size() != positions.size())
            continue;
        for (size_t i = part.firstIndex; i + 2 < size_t(part.firstIndex) + part.indexCount; i += 3) {
            uint32_t a = all[i], b = all[i + 1], c = all[i + 2];
            Vector3 ab = positions[b] - positions[a], ac = positions[c] - positions[a];
            Vector2 uvAb = pictures[b] - pictures[a], uvAc = pictures[c] - pictures[a];
            // Twice the signed area of the triangle in texture space. Near zero, the texture has
            // no usable direction on the triangle, and the division below would blow up.
            float area = uvAb.x * uvAc.y - uvAc.x * uvAb.y;
            if (std::abs(area) < 1e-12f) continue;
            // Solves ab = u * uvAb.x + v * uvAb.y, and the same for ac, for the directions in
            // which the texture's x and y grow. With uvAb (2, 0) and uvAc (0, 1) the area is 2, so
            // u is ab / 2 and v is ac.
            Vector3 u = (ab * uvAc.y - ac * uvAb.y) / area, v = (ac * uvAb.x - ab * uvAc.x) / area;
            for (uint32_t corner : {a, b, c}) along[corner] += u, across[corner] += v;
        }
    }
    auto& made = tangents.write();
    made.resize(positions.size());
    for (size_t i = 0; i < positions.size(); ++i) {
        const Vector3& normal = normals[i];
        // Removes the part of the sum that points along the normal, so the tangent lies in the
        // surface.
        Vector3 tangent = normalized(along[i] - normal * glm::dot(normal, along[i]));
        // Any perpendicular direction serves when the texture gives none. A normal close to the y
        // axis is crossed with `right`, as its product with `up` would be almost zero.
        if (isZero(tangent)) tangent = normalized(glm::cross(std::abs(normal.y) < 0.9f ? up : right, normal));
        // The sign is -1 where the texture is mirrored. For normal (0, 0, 1) and tangent (1, 0, 0)
        // the cross product is (0, 1, 0); if the texture's y grows along (0, -1, 0), w becomes -1.
        made[i] = Vector4(tangent, glm::dot(glm::cross(normal, tangent), across[i]) < 0 ? -1.0f : 1.0f);
    }
}

// Returns the first mismatch found. An empty list counts as absent, not as wrong.
std::string Mesh::validationError() const {
    size_t count = vertices.size();
    auto wrong = [&](size_t length) { return length && length != count; };
    for (const Submesh& part : submeshes)
        if (part.indexCount && part.firstVertex + part.vertexCount > count)
            return format("a triangle uses vertex {0} of {1}", part.firstVertex + part.vertexCount - 1, count);
    if (wrong(normals.size())) return format("{0} normals for {1} vertices", normals.size(), count);
    if (wrong(tangents.size())) return format("{0} tangents for {1} vertices", tangents.size(), count);
    if (wrong(colors.size())) return format("{0} colours for {1} vertices", colors.size(), count);
    for (auto& channel : uv)
        if (wrong(channel.size())) return format("{0} texture coordinates for {1} vertices", channel.size(), count);
    if (wrong(bonesPerVertex.size()))
        return format("{0} counts of bones for {1} vertices", bonesPerVertex.size(), count);
    // The counts are the only key to where a vertex's weights begin, so their sum must match the
    // number of weights exactly. Without counts there may be no weights either.
    if (size_t used = std::accumulate(bonesPerVertex.begin(), bonesPerVertex.end(), size_t(0));
        used != boneWeights.size())
        return format("{0} bone weights where {1} are counted", boneWeights.size(), used);
    return {};
}

// --- bones and shapes

void Mesh::setFourBones(const std::vector<FourBones>& four) {
    // Weights are stored as given, neither sorted nor scaled; fourBones does that when reading.
    // Weights of 0.7, 0, 0.3 and 0 become two entries and a count of 2.
    auto& counts = bonesPerVertex.write();
    auto& list = boneWeights.write();
    counts.clear(), list.clear();
    for (const FourBones& vertex : four) {
        uint8_t count = 0;
        for (int i = 0; i < 4; ++i)
            if (vertex.weights[i] > 0) list.push_back({vertex.bones[i], vertex.weights[i]}), ++count;
        // A vertex without positive weights still gets one entry, so each vertex passed in has a
        // count of at least 1.
        if (!count) list.push_back({vertex.bones[0], 0}), ++count;
        counts.push_back(count);
    }
}

std::vector<FourBones> Mesh::fourBones() const {
    std::vector<FourBones> four(bonesPerVertex.size());
    std::vector<BoneWeight> own;
    size_t next = 0;
    for (size_t v = 0; v < four.size(); ++v) {
        // Limits the range in case there are fewer weights than the counts promise.
        size_t end = std::min(next + bonesPerVertex[v], boneWeights.size());
        own.assign(boneWeights.begin() + ptrdiff_t(next), boneWeights.begin() + ptrdiff_t(end));
        next = end;
        std::stable_sort(own.begin(), own.end(), [](auto& a, auto& b) { return a.weight > b.weight; });
        // Cuts off the smallest weights or fills up with bone 0 at weight 0. Weights of 0.4, 0.3,
        // 0.1, 0.1 and 0.1 lose the last one, and the rest is divided by 0.9.
        own.resize(4);
        float sum = own[0].weight + own[1].weight + own[2].weight + own[3].weight;
        for (size_t i = 0; i < 4; ++i) {
            four[v].bones[i] = own[i].bone;
            four[v].weights[i] = sum > 0 ? own[i].weight / sum : 0;
        }
    }
    return four;
}

void Mesh::addBlendShapeFrame(const std::string& shape, float weight, std::vector<Vector3> positions,
                              std::vector<Vector3> shapeNormals, std::vector<Vector3> shapeTangents) {
    // Offsets are matched to vertices by position in the list, so the vertices must be set before
    // the shape.
    if (positions.size() != vertices.size())
        throw Error("the shape {0} has {1} positions for {2} vertices", shape, positions.size(), vertices.size());
    int index = blendShape(shape);
    if (index < 0) {
        index = int(blendShapes.size());
        blendShapes.push_back({shape, {}});
    }
    auto& frames = blendShapes[size_t(index)].frames;
    // Equal weights are refused too: after a frame at 50, the next must be above 50. A new shape
    // has no frames yet, so this can't leave an empty shape behind.
    if (!frames.empty() && frames.back().weight >= weight)
        throw Error("the frames of the shape {0} need rising weights", shape);
    frames.push_back({weight, std::move(positions), std::move(shapeNormals), std::move(shapeTangents)});
}

int Mesh::blendShape(std::string_view shape) const {
    for (size_t i = 0; i < blendShapes.size(); ++i)
        if (blendShapes[i].name == shape) return int(i);
    return -1;
}

// --- the whole mesh

Keep<Mesh> Mesh::copy() const {
    // Assigning a list copies its items and raises the counter of the target, so the copy has its
    // own version numbers. It also starts without GPU data.
    auto made = make<Mesh>();
    made->name = name;
    made->vertices = vertices, made->normals = normals, made->tangents = tangents, made->colors = colors, made->uv = uv;
    made->bonesPerVertex = bonesPerVertex, made->boneWeights = boneWeights, made->bindPoses = bindPoses;
    made->blendShapes = blendShapes;
    made->theIndices = theIndices, made->submeshes = submeshes;
    made->wideIndices = wideIndices, made->bounds = bounds, made->isDynamic = isDynamic;
    return made;
}

void Mesh::clear() {
    // Assigning an empty list raises its counter instead of resetting it, so version() shows the
    // change.
    vertices = {}, normals = {}, tangents = {}, colors = {};
    for (auto& channel : uv) channel = {};
    bonesPerVertex = {}, boneWeights = {}, bindPoses = {};
    blendShapes.clear();
    theIndices = {};
    // One empty submesh remains, as in a new mesh, so setTriangles works without setSubmeshCount.
    submeshes.assign(1, {});
    bounds = {};
}

// Compare the sum for equality only. Bounds and blend shapes have no counter, so changing just
// those leaves it the same.
uint32_t Mesh::version() const {
    uint32_t sum = vertices.version + normals.version + tangents.version + colors.version + theIndices.version +
                   bonesPerVertex.version + boneWeights.version + bindPoses.version;
    for (auto& channel : uv) sum += channel.version;
    return sum;
}

// A range of vertices: those of one submesh, or all.
struct PartRange {
    // Both pointers borrow from the parts given to combine and are valid only during that call.
    const Mesh* mesh;
    const Mesh::Part* part;
    uint32_t first, count;
    // The last submesh is included. For a whole mesh without submeshes it is -1, and the loop over
    // them doesn't run.
    int firstSubmesh, lastSubmesh;
};

// Appends one vertex list of all ranges, chosen by `get`. If no range has the list, it stays
// absent; if only some do, the others are filled with `otherwise`, so its length matches the
// vertices. Joining 3 vertices without colours and 4 with them gives 7 colours, the first 3 white.
template <class T, class Get>
static void join(MeshList<T>& into, const std::vector<PartRange>& ranges, const T& otherwise, Get get) {
    // Ranges without vertices don't count, as even an absent list would be long enough for them.
    bool any = std::any_of(ranges.begin(), ranges.end(),
                           [&](auto& r) { return get(*r.mesh).size() >= r.first + r.count && r.count; });
    auto& list = into.write();
    list.clear();
    if (!any) return;
    for (const PartRange& r : ranges) {
        const auto& from = get(*r.mesh);
        if (from.size() >= r.first + r.count)
            list.insert(list.end(), from.begin() + r.first, from.begin() + r.first + r.count);
        else list.insert(list.end(), r.count, otherwise);
    }
}

static void transform(Mesh& mesh, uint32_t first, uint32_t end, const Matrix& matrix, bool isMirrored) {
    // Normals need the inverse transpose to stay perpendicular under uneven scale. Scaling x by 2
    // turns the direction (1, 1, 0) into (0.5, 1, 0). Tangents lie in the surface and take the
    // matrix itself.
    glm::mat3 turn = glm::transpose(glm::inverse(glm::mat3(matrix)));
    for (uint32_t v = first; v < end; ++v) {
        mesh.vertices.write()[v] = transformPoint(matrix, mesh.vertices[v]);
        if (!mesh.normals.empty()) mesh.normals.write()[v] = normalized(turn * mesh.normals[v]);
        if (!mesh.tangents.empty())
            mesh.tangents.write()[v] = Vector4(normalized(glm::mat3(matrix) * Vector3(mesh.tangents[v])),
                                               mesh.tangents[v].w * (isMirrored ? -1.0f : 1.0f));
    }
}

// Appends the bind poses of the whole mesh, even for a single submesh, and shifts the bone numbers
// by the poses already there. After a part with 2 poses, bone 1 becomes bone 3.
static void appendBones(Mesh& into, const PartRange& range) {
    const Mesh& from = *range.mesh;
    auto& counts = into.bonesPerVertex.write();
    auto& weights = into.boneWeights.write();
    auto& poses = into.bindPoses.write();
    int firstBone = int(poses.size());
    poses.insert(poses.end(), from.bindPoses.begin(), from.bindPoses.end());
    // A part without bones still needs a count for each vertex, or the counts of later parts would
    // belong to the wrong vertices.
    if (from.bonesPerVertex.empty()) return void(counts.insert(counts.end(), range.count, 0));
    // The weights of a vertex start after those of all vertices before it: with counts 2, 1 and 3,
    // vertex 2 starts at 3.
    size_t at = std::accumulate(from.bonesPerVertex.begin(), from.bonesPerVertex.begin() + range.first, size_t(0));
    for (uint32_t v = range.first; v < range.first + range.count; ++v) {
        counts.push_back(from.bonesPerVertex[v]);
        for (int i = 0; i < from.bonesPerVertex[v]; ++i, ++at)
            weights.push_back({from.boneWeights[at].bone + firstBone, from.boneWeights[at].weight});
    }
}

void Mesh::combine(const std::vector<Part>& parts, bool merged, bool useMatrices) {
    std::vector<PartRange> ranges;
    for (const Part& part : parts) {
        // Parts without a mesh are skipped and get no submesh, so later parts move up when not
        // merged.
        if (!part.mesh) continue;
        const Mesh& from = *part.mesh;
        // The code below reads lists and indices by these ranges without further checks, so an
        // invalid mesh must stop here, before anything has changed.
        if (std::string why = from.validationError(); !why.empty())
            throw Error("{0} can't be combined: {1}", from.name, why);
        if (part.submesh >= from.submeshCount()) throw Error("{0} has no submesh {1}", from.name, part.submesh);
        if (part.submesh < 0)
            ranges.push_back({&from, &part, 0, uint32_t(from.vertices.size()), 0, from.submeshCount() - 1});
        else
            ranges.push_back({&from, &part, from.submesh(part.submesh).firstVertex,
                              from.submesh(part.submesh).vertexCount, part.submesh, part.submesh});
    }
    auto result = make<Mesh>(); // separate, because a part may be this mesh itself
    join(
        result->vertices, ranges, Vector3(0), [](auto& m) -> auto& { return m.vertices; });
    join(
        result->normals, ranges, Vector3(0), [](auto& m) -> auto& { return m.normals; });
    join(
        result->tangents, ranges, Vector4(0), [](auto& m) -> auto& { return m.tangents; });
    join(
        result->colors, ranges, Color{1, 1, 1, 1}, [](auto& m) -> auto& { return m.colors; });
    for (size_t i = 0; i < uv.size(); ++i)
        join(
            result->uv[i], ranges, Vector2(0), [i](auto& m) -> auto& { return m.uv[i]; });

    std::vector<uint32_t> all;
    // setTriangles refuses a submesh that doesn't exist, so all are created first.
    if (!merged) result->setSubmeshCount(int(ranges.size()));
    uint32_t base = 0;
    // As soon as one part has bones, appendBones runs for each part, so that the counts cover all
    // vertices.
    bool skinned = std::any_of(ranges.begin(), ranges.end(), [](auto& r) { return !r.mesh->bonesPerVertex.empty(); });
    for (size_t i = 0; i < ranges.size(); ++i) {
        const PartRange& r = ranges[i];
        const Matrix& matrix = r.part->matrix;
        bool mirrored = useMatrices && glm::determinant(glm::mat3(matrix)) < 0;
        if (useMatrices) transform(*result, base, base + r.count, matrix, mirrored);
        std::vector<uint32_t> own;
        // Lines and points are left out, though their vertices are kept. Indices are moved from
        // the source range to the joined list: with first 10 and base 4, index 12 becomes 6.
        for (int s = r.firstSubmesh; s <= r.lastSubmesh; ++s)
            if (r.mesh->submesh(s).topology == Topology::Triangles)
                for (uint32_t index : r.mesh->triangles(s)) own.push_back(index - r.first + base);
        // A mirroring matrix, such as a scale of -1 along x, reverses the winding of the
        // triangles. Swapping two corners turns them to face outwards again.
        if (mirrored)
            for (size_t t = 0; t + 2 < own.size(); t += 3) std::swap(own[t + 1], own[t + 2]);
        if (merged) all.insert(all.end(), own.begin(), own.end());
        else result->setTriangles(own, int(i));
        if (skinned) appendBones(*result, r);
        base += r.count;
    }
    if (merged) result->setTriangles(all);
    result->recalculateBounds();

    // The parts must not be read from here on, since one of them may be this mesh. The assignments
    // raise this mesh's counters.
    vertices = result->vertices, normals = result->normals, tangents = result->tangents, colors = result->colors;
    for (size_t i = 0; i < uv.size(); ++i) uv[i] = result->uv[i];
    bonesPerVertex = result->bonesPerVertex, boneWeights = result->boneWeights, bindPoses = result->bindPoses;
    // The offsets of the old shapes belong to the old vertices and no longer fit.
    blendShapes.clear();
    theIndices = result->theIndices;
    submeshes = result->submeshes;
    bounds = result->bounds;
    // The flag is only switched on here, from 65536 vertices; an earlier request for wide indices
    // stays.
    wideIndices |= vertices.size() > 65535;
}

}
