#include "engine/physics/distance.h"

#include "engine/physics/hull.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btConvexPolyhedron.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>

#include <glm/geometric.hpp>
#include <glm/vec3.hpp>

#include <cmath>
#include <initializer_list>
#include <limits>
#include <utility>

namespace engine {

namespace {

using Point = glm::dvec3;
Point of(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
btVector3 bt(const Point& p) { return {btScalar(p.x), btScalar(p.y), btScalar(p.z)}; }

// A shape without its rounding radius: a point for a sphere, a segment for a capsule, otherwise the polyhedron itself.
struct Core {
    Core(const btConvexShape& shape, const btTransform& transform)
        : shape(shape), type(shape.getShapeType()), transform(transform) {
        if (type != BOX_SHAPE_PROXYTYPE && type != TRIANGLE_SHAPE_PROXYTYPE) radius = shape.getMargin();
    }
    btVector3 localSupport(const btVector3& direction) const {
        switch (type) {
        case SPHERE_SHAPE_PROXYTYPE: return {0, 0, 0};
        case CAPSULE_SHAPE_PROXYTYPE: {
            auto& capsule = static_cast<const btCapsuleShape&>(shape);
            btVector3 end(0, 0, 0);
            end[capsule.getUpAxis()] =
                direction[capsule.getUpAxis()] < 0 ? -capsule.getHalfHeight() : capsule.getHalfHeight();
            return end;
        }
        case BOX_SHAPE_PROXYTYPE: {
            btVector3 half = static_cast<const btBoxShape&>(shape).getHalfExtentsWithMargin();
            return {direction.x() < 0 ? -half.x() : half.x(), direction.y() < 0 ? -half.y() : half.y(),
                    direction.z() < 0 ? -half.z() : half.z()};
        }
        case TRIANGLE_SHAPE_PROXYTYPE:
            return farthest(static_cast<const btTriangleShape&>(shape).m_vertices1, 3, direction);
        case CONVEX_HULL_SHAPE_PROXYTYPE: {
            auto& hull = static_cast<const btConvexHullShape&>(shape);
            return farthest(hull.getUnscaledPoints(), hull.getNumPoints(), direction);
        }
        default: return shape.localGetSupportingVertexWithoutMargin(direction);
        }
    }
    static btVector3 farthest(const btVector3* points, int count, const btVector3& direction) {
        btScalar best;
        // `maxDot` returns -1 when `direction` is not finite.
        return points[std::max(direction.maxDot(points, count, best), 0l)];
    }
    Point support(const Point& direction) const {
        return of(transform * localSupport(bt(direction) * transform.getBasis()));
    }

    const btConvexShape& shape;
    int type;
    btTransform transform;
    double radius = 0;
};

// The simplex of the GJK algorithm, in the Minkowski difference of two shapes. `reduce` keeps the part that is nearest
// to the origin.
struct Simplex {
    Point difference[4], onB[4];
    double weight[4] = {1, 0, 0, 0};
    int count = 0;

    Point nearest() const {
        Point sum(0);
        for (int i = 0; i < count; ++i) sum += weight[i] * difference[i];
        return sum;
    }
    Point nearestOnB() const {
        Point sum(0);
        for (int i = 0; i < count; ++i) sum += weight[i] * onB[i];
        return sum;
    }
    void keep(std::initializer_list<std::pair<int, double>> corners) {
        Point d[4], b[4];
        int n = 0;
        for (auto [i, share] : corners) {
            d[n] = difference[i];
            b[n] = onB[i];
            weight[n++] = share;
        }
        for (int i = 0; i < n; ++i) difference[i] = d[i], onB[i] = b[i];
        count = n;
    }
    void reduceLine(int a, int b) {
        Point along = difference[b] - difference[a];
        double size = glm::dot(along, along), t = size > 0 ? -glm::dot(difference[a], along) / size : 0;
        if (t <= 0) keep({{a, 1}});
        else if (t >= 1) keep({{b, 1}});
        else keep({{a, 1 - t}, {b, t}});
    }
    void reduceTriangle(int i, int j, int k) {
        Point a = difference[i], b = difference[j], c = difference[k], ab = b - a, ac = c - a;
        double d1 = -glm::dot(ab, a), d2 = -glm::dot(ac, a), d3 = -glm::dot(ab, b), d4 = -glm::dot(ac, b),
               d5 = -glm::dot(ab, c), d6 = -glm::dot(ac, c);
        if (d1 <= 0 && d2 <= 0) return keep({{i, 1}});
        if (d3 >= 0 && d4 <= d3) return keep({{j, 1}});
        double vc = d1 * d4 - d3 * d2;
        if (vc <= 0 && d1 >= 0 && d3 <= 0) return reduceLine(i, j);
        if (d6 >= 0 && d5 <= d6) return keep({{k, 1}});
        double vb = d5 * d2 - d1 * d6;
        if (vb <= 0 && d2 >= 0 && d6 <= 0) return reduceLine(i, k);
        double va = d3 * d6 - d5 * d4;
        if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) return reduceLine(j, k);
        double all = va + vb + vc;
        if (all <= 0) return reduceLine(i, j);
        keep({{i, va / all}, {j, vb / all}, {k, vc / all}});
    }
    // Returns false when the simplex contains the origin.
    bool reduce() {
        if (count == 2) reduceLine(0, 1);
        else if (count == 3) reduceTriangle(0, 1, 2);
        else if (count == 4) return reduceTetrahedron();
        return true;
    }
    bool reduceTetrahedron() {
        static constexpr int faces[4][4] = {{0, 1, 2, 3}, {0, 2, 3, 1}, {0, 3, 1, 2}, {1, 3, 2, 0}};
        Simplex best;
        double shortest = std::numeric_limits<double>::max();
        for (auto& face : faces) {
            const Point &a = difference[face[0]], &b = difference[face[1]], &c = difference[face[2]];
            Point normal = glm::cross(b - a, c - a);
            double inside = glm::dot(normal, difference[face[3]] - a), origin = -glm::dot(normal, a);
            if (inside * origin > 0) continue; // the origin lies on the inner side of this face
            Simplex part = *this;
            part.reduceTriangle(face[0], face[1], face[2]);
            Point nearest = part.nearest();
            if (double far = glm::dot(nearest, nearest); far < shortest) shortest = far, best = part;
        }
        if (shortest == std::numeric_limits<double>::max()) return false;
        *this = best;
        return true;
    }
};

// Calls back for each face of a polyhedron, with its outward normal and the farthest point along it, in the world's
// axes.
template <class Call> void eachSide(const Core& core, const Call& call) {
    const btMatrix3x3& basis = core.transform.getBasis();
    auto side = [&](const btVector3& normal) { call(normal, core.support(of(normal))); };
    if (core.type == BOX_SHAPE_PROXYTYPE) {
        for (int i = 0; i < 3; ++i) side(basis.getColumn(i)), side(-basis.getColumn(i));
    } else if (core.type == TRIANGLE_SHAPE_PROXYTYPE) {
        btVector3 normal;
        static_cast<const btTriangleShape&>(core.shape).calcNormal(normal);
        side(basis * normal);
    } else if (core.type == CONVEX_HULL_SHAPE_PROXYTYPE) {
        auto& hull = static_cast<const Hull&>(core.shape);
        for (size_t i = 0; i < hull.outermost.size(); ++i) {
            const btScalar* plane = hull.getConvexPolyhedron()->m_faces[int(i)].m_plane;
            call(basis * btVector3(plane[0], plane[1], plane[2]), of(core.transform * hull.outermost[i]));
        }
    }
}

// Returns the smallest penetration depth along any face normal of the two shapes.
Gap penetration(const Core& a, const Core& b) {
    Gap out{-std::numeric_limits<float>::max(), {0, 1, 0}, b.transform.getOrigin()};
    auto consider = [&](const btVector3& normal, const Point& low, const Point& high,
                        bool sideOfA) { // `a` leaves `b` along the normal
        Point n = of(normal);
        float distance = float(glm::dot(low - high, n) - a.radius - b.radius);
        if (distance > out.distance)
            out = {distance, normal, sideOfA ? bt(high + n * b.radius) : bt(low - n * (a.radius + double(distance)))};
    };
    eachSide(
        b, [&](const btVector3& normal, const Point& high) { consider(normal, a.support(-of(normal)), high, false); });
    eachSide(a,
             [&](const btVector3& normal, const Point& low) { consider(-normal, low, b.support(-of(normal)), true); });
    if (out.distance == -std::numeric_limits<float>::max()) { // two round shapes with the same centre
        btVector3 axis = a.transform.getOrigin() - b.transform.getOrigin();
        axis = axis.length2() > 1e-12f ? axis.normalized() : btVector3(0, 1, 0);
        consider(axis, a.support(-of(axis)), b.support(of(axis)), false);
    }
    return out;
}

// The GJK search for the nearest points of two shapes. It moves them to the origin, where floats are more precise.
struct Search {
    Search(const btConvexShape& shapeA, const btTransform& transformA, const btConvexShape& shapeB,
           const btTransform& transformB, float maxDistance)
        : a(shapeA, btTransform(transformA.getBasis(), transformA.getOrigin() - transformB.getOrigin())),
          b(shapeB, btTransform(transformB.getBasis(), {0, 0, 0})), direction(of(a.transform.getOrigin())) {
        double limit = double(maxDistance) + a.radius + b.radius;
        if (glm::dot(direction, direction) < 1e-14) direction = {0, 1, 0};
        for (int i = 0; i < 40; ++i) {
            Point onA = a.support(-direction), onB = b.support(direction), difference = onA - onB;
            double squaredLength = glm::dot(direction, direction), along = glm::dot(direction, difference);
            // The gap along this direction is already larger than the limit.
            if (along > limit * std::sqrt(squaredLength)) {
                distance = along / std::sqrt(squaredLength);
                isApart = true;
                return;
            }
            if (simplex.count) {
                if (squaredLength < 1e-14 || squaredLength - along <= 1e-7 * squaredLength) break;
                bool isKnown = false;
                for (int k = 0; k < simplex.count; ++k) isKnown |= simplex.difference[k] == difference;
                if (isKnown) break;
            }
            simplex.difference[simplex.count] = difference;
            simplex.onB[simplex.count] = onB;
            simplex.weight[simplex.count] = simplex.count ? 0 : 1;
            ++simplex.count;
            if (!simplex.reduce()) {
                direction = Point(0);
                break;
            }
            direction = simplex.nearest();
        }
        distance = glm::length(direction);
    }
    bool overlaps() const { return !isApart && distance < 1e-7; }

    Core a, b;
    Simplex simplex;
    Point direction;
    double distance = 0;  // of the shapes without their rounding radii
    bool isApart = false; // further apart than the limit
};

}

Gap gapBetween(const btConvexShape& shapeA, const btTransform& transformA, const btConvexShape& shapeB,
               const btTransform& transformB, float maxDistance, bool wantsDepth) {
    Search found(shapeA, transformA, shapeB, transformB, maxDistance);
    Gap gap;
    if (found.overlaps()) {
        if (!wantsDepth) return {-std::numeric_limits<float>::max(), {0, 1, 0}, transformB.getOrigin()};
        gap = penetration(found.a, found.b);
    } else {
        Point normal = found.direction / glm::length(found.direction);
        gap = {float(found.distance - found.a.radius - found.b.radius), bt(normal),
               bt(found.simplex.nearestOnB() + normal * found.b.radius)};
    }
    gap.point += transformB.getOrigin();
    return gap;
}

bool areWithin(float distance, const btConvexShape& shapeA, const btTransform& transformA, const btConvexShape& shapeB,
               const btTransform& transformB) {
    Search found(shapeA, transformA, shapeB, transformB, distance);
    if (found.isApart) return false;
    if (found.overlaps()) return distance >= 0 || penetration(found.a, found.b).distance <= distance;
    return float(found.distance - found.a.radius - found.b.radius) <= distance;
}

}
