#include "engine/scene/obstacle.h"

#include "engine/physics/physics.h"

namespace engine {

static Obstacle search(const Vector3& from, const Vector3& to, float force, uint32_t layers) {
    float length = distance(from, to);
    if (length < 1e-5f) return {};
    Hit hit = physics().ray(from, (to - from) / length, length, layers, Triggers::Ignore);
    if (!hit) return {};
    Body* body = hit.body();
    if (force != 0 && body && !body->isKinematic()) body->addForceAt((to - from) * (force / length), hit.point);
    return {hit.object(), hit.point, hit.normal};
}
[[maybe_unused]] static const bool answers = (Obstacle::search = search, true);

}
