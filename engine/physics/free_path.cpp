#include "engine/physics/free_path.h"

#include "engine/physics/inside.h"

#include <algorithm>

namespace engine {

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
        float fraction = 1;
        eachNear(physics.broadphase, c->convex(), sweep, [&](const ColliderState& other) {
            btVector3 normal, point;
            if (&other != c && !other.isTrigger && physics.collide(*c, other))
                fraction = std::min(fraction, sweepCast(c->convex(), sweep, other, normal, point));
        });
        return std::clamp((fraction * (distance + behind) - behind) / distance, 0.0f, 1.0f);
    }
    return 1;
}

}
