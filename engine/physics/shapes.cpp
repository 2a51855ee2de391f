/*
 * Turns colliders into Bullet shapes with volume and inertia, and answers geometric questions
 * about them: nearest points, closeness, rays and sweeps. buildShape picks a builder by the
 * collider's type and fills a ColliderState, whose kind then selects the algorithm in the queries.
 * Triangle meshes can also be built in a thread pool; the result returns to the main thread and
 * waits in builtMesh until buildMesh takes it. Shapes contain the object's scale, so the
 * transforms used by the queries only rotate and move. Rays report a miss as a negative distance,
 * sweeps as the fraction 2.
 */
#include "engine/physics/async_shapes.h"
#include "engine/physics/distance.h"
#include "engine/physics/hull.h"
#include "engine/physics/inside.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btConvexHullShape.h>
#include <BulletCollision/CollisionShapes/btShapeHull.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>
#include <BulletCollision/NarrowPhaseCollision/btRaycastCallback.h>
#include <LinearMath/btAabbUtil2.h>
#include <LinearMath/btConvexHullComputer.h>

#include <algorithm>
#include <cmath>

namespace engine {

// --- building shapes

static void buildBox(ColliderState& c, const Vector3& size) {
    // A negative size counts as positive, and a flat box still gets a thickness: a size of 0 along
    // y gives a half extent of minRadius there.
    Vector3 half = glm::max(glm::abs(size * c.scale) * 0.5f, Vector3(minRadius));
    auto box = std::make_unique<btBoxShape>(bt(half));
    c.innerRadius = std::min({half.x, half.y, half.z});
    c.outerRadius = length(half);
    // At most half of the smallest half extent, so that a thin box keeps a core inside its margin.
    // Bullet takes the margin from the inside, so the outer size stays the same.
    box->setMargin(std::min(thinMargin, c.innerRadius * 0.5f));
    c.shape = std::move(box);
    c.kind = ColliderState::Kind::Box;
    c.volume = 8 * half.x * half.y * half.z;
    c.inertia = boxInertia(half * 2.0f);
}

// A sphere can't be stretched, so the largest scale counts: radius 0.5 with scale (1, 2, 1) gives
// 1.
static void buildSphere(ColliderState& c, float radius) {
    float r = std::max(minRadius, std::abs(radius) * std::max({c.scale.x, c.scale.y, c.scale.z}));
    c.shape = std::make_unique<btSphereShape>(r);
    c.kind = ColliderState::Kind::Sphere;
    c.innerRadius = c.outerRadius = r;
    c.volume = 4 * pi / 3 * r * r * r;
    // Inertia is stored per unit of mass, here 2/5 r² of a solid sphere. A radius of 0.5 gives
    // 0.1.
    c.inertia = glm::mat3(0.4f * r * r);
}

// `height` includes the round ends. Radius 0.5 and height 2 leave a straight part of 1 and an
// outer radius of 1. If the height is less than the diameter, the straight part is 0 and the
// capsule is a sphere.
static void buildCapsule(ColliderState& c, float radius, float height, int axis) {
    // The two axes across the capsule: for axis 1, these are 2 and 0.
    int one = (axis + 1) % 3, two = (axis + 2) % 3;
    float r = std::max(minRadius, std::abs(radius) * std::max(c.scale[one], c.scale[two]));
    float straight = std::max(0.0f, std::abs(height) * c.scale[axis] - 2 * r);
    if (axis == 0) c.shape = std::make_unique<btCapsuleShapeX>(r, straight);
    else if (axis == 1) c.shape = std::make_unique<btCapsuleShape>(r, straight);
    else c.shape = std::make_unique<btCapsuleShapeZ>(r, straight);
    c.kind = ColliderState::Kind::Capsule;
    c.innerRadius = r;
    c.outerRadius = r + straight / 2;
    float tube = pi * r * r * straight, caps = 4 * pi / 3 * r * r * r;
    c.volume = tube + caps;
    // Volumes serve as masses here, and the division by the whole volume below makes the result
    // independent of density. Around its axis, the tube has r²/2 and the two caps together have
    // the 2/5 r² of a sphere.
    float along = (tube * 0.5f + caps * 0.4f) * r * r;
    // The caps are half spheres moved outwards by half the straight part, which adds the last two
    // terms. With no straight part, only 0.4 r² remains, as for a sphere.
    float across = tube * (r * r / 4 + straight * straight / 12) +
                   caps * (0.4f * r * r + straight * straight / 4 + 3 * straight * r / 8);
    c.inertia = glm::mat3(0);
    c.inertia[axis][axis] = along / c.volume;
    c.inertia[one][one] = c.inertia[two][two] = across / c.volume;
}

// Scales the points of a mesh, and computes their bounding box.
static void takePoints(MeshShape& mesh, std::span<const Vector3> points, const Vector3& scale, btVector3& low,
                       btVector3& high, const std::string& objectName) {
    // When a mesh is refitted, the number of points is unchanged, so this keeps the memory that
    // the Bullet shape points into.
    mesh.points.resize(points.size());
    // Starts with an inverted box, so that the first point sets both corners.
    low = btVector3(1e30f, 1e30f, 1e30f), high = -low;
    for (size_t i = 0; i < points.size(); ++i) {
        if (!isFinite(points[i])) throw Error("the mesh of {0} has a point that is not finite", objectName);
        mesh.points[i] = bt(points[i] * scale);
        low.setMin(mesh.points[i]);
        high.setMax(mesh.points[i]);
    }
    // The diagonal of the bounding box; half of it becomes the collider's radius.
    mesh.size = float((high - low).length());
}

// Bullet reads points by index without checking the range, so this must run before a shape is
// built. With 3 points, index 3 already throws.
static void checkTriangles(std::span<const Vector3> points, std::span<const uint32_t> triangles,
                           const std::string& objectName) {
    for (uint32_t index : triangles)
        if (index >= points.size())
            throw Error("the mesh of {0} has a triangle with an invalid point index", objectName);
}

// Works only on its arguments and touches no ColliderState, so it can run in the pool. The result
// carries its scale, by which buildMesh can tell whether it still fits the object.
BuiltMesh buildMeshShape(std::span<const Vector3> points, std::span<const uint32_t> triangles, const Vector3& scale,
                         const std::string& objectName) {
    checkTriangles(points, triangles, objectName);
    BuiltMesh made{std::make_unique<MeshShape>(), nullptr, scale};
    MeshShape& mesh = *made.mesh;
    btVector3 low, high;
    takePoints(mesh, points, scale, low, high, objectName);
    mesh.indices.assign(triangles.begin(), triangles.end());
    // Bullet keeps these pointers instead of copying the data. The points and indices must
    // therefore stay in place and outlive the shape.
    btIndexedMesh part;
    // Left-over indices that don't form a triangle are ignored: 7 indices make 2 triangles.
    part.m_numTriangles = int(mesh.indices.size() / 3);
    part.m_triangleIndexBase = reinterpret_cast<const unsigned char*>(mesh.indices.data());
    part.m_triangleIndexStride = 3 * sizeof(int);
    part.m_numVertices = int(mesh.points.size());
    part.m_vertexBase = reinterpret_cast<const unsigned char*>(mesh.points.data());
    part.m_vertexStride = sizeof(btVector3);
    mesh.triangles.addIndexedMesh(part, PHY_INTEGER);
    // Builds the search tree over the triangles right here, the work that is worth moving to
    // another thread.
    auto shape = std::make_unique<btBvhTriangleMeshShape>(&mesh.triangles, true);
    shape->setMargin(0.02f); // metres; only determines how early triangles are found
    // A plain pointer to the concrete type, for searching and refitting the tree. The unique_ptr
    // below owns the shape.
    mesh.shape = shape.get();
    made.shape = std::move(shape);
    return made;
}

static void takeMesh(ColliderState& c, BuiltMesh made) {
    // The points are already scaled, so the state must take the scale they were built with.
    c.scale = made.scale;
    c.massCenter = c.offset = Vector3{0};
    // A triangle surface encloses nothing that could have a mass.
    c.volume = 0;
    c.kind = ColliderState::Kind::Mesh;
    c.shape = std::move(made.shape); // destroys the old shape before its triangles
    c.mesh = std::move(made.mesh);
    c.outerRadius = c.innerRadius = c.mesh->size / 2;
    // The object only holds a plain pointer, which dangles since the old shape was destroyed
    // above. It must be replaced before anything uses the object.
    c.object.setCollisionShape(c.shape.get());
}

// Builds a new tree only if the number of points or the triangles changed. The indices are
// compared in order, so the same triangles in another order also lead to a new tree.
static void buildTriangles(ColliderState& c, const Surface& surface) {
    auto points = surface.points();
    auto indices = surface.triangles();
    bool again = c.shape && c.mesh && c.mesh->points.size() == points.size() &&
                 c.mesh->indices.size() == indices.size() &&
                 std::equal(indices.begin(), indices.end(), c.mesh->indices.begin(),
                            [](uint32_t a, int b) { return int(a) == b; });
    if (!again) return takeMesh(c, buildMeshShape(points, indices, c.scale, c.collider.object().name()));
    btVector3 low, high;
    // Overwrites the points in place, where the existing Bullet mesh reads them. The refit below
    // must follow, or the tree would search the old positions.
    takePoints(*c.mesh, points, c.scale, low, high, c.collider.object().name());
    c.outerRadius = c.innerRadius = c.mesh->size / 2;
    c.mesh->shape->refitTree(low, high); // for a deformed mesh, refitting the tree is enough
}

// True only if all three axes are nearly zero. A scale of (1, 0, 1) flattens an object but doesn't
// make it vanish. Expects absolute values, as buildShape stores them.
static bool isZeroScale(const Vector3& scale) { return std::max({scale.x, scale.y, scale.z}) < 1e-6f; }
// Triangles are for surfaces that forces don't move: without a body, or on a kinematic one.
// Triggers, convex colliders and those on other bodies get a hull instead.
bool usesTriangles(const ColliderState& c, const MeshCollider& collider) {
    const Body* body = collider.body();
    return !collider.isConvex() && !c.isTrigger && (!body || body->isKinematic()) && !isZeroScale(c.scale);
}

static void buildMesh(ColliderState& c, const MeshCollider& collider) {
    const Surface* surface = collider.mesh();
    // Taken out at once, whether it fits or not, so that a prepared mesh can't be used for a later
    // build.
    std::optional<BuiltMesh> made = std::exchange(c.builtMesh, std::nullopt);
    // The object may have been scaled, or got another body, while the pool was working. Then the
    // prepared mesh is dropped and the shape is built here.
    if (made && made->scale == c.scale && usesTriangles(c, collider)) return takeMesh(c, std::move(*made));
    // Without a single triangle there is no shape, and buildShape sets the kind to None.
    if (!surface || surface->triangles().size() < 3) {
        c.shape.reset();
        c.mesh.reset();
        return;
    }
    if (!usesTriangles(c, collider)) {
        // The hull is made from the points alone, but a mesh with invalid indices is still
        // refused, as it would be with triangles.
        checkTriangles(surface->points(), surface->triangles(), c.collider.object().name());
        c.shape.reset();
        c.mesh.reset();
        takeHullOf(c, surface->points());
    } else {
        // A left-over shape of another kind must not look to buildTriangles like a mesh that only
        // needs refitting.
        if (c.kind != ColliderState::Kind::Mesh) c.shape.reset();
        c.hull.reset();
        buildTriangles(c, *surface);
    }
}

// True if the dimensions and their squares are finite. Otherwise searches for the nearest face would fail.
static bool isMeasurable(const ColliderState& c) {
    // Finite dimensions are not enough. A sphere with a radius of 1e13 has r³ = 1e39, which
    // exceeds the range of a float, so its volume is infinite and it is refused.
    return isFinite(c.outerRadius) && isFinite(c.volume) && isFinite(length(c.offset)) &&
           isFinite(c.inertia[0][0] + c.inertia[1][1] + c.inertia[2][2]);
}

// Building a hull is slow, so a collider keeps it when it is only enabled or moved to another body.
static bool canKeepHull(const ColliderState& c, const Vector3& scale) {
    auto* mesh = dynamic_cast<const MeshCollider*>(&c.collider);
    // The scale may differ by a small part of its length, about 0.000017 for (1, 1, 1), so that
    // rounding in the world scale doesn't cost a new hull.
    return mesh && c.hasCurrentHull && c.shape && c.kind == ColliderState::Kind::Hull && !usesTriangles(c, *mesh) &&
           distance(scale, c.scale) <= 1e-5f * length(c.scale);
}

void buildShape(ColliderState& c) {
    Collider& collider = c.collider;
    Vector3 scale = glm::abs(collider.object().worldScale());
    // Must come before c.scale is replaced, because it compares the new scale with the one the
    // hull was built for.
    if (canKeepHull(c, scale)) return;
    c.scale = scale;
    c.massCenter = c.offset = Vector3{0};
    c.volume = 0;
    if (isZeroScale(c.scale)) { // scaled to zero: it collides with nothing
        c.shape.reset();
        c.mesh.reset();
    } else if (auto* box = dynamic_cast<BoxCollider*>(&collider)) {
        // Uses the scale with its sign, while the size uses the absolute one: a centre at x = 1
        // under a scale of -2 lies at -2, so a mirrored object has its box on the mirrored side.
        c.offset = box->center() * collider.object().worldScale();
        buildBox(c, box->size());
    } else if (auto* sphere = dynamic_cast<SphereCollider*>(&collider)) {
        c.offset = sphere->center() * collider.object().worldScale();
        buildSphere(c, sphere->radius());
    } else if (auto* capsule = dynamic_cast<CapsuleCollider*>(&collider)) {
        c.offset = capsule->center() * collider.object().worldScale();
        buildCapsule(c, capsule->radius(), capsule->height(), capsule->direction());
    } else if (auto* person = dynamic_cast<CharacterCapsule*>(&collider)) {
        c.offset = person->form().center * collider.object().worldScale();
        // A character's capsule always stands along its y axis.
        buildCapsule(c, person->form().radius, person->form().height, 1);
    } else if (auto* mesh = dynamic_cast<MeshCollider*>(&collider)) {
        buildMesh(c, *mesh);
    }
    // An oversized shape is dropped first and reported last. By the time of the throw, the kind is
    // None and the Bullet object no longer points to the shape.
    bool fits = !c.shape || isMeasurable(c);
    if (!fits) {
        c.shape.reset();
        c.mesh.reset();
    }
    if (!c.shape) c.kind = ColliderState::Kind::None;
    c.object.setCollisionShape(c.shape.get());
    if (!fits) throw Error("the collider of {0} is too large to collide with anything", collider.object().name());
}

// --- building shapes on another thread

static void take(MeshCollider& collider, ColliderState& c, std::optional<BuiltMesh> made) {
    // Cleared first, because setMeshAsync below starts a new build only if none is running.
    c.isBuilding = false;
    Keep<Surface> wanted = std::exchange(c.pendingMesh, nullptr);
    if (!wanted) return; // the collider has another mesh since
    // Another mesh was requested during the build, so this result is outdated. The build starts
    // again with the latest one.
    if (c.isStale) return setMeshAsync(collider, wanted);
    // Must be in place before setMesh, so that buildMesh finds it instead of building again. If
    // the build failed, it is empty and the mesh is built on this thread. Whatever is left
    // afterwards is cleared, so that it can't serve a later mesh.
    c.builtMesh = std::move(made);
    collider.setMesh(wanted);
    c.builtMesh = std::nullopt;
}

// Finds the state through the physics world each time. Null if the object has no entry there, or
// if the collider isn't among those of its entry.
static ColliderState* stateOf(MeshCollider& collider) {
    auto& placed = collider.world().part<Physics>().inside().objectParts;
    auto found = placed.find(&collider.object());
    if (found == placed.end()) return nullptr;
    auto own = std::ranges::find_if(found->second.colliders, [&](auto* c) { return &c->collider == &collider; });
    return own == found->second.colliders.end() ? nullptr : *own;
}

static void buildInPool(Ref<MeshCollider> collider, ColliderState& c) {
    // Copies the points and indices on the calling thread, because the surface may change or
    // vanish while the pool reads them. The scale and name are captured for the same reason.
    auto points = std::make_shared<PointSurface>(
        std::vector(c.pendingMesh->points().begin(), c.pendingMesh->points().end()),
        std::vector(c.pendingMesh->triangles().begin(), c.pendingMesh->triangles().end()));
    runInPool([collider, points, scale = c.scale, whose = collider->object().name()] {
        // Stays empty if the build throws, and `take` then passes on an empty result.
        auto made = std::make_shared<std::optional<BuiltMesh>>();
        guarded("a collider's new shape",
                [&] { *made = buildMeshShape(points->corners, points->indices, scale, whose); });
        // ColliderStates are only changed on the main thread. The collider or its state may be
        // gone by now, so the state is looked up again rather than captured; without one, the
        // result is discarded.
        mainThread().post([collider, made] {
            if (ColliderState* c = collider ? stateOf(*collider) : nullptr) take(*collider, *c, std::move(*made));
        });
    });
}

void setMeshAsync(MeshCollider& collider, const Keep<Surface>& mesh) {
    ColliderState* c = stateOf(collider);
    // Sets the mesh at once where the pool has no triangles to prepare: no active state, no
    // triangle, or a collider that uses a hull.
    if (!c || !c->isEnabled || !mesh || mesh->triangles().size() < 3 || !usesTriangles(*c, collider))
        return collider.setMesh(mesh);
    // One build runs at a time for a collider, and the last request wins. If B and then C arrive
    // while A is being built, `take` finds the state stale and builds C; B is never built.
    c->pendingMesh = mesh;
    c->isStale = c->isBuilding;
    if (!std::exchange(c->isBuilding, true)) buildInPool(&collider, *c);
}

namespace {

// Half of a capsule's axis, between the centres of its end spheres.
btVector3 capsuleHalf(const btConvexShape& shape) {
    // The cast is unchecked, so callers must pass a capsule. Bullet's half height covers only the
    // straight part, without the round ends.
    auto& capsule = static_cast<const btCapsuleShape&>(shape);
    btVector3 half(0, 0, 0);
    half[capsule.getUpAxis()] = capsule.getHalfHeight();
    return half;
}

// The segment runs from -half to half. With half = (0, 1, 0), the point (3, 0.5, 0) projects to
// 0.5 and gives (0, 0.5, 0). A segment without length gives the centre and avoids a division by
// zero.
btVector3 nearestOnSegment(const btVector3& half, const btVector3& point) {
    btScalar size = half.length2();
    return size > 0 ? half * std::clamp(half.dot(point) / size, btScalar(-1), btScalar(1)) : half;
}

// Tries the regions around the triangle in turn: corners, edges, and finally the face. The dot
// products d1 to d6 place the point along the edges ab and ac, seen from each corner.
btVector3 nearestOnTriangle(const btVector3& p, const btVector3& a, const btVector3& b, const btVector3& c) {
    btVector3 ab = b - a, ac = c - a, ap = p - a;
    btScalar d1 = ab.dot(ap), d2 = ac.dot(ap);
    if (d1 <= 0 && d2 <= 0) return a;
    btVector3 bp = p - b;
    btScalar d3 = ab.dot(bp), d4 = ac.dot(bp);
    if (d3 >= 0 && d4 <= d3) return b;
    btScalar vc = d1 * d4 - d3 * d2;
    // The point lies beyond the edge ab, and the quotient is its place along it. For ab = (4, 0,
    // 0), ac = (0, 4, 0) and a point at (1, -2, 0) from a, d1 = 4 and d3 = -12 give 4 / 16, a
    // quarter of the way.
    if (vc <= 0 && d1 >= 0 && d3 <= 0) return a + ab * (d1 / (d1 - d3));
    btVector3 cp = p - c;
    btScalar d5 = ab.dot(cp), d6 = ac.dot(cp);
    if (d6 >= 0 && d5 <= d6) return c;
    btScalar vb = d5 * d2 - d1 * d6;
    if (vb <= 0 && d2 >= 0 && d6 <= 0) return a + ac * (d2 / (d2 - d6));
    btScalar va = d3 * d6 - d5 * d4;
    if (va <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) return b + (c - b) * ((d4 - d3) / ((d4 - d3) + (d5 - d6)));
    btScalar all = va + vb + vc;
    // va, vb and vc are the weights of the corners. A triangle without area has a sum of 0, and
    // its first corner is returned instead of dividing by it.
    return all > 0 ? a + ab * (vb / all) + ac * (vc / all) : a;
}

// Returns the collider's point that is nearest to the given one, in the collider's space. `distance` is negative
// inside.
btVector3 nearestPoint(const ColliderState& c, const btVector3& point, btScalar& distance) {
    btVector3 nearest = point;
    btScalar thickness = 0;
    switch (c.kind) {
    case ColliderState::Kind::Box: {
        btVector3 half = static_cast<const btBoxShape&>(*c.shape).getHalfExtentsWithMargin();
        // Clamps the point to the box. A point inside stays where it is, and its distance is 0.
        nearest.setMin(half);
        nearest.setMax(-half);
        break;
    }
    case ColliderState::Kind::Sphere:
        nearest.setZero();
        // For Bullet's spheres and capsules the margin is the radius. The code below the switch
        // moves the result from the centre or axis to the surface.
        thickness = c.shape->getMargin();
        break;
    case ColliderState::Kind::Capsule:
        nearest = nearestOnSegment(capsuleHalf(c.convex()), point);
        thickness = c.shape->getMargin();
        break;
    case ColliderState::Kind::Hull: {
        // A sphere without a radius stands for the point, so that the general search for the gap
        // between convex shapes can be used.
        btSphereShape dot(0);
        Gap gap =
            gapBetween(dot, btTransform(btQuaternion::getIdentity(), point), c.convex(), btTransform::getIdentity());
        distance = gap.distance;
        return gap.distance > 0 ? gap.point : point;
    }
    case ColliderState::Kind::Mesh: {
        // Checks all triangles without the tree, so the cost grows with the size of the mesh. A
        // surface has no inside, and the distance is never negative.
        btScalar best = BT_LARGE_FLOAT;
        const MeshShape& mesh = *c.mesh;
        for (size_t i = 0; i + 2 < mesh.indices.size(); i += 3) {
            auto corner = [&](size_t k) -> const btVector3& { return mesh.points[size_t(mesh.indices[i + k])]; };
            btVector3 on = nearestOnTriangle(point, corner(0), corner(1), corner(2));
            if (btScalar far = on.distance2(point); far < best) best = far, nearest = on;
        }
        break;
    }
    case ColliderState::Kind::None: distance = BT_LARGE_FLOAT; return point;
    }
    btVector3 offset = point - nearest;
    btScalar far = offset.length();
    distance = far - thickness;
    // From a sphere of radius 0.5, a point 2 m from its centre is 1.5 m away, and the nearest
    // point lies 0.5 m from the centre. Inside, the point itself is returned, which also avoids
    // dividing by zero at the centre.
    if (thickness > 0) nearest = distance > 0 ? nearest + offset * (thickness / far) : point;
    return nearest;
}

// Lets Bullet's callback run a lambda. It only refers to the lambda, so it must not outlive the
// call to eachTriangle.
template <class Call> struct EachTriangle final : btTriangleCallback {
    explicit EachTriangle(const Call& call) : call(call) {}
    void processTriangle(btVector3* corners, int, int index) override { call(corners, index); }
    const Call& call;
};
template <class Call>
void eachTriangle(const ColliderState& c, const btVector3& low, const btVector3& high, const Call& call) {
    // The box is in the mesh's space. Triangles are found by their bounding boxes, so some may lie
    // outside it, and callers must test them exactly. The search can't be stopped early.
    EachTriangle<Call> each(call);
    c.mesh->shape->processAllTriangles(&each, low, high);
}

}

// For a point inside a solid shape, this returns the point itself.
Vector3 closestPoint(const ColliderState& c, const Vector3& point) {
    const btTransform& transform = c.object.getWorldTransform();
    btScalar distance;
    return of(transform * nearestPoint(c, transform.invXform(bt(point)), distance));
}

bool slidesOverEdge(const btConvexShape& shape, const btTransform& transform, const ColliderState& mesh,
                    const btVector3* corners, const btVector3& point, const btVector3& normal) {
    constexpr btScalar maxDepth = 0.012f, height = 0.002f; // metres
    btVector3 face = (corners[1] - corners[0]).cross(corners[2] - corners[0]).normalized();
    // The contact normal agrees with the face to within about 2.6 degrees, so this is a contact
    // with the face and not with an edge.
    if (std::abs(face.dot(normal)) >= 0.999f) return false;
    // The shape's point that reaches furthest against the face. If it is more than 12 mm from the
    // plane of the triangle, above or below, the shape isn't lying on this face.
    btVector3 lowest = transform * shape.localGetSupportingVertex(-face * transform.getBasis());
    if (std::abs(face.dot(lowest - corners[0])) > maxDepth) return false;
    // At an inner edge, the surface is nearer to a place just above the contact than the contact itself.
    btVector3 above = normal * height, reach(height, height, height);
    bool isInner = false;
    eachTriangle(mesh, point + above - reach, point + above + reach, [&](btVector3* others, int) {
        // Computed relative to the contact, because small numbers keep the precision that 2 mm
        // need far from the origin.
        btVector3 other = nearestOnTriangle(above, others[0] - point, others[1] - point, others[2] - point);
        // On a flat floor, a normal tilted by 45 degrees puts `above` only 1.4 mm from the
        // surface, so the edge is an inner one. At an outer edge, the contact itself is nearest,
        // at the full 2 mm.
        isInner |= other.distance2(above) <= 0.999f * height * height;
    });
    return isInner;
}

bool touches(const btConvexShape& shape, const btTransform& transform, const ColliderState& c, float within) {
    const btTransform& otherTransform = c.object.getWorldTransform();
    if (c.kind == ColliderState::Kind::None) return false;
    if (c.kind == ColliderState::Kind::Mesh) {
        // Moves the shape into the mesh's space, so that the triangles can be used as they are.
        btTransform local = otherTransform.inverse() * transform;
        btVector3 low, high;
        shape.getAabb(local, low, high);
        // Without this, triangles within the distance but outside the shape's own box would not be
        // visited.
        btVector3 wider(within, within, within);
        bool found = false;
        eachTriangle(c, low - wider, high + wider, [&](btVector3* corners, int) {
            // The search goes on after the first match, so the remaining triangles are skipped
            // here.
            if (found) return;
            btTriangleShape triangle(corners[0], corners[1], corners[2]);
            // Bullet's default margin would make the triangle thicker and report contact too
            // early.
            triangle.setMargin(0);
            found = areWithin(within, shape, local, triangle, btTransform::getIdentity());
        });
        return found;
    }
    // For a sphere, the distance from its centre is enough and avoids the general search. Hulls
    // are left out because nearestPoint needs that search for them anyway.
    if (shape.getShapeType() == SPHERE_SHAPE_PROXYTYPE && c.kind != ColliderState::Kind::Hull) {
        btScalar distance;
        nearestPoint(c, otherTransform.invXform(transform.getOrigin()), distance);
        return distance <= shape.getMargin() + within;
    }
    return areWithin(within, shape, transform, c.convex(), otherTransform);
}

// --- rays

namespace {

// Computes the distance of the ray from the centre first. The usual quadratic formula subtracts the squares of long
// distances, so that rays would miss small objects that are far away.
float rayToSphere(const btVector3& origin, const btVector3& direction, btScalar radius) {
    // The origin is relative to the centre, and the direction must have length 1. From (0, 0, -5)
    // along z with radius 1, b = -5 and root = 1 give a distance of 4. A positive b means that the
    // centre lies behind. A start inside can give a negative result, which also counts as a miss.
    btScalar b = origin.dot(direction), root = radius * radius - (origin - direction * b).length2();
    return root < 0 || b > 0 ? -1 : float(-b - std::sqrt(root));
}

float rayToBox(const btVector3& half, const btVector3& origin, const btVector3& direction, btVector3& normal) {
    // The ray is inside the box between the last entry and the first exit over the three axes.
    // From (-3, 0, 0) along x with half extents of 1, it enters at 2 and leaves at 4. A start
    // inside leaves `in` negative, a miss.
    btScalar in = -1, out = BT_LARGE_FLOAT;
    for (int i = 0; i < 3; ++i) {
        // Parallel to these two faces, the ray is either between them all along or never. Skipping
        // the axis avoids a division by nearly zero.
        if (std::abs(direction[i]) < 1e-12f) {
            if (std::abs(origin[i]) > half[i]) return -1;
            continue;
        }
        btScalar side = direction[i] > 0 ? btScalar(-1) : btScalar(1);
        btScalar enter = (side * half[i] - origin[i]) / direction[i],
                 leave = (-side * half[i] - origin[i]) / direction[i];
        if (enter > in) {
            in = enter;
            // The face that is entered last is the one the ray hits, so it replaces the earlier
            // normal.
            normal.setZero();
            normal[i] = side;
        }
        out = std::min(out, leave);
    }
    return in >= 0 && in <= out ? float(in) : -1;
}

float rayToCapsule(const btConvexShape& shape, const btVector3& origin, const btVector3& direction, btVector3& normal) {
    btVector3 half = capsuleHalf(shape);
    btScalar radius = shape.getMargin(), best = -1;
    // A ray that starts inside must not hit the capsule from within, neither its tube nor an end
    // sphere.
    if ((origin - nearestOnSegment(half, origin)).length2() < radius * radius) return -1;
    auto consider = [&](btScalar along) {
        if (along >= 0 && (best < 0 || along < best)) best = along;
    };
    if (btScalar size = half.length(); size > 0) {
        btVector3 axis = half / size;
        // Without their parts along the axis, the origin and direction describe a ray towards a
        // circle. This direction is shorter than 1, hence the divisions by a. If a is nearly 0,
        // the ray runs along the axis and can only hit the ends.
        btVector3 o = origin - axis * axis.dot(origin), d = direction - axis * axis.dot(direction);
        btScalar a = d.length2(), b = a > 1e-12f ? o.dot(d) / a : 0;
        btScalar root = radius * radius - (o - d * b).length2(); // as in `rayToSphere`
        if (a > 1e-12f && root >= 0) {
            btScalar along = -b - std::sqrt(root / a);
            // The tube is treated as endless, so a hit beyond the straight part is dropped; there
            // the end spheres decide.
            if (std::abs(axis.dot(origin + direction * along)) <= size) consider(along);
        }
    }
    consider(rayToSphere(origin - half, direction, radius));
    consider(rayToSphere(origin + half, direction, radius));
    if (best < 0) return -1;
    btVector3 point = origin + direction * best;
    normal = (point - nearestOnSegment(half, point)).normalized();
    return float(best);
}

float rayToHull(const ColliderState& c, const btVector3& origin, const btVector3& direction, btVector3& normal) {
    btScalar in = -1, out = BT_LARGE_FLOAT;
    for (const btVector4& plane : c.planes) {
        // `above` is the height over the plane, and `towards` how much of it the ray loses per
        // metre. At a height of 3 and a rate of 0.5, it crosses after 6 m. As with the box, the
        // last entry must come before the first exit.
        btScalar above = plane.dot(origin) - plane.w(), towards = -plane.dot(direction);
        if (std::abs(towards) < 1e-12f) {
            // Parallel to this plane and outside it, the ray can never enter the hull.
            if (above > 0) return -1;
        } else if (towards > 0) {
            if (above / towards > in) in = above / towards, normal = plane;
        } else {
            out = std::min(out, above / towards);
        }
    }
    return in >= 0 && in <= out ? float(in) : -1;
}

// Bullet reports only hits that are nearer than the last returned fraction, so the normal left at
// the end belongs to the nearest one. Triangles seen from behind are skipped.
struct FrontFace final : btTriangleRaycastCallback {
    FrontFace(const btVector3& from, const btVector3& to) : btTriangleRaycastCallback(from, to, kF_FilterBackfaces) {}
    btScalar reportHit(const btVector3& normalThere, btScalar fraction, int, int) override {
        normal = normalThere;
        return fraction;
    }
    btVector3 normal{0, 0, 0};
};

float rayToMesh(const ColliderState& c, const btVector3& origin, const btVector3& direction, float maxDistance,
                btVector3& normal) {
    // Limits the ray to the mesh's bounding box, because its length may be infinite.
    btVector3 low = c.mesh->shape->getLocalAabbMin(), high = c.mesh->shape->getLocalAabbMax(), unused;
    // The extra centimetre gives the box of a flat mesh some thickness, and lets the shortened ray
    // start before the surface and end behind it.
    btVector3 middle = (low + high) / 2, half = (high - low) / 2 + btVector3(0.01f, 0.01f, 0.01f);
    btVector3 o = origin - middle;
    btScalar in = 0;
    // rayToBox treats a start inside as a miss, so it is asked only when the origin is outside.
    // Otherwise the search starts at the origin.
    if (o.absolute().x() > half.x() || o.absolute().y() > half.y() || o.absolute().z() > half.z()) {
        in = rayToBox(half, o, direction, unused);
        if (in < 0) return -1;
    }
    // No path through the box is longer than its diagonal. If the box has a diagonal of 2 and is
    // entered at 5, even an endless ray is only tested from 5 to 7.
    btScalar length = std::min(btScalar(maxDistance) - in, 2 * half.length());
    if (length <= 0) return -1;
    FrontFace found(origin + direction * in, origin + direction * (in + length));
    c.mesh->shape->performRaycast(&found, found.m_from, found.m_to);
    if (found.m_hitFraction >= 1) return -1;
    normal = found.normal;
    // Converts the fraction of the shortened ray back: an entry at 5, a length of 2 and a fraction
    // of 0.25 give 5.5.
    return float(in + found.m_hitFraction * length);
}

}

float raycast(const ColliderState& c, const Vector3& origin, const Vector3& direction, float maxDistance,
              Vector3& normal) {
    const btTransform& transform = c.object.getWorldTransform();
    // Multiplying a vector by the basis from the left applies the inverse rotation. Nothing is
    // scaled, so distances in local space are also valid in the world.
    btVector3 localOrigin = transform.invXform(bt(origin)), localDirection = bt(direction) * transform.getBasis(),
              localNormal(0, 0, 0);
    float distance = -1;
    switch (c.kind) {
    case ColliderState::Kind::Box:
        distance = rayToBox(static_cast<const btBoxShape&>(*c.shape).getHalfExtentsWithMargin(), localOrigin,
                            localDirection, localNormal);
        break;
    case ColliderState::Kind::Sphere:
        // A start inside the sphere leaves the distance at -1.
        if (localOrigin.length2() >= c.innerRadius * c.innerRadius)
            distance = rayToSphere(localOrigin, localDirection, c.innerRadius);
        if (distance >= 0) localNormal = (localOrigin + localDirection * distance) / c.innerRadius;
        break;
    case ColliderState::Kind::Capsule:
        distance = rayToCapsule(c.convex(), localOrigin, localDirection, localNormal);
        break;
    case ColliderState::Kind::Hull: distance = rayToHull(c, localOrigin, localDirection, localNormal); break;
    case ColliderState::Kind::Mesh:
        distance = rayToMesh(c, localOrigin, localDirection, maxDistance, localNormal);
        break;
    case ColliderState::Kind::None: break;
    }
    // Most of the functions above don't know the limit, so it is applied here. `normal` is written
    // only for a hit.
    if (distance > maxDistance) return -1;
    if (distance >= 0) normal = of(transform.getBasis() * localNormal);
    return distance;
}

// --- sweeps

// The shape's pose after a fraction of the path.
btTransform Sweep::at(float fraction) const {
    btTransform transform = from;
    btScalar angle = rotation.length();
    // `rotation` is an axis whose length is the angle. Without this test, a path without rotation
    // would divide by zero.
    if (angle > 1e-6f) {
        btQuaternion turned(rotation / angle, angle * fraction);
        // Turns the shape about the pivot, which stays in place; the displacement is added
        // afterwards. The pivot thus moves in a straight line while the rest swings around it.
        transform = btTransform(turned, pivot - quatRotate(turned, pivot)) * from;
    }
    transform.getOrigin() += displacement * fraction;
    return transform;
}

// The largest distance that any point of the shape may move against the normal.
btScalar Sweep::maxApproach(const btVector3& normal) const {
    // An upper bound: the turning at `radius` from the pivot plus the straight motion. A
    // displacement of (0, -2, 0) against an upward normal gives 2. Zero or less means that no
    // point comes nearer. The result grows with the length of the normal, so only a unit normal
    // gives metres.
    return rotation.cross(normal).length() * radius - displacement.dot(normal);
}

Sweep Sweep::relativeTo(const btTransform& transform) const {
    Sweep local = *this;
    local.from = transform.inverse() * from;
    // Directions are only rotated, while the pivot is a place and takes the whole transform. The
    // radius and the depths stay valid because nothing is scaled.
    local.displacement = displacement * transform.getBasis();
    local.rotation = rotation * transform.getBasis();
    local.pivot = transform.invXform(pivot);
    return local;
}

void Sweep::bounds(const btConvexShape& shape, btVector3& low, btVector3& high) const {
    btVector3 lowEnd, highEnd;
    shape.getAabb(from, low, high);
    shape.getAabb(at(1), lowEnd, highEnd);
    // Metres; how far a rotating point leaves the straight path.
    btScalar arc = std::min(rotation.length() * radius / 2, radius);
    // Joins the boxes at both ends of the path, and widens them for points that swing out in
    // between. A turn of 0.1 with a radius of 2 adds 0.1 m on each side.
    low.setMin(lowEnd);
    high.setMax(highEnd);
    low -= btVector3(arc, arc, arc);
    high += btVector3(arc, arc, arc);
}

// Conservative advancement: moves the shape forward by the remaining gap until there is none.
static float advance(const btConvexShape& shape, const Sweep& sweep, const btConvexShape& other,
                     const btTransform& otherTransform, btVector3& normal, btVector3& point, bool& startsInside) {
    // Metres. Thin shapes may only sink in a little. If that were within the tolerance, a card that turns about one
    // corner would swing the others through a table.
    float tolerance = sweep.allowedDepth > 0 ? std::min(0.0002f, sweep.allowedDepth / 4) : 0.0002f;
    btTransform transform = sweep.from;
    float fraction = 0, allowedDepth = sweep.allowedDepth;
    bool mayStartInside =
        allowedDepth > 0 || sweep.maxStartDepth > 0; // the shape may start inside, up to a limited depth
    for (int i = 0, steps = 0; steps < 64; ++i) {
        Gap gap = gapBetween(shape, transform, other, otherTransform, std::numeric_limits<float>::infinity(),
                             i > 0 || mayStartInside);
        // A shape that already overlaps a little may sink in slightly more before it is stopped.
        // With an overlap of 0.01 and an allowed depth of 0.004, the limit becomes 0.012, which
        // leaves 0.002 to move.
        if (i == 0 && -gap.distance < sweep.maxStartDepth)
            allowedDepth = std::max(allowedDepth, sweep.allowedDepth / 2 - gap.distance);
        // From here on, the gap is counted to the allowed depth and not to the surface.
        gap.distance += allowedDepth;
        if (gap.distance <= tolerance) {
            startsInside = fraction == 0 && gap.distance <= 0;
            btVector3 motion = sweep.displacement + sweep.rotation.cross(gap.point - sweep.pivot);
            // At the very start, a shape that is too deep, or whose contact point moves away or
            // along the surface, is let go. Otherwise it could never get free.
            if (fraction == 0 && (startsInside || motion.dot(gap.normal) >= 0)) return 2;
            // If the shape went in too deep after some steps, the normal and point of the previous
            // measurement are kept, from when there was still a gap.
            if (gap.distance >= 0 || i == 0) normal = gap.normal, point = gap.point;
            return fraction;
        }
        normal = gap.normal;
        point = gap.point;
        btScalar closing = sweep.maxApproach(gap.normal);
        // No point of the shape can come nearer along this normal, so the plane keeps the two
        // apart on the whole path.
        if (closing <= 0) return 2;
        // A plane separates the shapes until the foremost point has moved by the gap. Following that point costs much
        // less than to measure the gap again.
        auto height = [&] {
            // Heights are relative to the pivot to keep the numbers small. The omitted margin is
            // the same at each height and cancels out.
            btVector3 foremost = shape.localGetSupportingVertexWithoutMargin(-gap.normal * transform.getBasis());
            return gap.normal.dot(transform * foremost - sweep.pivot);
        };
        btScalar left = gap.distance, plane = height() - left;
        // At most 8 cheap steps follow one plane before the gap is measured anew, because the
        // plane's direction may no longer be the best one.
        int end = steps + 8;
        do {
            // Even the fastest point can't cross the gap in this step. With 1 m left and a closing
            // distance of 4 m, the shape advances by about a quarter of its path. Aiming for half
            // the tolerance lets the loop end instead of creeping ever closer.
            fraction += float((left - tolerance / 2) / closing);
            if (fraction > 1) return 2;
            transform = sweep.at(fraction);
            left = height() - plane;
        } while (++steps < end && left > tolerance);
    }
    // Out of steps, the shape is stopped where it got to, which is before any contact, rather than
    // let through.
    return fraction;
}

// Returns the fraction of the path until contact, or 2 for none. After a 2, `normal` and `point`
// mean nothing.
float sweepCast(const btConvexShape& shape, const Sweep& sweep, const ColliderState& c, btVector3& normal,
                btVector3& point) {
    const btTransform& otherTransform = c.object.getWorldTransform();
    bool startsInside = false;
    if (c.kind == ColliderState::Kind::None) return 2;
    if (c.kind != ColliderState::Kind::Mesh)
        return advance(shape, sweep, c.convex(), otherTransform, normal, point, startsInside);

    // The sweep moves into the mesh's space, so that the triangles need no transform.
    Sweep local = sweep.relativeTo(otherTransform);
    btVector3 low, high;
    local.bounds(shape, low, high);
    float best = 2;
    eachTriangle(c, low, high, [&](btVector3* corners, int) {
        btVector3 facing = (corners[1] - corners[0]).cross(corners[2] - corners[0]);
        // Skips triangles that the shape doesn't approach from the front. Only the sign matters,
        // so the normal isn't normalized. Once the shape starts inside one triangle, the result is
        // settled and the others are skipped.
        if (startsInside || local.maxApproach(facing) <= 0) return;
        btTriangleShape triangle(corners[0], corners[1], corners[2]);
        triangle.setMargin(0);
        btVector3 n, p;
        float fraction = advance(shape, local, triangle, btTransform::getIdentity(), n, p, startsInside);
        if (fraction >= best) return;
        // A shape that slides on the surface stays near it on its whole path.
        bool slides =
            slidesOverEdge(shape, local.from, c, corners, p, n) && slidesOverEdge(shape, local.at(1), c, corners, p, n);
        if (!slides) best = fraction, normal = n, point = p;
    });
    // Even if another triangle was hit, a shape that starts inside the mesh is not held back by
    // it.
    if (startsInside) return 2;
    normal = otherTransform.getBasis() * normal;
    point = otherTransform * point;
    return best;
}

}
