/*
 * Finds out which vertices of a mesh are connected, and how far they can move along their normals
 * before faces shrink too much. positionIds gives vertices at nearly the same position a common
 * id. Neighbours stores these ids as groups and builds lists by vertex and by group; the latter
 * also reach across seams, where a mesh has several copies of a vertex. foldLimits uses the groups
 * to give such copies the same limit.
 */
#include "game/sculpt/geometry.h"

#include <numeric>

using namespace engine;

std::vector<int> positionIds(const Vertices& vertices) {
    std::vector<uint32_t> order(vertices.size());
    std::iota(order.begin(), order.end(), 0u);
    std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) {
        const Vector3 &p = vertices[a], &q = vertices[b];
        // The index decides between equal positions, so the order doesn't depend on the sorting
        // algorithm.
        return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : p.z != q.z ? p.z < q.z : a < b;
    });
    std::vector<int> places(vertices.size(), -1);
    int count = 0;
    for (size_t i = 0; i < order.size(); ++i) {
        const Vector3& p = vertices[order[i]];
        for (size_t j = i; j-- > 0 && places[order[i]] < 0;) {
            const Vector3& q = vertices[order[j]];
            if (!nearlyEqual(p.x, q.x)) break;
            if (nearlyEqual(p.y, q.y) && nearlyEqual(p.z, q.z)) places[order[i]] = places[order[j]];
            else if (p.x == q.x && p.y - q.y > 1e-5f * std::max(1.0f, std::abs(p.y)))
                break; // vertices with equal x are sorted by y, so the rest is farther away
        }
        // Ids run from 0 without gaps, in sorted order: the vertices (1, 0, 0), (0, 0, 0), (1, 0,
        // 0) get 1, 0, 1.
        if (places[order[i]] < 0) places[order[i]] = count++;
    }
    return places;
}

// Builds lists of neighbours, one after another in `list`. Each is without duplicates, in the order of the triangles.
static void connect(const Indices& triangles, size_t count, const std::vector<int>* groups, std::vector<int>& list,
                    std::vector<int>& ends) {
    auto id = [&](int vertex) { return groups ? (*groups)[size_t(vertex)] : vertex; };
    ends.assign(count + 1, 0);
    // Each corner of a triangle has two neighbours in it. After the sum, the entries for v lie
    // from ends[v] up to ends[v + 1]: a single triangle gives 0, 2, 4, 6.
    for (int v : triangles) ends[size_t(id(v)) + 1] += 2;
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    std::vector<int> all(size_t(ends.back())), filled(ends.begin(), ends.end() - 1);
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        int corners[3] = {id(triangles[t]), id(triangles[t + 1]), id(triangles[t + 2])};
        for (int c = 0; c < 3; ++c)
            for (int other = 1; other < 3; ++other)
                all[size_t(filled[size_t(corners[c])]++)] = corners[(c + other) % 3];
    }
    list.clear();
    list.reserve(all.size() / 2);
    int begin = 0;
    for (size_t v = 0; v < count; ++v) {
        int end = ends[v + 1], first = int(list.size());
        for (int i = begin; i < end; ++i) {
            int other = all[size_t(i)];
            // Drops the vertex itself, which occurs when two corners of a triangle share a group,
            // and repeats from adjacent triangles: 1, 2, 2, 3 becomes 1, 2, 3.
            if (other != int(v) && std::find(list.begin() + first, list.end(), other) == list.end())
                list.push_back(other);
        }
        // Keeps the old end, because the next line overwrites it with the end in the shortened
        // list.
        begin = end;
        ends[v + 1] = int(list.size());
    }
}

Neighbours::Neighbours(const Vertices& vertices, const Indices& triangles) : groups(positionIds(vertices)) {
    int lastGroup = groups.empty() ? -1 : *std::max_element(groups.begin(), groups.end());
    connect(triangles, vertices.size(), nullptr, byVertex, vertexEnds);
    connect(triangles, size_t(lastGroup + 1), &groups, byGroup, groupEnds);
}

// Returns how far the corners of a face can move along their normals before its size falls to the fraction `least`. The
// size is a quadratic function of that distance.
static float foldLimit(const Vector3 (&corner)[3], const Vector3 (&normal)[3]) {
    constexpr float least = 0.3f;
    Vector3 b = corner[1] - corner[0], c = corner[2] - corner[0], towardsB = normal[1] - normal[0],
            towardsC = normal[2] - normal[0];
    Vector3 face = cross(b, c);
    // Measured along the original normal, the size at distance d is size + slope * d + bend * d *
    // d.
    double size = dot(face, face), slope = dot(cross(b, towardsC) + cross(towardsB, c), face),
           bend = dot(cross(towardsB, towardsC), face);
    double discriminant = slope * slope - 4 * bend * size * (1 - least);
    // Without a real solution the face never shrinks that far, and a face without area sets no
    // limit.
    if (discriminant < 0 || size <= 0) return std::numeric_limits<float>::infinity();
    // This form of the quadratic formula gives the nearest distance ahead and needs no division by
    // bend, which can be 0: size 1, slope -0.7 and bend 0 give 1.4 / 1.4 = 1.
    double reach = 2 * size * (1 - least) / (std::sqrt(discriminant) - slope);
    return reach > 0 ? float(reach) : std::numeric_limits<float>::infinity();
}

std::vector<float> foldLimits(const Vertices& vertices, const Vertices& normals, const Indices& triangles,
                              const Neighbours& neighbours) {
    constexpr float steepest = 0.5f; // maximum change of the limit per unit of distance
    std::vector<float> groupLimits(neighbours.groupCount(), std::numeric_limits<float>::infinity()),
        limits(vertices.size());
    Vertices positions(groupLimits.size());
    for (size_t i = 0; i < vertices.size(); ++i) positions[size_t(neighbours.groupOf(i))] = vertices[i];
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        size_t a = size_t(triangles[t]), b = size_t(triangles[t + 1]), c = size_t(triangles[t + 2]);
        float limit = foldLimit({vertices[a], vertices[b], vertices[c]}, {normals[a], normals[b], normals[c]});
        for (size_t corner : {a, b, c}) {
            float& known = groupLimits[size_t(neighbours.groupOf(corner))];
            known = std::min(known, limit);
        }
    }
    bool hasChanged = true;
    // Stops after a sweep without changes, or after 50. Alternating directions carry a limit
    // quickly both up and down the ids.
    for (int sweep = 0; sweep < 50 && std::exchange(hasChanged, false); ++sweep)
        for (size_t n = 0; n < groupLimits.size(); ++n) {
            size_t g = sweep % 2 ? groupLimits.size() - 1 - n : n;
            for (int other : neighbours.ofGroup(g)) {
                // A neighbour with limit 0.01 at distance 0.02 allows at most 0.01 + 0.5 * 0.02 =
                // 0.02 here, so limits rise gradually around a tight spot.
                float limit = groupLimits[size_t(other)] + steepest * distance(positions[g], positions[size_t(other)]);
                if (limit < groupLimits[g]) groupLimits[g] = limit, hasChanged = true;
            }
        }
    for (size_t i = 0; i < limits.size(); ++i) limits[i] = groupLimits[size_t(neighbours.groupOf(i))];
    return limits;
}
