#include "engine/physics/inside.h"

#include <algorithm>

namespace engine {

namespace {
struct Touch {
    btPersistentManifold* manifold;
    const ColliderState *form, *other;
    btVector3 out; // of what stands still
    bool isLike(const Touch& one) const { return form->body == one.form->body && other == one.other; }
};
}

// How far a thing has to go along `out` until all its forms have left the other one.
static btScalar wayOut(const BodyState& body, const ColliderState& other, const btVector3& out) {
    auto farthest = [](const ColliderState& c, const btVector3& way) {
        const btTransform& place = c.object.getWorldTransform();
        return (place * c.convex().localGetSupportingVertex(way * place.getBasis())).dot(way);
    };
    btScalar most = 0;
    for (const ColliderState* form : body.colliders)
        if (form->shape && !form->trigger) most = std::max(most, farthest(other, out) + farthest(*form, -out));
    return most;
}

static const btManifoldPoint* deepestOf(const btPersistentManifold& manifold) {
    const btManifoldPoint* deepest = nullptr;
    for (int i = 0; i < manifold.getNumContacts(); ++i)
        if (const btManifoldPoint& point = manifold.getContactPoint(i); !deepest || point.getDistance() < deepest->getDistance()) deepest = &point;
    return deepest;
}

// A hand that jumps, or a script, may put a thing of several forms into a table top. Some of them would be pushed out upwards,
// the others downwards, and it would stick there for good: all take the way that is the shortest for the whole thing.
void Physics::Inside::freeWedged() {
    auto moves = [](const ColliderState* c) { return c->body && c->body->isDynamic() && !c->body->asleep; };
    auto mayStick = [&](const Handed& one) {
        bool isA = moves(one.a);
        return isA != moves(one.b) && (isA ? one.a : one.b)->body->colliders.size() > 1 && (isA ? one.b : one.a)->kind != ColliderState::Kind::Mesh;
    };
    auto isDeep = [](const btPersistentManifold& manifold) {
        const btManifoldPoint* point = deepestOf(manifold);
        return point && point->getDistance() < -0.005f; // metres; whoever is pressed on something is not that deep in it
    };
    if (std::none_of(handed.begin(), handed.end(), [&](const Handed& one) { return mayStick(one) && isDeep(*one.manifold); })) return;

    std::vector<Touch> touches;
    for (Handed& one : handed) {
        if (!mayStick(one)) continue;
        const btVector3& away = deepestOf(*one.manifold)->m_normalWorldOnB; // from b
        if (moves(one.a)) touches.push_back({one.manifold, one.a, one.b, away});
        else touches.push_back({one.manifold, one.b, one.a, -away});
    }
    for (const Touch& deep : touches) {
        if (!isDeep(*deep.manifold)) continue;
        btVector3 best = deep.out;
        btScalar least = BT_LARGE_FLOAT;
        for (const Touch& one : touches)
            if (btScalar way = one.isLike(deep) ? wayOut(*one.form->body, *one.other, one.out) : BT_LARGE_FLOAT; way < least) least = way, best = one.out;
        for (const Touch& one : touches)
            if (one.isLike(deep) && one.out.dot(best) < 0) one.manifold->clearManifold();
    }
}

}
