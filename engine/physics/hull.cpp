#include "engine/physics/hull.h"

#include "engine/physics/async_shapes.h"
#include "engine/physics/inside.h"

#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <BulletCollision/CollisionShapes/btShapeHull.h>
#include <LinearMath/btConvexHullComputer.h>

#include <algorithm>
#include <cstring>
#include <numeric>

namespace engine {

namespace {
// Joins neighbouring faces of a computed hull that lie in one plane. Rounding divides flat sides into several faces,
// and a plate that touches the ground with only one of them would sink in.
struct SideFinder {
    using Edge = btConvexHullComputer::Edge;
    explicit SideFinder(const btConvexHullComputer& hull)
        : hull(hull), faceOfEdge(size_t(hull.edges.size())), isJoined(size_t(hull.faces.size())) {
        for (int face = 0; face < hull.faces.size(); ++face) {
            btVector3 normal(0, 0, 0), origin = hull.vertices[hull.edges[hull.faces[face]].getSourceVertex()];
            eachEdge(face, [&](const Edge& edge) {
                faceOfEdge[size_t(&edge - &hull.edges[0])] = face;
                normal += (hull.vertices[edge.getSourceVertex()] - origin)
                              .cross(hull.vertices[edge.getTargetVertex()] - origin);
            });
            normals.push_back(normal);
        }
    }
    template <class Call> void eachEdge(int face, const Call& call) const {
        const Edge *first = &hull.edges[hull.faces[face]], *edge = first;
        do call(*edge);
        while ((edge = edge->getNextEdgeOfFace()) != first);
    }
    int faceBehind(const Edge& edge) const { return faceOfEdge[size_t(edge.getReverseEdge() - &hull.edges[0])]; }
    // Returns the side that contains this face.
    btFace sideOf(int face) {
        constexpr btScalar flat = 0.999f; // minimum cosine of the angle between joined faces
        const btVector3 normal = normals[size_t(face)].normalized();
        std::vector<int> side{face};
        auto contains = [&](int other) { return std::find(side.begin(), side.end(), other) != side.end(); };
        const Edge* border = nullptr;
        for (size_t i = 0; i < side.size(); ++i) {
            isJoined[size_t(side[i])] = true;
            eachEdge(side[i], [&](const Edge& edge) {
                int next = faceBehind(edge);
                const btVector3& other = normals[size_t(next)];
                if (contains(next)) return;
                if (!isJoined[size_t(next)] && normal.dot(other) >= flat * other.length()) side.push_back(next);
                else border = &edge;
            });
        }
        btFace polygon;
        polygon.m_plane[3] = 0;
        for (int i = 0; i < 3; ++i) polygon.m_plane[i] = normal[i];
        const Edge* edge = border;
        do {
            const btVector3& corner = hull.vertices[edge->getSourceVertex()];
            polygon.m_plane[3] = std::min(polygon.m_plane[3], -normal.dot(corner));
            polygon.m_indices.push_back(edge->getSourceVertex());
            edge = edge->getNextEdgeOfFace();
            while (contains(faceBehind(*edge))) edge = edge->getReverseEdge()->getNextEdgeOfFace();
        } while (edge != border);
        return polygon;
    }
    const btConvexHullComputer& hull;
    std::vector<int> faceOfEdge;
    std::vector<bool> isJoined;     // for each face
    std::vector<btVector3> normals; // of each face; as long as twice its area
};
}

void Hull::findSides(const btConvexHullComputer& hull) {
    SideFinder finder(hull);
    std::vector<int> faces(finder.normals.size());
    std::iota(faces.begin(), faces.end(), 0);
    auto sizeOf = [&](int face) { return finder.normals[size_t(face)].length2(); };
    std::stable_sort(faces.begin(), faces.end(), [&](int a, int b) { return sizeOf(a) > sizeOf(b); });
    btConvexPolyhedron sides;
    sides.m_vertices = hull.vertices;
    for (int face : faces) {
        if (finder.isJoined[size_t(face)] || !(sizeOf(face) > 0)) continue;
        const btFace& side = sides.m_faces.expand(finder.sideOf(face));
        btScalar best;
        outermost.push_back(getUnscaledPoints()[std::max(btVector3(side.m_plane[0], side.m_plane[1], side.m_plane[2])
                                                             .maxDot(getUnscaledPoints(), getNumPoints(), best),
                                                         0l)]);
    }
    sides.initialize();
    setPolyhedralFeatures(sides);
}

std::unique_ptr<Hull> Hull::copy() const {
    auto copy = std::make_unique<Hull>(getUnscaledPoints(), getNumPoints());
    copy->setMargin(getMargin());
    if (auto* sides = getConvexPolyhedron())
        copy->setPolyhedralFeatures(const_cast<btConvexPolyhedron&>(*sides)); // the copy only reads them
    copy->outermost = outermost;
    return copy;
}

glm::mat3 boxInertia(const Vector3& size) {
    Vector3 s = size * size / 12.0f;
    return glm::mat3(s.y + s.z, 0, 0, 0, s.x + s.z, 0, 0, 0, s.x + s.y);
}

// Computes the planes, volume, mass centre and inertia of a hull.
static void measureHull(ColliderState& c, const btConvexHullComputer& hull, const Vector3& middle) {
    c.planes.clear();
    c.volume = 0;
    Vector3 center{0};
    glm::mat3 spread(0);
    for (int face = 0; face < hull.faces.size(); ++face) {
        const auto* first = &hull.edges[hull.faces[face]];
        const auto* edge = first->getNextEdgeOfFace();
        Vector3 a = of(hull.vertices[first->getSourceVertex()]) - middle, normal{0};
        for (; edge->getTargetVertex() != first->getSourceVertex(); edge = edge->getNextEdgeOfFace()) {
            Vector3 b = of(hull.vertices[edge->getSourceVertex()]) - middle;
            Vector3 d = of(hull.vertices[edge->getTargetVertex()]) - middle;
            Vector3 across = cross(b - a, d - a);
            float volume = dot(a, across) / 6;
            if (volume < 0)
                volume = -volume, across = -across; // the middle lies inside, so this turns the normal outwards
            normal += across;
            Vector3 sum = a + b + d;
            c.volume += volume;
            center += volume / 4 * sum;
            spread += volume / 20 *
                      (glm::outerProduct(a, a) + glm::outerProduct(b, b) + glm::outerProduct(d, d) +
                       glm::outerProduct(sum, sum));
        }
        if (float size = length(normal); size > 0) {
            normal /= size;
            c.planes.emplace_back(normal.x, normal.y, normal.z, dot(normal, a + middle));
        }
    }
    if (c.volume < 1e-12f) return;
    center /= c.volume;
    spread = spread / c.volume - glm::outerProduct(center, center);
    c.inertia = glm::mat3(spread[0][0] + spread[1][1] + spread[2][2]) - spread;
    c.massCenter = center + middle;
}

static void buildHull(ColliderState& c, std::span<const Vector3> points) {
    std::vector<Vector3> scaled(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        scaled[i] = points[i] * c.scale;
        if (!isFinite(scaled[i]))
            throw Error("the mesh of {0} has a point that is not finite", c.collider.object().name());
    }
    btConvexHullComputer hull;
    hull.compute(&scaled[0].x, int(sizeof(Vector3)), int(scaled.size()), 0, 0);
    if (hull.faces.size() < 4) { // thicken a sheet, because without sides it would touch the ground at one corner only
        scaled.clear();
        for (int i = 0; i < hull.vertices.size(); ++i)
            for (int corner = 0; corner < 8; ++corner)
                scaled.push_back(of(hull.vertices[i]) +
                                 minRadius * (Vector3(corner & 1, corner >> 1 & 1, corner >> 2) * 2.0f - Vector3(1)));
        if (scaled.empty()) return;
        hull.compute(&scaled[0].x, int(sizeof(Vector3)), int(scaled.size()), 0, 0);
    }
    if (hull.vertices.size() > 64) { // simplify it, because each vertex slows down every test
        btConvexHullShape all(&hull.vertices[0].x(), hull.vertices.size(), sizeof(btVector3));
        all.setMargin(0); // otherwise the new vertices lie outside by Bullet's default margin of 4 cm
        btShapeHull fewer(&all);
        if (fewer.buildHull(0))
            hull.compute(&fewer.getVertexPointer()->x(), int(sizeof(btVector3)), fewer.numVertices(), 0, 0);
    }
    if (hull.vertices.size() == 0) return;
    Vector3 middle{0}, low(1e30f), high(-1e30f);
    for (int i = 0; i < hull.vertices.size(); ++i) {
        Vector3 v = of(hull.vertices[i]);
        middle += v / float(hull.vertices.size());
        low = glm::min(low, v);
        high = glm::max(high, v);
    }
    c.massCenter = middle;
    c.inertia = boxInertia(high - low);
    measureHull(c, hull, middle);
    c.outerRadius = length(high - low) / 2;
    c.innerRadius = c.outerRadius;
    for (auto& plane : c.planes) c.innerRadius = std::min(c.innerRadius, plane.w() - plane.dot(bt(middle)));
    c.innerRadius = std::max(c.innerRadius, minRadius);
    // Bullet adds a margin around the hull, so it is shrunk by that first.
    btAlignedObjectArray<btVector3> corners = hull.vertices;
    float margin = float(hull.compute(&corners[0].x(), int(sizeof(btVector3)), corners.size(), thinMargin, 0.2f));
    auto shape = std::make_unique<Hull>(&hull.vertices[0], hull.vertices.size());
    shape->setMargin(std::max(margin, 1e-5f));
    if (hull.faces.size() >= 4 && !c.planes.empty()) shape->findSides(hull);
    c.shape = std::move(shape);
    c.kind = ColliderState::Kind::Hull;
}

// --- hulls shared by all colliders with the same points

struct SharedHull {
    std::unique_ptr<Hull> shape;
    std::vector<btVector4> planes;
    Vector3 scale, massCenter;
    float volume, innerRadius, outerRadius;
    glm::mat3 inertia;
};
namespace {
struct HullCache {
    std::shared_ptr<const SharedHull> find(uint64_t key) const {
        auto known = all.find(key);
        return known == all.end() ? nullptr : known->second.lock();
    }
    void add(uint64_t key, const std::shared_ptr<const SharedHull>& hull) {
        if (all.size() >= maxSize) {
            std::erase_if(all, [](auto& one) { return one.second.expired(); });
            maxSize = std::max(all.size() * 2, size_t(64));
        }
        all[key] = hull;
    }
    std::unordered_map<uint64_t, std::weak_ptr<const SharedHull>> all; // expired entries are removed at `maxSize`
    size_t maxSize = 64;
};
struct StateAccess : MeshCollider {
    using MeshCollider::state;
};
}
static PerWorld<HullCache> hullCache;

static uint64_t keyOf(std::span<const Vector3> points, const Vector3& scale) {
    uint64_t key = points.size();
    auto add = [&](const Vector3& v) {
        uint32_t bits[3];
        std::memcpy(bits, &v, sizeof bits);
        for (uint32_t part : bits) key = (key ^ part) * 0x9e3779b97f4a7c15ull, key ^= key >> 32;
    };
    add(scale);
    for (const Vector3& point : points) add(point);
    return key;
}

static void take(ColliderState& c, const std::shared_ptr<const SharedHull>& hull) {
    c.mesh.reset();
    c.shape = hull->shape->copy();
    c.planes = hull->planes;
    c.scale = hull->scale, c.massCenter = hull->massCenter, c.offset = Vector3{0};
    c.volume = hull->volume, c.innerRadius = hull->innerRadius, c.outerRadius = hull->outerRadius;
    c.inertia = hull->inertia;
    c.kind = ColliderState::Kind::Hull;
}

void takeHullOf(ColliderState& c, std::span<const Vector3> points) {
    c.hasCurrentHull = true;
    uint64_t key = keyOf(points, c.scale);
    c.hull = hullCache->find(key);
    if (c.hull) return take(c, c.hull);
    buildHull(c, points);
    if (!c.shape) return;
    auto& shape = static_cast<const Hull&>(*c.shape);
    c.hull = std::make_shared<SharedHull>(
        SharedHull{shape.copy(), c.planes, c.scale, c.massCenter, c.volume, c.innerRadius, c.outerRadius, c.inertia});
    hullCache->add(key, c.hull);
}

std::shared_ptr<const SharedHull> buildHullAhead(MeshCollider& collider) {
    ColliderState& c = *(collider.*&StateAccess::state);
    if (!c.isEnabled) buildShape(c);
    return c.hull;
}

}
