/*
 * Finds the contact points between colliding shapes for Bullet's solver, in place of Bullet's own
 * algorithms. The dispatcher creates an algorithm for a pair of shapes through the functions
 * registered at the end. In each step, an algorithm saves the impulses of the old points, clears
 * the manifold, finds new points and hands the impulses to those nearby. For a mesh, Bullet runs a
 * convex algorithm on each triangle near the object; the points are collected outside the
 * manifold, and a few of them are written to it afterwards. Normals point from the second shape to
 * the first, and negative distances mean overlap.
 */
#include "engine/physics/distance.h"
#include "engine/physics/inside.h"

#include <BulletCollision/CollisionDispatch/btBoxBoxDetector.h>
#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btConvexConcaveCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btPolyhedralContactClipping.h>

#include <algorithm>
#include <functional>

namespace engine {

namespace {

// All contact points are found again in each step. Only their impulses are kept, for the solver's warm start.
class FormerPoints {
public:
    // Copies the old points and then clears the manifold, so it must be created before new points
    // are added. A manifold holds at most MANIFOLD_CACHE_SIZE points, which is why the fixed array
    // suffices.
    explicit FormerPoints(btPersistentManifold& manifold) : manifold(manifold), count(manifold.getNumContacts()) {
        for (int i = 0; i < count; ++i) {
            const btManifoldPoint& point = manifold.getContactPoint(i);
            // Places are compared in the space of the second body, where a resting contact stays
            // put even while both bodies move together.
            points[i] = {point.m_localPointB,
                         point.m_appliedImpulse,
                         {point.m_appliedImpulseLateral1, point.m_appliedImpulseLateral2},
                         (point.m_contactPointFlags & hasFrictionAnchors) != 0,
                         {point.m_lateralFrictionDir1, point.m_lateralFrictionDir2}};
        }
        manifold.clearManifold();
    }
    // Must run after the new points were added. A point without an old one within 2 cm keeps the
    // zero impulses it was created with, so the solver starts from nothing there.
    void restoreImpulses() const {
        for (int i = 0; i < manifold.getNumContacts(); ++i) {
            btManifoldPoint& point = manifold.getContactPoint(i);
            // Serves as the search radius first and as the best match afterwards. With old points
            // 15 mm and then 5 mm away, 0.000225 is below 0.0004 and is accepted, then 0.000025
            // replaces it.
            btScalar nearest = 0.02f * 0.02f; // metres, squared
            for (int k = 0; k < count; ++k)
                if (btScalar distance = point.m_localPointB.distance2(points[k].place); distance < nearest) {
                    nearest = distance;
                    point.m_appliedImpulse = points[k].impulse;
                    point.m_appliedImpulseLateral1 = points[k].lateralImpulses[0];
                    point.m_appliedImpulseLateral2 = points[k].lateralImpulses[1];
                    if (!points[k].sticks) continue;
                    point.m_contactPointFlags |= hasFrictionAnchors;
                    point.m_lateralFrictionDir1 = points[k].anchors[0];
                    point.m_lateralFrictionDir2 = points[k].anchors[1];
                }
        }
    }

private:
    btPersistentManifold& manifold;
    int count;
    struct {
        btVector3 place;
        btScalar impulse, lateralImpulses[2];
        bool sticks;
        btVector3 anchors[2];
    } points[MANIFOLD_CACHE_SIZE];
};

// Handles a pair of convex shapes. Derived classes only find the points, while this class looks
// after the manifold and the impulses that are carried from step to step.
class ContactAlgorithm : public btCollisionAlgorithm {
public:
    // The construction info brings a manifold along when the second shape is a triangle of a mesh.
    // That manifold belongs to the mesh's algorithm, so it is neither released nor reported here.
    // Otherwise this algorithm gets its own and must give it back to the dispatcher.
    ContactAlgorithm(const btCollisionAlgorithmConstructionInfo& info, const btCollisionObjectWrapper* a,
                     const btCollisionObjectWrapper* b)
        : btCollisionAlgorithm(info), manifold(info.m_manifold), ownsManifold(!info.m_manifold) {
        if (ownsManifold) manifold = m_dispatcher->getNewManifold(a->getCollisionObject(), b->getCollisionObject());
    }
    ~ContactAlgorithm() override {
        if (ownsManifold) m_dispatcher->releaseManifold(manifold);
    }
    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b, const btDispatcherInfo&,
                          btManifoldResult* result) override {
        // The result adds points to the manifold set here, so this has to precede the search.
        result->setPersistentManifold(manifold);
        // The triangles share the manifold of their mesh. Clearing it for each of them would lose
        // the old impulses at the first one, so `MeshAlgorithm` saves and restores them once
        // around all triangles.
        if (!ownsManifold) return findPoints(*a, *b, *result); // one triangle of a mesh
        FormerPoints former(*manifold);
        findPoints(*a, *b, *result);
        former.restoreImpulses();
    }
    // A fraction of the step; 1 reports no impact before its end.
    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override {
        return 1;
    }
    void getAllContactManifolds(btManifoldArray& all) override {
        if (ownsManifold) all.push_back(manifold);
    }
    template <class T> struct Create final : btCollisionAlgorithmCreateFunc {
        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* a,
                                                       const btCollisionObjectWrapper* b) override {
            // The dispatcher later takes this memory back itself. Its pool has elements of a fixed
            // size, so a derived class that gains large members may no longer fit into one.
            return new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(T))) T(info, a, b);
        }
    };

protected:
    // Adds the current points to `result`, with normals from `b` to `a` and world positions on the
    // surface of `b`. Adding none is allowed and means that the shapes are apart.
    virtual void findPoints(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b,
                            btManifoldResult& result) = 0;
    btPersistentManifold* manifold;

private:
    bool ownsManifold;
};

// Contacts between two boxes. The boxes are inflated a little, so that the solver stops them before they overlap.
class BoxAlgorithm final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    struct InflatedResult final : btDiscreteCollisionDetectorInterface::Result {
        void setShapeIdentifiersA(int, int) override {}
        void setShapeIdentifiersB(int, int) override {}
        // Converts a point between the inflated boxes to the real ones. The point moves back along
        // the normal onto the real surface of the second box, and both inflations are added to the
        // distance. For example, boxes that are 4 mm apart and inflated by 5 mm each overlap by 6
        // mm; -0.006 + 2 * 0.005 gives 0.004 again.
        void addContactPoint(const btVector3& normal, const btVector3& point, btScalar depth) override {
            result->addContactPoint(normal, point - normal * inflation, depth + 2 * inflation);
        }
        btManifoldResult* result = nullptr;
        btScalar inflation = 0;
    };
    // Gives the box new half extents, margin included, by the same steps as Bullet's constructor.
    static void resize(btBoxShape& box, const btVector3& half) {
        // Calls the base class because the box's own `setMargin` would also change its dimensions.
        // The reset is needed since the last call may have left a smaller margin: with 0.01 still
        // set, subtracting 0.04 below would make the box 3 cm too small on each side.
        box.btConvexInternalShape::setMargin(CONVEX_DISTANCE_MARGIN);
        box.setImplicitShapeDimensions(
            half - btVector3(CONVEX_DISTANCE_MARGIN, CONVEX_DISTANCE_MARGIN, CONVEX_DISTANCE_MARGIN));
        // Limits the margin to a tenth of the smallest half extent and enlarges the core to match.
        // A half extent of 0.1 starts as 0.06 + 0.04 and ends as 0.09 + 0.01.
        box.setSafeMargin(half);
    }
    void findPoints(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b,
                    btManifoldResult& result) override {
        // Static objects have no body and count as resting. Rotation is left out, so a box that
        // only spins gets the smallest inflation.
        auto speed = [](const btCollisionObjectWrapper& w) {
            BodyState* body = stateOf(w.getCollisionObject()).body;
            return body ? body->rigid.getLinearVelocity() : btVector3(0, 0, 0);
        };
        InflatedResult inflated;
        inflated.result = &result;
        btScalar reach = manifold->getContactBreakingThreshold();
        // Faster boxes get contacts earlier. At a relative speed of 0.5 m/s, the total is 0.01 m,
        // or 5 mm per box, if the reach allows it. More than the reach would be useless, as the
        // manifold result drops points beyond it. The clamp requires a reach of at least 1 mm.
        inflated.inflation = std::clamp((speed(a) - speed(b)).length() * 0.02f, btScalar(0.001f), reach) / 2;
        btVector3 more(inflated.inflation, inflated.inflation, inflated.inflation);
        static thread_local btBoxShape one(more), other(more); // creating them would take longer than resizing them
        resize(one, static_cast<const btBoxShape*>(a.getCollisionShape())->getHalfExtentsWithMargin() + more);
        resize(other, static_cast<const btBoxShape*>(b.getCollisionShape())->getHalfExtentsWithMargin() + more);
        btDiscreteCollisionDetectorInterface::ClosestPointInput input;
        input.m_maximumDistanceSquared = BT_LARGE_FLOAT;
        input.m_transformA = a.getWorldTransform();
        input.m_transformB = b.getWorldTransform();
        // The detector reports points only for boxes that overlap, so without the inflation, boxes
        // that are just apart would get no contact.
        btBoxBoxDetector(&one, &other).getClosestPoints(input, inflated, nullptr);
    }
};

// Contacts with the inner edges of a triangle mesh are ignored; otherwise objects would trip over them while they roll
// or slide.
static bool isInnerEdge(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b, const Gap& gap) {
    // Tests one of the two shapes, which matters only if it is a triangle. The normal has to point
    // away from that shape, and the point has to lie on its surface.
    auto isInner = [&](const btCollisionObjectWrapper& w, const btCollisionObjectWrapper& other, btVector3 normal,
                       const btVector3& point) {
        if (w.getCollisionShape()->getShapeType() != TRIANGLE_SHAPE_PROXYTYPE) return false;
        auto& triangle = *static_cast<const btTriangleShape*>(w.getCollisionShape());
        const btTransform& transform = w.getWorldTransform();
        // Multiplying from the left applies the transposed matrix, which turns the normal into the
        // triangle's space.
        normal = normal * transform.getBasis();
        btVector3 face;
        triangle.calcNormal(face);
        // A normal within about 2.6 degrees of the triangle's own is a contact with its face and
        // is kept, on either side of it.
        if (std::abs(face.dot(normal)) >= 0.999f) return false;
        // Contacts with an edge that is not touched yet are dropped at once. Only for those that
        // overlap does the neighbourhood of the edge have to be examined, in the triangle's space.
        return gap.distance > 0 ||
               slidesOverEdge(*static_cast<const btConvexShape*>(other.getCollisionShape()),
                              transform.inverse() * other.getWorldTransform(), stateOf(w.getCollisionObject()),
                              triangle.m_vertices1, transform.invXform(point), normal);
    };
    // The gap is described from the second shape. For the first, the normal is reversed and the
    // point is moved across the gap; at a distance of -0.01, that is 1 cm against the normal.
    return isInner(b, a, gap.normal, gap.point) || isInner(a, b, -gap.normal, gap.point + gap.normal * gap.distance);
}

// Contacts between flat faces: hulls with hulls, boxes or triangles, and boxes with triangles.
class PolyhedronAlgorithm final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    struct Clipped final : btDiscreteCollisionDetectorInterface::Result {
        struct Point {
            btVector3 place;
            btScalar distance;
        };
        void setShapeIdentifiersA(int, int) override {}
        void setShapeIdentifiersB(int, int) override {}
        // The normal is ignored because all points of a pair get the normal of the gap.
        void addContactPoint(const btVector3&, const btVector3& place, btScalar distance) override {
            points.push_back({place, distance});
        }
        std::vector<Point> points;
    };
    // Reduces the points to four corners with a large area between them. The manifold holds no more, and its own choice
    // would let tins rock. The same corners are found in each step, so that their friction holds.
    static void keepCorners(std::vector<Clipped::Point>& points, const btVector3& normal) {
        if (points.size() <= MANIFOLD_CACHE_SIZE) return;
        // Earlier picks stay in place, as the search begins at `index`. A later point must win by
        // more than the rounding, so that tiny movements do not change the choice between equal
        // corners.
        auto select = [&](size_t index, const auto& valueOf) { // swaps the point with the largest value to `index`
            constexpr btScalar rounding = 1e-4f;               // metres
            size_t best = index;
            for (size_t i = index + 1; i < points.size(); ++i)
                if (valueOf(points[i]) > valueOf(points[best]) + rounding) best = i;
            std::swap(points[index], points[best]);
        };
        // `side` is any fixed direction in the contact plane. In the first pick, 1 mm of depth
        // counts as much as 10 cm along it.
        btVector3 side, other;
        btPlaneSpace1(normal, side, other);
        // The deepest point, or any fixed one while the shape lies flat.
        select(0, [&](const auto& point) { return side.dot(point.place) - 100 * point.distance; });
        const btVector3 first = points[0].place;
        // The second point is the one farthest from the first, and the other two lie farthest to
        // both sides of the line between them. For a unit square with a point in its centre,
        // starting at (0, 0), this picks (1, 1), (0, 1) and (1, 0), and the centre is dropped.
        select(1, [&](const auto& point) { return point.place.distance(first); });
        side = normal.cross(points[1].place - first).normalized();
        select(2, [&](const auto& point) { return side.dot(point.place - first); });
        select(3, [&](const auto& point) { return side.dot(first - point.place); });
        points.resize(MANIFOLD_CACHE_SIZE);
    }
    void findPoints(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b,
                    btManifoldResult& result) override {
        auto &shapeA = *static_cast<const btPolyhedralConvexShape*>(a.getCollisionShape()),
             &shapeB = *static_cast<const btPolyhedralConvexShape*>(b.getCollisionShape());
        const btTransform &transformA = a.getWorldTransform(), &transformB = b.getWorldTransform();
        btScalar reach = manifold->getContactBreakingThreshold();
        Gap gap = gapBetween(shapeA, transformA, shapeB, transformB, reach);
        // The negated comparison also returns when the distance is not a number.
        if (!(gap.distance <= reach) || isInnerEdge(a, b, gap)) return;
        static thread_local Clipped clipped; // kept to reuse its memory
        clipped.points.clear();
        // The clipped faces of a hull are treated as lying inside its surface by the margin. The
        // range is therefore extended by the margins, and they are subtracted from the distances:
        // with a margin of 0.01, a clipped distance of 0.012 becomes 0.002.
        btScalar margins = 0;
        for (auto* shape : {&shapeA, &shapeB})
            if (shape->getShapeType() == CONVEX_HULL_SHAPE_PROXYTYPE) margins += shape->getMargin();
        // Null for shapes whose polyhedral features were not initialized. Nothing is clipped then,
        // and the single point of the gap is used.
        const btConvexPolyhedron *sidesA = shapeA.getConvexPolyhedron(), *sidesB = shapeB.getConvexPolyhedron();
        btScalar minDistance = -1, maxDistance = reach + margins; // metres
        // Triangles are registered only as the second shape, so the opposite order needs no
        // branch.
        if (sidesA && shapeB.getShapeType() == TRIANGLE_SHAPE_PROXYTYPE) {
            // The clipping expects the triangle in world space and uses both arrays as working
            // memory, so the corners are filled in anew for each call.
            corners.resize(0);
            for (int i = 0; i < 3; ++i)
                corners.push_back(transformB * static_cast<const btTriangleShape&>(shapeB).m_vertices1[i]);
            btPolyhedralContactClipping::clipFaceAgainstHull(gap.normal, *sidesA, transformA, corners, spare,
                                                             minDistance, maxDistance, clipped);
        } else if (sidesA && sidesB) {
            btPolyhedralContactClipping::clipHullAgainstHull(gap.normal, *sidesA, *sidesB, transformA, transformB,
                                                             minDistance, maxDistance, corners, spare, clipped);
        }
        keepCorners(clipped.points, gap.normal);
        for (auto& point : clipped.points) result.addContactPoint(gap.normal, point.place, point.distance - margins);
        if (clipped.points.empty()) result.addContactPoint(gap.normal, gap.point, gap.distance); // two edges that cross
    }
    static inline thread_local btVertexArray corners, spare; // kept to reuse their memory
};

// Contacts of spheres and capsules, such as fingers, with all convex shapes.
class RoundAlgorithm final : public ContactAlgorithm {
public:
    using ContactAlgorithm::ContactAlgorithm;

private:
    void findPoints(const btCollisionObjectWrapper& a, const btCollisionObjectWrapper& b,
                    btManifoldResult& result) override {
        auto &shapeA = *static_cast<const btConvexShape*>(a.getCollisionShape()),
             &shapeB = *static_cast<const btConvexShape*>(b.getCollisionShape());
        btScalar reach = manifold->getContactBreakingThreshold();
        Gap gap = gapBetween(shapeA, a.getWorldTransform(), shapeB, b.getWorldTransform(), reach);
        if (gap.distance > reach || isInnerEdge(a, b, gap)) return;
        // With two capsules, only the ends of the first are tried. `swapped` tells that the
        // capsule is the second shape, so that the normals still point from the second to the
        // first.
        if (shapeA.getShapeType() == CAPSULE_SHAPE_PROXYTYPE)
            addEnds(shapeA, a.getWorldTransform(), shapeB, b.getWorldTransform(), gap, false, result);
        else if (shapeB.getShapeType() == CAPSULE_SHAPE_PROXYTYPE)
            addEnds(shapeB, b.getWorldTransform(), shapeA, a.getWorldTransform(), gap, true, result);
        result.addContactPoint(gap.normal, gap.point, gap.distance); // last, because stickers stick to the last point
    }
    // A capsule that lies on something gets two contacts: at its ends or, where the other shape is shorter, at that
    // one's ends. With a single contact, a small box on a thick limb would rock from edge to edge.
    void addEnds(const btConvexShape& capsule, const btTransform& transform, const btConvexShape& other,
                 const btTransform& otherTransform, const Gap& nearest, bool swapped, btManifoldResult& result) {
        auto& shape = static_cast<const btCapsuleShape&>(capsule);
        btSphereShape endSphere(shape.getRadius());
        for (btScalar side : {-1, 1}) {
            btVector3 outwards = transform.getBasis().getColumn(shape.getUpAxis()) * side;
            // The point of the other shape that reaches farthest in the direction of this end.
            btVector3 otherEnd =
                otherTransform * other.localGetSupportingVertexWithoutMargin(outwards * otherTransform.getBasis());
            btVector3 middle(0, 0, 0);
            // Places the end sphere on the capsule's axis, no farther out than the other shape
            // reaches. With a half height of 0.5, a box that reaches 0.2 past the centre puts it
            // at 0.2, and one that reaches 0.8 puts it at 0.5. A negative value moves it beyond
            // the centre to the other half.
            middle[shape.getUpAxis()] = side * std::clamp(outwards.dot(otherEnd - transform.getOrigin()),
                                                          -shape.getHalfHeight(), shape.getHalfHeight());
            btTransform endTransform(transform.getBasis(), transform * middle);
            Gap gap = swapped ? gapBetween(other, otherTransform, endSphere, endTransform)
                              : gapBetween(endSphere, endTransform, other, otherTransform);
            // A point this close to the nearest one would only compete with it for the same place
            // in the manifold.
            bool isSame = gap.point.distance(nearest.point) < manifold->getContactBreakingThreshold();
            // The end must also press in nearly the same direction, within about 26 degrees.
            // Otherwise it touches another side of the shape and does not support the capsule.
            if (!isSame && gap.normal.dot(nearest.normal) > 0.9f)
                result.addContactPoint(gap.normal, gap.point, gap.distance);
        }
    }
};

// Contacts with a triangle mesh. An object that lies on many small triangles has far more points than a manifold holds.
// Bullet would keep four that may all lie near one end, so that the object tips and sinks in.
class MeshAlgorithm final : public btConvexConcaveCollisionAlgorithm {
public:
    using btConvexConcaveCollisionAlgorithm::btConvexConcaveCollisionAlgorithm;
    // `isSwapped` tells the base class that the mesh is the first shape.
    template <bool isSwapped> struct Create final : btCollisionAlgorithmCreateFunc {
        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* a,
                                                       const btCollisionObjectWrapper* b) override {
            return new (info.m_dispatcher1->allocateCollisionAlgorithm(sizeof(MeshAlgorithm)))
                MeshAlgorithm(info, a, b, isSwapped);
        }
    };

private:
    struct Point {
        btVector3 normal, place;
        btScalar distance;
    };
    // Takes the place of the real result while the triangles are processed, so that their points
    // bypass the manifold and its limit. The list is shared by a whole thread and cleared on
    // construction, so two of these must not be in use at once on one thread.
    struct Collected final : btManifoldResult {
        Collected(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b) : btManifoldResult(a, b) {
            points.clear();
        }
        void addContactPoint(const btVector3& normal, const btVector3& place, btScalar distance) override {
            points.push_back({normal, place, distance});
        }
        static inline thread_local std::vector<Point> points; // kept to reuse its memory
    };
    void processCollision(const btCollisionObjectWrapper* a, const btCollisionObjectWrapper* b,
                          const btDispatcherInfo& info, btManifoldResult* result) override {
        Collected collected(a, b);
        btConvexConcaveCollisionAlgorithm::processCollision(a, b, info, &collected);
        // The manifold still holds points of the last step here, because the new ones went into
        // `collected`. They have to be saved before the real result adds any.
        FormerPoints former(*collected.getPersistentManifold());
        result->setPersistentManifold(collected.getPersistentManifold());
        keepDistant(collected.points);
        // The manifold replaces points that are less than 2 mm apart, so the deepest one must come last. Otherwise thin
        // rods would sink in.
        std::ranges::stable_sort(collected.points, std::greater(), &Point::distance);
        for (const Point& point : collected.points) result->addContactPoint(point.normal, point.place, point.distance);
        former.restoreImpulses();
    }
    // Keeps the deepest point and those that differ most from it and from each other, by their place or their normal.
    static void keepDistant(std::vector<Point>& points) {
        if (points.size() <= MANIFOLD_CACHE_SIZE) return;
        // A squared distance that includes the normals. Two points at the same place with
        // perpendicular normals differ by 0.01 * 2 = 0.02, as much as points 14 cm apart, so a
        // contact with a wall survives beside those with the floor.
        auto difference = [](const Point& one, const Point& other) {
            constexpr btScalar size = 0.1f; // metres that count as much as a difference of 1 between the normals
            return one.place.distance2(other.place) + size * size * one.normal.distance2(other.normal);
        };
        // Depths within 0.01 mm count as equal and leave the earlier point in front, which keeps
        // the choice steady for objects that lie flat.
        std::swap(points[0], *std::min_element(points.begin(), points.end(), [](const Point& one, const Point& other) {
                      return one.distance < other.distance - 1e-5f;
                  }));
        // Each round adds the point whose nearest kept point is farthest away. On a line with the
        // deepest point at 0 and others at 0.2, 0.5, 0.6 and 1, it keeps 1, then 0.5, then 0.2, as
        // 0.6 is only 0.1 from 0.5. Duplicates score 0 and are taken last.
        for (size_t count = 1; count < MANIFOLD_CACHE_SIZE; ++count) {
            size_t best = count;
            btScalar largest = -1;
            for (size_t i = count; i < points.size(); ++i) {
                btScalar nearest = BT_LARGE_FLOAT;
                for (size_t k = 0; k < count; ++k) nearest = std::min(nearest, difference(points[i], points[k]));
                if (nearest > largest) largest = nearest, best = i;
            }
            std::swap(points[count], points[best]);
        }
        points.resize(MANIFOLD_CACHE_SIZE);
    }
};

}

// Must be called for a dispatcher before it creates algorithms for these shapes, as existing ones
// are not replaced.
void registerContactAlgorithms(btCollisionDispatcher& dispatcher) {
    // The dispatcher stores only a pointer to each function object. They are static so that they
    // outlive it, and they have no state, so several dispatchers can share them.
    static ContactAlgorithm::Create<BoxAlgorithm> boxes;
    dispatcher.registerCollisionCreateFunc(BOX_SHAPE_PROXYTYPE, BOX_SHAPE_PROXYTYPE, &boxes);
    static ContactAlgorithm::Create<PolyhedronAlgorithm> flat;
    // The table is looked up by ordered pair, so hulls with boxes need both orders.
    for (auto [a, b] : {std::pair(CONVEX_HULL_SHAPE_PROXYTYPE, CONVEX_HULL_SHAPE_PROXYTYPE),
                        {CONVEX_HULL_SHAPE_PROXYTYPE, BOX_SHAPE_PROXYTYPE},
                        {BOX_SHAPE_PROXYTYPE, CONVEX_HULL_SHAPE_PROXYTYPE},
                        {CONVEX_HULL_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE},
                        {BOX_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE}})
        dispatcher.registerCollisionCreateFunc(a, b, &flat);
    static MeshAlgorithm::Create<false> withMesh;
    static MeshAlgorithm::Create<true> ofMesh;
    for (int convex :
         {SPHERE_SHAPE_PROXYTYPE, CAPSULE_SHAPE_PROXYTYPE, BOX_SHAPE_PROXYTYPE, CONVEX_HULL_SHAPE_PROXYTYPE}) {
        dispatcher.registerCollisionCreateFunc(convex, TRIANGLE_MESH_SHAPE_PROXYTYPE, &withMesh);
        dispatcher.registerCollisionCreateFunc(TRIANGLE_MESH_SHAPE_PROXYTYPE, convex, &ofMesh);
    }
    static ContactAlgorithm::Create<RoundAlgorithm> create;
    // Pairs of two round shapes are entered more than once, with the same object each time.
    for (int round : {SPHERE_SHAPE_PROXYTYPE, CAPSULE_SHAPE_PROXYTYPE})
        for (int other : {SPHERE_SHAPE_PROXYTYPE, CAPSULE_SHAPE_PROXYTYPE, BOX_SHAPE_PROXYTYPE,
                          CONVEX_HULL_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE}) {
            dispatcher.registerCollisionCreateFunc(round, other, &create);
            dispatcher.registerCollisionCreateFunc(other, round, &create);
        }
}

}
