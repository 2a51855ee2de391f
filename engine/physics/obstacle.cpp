#include "engine/scene/obstacle.h"

#include "engine/physics/selective_queries.h"
namespace engine {

static Obstacle search(const Vector3& from, const Vector3& to, float force, uint32_t layers,
                       const SceneObject* source) {
    float length = distance(from, to);
    if (length < 1e-5f) return {};
    Hit hit = nearestHit(from, (to - from) / length, length, layers,
                         [&](Collider& c) { return !source || !c.body() || !source->isBelow(c.body()->object()); });
    if (!hit) return {};
    Body* body = hit.body();
    if (force != 0 && body && !body->isKinematic()) body->addForceAt((to - from) * (force / length), hit.point);
    return {hit.object(), hit.point, hit.normal};
}
[[maybe_unused]] static const bool isRegistered = (Obstacle::search = search, true);

}
