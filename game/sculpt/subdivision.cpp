/*
 * Splits each triangle of a mesh into four by adding a vertex in the middle of each edge.
 * Constructing a Subdivision collects the edges and the new triangles without touching the mesh.
 * Subdivide then checks the vertex limit and extends the per-vertex data, appending one value per
 * edge in the order of `ends`. That shared order ties colors, bones, blend shapes and positions to
 * the same new vertices.
 */
#include "game/sculpt/geometry.h"
#include "game/sculpt/sculpting_assets.h"

using namespace engine;

namespace {
// A mesh during its subdivision. Triangles that share an edge also share its midpoint.
struct Subdivision {
    explicit Subdivision(Mesh& mesh) : mesh(mesh), count(mesh.vertices.size()) {
        Indices old = trianglesOf(mesh);
        // The size stays a power of two because midpointOf wraps slots with a bit mask. It is at
        // least twice the number of corners, so the table never fills and each search meets a free
        // slot. A cube with 8 vertices has 36 corners and gets 128 slots for its 18 edges.
        size_t size = 64;
        while (size < old.size() * 2) size *= 2; // a closed mesh has half as many edges as corners
        table.assign(size, -1);
        triangles.reserve(old.size() * 4); // allocating memory is the slowest part here
        ends.reserve(old.size() / 2 + 64);
        for (size_t t = 0; t + 2 < old.size(); t += 3) {
            int a = old[t], b = old[t + 1], c = old[t + 2], ab = midpointOf(a, b), bc = midpointOf(b, c),
                ca = midpointOf(c, a);
            // Three corner triangles and the middle one, all with the winding of the old triangle,
            // so the faces keep their side.
            triangles.insert(triangles.end(), {a, ab, ca, b, bc, ab, c, ca, bc, ab, bc, ca});
        }
    }
    // Returns the index of the new vertex on an edge and records the edge when it is first seen.
    // The smaller index goes first into the hash, so (3, 7) and (7, 3) start at the same slot.
    // Edges are compared by vertex index, not position: duplicated vertices along a seam get
    // separate midpoints.
    int midpointOf(int a, int b) {
        uint64_t hash = (uint64_t(std::min(a, b)) << 32 | uint64_t(std::max(a, b))) * 0x9E3779B97F4A7C15u;
        hash = (hash ^ hash >> 29) * 0xC2B2AE3D27D4EB4Fu;
        size_t slot = (hash >> 32) & (table.size() - 1);
        auto isSame = [&](const std::pair<int, int>& edge) {
            return edge == std::pair(a, b) || edge == std::pair(b, a);
        };
        while (table[slot] >= 0 && !isSame(ends[size_t(table[slot])])) slot = (slot + 1) & (table.size() - 1);
        if (table[slot] < 0) {
            table[slot] = int(ends.size());
            ends.emplace_back(a, b);
        }
        // New vertices follow the old ones: with 8 old vertices, the first edge gets index 8.
        return int(count) + table[slot];
    }
    template <class T> void grow(MeshList<T>& list) const {
        // A list without a value for each old vertex, such as an unused uv channel, stays as it
        // is.
        if (list.size() < count) return;
        std::vector<T> grown;
        grown.reserve(count + ends.size());
        grown.assign(list.begin(), list.end());
        addMeans(grown);
        list = std::move(grown);
    }
    template <class T> void addMeans(std::vector<T>& list) const {
        if (list.size() < count) return;
        // Cuts off surplus values, since the first midpoint has to land exactly at index `count`.
        list.resize(count);
        list.reserve(count + ends.size());
        for (auto [a, b] : ends) list.push_back(mean(list[size_t(a)], list[size_t(b)]));
    }
    static Vector3 mean(const Vector3& a, const Vector3& b) { return (a + b) * 0.5f; }
    static Vector2 mean(const Vector2& a, const Vector2& b) { return (a + b) * 0.5f; }
    static Color mean(const Color& a, const Color& b) { return lerp(a, b, 0.5f); }
    void growBones() const;

    Mesh& mesh;
    size_t count; // number of vertices before the subdivision
    Indices triangles;
    std::vector<std::pair<int, int>> ends; // vertices of each edge, in the order of the midpoints
    std::vector<int> table;                // hash table of indices into `ends`; -1: free
};

void Subdivision::growBones() const {
    std::vector<uint8_t> perVertex = mesh.bonesPerVertex;
    std::vector<BoneWeight> weights = mesh.boneWeights;
    if (perVertex.size() < count) return;
    // The weights of all vertices lie in one list, so running sums locate them: 2, 1 and 3 bones
    // give the starts 0, 2, 3 and 6.
    std::vector<size_t> starts(count + 1, 0);
    for (size_t i = 0; i < count; ++i) starts[i + 1] = starts[i] + perVertex[i];
    for (auto [a, b] : ends) {
        size_t first = weights.size();
        for (int end : {a, b})
            for (size_t i = starts[size_t(end)]; i < starts[size_t(end) + 1]; ++i) {
                // Copied before the list grows, because push_back can move its elements. Bones
                // common to both ends are merged: weight 1 on bone 0 and an even split between
                // bones 0 and 1 give 0.75 and 0.25.
                BoneWeight half{weights[i].bone, weights[i].weight * 0.5f};
                auto same = std::find_if(weights.begin() + ptrdiff_t(first), weights.end(),
                                         [&](auto& w) { return w.bone == half.bone; });
                if (same != weights.end()) same->weight += half.weight;
                else weights.push_back(half);
            }
        perVertex.push_back(uint8_t(weights.size() - first));
    }
    mesh.bonesPerVertex = std::move(perVertex);
    mesh.boneWeights = std::move(weights);
}
}

void VertexSubdivision::Subdivide(Mesh& mesh, bool isSkinnedMesh) {
    Subdivision finer(mesh);
    size_t total = finer.count + finer.ends.size();
    // Checked before the first change, so a mesh that would become too large is left untouched.
    // Exactly 90000 vertices are still allowed.
    if (total > 90000)
        return Plastrel_Debug::Debug(
            nullptr,
            format(
                "The Subdivision couldn't be proceeded due to engine mesh limitations. The mesh [{0}] would have more than 90k vertices",
                total),
            Plastrel_Debug::DebugType::Information);
    finer.grow(mesh.colors);
    for (auto& channel : mesh.uv) finer.grow(channel);
    if (isSkinnedMesh) finer.growBones();
    for (BlendShape& shape : mesh.blendShapes)
        for (BlendShapeFrame& frame : shape.frames)
            for (auto* deltas : {&frame.positions, &frame.normals, &frame.tangents}) finer.addMeans(*deltas);
    finer.grow(mesh.vertices);
    // Follows the growth of the vertices, since the new triangles refer to the added ones.
    setTrianglesOf(mesh, finer.triangles);
    mesh.normals = Vertices(total, Vector3(0));
    mesh.recalculateNormals();
    mesh.recalculateBounds();
    mesh.recalculateTangents();
}
