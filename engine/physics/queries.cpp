#include "engine/physics/inside.h"
#include "engine/physics/selective_queries.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>

#include <algorithm>

using namespace engine;

DESCRIBE_ENUM(engine::Triggers, Default, Ignore, Include);
DESCRIBE(engine::Hit, engine::Record) {
    FIELDS(collider, point, normal, distance);
    PROPERTIES(object, body);
}
DESCRIBE(engine::ContactPoint, engine::Record) {
    FIELDS(position, normal, separation, impulse, collider, otherCollider);
}
DESCRIBE(engine::Contact, engine::Record) {
    FIELDS(ownCollider, collider, object, body, impulse, relativeVelocity, points);
}

namespace engine {

static constexpr float farthest = 1e5f; // metres; limits the length of rays

namespace {

struct Filter {
    Filter(const Physics& physics, uint32_t layers, Triggers triggers)
        : layers(layers), ignoresTriggers(triggers == Triggers::Ignore ||
                                          (triggers == Triggers::Default && !physics.queriesHitTriggers)) {}
    bool operator()(const ColliderState& c) const {
        return c.isEnabled && layers >> c.layer & 1 && !(c.isTrigger && ignoresTriggers) && !(c.body && ignoresBodies);
    }
    uint32_t layers;
    bool ignoresTriggers, ignoresBodies = false;
};

template <class Call> struct EachOnRay final : btBroadphaseRayCallback {
    EachOnRay(const btVector3& direction, float length, const Call& call) : call(call) {
        for (int i = 0; i < 3; ++i) {
            m_rayDirectionInverse[i] = direction[i] == 0 ? btScalar(BT_LARGE_FLOAT) : 1 / direction[i];
            m_signs[i] = m_rayDirectionInverse[i] < 0;
        }
        m_lambda_max = length;
    }
    bool process(const btBroadphaseProxy* proxy) override { return call(stateOf(proxy)); }
    const Call& call;
};

template <class Call> void eachOnRay(btDbvtBroadphase& broadphase, const Vector3& origin, const Vector3& direction,
                                     float length, const Call& call) {
    EachOnRay<Call> each(bt(direction), length, call);
    broadphase.rayTest(bt(origin), bt(origin + direction * length), each);
}

// Calls back for each collider whose bounding box overlaps, until `call` returns false.
template <class Call>
void eachIn(BroadPhase& broadphase, const btVector3& low, const btVector3& high, const Call& call) {
    bool done = false;
    eachNear(broadphase, low, high, [&](ColliderState& c) {
        if (!done && TestAabbAgainstAabb2(low, high, c.low, c.high)) done = !call(c);
    });
}

bool isRay(const Vector3& origin, Vector3& direction, float& length) {
    if (!isFinite(origin) || !isFinite(direction) || !(length > 0)) return false;
    float size = engine::length(direction);
    if (size < 1e-12f) return false;
    direction /= size;
    length = std::min(length, farthest);
    return true;
}

constexpr auto isAnything = [](Collider&) { return true; };

Hit nearest(Physics::Inside& physics, const Filter& filter, const Vector3& origin, Vector3 direction, float length,
            const ColliderTest& accepts = isAnything) {
    Hit hit;
    if (!isRay(origin, direction, length)) return hit;
    ColliderState* found = nullptr;
    eachOnRay(physics.broadphase, origin, direction, length, [&](ColliderState& c) {
        if (!filter(c)) return true;
        Vector3 normal;
        float distance = raycast(c, origin, direction, found ? hit.distance : length, normal);
        if (distance >= 0 && (!found || distance < hit.distance) && accepts(c.collider)) {
            found = &c;
            hit.distance = distance;
            hit.normal = normal;
        }
        return true;
    });
    if (!found) return hit;
    hit.collider = found->collider;
    hit.point = origin + direction * hit.distance;
    return hit;
}

Hit sweep(Physics::Inside& physics, const Filter& filter, const btConvexShape& shape, const btTransform& from,
          Vector3 direction, float length) {
    Hit hit;
    if (!isRay(of(from.getOrigin()), direction, length)) return hit;
    btVector3 low, high;
    shape.getAabb(from, low, high);
    btVector3 path = bt(direction * std::min(length, 1000.0f)), lowEnd = low + path, highEnd = high + path;
    low.setMin(lowEnd);
    high.setMax(highEnd);
    float best = 2;
    eachIn(physics.broadphase, low, high, [&](ColliderState& c) {
        if (!filter(c)) return true;
        btVector3 normal, point;
        float fraction = sweepCast(shape, {from, path}, c, normal, point);
        if (fraction >= best || fraction > 1) return true;
        best = fraction;
        hit.collider = c.collider;
        hit.normal = of(normal);
        hit.point = of(point);
        hit.distance = fraction * float(path.length());
        return true;
    });
    return hit;
}

// Calls back for each overlapping collider, until `call` returns false.
template <class Call> void overlaps(Physics::Inside& physics, const Filter& filter, const btConvexShape& shape,
                                    const btTransform& transform, const Call& call) {
    btVector3 low, high;
    shape.getAabb(transform, low, high);
    eachIn(physics.broadphase, low, high,
           [&](ColliderState& c) { return !filter(c) || !touches(shape, transform, c) || call(c); });
}

size_t gather(Physics::Inside& physics, const Filter& filter, const btConvexShape& shape, const btTransform& transform,
              std::span<Ref<Collider>> found) {
    size_t count = 0;
    if (found.empty()) return 0;
    overlaps(physics, filter, shape, transform, [&](ColliderState& c) {
        found[count++] = c.collider;
        return count < found.size();
    });
    return count;
}

bool any(Physics::Inside& physics, const Filter& filter, const btConvexShape& shape, const btTransform& transform,
         const ColliderTest& accepts = isAnything) {
    bool found = false;
    overlaps(physics, filter, shape, transform, [&](ColliderState& c) { return !(found = accepts(c.collider)); });
    return found;
}

struct CapsuleBetween { // a capsule between the centres of its end spheres
    CapsuleBetween(const Vector3& a, const Vector3& b, float radius) : shape(std::max(radius, 0.0f), distance(a, b)) {
        Vector3 axis = b - a;
        transform = btTransform(bt(isZero(axis) ? noRotation : fromTo(up, axis)), bt((a + b) * 0.5f));
    }
    btCapsuleShape shape;
    btTransform transform;
};

bool isValid(const Vector3& point, float size) { return isFinite(point) && isFinite(size) && size >= 0; }
btTransform at(const Vector3& point) { return btTransform(btQuaternion::getIdentity(), bt(point)); }

}

Hit Physics::ray(const Vector3& origin, const Vector3& direction, float length, uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    return nearest(*state, Filter(*this, layers, triggers), origin, direction, length);
}

Hit Physics::line(const Vector3& from, const Vector3& to, uint32_t layers, Triggers triggers) {
    return ray(from, to - from, distance(from, to), layers, triggers);
}

void Physics::rays(std::span<const RayQuery> queries, std::span<Hit> hits, uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    Filter filter(*this, layers, triggers);
    for (size_t i = 0; i < queries.size() && i < hits.size(); ++i)
        hits[i] = nearest(*state, filter, queries[i].origin, queries[i].direction, queries[i].length);
}

size_t Physics::rayAll(const Vector3& origin, const Vector3& direction, std::span<Hit> hits, float length,
                       uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    Vector3 unitDirection = direction;
    if (!isRay(origin, unitDirection, length)) return 0;
    Filter filter(*this, layers, triggers);
    size_t count = 0;
    eachOnRay(state->broadphase, origin, unitDirection, length, [&](ColliderState& c) {
        if (count == hits.size() || !filter(c)) return true;
        Vector3 normal;
        float distance = raycast(c, origin, unitDirection, length, normal);
        if (distance >= 0) hits[count++] = {c.collider, origin + unitDirection * distance, normal, distance};
        return true;
    });
    return count;
}

Hit Physics::sphereCast(const Vector3& origin, float radius, const Vector3& direction, float length, uint32_t layers,
                        Triggers triggers) {
    state->takeTransforms();
    if (!isValid(origin, radius)) return {};
    return sweep(*state, Filter(*this, layers, triggers), btSphereShape(radius), at(origin), direction, length);
}

Hit Physics::capsuleCast(const Vector3& a, const Vector3& b, float radius, const Vector3& direction, float length,
                         uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    if (!isValid(a, radius) || !isFinite(b)) return {};
    CapsuleBetween capsule(a, b, radius);
    return sweep(*state, Filter(*this, layers, triggers), capsule.shape, capsule.transform, direction, length);
}

size_t Physics::overlapSphere(const Vector3& center, float radius, std::span<Ref<Collider>> found, uint32_t layers,
                              Triggers triggers) {
    state->takeTransforms();
    if (!isValid(center, radius)) return 0;
    return gather(*state, Filter(*this, layers, triggers), btSphereShape(radius), at(center), found);
}

size_t Physics::overlapBox(const Vector3& center, const Vector3& halfSize, const Quaternion& rotation,
                           std::span<Ref<Collider>> found, uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    if (!isFinite(center) || !isFinite(halfSize) || !isFinite(rotation)) return 0;
    btBoxShape box(bt(glm::max(glm::abs(halfSize), Vector3(1e-5f))));
    box.setMargin(1e-6f);
    return gather(*state, Filter(*this, layers, triggers), box, btTransform(bt(normalized(rotation)), bt(center)),
                  found);
}

size_t Physics::overlapCapsule(const Vector3& a, const Vector3& b, float radius, std::span<Ref<Collider>> found,
                               uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    if (!isValid(a, radius) || !isFinite(b)) return 0;
    CapsuleBetween capsule(a, b, radius);
    return gather(*state, Filter(*this, layers, triggers), capsule.shape, capsule.transform, found);
}

bool Physics::checkSphere(const Vector3& center, float radius, uint32_t layers, Triggers triggers) {
    state->takeTransforms();
    return isValid(center, radius) && any(*state, Filter(*this, layers, triggers), btSphereShape(radius), at(center));
}

Hit nearestHit(const Vector3& origin, const Vector3& direction, float length, uint32_t layers,
               const ColliderTest& accepts) {
    auto& all = physics();
    all.takeTransforms();
    return nearest(all.inside(), Filter(all, layers, Triggers::Ignore), origin, direction, length, accepts);
}

Hit nearestHit(const Vector3& from, const Vector3& to, uint32_t layers, const ColliderTest& accepts) {
    return nearestHit(from, to - from, distance(from, to), layers, accepts);
}

bool isAnyInSphere(const Vector3& center, float radius, uint32_t layers, const ColliderTest& accepts) {
    auto& all = physics();
    all.takeTransforms();
    return isValid(center, radius) &&
           any(all.inside(), Filter(all, layers, Triggers::Ignore), btSphereShape(radius), at(center), accepts);
}

bool isAnyInCapsule(const Vector3& a, const Vector3& b, float radius, uint32_t layers, const ColliderTest& accepts) {
    auto& all = physics();
    all.takeTransforms();
    if (!isValid(a, radius) || !isFinite(b)) return false;
    CapsuleBetween capsule(a, b, radius);
    return any(all.inside(), Filter(all, layers, Triggers::Ignore), capsule.shape, capsule.transform, accepts);
}

static Filter staticFilter(const Physics& physics) {
    Filter filter(physics, defaultLayers, Triggers::Ignore);
    filter.ignoresBodies = true;
    return filter;
}

Hit sweepStatic(const Vector3& origin, float radius, const Vector3& displacement) {
    auto& all = physics();
    all.takeTransforms();
    return isValid(origin, radius) ? sweep(all.inside(), staticFilter(all), btSphereShape(radius), at(origin),
                                           displacement, length(displacement))
                                   : Hit();
}

bool isStaticNear(const Vector3& center, float radius) {
    auto& all = physics();
    all.takeTransforms();
    return isValid(center, radius) && any(all.inside(), staticFilter(all), btSphereShape(radius), at(center));
}

}
