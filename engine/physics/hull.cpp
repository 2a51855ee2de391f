#include "engine/physics/hull.h"

#include "engine/physics/async_shapes.h"
#include "engine/physics/inside.h"

#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <BulletCollision/CollisionShapes/btShapeHull.h>
#include <LinearMath/btConvexHullComputer.h>

#include <algorithm>
#include <cstring>

namespace engine {

void Hull::findSides() {
    initializePolyhedralFeatures();
    const btConvexPolyhedron& sides = *getConvexPolyhedron();
    for (int i = 0; i < sides.m_faces.size(); ++i) {
        const btScalar* plane = sides.m_faces[i].m_plane;
        btScalar best;
        outermost.push_back(getUnscaledPoints()[std::max(
            btVector3(plane[0], plane[1], plane[2]).maxDot(getUnscaledPoints(), getNumPoints(), best), 0l)]);
    }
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
    if (hull.faces.size() >= 4 && !c.planes.empty()) shape->findSides();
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
