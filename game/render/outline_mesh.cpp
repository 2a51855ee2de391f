#include "game/render/outline.h"

#include "engine/core/thread.h"

#include <atomic>
#include <cstring>

using namespace engine;

namespace {
struct Corner {            // all vertices at one position
    Vector3 direction{0};  // sum of the surrounding faces' normals, weighted by angle
    Vector3 neighbours{0}; // sum of the adjacent corners' positions
    int count = 0;         // number of positions in `neighbours`
    float minCosine = 1;   // smallest cosine of the angles between `direction` and the surrounding normals
};
struct PositionHash {
    size_t operator()(const Vector3& p) const {
        uint32_t bits[3];
        std::memcpy(bits, &p, sizeof bits);
        return (size_t(bits[0]) * 73856093) ^ (size_t(bits[1]) * 19349663) ^ (size_t(bits[2]) * 83492791);
    }
};
struct Edge {
    uint32_t from, to;
    int triangles = 0;
    Vector3 outward{0};
};
}

// Returns for each vertex its outward direction, and as w the factor that keeps the outline's width at edges.
static std::vector<Vector4> outwardDirections(const std::vector<Vector3>& vertices,
                                              const std::vector<uint32_t>& indices, const Vector3& extents,
                                              const Vector3& scale) {
    std::unordered_map<Vector3, uint32_t, PositionHash> cornerAt;
    std::vector<uint32_t> cornerOf(vertices.size());
    std::vector<Vector3> positions;
    Vector3 size = extents * glm::abs(scale);
    float grid = std::max({size.x, size.y, size.z, 1e-6f}) / 65536; // vertices that are closer than this share a corner
    for (size_t i = 0; i < cornerOf.size(); ++i) {
        Vector3 p = glm::round(vertices[i] * scale / grid) * grid + Vector3(0); // -0 becomes 0
        auto [found, isNew] = cornerAt.try_emplace(p, uint32_t(positions.size()));
        if (isNew) positions.push_back(p);
        cornerOf[i] = found->second;
    }

    float side = scale.x * scale.y * scale.z < 0 ? -1.0f : 1.0f; // a negative scale reverses the triangles
    std::vector<Corner> corners(positions.size());
    struct Plane {
        uint32_t corner;
        Vector3 normal;
    };
    std::vector<Plane> planes;
    std::unordered_map<uint64_t, Edge> edges;
    auto addNormal = [&](uint32_t corner, const Vector3& normal, float weight) {
        corners[corner].direction += normal * weight;
        planes.push_back({corner, normal});
    };
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        uint32_t c[3] = {cornerOf[indices[i]], cornerOf[indices[i + 1]], cornerOf[indices[i + 2]]};
        Vector3 normal = glm::cross(positions[c[1]] - positions[c[0]], positions[c[2]] - positions[c[0]]);
        float area = glm::length(normal);
        if (area < 1e-12f) continue;
        normal *= side / area;
        for (int k = 0; k < 3; ++k) {
            uint32_t here = c[k], next = c[(k + 1) % 3], other = c[(k + 2) % 3];
            Vector3 x = normalized((positions[next] - positions[here]) * 1000.0f),
                    y = normalized((positions[other] - positions[here]) * 1000.0f);
            addNormal(here, normal, std::acos(clamp(dot(x, y), -1, 1)));
            corners[here].neighbours += positions[next] + positions[other], corners[here].count += 2;
            Edge& edge = edges[uint64_t(std::min(here, next)) << 32 | std::max(here, next)];
            edge.from = here, edge.to = next, ++edge.triangles;
            edge.outward = glm::cross(x, normal);
            if (dot(edge.outward, y) > 0) edge.outward = -edge.outward;
        }
    }
    // At an open edge, vertices move only sideways, away from the surface.
    std::vector<bool> isOpen(corners.size());
    for (auto& [key, edge] : edges)
        if (edge.triangles == 1) isOpen[edge.from] = isOpen[edge.to] = true;
    std::erase_if(planes, [&](const Plane& plane) { return isOpen[plane.corner]; });
    for (size_t i = 0; i < corners.size(); ++i)
        if (isOpen[i]) corners[i].direction = Vector3(0);
    for (auto& [key, edge] : edges)
        if (edge.triangles == 1)
            for (uint32_t end : {edge.from, edge.to}) addNormal(end, normalized(edge.outward), 1);

    for (Corner& corner : corners) {
        bool isFlat = glm::length(corner.direction) < 0.05f; // the normals of a sheet's two sides cancel each other out
        Vector3 middle = corner.count ? corner.neighbours / float(corner.count) : Vector3(0);
        corner.direction = isFlat ? (positions[size_t(&corner - corners.data())] - middle) * 1000.0f : corner.direction;
        corner.direction = normalized(corner.direction);
    }
    for (const Plane& plane : planes)
        corners[plane.corner].minCosine =
            std::min(corners[plane.corner].minCosine, dot(corners[plane.corner].direction, plane.normal));

    std::vector<Vector4> tangents(cornerOf.size());
    // The copy is drawn with the scale, so the directions are divided by it.
    Vector3 unscale = 1.0f / glm::max(glm::abs(scale), Vector3(1e-6f)) * glm::sign(scale + Vector3(1e-20f));
    for (size_t i = 0; i < tangents.size(); ++i) {
        const Corner& corner = corners[cornerOf[i]];
        tangents[i] = Vector4(glm::normalize(corner.direction * unscale + Vector3(0, 1e-12f, 0)),
                              1 / clamp(corner.minCosine, 0.7f, 1));
    }
    return tangents;
}

static std::vector<uint32_t> allTriangles(const Mesh& mesh) {
    auto all = mesh.triangles();
    return {all.begin(), all.end()};
}

namespace {
// Calculates the directions for a mesh once: on a pool thread, or in result() if none has started yet.
struct DirectionsJob {
    std::vector<Vector3> vertices;
    std::vector<uint32_t> triangles;
    Vector3 extents, scale;
    std::vector<Vector4> directions;
    std::atomic<bool> isBegun = false, isDone = false;

    void work() {
        if (isBegun.exchange(true)) return;
        directions = outwardDirections(vertices, triangles, extents, scale);
        vertices = {}, triangles = {};
        isDone = true;
        isDone.notify_all();
    }

    const std::vector<Vector4>& result() {
        work();
        isDone.wait(false);
        return directions;
    }
};
struct CachedMesh {
    Ref<const Mesh> source;
    uint32_t version; // of the source
    Vector3 scale;
    std::shared_ptr<DirectionsJob> job; // null once there is a copy
    Ref<Mesh> copy;                     // null when no outline uses it any more
};
}
static PerWorld<std::unordered_map<const Mesh*, std::vector<CachedMesh>>> cache;

static CachedMesh& cachedMesh(const Mesh& source, const Vector3& scale) {
    if (!cache->contains(&source)) std::erase_if(*cache, [](auto& one) { return !one.second.front().source; });
    auto& known = (*cache)[&source];
    std::erase_if(known,
                  [&](const CachedMesh& one) { return one.source != &source || one.version != source.version(); });
    auto found = std::ranges::find_if(known, [&](const CachedMesh& one) { return same(one.scale, scale); });
    CachedMesh& one = found != known.end()
                          ? *found
                          : known.emplace_back(CachedMesh{&source, source.version(), scale, nullptr, nullptr});
    if (one.copy || one.job) return one;
    one.job = std::make_shared<DirectionsJob>();
    one.job->vertices = source.vertices;
    one.job->triangles = allTriangles(source);
    one.job->extents = source.bounds.extents;
    one.job->scale = scale;
    return one;
}

namespace {
// Starts at most one background calculation per frame, because each copies a mesh and a new room may need many.
struct OutlineMeshQueue {
    explicit OutlineMeshQueue(World& world) {
        world.at(Stage::End, [this] {
            for (bool isNew = false; !isNew && !requests.empty(); requests.pop_back()) isNew = begin(requests.back());
        });
    }

    bool begin(const std::pair<Ref<const Mesh>, Vector3>& one) {
        if (!one.first || !one.first->validationError().empty()) return false;
        auto job = cachedMesh(*one.first, one.second).job;
        if (!job || job->isBegun) return false;
        runInPool([job] { job->work(); });
        return true;
    }

    std::vector<std::pair<Ref<const Mesh>, Vector3>> requests;
};
}
void prepareOutlineMesh(const Mesh& source, const Vector3& scale) {
    World::current().part<OutlineMeshQueue>().requests.emplace_back(&source, scale);
}

Keep<Mesh> outlineMeshOf(const Mesh& source, const Vector3& scale) {
    if (!source.validationError().empty()) return source.copy(); // the renderer logs the fault
    CachedMesh& one = cachedMesh(source, scale);
    if (one.copy) return one.copy.get();
    Keep<Mesh> copy = source.copy();
    if (copy->submeshCount() > 1) {
        copy->setSubmeshCount(1);
        copy->setTriangles(allTriangles(source));
        copy->recalculateNormals();
    }
    copy->tangents = one.job->result();
    one.job = nullptr;
    one.copy = copy;
    return copy;
}
