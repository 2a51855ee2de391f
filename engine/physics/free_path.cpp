#include "engine/physics/free_path.h"

#include "engine/physics/inside.h"

#include <algorithm>

namespace engine {

namespace {
struct Seek final : btBroadphaseAabbCallback {
    Seek(Physics::Inside& physics, const ColliderState& self, const Sweep& sweep)
        : physics(physics), self(self), sweep(sweep) {}
    bool process(const btBroadphaseProxy* proxy) override {
        const ColliderState& other = stateOf(proxy);
        btVector3 normal, point;
        if (&other == &self || other.isTrigger || !physics.collide(self, other)) return true;
        fraction = std::min(fraction, sweepCast(self.convex(), sweep, other, normal, point));
        return true;
    }
    Physics::Inside& physics;
    const ColliderState& self;
    const Sweep& sweep;
    float fraction = 1;
};
}

float freePathFraction(const Collider& collider, const Vector3& displacement) {
    if (isZero(displacement)) return 1;
    Physics::Inside& physics = collider.object().world().part<Physics>().inside();
    physics.takeTransforms();
    auto found = physics.objectParts.find(&collider.object());
    if (found == physics.objectParts.end()) return 1;
    for (ColliderState* c : found->second.colliders) {
        if (&c->collider != &collider || !c->isEnabled || !c->shape || c->kind == ColliderState::Kind::Mesh) continue;
        Sweep sweep;
        // Starts the sweep a little further back, because a collider that is pressed against a wall slightly overlaps
        // it, and sweeps ignore colliders that they start in.
        constexpr float behind = 0.02f; // metres
        float distance = length(displacement);
        sweep.from = c->object.getWorldTransform();
        sweep.from.getOrigin() -= bt(displacement * (behind / distance));
        sweep.pivot = sweep.from.getOrigin();
        sweep.displacement = bt(displacement * (1 + behind / distance));
        sweep.allowedDepth = c->innerRadius * 0.2f; // a collider that lies on something may slide along it
        sweep.maxStartDepth = -1;
        btVector3 low, high;
        sweep.bounds(c->convex(), low, high);
        Seek seek(physics, *c, sweep);
        physics.broadphase.aabbTest(low, high, seek);
        return std::clamp((seek.fraction * (distance + behind) - behind) / distance, 0.0f, 1.0f);
    }
    return 1;
}

}
