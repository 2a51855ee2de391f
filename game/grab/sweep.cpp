#include "game/grab/sweep.h"

using namespace engine;

namespace Hestan {

// How far a ball in the middle of `collider` comes. It begins a little behind, as a pressed thing sits slightly in the wall,
// and queries do not see what they begin in.
static float freeWay(const SceneObject& object, const Collider& collider, const Body* body, const Vector3& direction, float distance) {
    Bounds bounds = collider.bounds();
    float radius = std::min({bounds.extents.x, bounds.extents.y, bounds.extents.z}) * 0.9f;
    if (radius <= 0) return distance;
    float back = radius + 0.01f, gone = 0;
    Vector3 start = bounds.center - direction * back;
    for (int passed = 0; passed < 8; ++passed) {
        float rest = distance + back - gone;
        Hit hit = rest > 0 ? physics().sphereCast(start + direction * gone, radius, direction, rest, defaultLayers, Triggers::Ignore) : Hit{};
        if (!hit) return distance;
        gone += hit.distance;
        bool isOwn = (body && hit.body() == body) || hit.object()->isBelow(object); // a hand may carry its thing below it
        if (!isOwn && !hit.collider->ignores(collider)) return clamp(gone - back, 0, distance);
        gone += 0.001f; // on, through what it may pass
    }
    return distance;
}

Vector3 sweptPlace(const SceneObject& object, const Body* body, const Vector3& target) {
    Vector3 start = object.position(), way = target - start;
    float distance = length(way);
    if (distance < 1e-5f) return target;
    float free = distance;
    // A ball for each collider: enough for the few centimetres that a frame of walking moves.
    for (Collider* collider : object.allInChildren<Collider>())
        if (collider->isEnabled() && !collider->isTrigger()) free = std::min(free, freeWay(object, *collider, body, way / distance, distance));
    return start + way * (free / distance);
}

}
