/*
 * Shortens a move so that an object stops at the first obstacle, and switches collisions between
 * two whole objects.
 */
#include "game/interaction/sweep.h"

using namespace engine;

namespace Hestan {

Vector3 sweptPlace(const SceneObject& object, const Body* body, const Vector3& target) {
    Vector3 start = object.position(), way = target - start;
    float distance = length(way);
    // Also avoids the division by a zero distance below.
    if (distance < 1e-5f) return target;
    float free = distance;
    // A ball in the middle of each collider: enough for the few centimetres that a frame of walking moves.
    for (Collider* collider : object.allInChildren<Collider>()) {
        if (collider->isTrigger()) continue;
        Bounds bounds = collider->bounds();
        // The smallest extent counts, so extents of 0.1, 0.2 and 0.3 give a radius of 0.09.
        float radius = std::min({bounds.extents.x, bounds.extents.y, bounds.extents.z}) * 0.9f;
        if (radius <= 0) continue;
        Hit hit = physics().sphereCast(bounds.center, radius, way / distance, distance, defaultLayers, Triggers::Ignore);
        // The object's own body and colliders that it ignores don't block it.
        if (hit && hit.body() != body && !hit.collider->ignores(*collider)) free = std::min(free, hit.distance);
    }
    // With a way of 0.04 and a hit at 0.01, it moves a quarter of the way.
    return start + way * (free / distance);
}

void ignoreCollisions(SceneObject& a, SceneObject& b, bool ignore, bool triggersToo) {
    auto others = b.allInChildren<Collider>(true);
    for (Collider* one : a.allInChildren<Collider>(true))
        for (Collider* other : others)
            if (triggersToo || (!one->isTrigger() && !other->isTrigger())) one->ignore(*other, ignore);
}

}
