#include "game/sculpt/geometry.h"

#include <numeric>

using namespace engine;

// A position on a grid of 1/100000 units, so that copies of a vertex match in spite of rounding errors.
struct GridPosition {
    int64_t x, y, z;
    bool operator==(const GridPosition&) const = default;
};

static GridPosition gridPosition(const Vector3& p) {
    return {std::llrint(p.x * 100000.0f), std::llrint(p.y * 100000.0f), std::llrint(p.z * 100000.0f)};
}

static uint64_t hashOf(const GridPosition& p) {
    uint64_t h =
        uint64_t(p.x) * 0x9E3779B97F4A7C15u ^ uint64_t(p.y) * 0xC2B2AE3D27D4EB4Fu ^ uint64_t(p.z) * 0x165667B19E3779F9u;
    return h ^ (h >> 29);
}

// Returns for each vertex the first one at the same position. Uses an open-addressing hash table, because this runs in
// each pass of a stroke.
static std::vector<int> firstAtPosition(const Vertices& vertices) {
    size_t size = 16;
    while (size < vertices.size() * 2) size *= 2;
    std::vector<int> table(size, -1), first(vertices.size());
    std::vector<GridPosition> places(vertices.size());
    for (size_t i = 0; i < vertices.size(); ++i) {
        places[i] = gridPosition(vertices[i]);
        size_t slot = hashOf(places[i]) & (size - 1);
        while (table[slot] >= 0 && !(places[size_t(table[slot])] == places[i])) slot = (slot + 1) & (size - 1);
        if (table[slot] < 0) table[slot] = int(i);
        first[i] = table[slot];
    }
    return first;
}

// Returns the normal of a triangle, or 0 if it is almost a line. The limit is relative, because detailed areas such as
// a patient's face have tiny triangles.
static Vector3 normalOf(const Vector3& a, const Vector3& b, const Vector3& c) {
    Vector3 one = b - a, two = c - a, normal = cross(one, two);
    float size = length(normal);
    return size > 1e-5f * std::max(dot(one, one), dot(two, two)) ? normal / size : Vector3(0);
}

Vertices AlternativeNormals::RecalculateNormals(const NormalData& nd, float angle) {
    const Vertices& v = nd.vertices;
    float least = std::cos(angle * pi / 180);
    size_t count = nd.triangles.size() / 3;
    std::vector<int> first = firstAtPosition(v), ends(v.size() + 1), last(v.size(), -1);
    Vertices faces(count), result(v.size(), Vector3(0));
    for (size_t k = 0; k < count; ++k) {
        const int* t = &nd.triangles[k * 3];
        faces[k] = normalOf(v[size_t(t[0])], v[size_t(t[1])], v[size_t(t[2])]);
        for (int c = 0; c < 3; ++c) ++ends[size_t(first[size_t(t[c])]) + 1], last[size_t(t[c])] = int(k);
    }
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    struct Corner {
        int triangle, vertex;
    };
    std::vector<Corner> corners(count * 3);
    std::vector<int> filled(ends.begin(), ends.end() - 1);
    for (size_t i = 0; i < count * 3; ++i) {
        int vertex = nd.triangles[i];
        corners[size_t(filled[size_t(first[size_t(vertex)])]++)] = {int(i / 3), vertex};
    }
    for (size_t i = 0; i < v.size(); ++i) { // if a vertex has several faces, the last one decides its angle
        if (last[i] < 0) continue;
        const Vector3& own = faces[size_t(last[i])];
        size_t place = size_t(first[i]);
        Vector3 sum(0);
        for (int c = ends[place]; c < ends[place + 1]; ++c) {
            const Vector3& face = faces[size_t(corners[size_t(c)].triangle)];
            if (corners[size_t(c)].vertex == int(i) || dot(own, face) >= least) sum += face;
        }
        result[i] = normalized(sum);
    }
    return result;
}

void AlternativeNormals::RecalculateNormals(Mesh& mesh, float angle) {
    mesh.normals = RecalculateNormals({mesh.vertices.list(), trianglesOf(mesh)}, angle);
}

Shading::Shading(const Vertices& rest, const Vertices& normals, const Indices& list)
    : triangles(list), positionOf(positionIds(rest)), normalOffsets(rest.size(), Vector3(0)) {
    positionCount = positionOf.empty() ? 0 : size_t(*std::max_element(positionOf.begin(), positionOf.end())) + 1;
    if (normals.size() != rest.size()) return;
    Vertices smoothed = smooth(rest);
    for (size_t i = 0; i < rest.size(); ++i) // ignores opposite normals, as in a mesh turned inside out
        if (const Vector3& own = smoothed[size_t(positionOf[i])]; dot(own, normals[i]) > 0)
            normalOffsets[i] = normals[i] - own;
}

Vertices Shading::smooth(const Vertices& vertices) const {
    Vertices sums(positionCount, Vector3(0));
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        size_t a = size_t(triangles[t]), b = size_t(triangles[t + 1]), c = size_t(triangles[t + 2]);
        Vector3 area = cross(vertices[b] - vertices[a], vertices[c] - vertices[a]); // larger triangles count more
        for (size_t corner : {a, b, c}) sums[size_t(positionOf[corner])] += area;
    }
    for (Vector3& sum : sums)
        if (float size = dot(sum, sum); size > 0) sum /= std::sqrt(size);
    return sums;
}

Vertices Shading::normalsOf(const Vertices& vertices) const {
    Vertices smoothed = smooth(vertices), normals(vertices.size());
    for (size_t i = 0; i < normals.size(); ++i) {
        Vector3 sum = smoothed[size_t(positionOf[i])] + normalOffsets[i];
        float size = dot(sum, sum);
        normals[i] = size > 0 ? sum / std::sqrt(size) : sum;
    }
    return normals;
}

// --- a mesh's triangles as one list

std::vector<uint32_t> unsignedOf(const Indices& triangles) { return {triangles.begin(), triangles.end()}; }
Indices trianglesOf(const Mesh& mesh) {
    auto all = mesh.triangles();
    return {all.begin(), all.end()};
}

void setTrianglesOf(Mesh& mesh, const Indices& triangles) {
    std::vector<uint32_t> counts;
    uint64_t sum = 0, size = triangles.size();
    for (int i = 0; i < mesh.submeshCount(); ++i)
        if (mesh.submesh(i).topology == Topology::Triangles)
            counts.push_back(mesh.submesh(i).indexCount), sum += counts.back();
    // A subdivision multiplies the triangles of all submeshes, and undoing it divides them.
    auto isDivisible = [&](uint64_t count) { return count * size % (3 * sum) == 0; };
    if (counts.size() != size_t(mesh.submeshCount()) || counts.size() < 2 || sum == 0 || (size % sum && sum % size) ||
        !std::ranges::all_of(counts, isDivisible)) {
        mesh.setSubmeshCount(1);
        return mesh.setTriangles(unsignedOf(triangles));
    }
    size_t at = 0;
    for (size_t i = 0; i < counts.size(); ++i) {
        size_t end = at + counts[i] * size / sum;
        mesh.setTriangles({triangles.begin() + ptrdiff_t(at), triangles.begin() + ptrdiff_t(end)}, int(i));
        at = end;
    }
}
