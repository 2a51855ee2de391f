#include "engine/physics/inside.h"

#include <algorithm>

namespace engine {

namespace {
struct StuckContact {
    btPersistentManifold* manifold;
    const ColliderState *own, *other;
    btVector3 out; // contact normal, away from the static collider
    bool isDeep;
};
}

static btVector3 farthest(const ColliderState& c, const btVector3& direction) {
    const btTransform& transform = c.object.getWorldTransform();
    return transform * c.convex().localGetSupportingVertex(direction * transform.getBasis());
}

btScalar exitDistance(const ColliderState& own, const ColliderState& other, const btVector3& out) {
    return (farthest(other, out) - farthest(own, -out)).dot(out);
}

static btScalar exitDistance(const BodyState& body, const ColliderState& other, const btVector3& out) {
    btScalar largest = 0;
    for (const ColliderState* own : body.colliders)
        if (own->shape && !own->isTrigger) largest = std::max(largest, exitDistance(*own, other, out));
    return largest;
}

static const btManifoldPoint* deepestOf(const btPersistentManifold& manifold) {
    const btManifoldPoint* deepest = nullptr;
    for (int i = 0; i < manifold.getNumContacts(); ++i)
        if (const btManifoldPoint& point = manifold.getContactPoint(i);
            !deepest || point.getDistance() < deepest->getDistance())
            deepest = &point;
    return deepest;
}

// Replaces the contact points by a single one with the normal `out`.
static void replaceContact(const btVector3& out, const StuckContact& touch) {
    btScalar depth = exitDistance(*touch.own, *touch.other, out);
    btVector3 ownPoint = farthest(*touch.own, -out), otherPoint = ownPoint + out * depth;
    bool isA = touch.manifold->getBody0() == &touch.own->object;
    const btTransform &a = static_cast<const btCollisionObject*>(touch.manifold->getBody0())->getWorldTransform(),
                      &b = static_cast<const btCollisionObject*>(touch.manifold->getBody1())->getWorldTransform();
    btManifoldPoint point(a.invXform(isA ? ownPoint : otherPoint), b.invXform(isA ? otherPoint : ownPoint),
                          isA ? out : -out, -depth);
    point.m_positionWorldOnA = isA ? ownPoint : otherPoint;
    point.m_positionWorldOnB = isA ? otherPoint : ownPoint;
    touch.manifold->clearManifold();
    touch.manifold->addManifoldPoint(point);
}

// A hand that jumps, fingers that close, or a script may put an object with several colliders into a table top. Some of
// its colliders would then be pushed up and others down, so it would stay stuck or slip through. This pushes all of
// them out in the same direction, the shortest one for the whole object.
void Physics::Inside::freeWedged() {
    auto mayStick = [&](const ContactManifold& one) {
        bool isA = isSimulated(one.a->body);
        return isA != isSimulated(one.b->body) && (isA ? one.a : one.b)->body->colliders.size() > 1 &&
               (isA ? one.b : one.a)->kind != ColliderState::Kind::Mesh;
    };
    auto isDeep = [](const btPersistentManifold& manifold) {
        const btManifoldPoint* point = deepestOf(manifold);
        return point &&
               // Metres; deeper than objects sink in when they are only pressed onto something.
               point->getDistance() < -0.005f;
    };
    if (std::none_of(manifolds.begin(), manifolds.end(),
                     [&](const ContactManifold& one) { return mayStick(one) && isDeep(*one.manifold); }))
        return;

    std::vector<StuckContact> touches;
    for (ContactManifold& one : manifolds) {
        if (!mayStick(one)) continue;
        const btVector3& away = deepestOf(*one.manifold)->m_normalWorldOnB; // the normal points away from b
        if (isSimulated(one.a->body)) touches.push_back({one.manifold, one.a, one.b, away, isDeep(*one.manifold)});
        else touches.push_back({one.manifold, one.b, one.a, -away, isDeep(*one.manifold)});
    }
    for (size_t i = 0; i < touches.size(); ++i) {
        auto isLike = [&](const StuckContact& one) {
            return one.own->body == touches[i].own->body && one.other == touches[i].other;
        };
        bool isDone = std::any_of(touches.begin(), touches.begin() + ptrdiff_t(i),
                                  [&](const StuckContact& one) { return one.isDeep && isLike(one); });
        if (!touches[i].isDeep || isDone) continue;
        btVector3 best(0, 0, 0);
        btScalar shortest = BT_LARGE_FLOAT;
        for (const StuckContact& one : touches)
            for (const btVector3& out : {one.out, -one.out})
                if (btScalar distance = isLike(one) ? exitDistance(*one.own->body, *one.other, out) : BT_LARGE_FLOAT;
                    distance < shortest)
                    shortest = distance, best = out;
        for (const StuckContact& one : touches)
            if (isLike(one) && one.out.dot(best) < 0)
                one.isDeep ? replaceContact(best, one) : one.manifold->clearManifold();
    }
}

}
