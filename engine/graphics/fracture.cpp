/*
 * Breaks a mesh into closed pieces by cutting it with random planes. The triangles are first
 * gathered as loose faces with rounded corners, and open edges are closed. Then the largest part
 * is split in two again and again: `keepAbove` cuts it once for either side of the plane and
 * collects the open edges, and `close` covers them. All of this relies on exact equality of
 * positions, since edges find each other by their end points. Finally every part becomes a mesh
 * with as many submeshes as the original.
 */
#include "engine/graphics/fracture.h"

#include <algorithm>
#include <map>
#include <numeric>

namespace engine {

namespace {
struct Corner {
    Vector3 place{0}, normal{0};
    Vector2 uv{0};
};
struct Face {
    Corner corners[3];
    int submesh = 0;
};
using Faces = std::vector<Face>;

// The points of the plane satisfy dot(normal, point) = away, so `above` is positive on the side to
// which the normal points. Negating both members gives the same plane seen from the other side.
struct Plane {
    Vector3 normal;
    float away;
    float above(const Vector3& point) const { return dot(normal, point) - away; }
};

// An edge of a cut that is still open, in the winding order of its face.
struct Edge {
    Vector3 from, to;
    int submesh;
};

bool isBefore(const Vector3& a, const Vector3& b) {
    return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
}

// Sorts the ends, so that both faces of an edge get exactly the same point.
Corner between(const Corner& a, const Corner& b, const Plane& plane) {
    if (isBefore(b.place, a.place)) return between(b, a, plane);
    // The heights tell how far along the edge the plane lies: -1 and 3 give t = -1 / -4 = 0.25.
    // The ends are on different sides, so the difference isn't zero. The reversed plane negates
    // both heights and gives the same t, so both halves get the same point.
    float low = plane.above(a.place), high = plane.above(b.place), t = low / (low - high);
    return {lerp(a.place, b.place, t), normalized(lerp(a.normal, b.normal, t)), a.uv + (b.uv - a.uv) * t};
}

// Cuts the faces at the plane, keeps the parts above it, and adds the edges of the cut to `border`.
void keepAbove(const Faces& faces, const Plane& plane, Faces& kept, std::vector<Edge>& border) {
    for (const Face& face : faces) {
        bool isAbove[3];
        int count = 0;
        // Assigns the flag and counts it at once. A corner exactly on the plane counts as above
        // it, also for the reversed plane.
        for (int i = 0; i < 3; ++i) count += isAbove[i] = plane.above(face.corners[i].place) >= 0;
        if (count == 3) kept.push_back(face);
        if (count == 0 || count == 3) continue;
        int odd = 0; // the only corner on its side of the plane
        while (isAbove[odd] != (count == 1)) ++odd;
        const Corner &a = face.corners[odd], &b = face.corners[(odd + 1) % 3], &c = face.corners[(odd + 2) % 3];
        Corner ab = between(a, b, plane), ca = between(a, c, plane);
        if (count == 1) {
            // One corner above leaves a triangle. Two leave a quadrilateral, which is split into
            // two triangles; its open edge then runs the other way, from `ca` to `ab`.
            kept.push_back({{a, ab, ca}, face.submesh});
            border.push_back({ab.place, ca.place, face.submesh});
        } else {
            kept.push_back({{ab, b, c}, face.submesh});
            kept.push_back({{ab, c, ca}, face.submesh});
            border.push_back({ca.place, ab.place, face.submesh});
        }
    }
}

struct Before {
    bool operator()(const Vector3& a, const Vector3& b) const { return isBefore(a, b); }
};

// Closes each ring of the border with triangles around its centre.
void close(const std::vector<Edge>& border, Faces& faces) {
    // Numbers the distinct positions and joins those linked by an edge into sets. In `ring` a
    // position points towards the representative of its set, which points to itself. Edges A-B,
    // B-C and C-A get the numbers 0, 1 and 2 and all end at 2, so several separate holes in one
    // cut get a cover each.
    std::map<Vector3, size_t, Before> numbers;
    std::vector<size_t> ring;
    auto numberOf = [&](const Vector3& place) {
        auto [found, isNew] = numbers.emplace(place, ring.size());
        if (isNew) ring.push_back(ring.size());
        return found->second;
    };
    auto ringOf = [&](size_t number) {
        while (ring[number] != number) number = ring[number] = ring[ring[number]];
        return number;
    };
    for (const Edge& edge : border) {
        size_t from = numberOf(edge.from), to = numberOf(edge.to);
        ring[ringOf(from)] = ringOf(to);
    }
    struct Cover {
        Vector3 middle{0}, outwards{0};
        float count = 0;
    };
    std::map<size_t, Cover> covers;
    for (const Edge& edge : border) {
        Cover& cover = covers[ringOf(numberOf(edge.from))];
        // Both ends of each edge are added, hence the count of 2. In a simple closed ring every
        // point thus counts twice and the mean isn't skewed.
        cover.middle += edge.from + edge.to, cover.count += 2;
    }
    for (auto& [number, cover] : covers) cover.middle /= cover.count;
    for (const Edge& edge : border) {
        Cover& cover = covers[ringOf(numberOf(edge.from))];
        // Needs the finished centres, so it can't join the loop above. The cross products add up
        // to a vector weighted by area, so the parts of a dented ring that face backwards are
        // outweighed.
        cover.outwards += cross(edge.to - cover.middle, edge.from - cover.middle);
    }
    for (const Edge& edge : border) {
        // Such an edge arises where the plane just touches a corner; its triangle would have no
        // area.
        if (edge.from == edge.to) continue;
        const Cover& cover = covers[ringOf(numberOf(edge.from))];
        // Cross products with a nearly parallel vector are unreliable, so `right` replaces `up`
        // for covers that face almost straight up or down.
        Vector3 outwards = normalized(cover.outwards),
                side = normalized(cross(outwards, std::abs(outwards.y) < 0.9f ? up : right));
        auto corner = [&](const Vector3& place) {
            // The texture is laid flat onto the cover, with one unit of the mesh per repeat.
            return Corner{place, outwards, {dot(place, side), dot(place, cross(side, outwards))}};
        };
        // The ends are swapped because neighbouring faces pass their common edge in opposite
        // directions. The cover takes the submesh of the face beside it.
        faces.push_back({{corner(cover.middle), corner(edge.to), corner(edge.from)}, edge.submesh});
    }
}

// Closes open meshes, such as the label around a tin; otherwise the pieces cut from them would be open, too.
void closeHoles(Faces& faces) {
    struct Beside {
        int surplus = 0; // faces that go from the first point to the second, minus those in the other direction
        int submesh = 0;
    };
    struct PairBefore {
        bool operator()(const std::pair<Vector3, Vector3>& a, const std::pair<Vector3, Vector3>& b) const {
            return a.first == b.first ? isBefore(a.second, b.second) : isBefore(a.first, b.first);
        }
    };
    std::map<std::pair<Vector3, Vector3>, Beside, PairBefore> edges;
    for (const Face& face : faces)
        for (int i = 0; i < 3; ++i) {
            const Vector3 &from = face.corners[i].place, &to = face.corners[(i + 1) % 3].place;
            if (from == to) continue;
            bool isForward = isBefore(from, to);
            // Both directions of an edge share one sorted key. In a closed mesh they cancel to 0,
            // while an edge with a face on one side is left with 1 or -1, and the sign tells the
            // direction in which that face passes it.
            Beside& beside = edges[isForward ? std::pair(from, to) : std::pair(to, from)];
            beside.surplus += isForward ? 1 : -1, beside.submesh = face.submesh;
        }
    std::vector<Edge> border;
    for (auto& [ends, beside] : edges)
        for (int i = std::abs(beside.surplus); i > 0; --i)
            border.push_back(beside.surplus > 0 ? Edge{ends.first, ends.second, beside.submesh}
                                                : Edge{ends.second, ends.first, beside.submesh});
    close(border, faces);
}

Bounds boundsOf(const Faces& faces) {
    // Reads the first face, so the list mustn't be empty. `fracture` returns early for an empty
    // mesh and discards cuts with an empty side.
    Bounds box{faces[0].corners[0].place, Vector3(0)};
    for (const Face& face : faces)
        for (const Corner& corner : face.corners) box.include(corner.place);
    return box;
}

Keep<Mesh> meshOf(const Faces& faces, int submeshes) {
    auto mesh = make<Mesh>();
    auto &vertices = mesh->vertices.write(), &normals = mesh->normals.write();
    auto& uv = mesh->uv[0].write();
    std::vector<std::vector<uint32_t>> indices;
    indices.resize(size_t(submeshes));
    for (const Face& face : faces)
        for (const Corner& corner : face.corners) {
            // The index is the number of vertices before this one is added. Corners aren't shared
            // between faces, so the sharp edges of a cut keep their separate normals.
            indices[size_t(face.submesh)].push_back(uint32_t(vertices.size()));
            vertices.push_back(corner.place), normals.push_back(corner.normal), uv.push_back(corner.uv);
        }
    mesh->setSubmeshCount(submeshes);
    for (int i = 0; i < submeshes; ++i) mesh->setTriangles(indices[size_t(i)], i);
    mesh->recalculateBounds();
    return mesh;
}
}

// Rounds a position to about 0.01 mm, so that corners which differ only by rounding errors become equal.
static Vector3 rounded(const Vector3& place) { return glm::round(place * 65536.0f) / 65536.0f; }

// Returns nothing for a mesh without triangles, and may return fewer pieces than requested if too
// many cuts miss. A request for one piece or less gives the mesh as a single closed part.
std::vector<Keep<Mesh>> fracture(const Mesh& mesh, int pieces, Random& random) {
    std::vector<Faces> parts(1);
    bool hasNormals = mesh.normals.size() == mesh.vertices.size(), hasUv = mesh.uv[0].size() == mesh.vertices.size();
    for (int s = 0; s < mesh.submeshCount(); ++s) {
        if (mesh.submesh(s).topology != Topology::Triangles) continue;
        auto triangles = mesh.triangles(s);
        // Stops before an incomplete triangle at the end of the list.
        for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
            Face face;
            face.submesh = s;
            for (size_t i = 0; i < 3; ++i) {
                uint32_t v = triangles[t + i];
                face.corners[i] = {rounded(mesh.vertices[v]), hasNormals ? mesh.normals[v] : up,
                                   hasUv ? mesh.uv[0][v] : Vector2(0)};
            }
            parts[0].push_back(face);
        }
    }
    if (parts[0].empty()) return {};
    closeHoles(parts[0]);
    auto sizeOf = [](const Faces& part) { return length(boundsOf(part).extents); };
    // A successful try adds one part. The limit, 40 tries for 10 pieces, ends the loop if cuts
    // keep leaving one side empty.
    for (int tries = 0; int(parts.size()) < pieces && tries < pieces * 4; ++tries) {
        auto largest =
            std::max_element(parts.begin(), parts.end(), [&](auto& a, auto& b) { return sizeOf(a) < sizeOf(b); });
        Bounds box = boundsOf(*largest);
        // The diagonal of the box has length 1 here and the random vector 0.6, so the two can't
        // cancel out unless the box has no size.
        Vector3 along = normalized(box.extents / std::max(length(box.extents), 1e-6f) +
                                   random.onSphere() * 0.6f); // cuts mostly across the longest side
        // The plane passes near the middle of the box, shifted along its diagonal by at most a
        // fifth of the half size, so that the two halves differ.
        Plane plane{along, dot(along, box.center + box.extents * random.range(-0.2f, 0.2f))},
            back{-plane.normal, -plane.away};
        Faces upper, lower;
        std::vector<Edge> upperBorder, lowerBorder;
        keepAbove(*largest, plane, upper, upperBorder);
        keepAbove(*largest, back, lower, lowerBorder);
        if (upper.empty() || lower.empty()) continue;
        close(upperBorder, upper);
        close(lowerBorder, lower);
        *largest = std::move(upper);
        // This comes after the assignment to `*largest`, because adding a part can move the
        // vector's contents and invalidate the iterator.
        parts.push_back(std::move(lower));
    }
    std::vector<Keep<Mesh>> made;
    for (const Faces& part : parts) made.push_back(meshOf(part, mesh.submeshCount()));
    return made;
}

}
