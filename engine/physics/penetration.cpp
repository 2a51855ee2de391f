#include "engine/physics/penetration.h"

#include "engine/physics/distance.h"
#include "engine/physics/inside.h"

#include <algorithm>

namespace engine {

static bool isSolidConvex(const ColliderState& c) {
    return c.isEnabled && c.shape && !c.isTrigger && c.kind != ColliderState::Kind::Mesh &&
           c.kind != ColliderState::Kind::None;
}

std::vector<Penetration> findPenetrations(const Body& body, float depth) {
    Physics::Inside& physics = body.object().world().part<Physics>().inside();
    physics.takeTransforms();
    std::vector<Penetration> found;
    for (ColliderState* own : body.inside().colliders) {
        if (!isSolidConvex(*own)) continue;
        btVector3 low, high;
        own->convex().getAabb(own->object.getWorldTransform(), low, high);
        btScalar beside = std::max(-depth, 0.0f);
        low -= btVector3(beside, beside, beside), high += btVector3(beside, beside, beside);
        std::vector<ColliderState*> around;
        eachNear(physics.broadphase, low, high, [&](ColliderState& other) { around.push_back(&other); });
        std::ranges::sort(around, {}, &ColliderState::id); // keeps the order the same in each run
        for (ColliderState* other : around)
            if (isSolidConvex(*other) && !(other->body && other->body->isDynamic()) && physics.collide(*own, *other) &&
                areWithin(-depth, own->convex(), own->object.getWorldTransform(), other->convex(),
                          other->object.getWorldTransform()))
                found.push_back({own->collider, other->collider});
    }
    return found;
}

bool areNear(const Collider& a, const Collider& b, float distance) {
    Physics::Inside& physics = a.object().world().part<Physics>().inside();
    physics.takeTransforms();
    auto stateOf = [&](const Collider& c) -> const ColliderState* {
        auto found = physics.objectParts.find(&c.object());
        if (found == physics.objectParts.end()) return nullptr;
        for (const ColliderState* state : found->second.colliders)
            if (&state->collider == &c) return state;
        return nullptr;
    };
    const ColliderState *one = stateOf(a), *other = stateOf(b);
    return one && other && isSolidConvex(*one) && isSolidConvex(*other) &&
           areWithin(distance, one->convex(), one->object.getWorldTransform(), other->convex(),
                     other->object.getWorldTransform());
}

}
