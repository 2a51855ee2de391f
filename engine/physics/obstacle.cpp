#include "engine/scene/obstacle.h"

#include "engine/physics/physics.h"

#include <array>

namespace engine {

static Hit nearest(const Vector3& from, const Vector3& direction, float length, uint32_t layers,
                   const SceneObject* source) {
    if (!source) return physics().ray(from, direction, length, layers, Triggers::Ignore);
    std::array<Hit, 16> hits;
    size_t count = physics().rayAll(from, direction, hits, length, layers, Triggers::Ignore);
    Hit first;
    for (const Hit& hit : std::span(hits.data(), count))
        if (!(hit.body() && source->isBelow(hit.body()->object())) && (!first || hit.distance < first.distance))
            first = hit;
    return first;
}

static Obstacle search(const Vector3& from, const Vector3& to, float force, uint32_t layers,
                       const SceneObject* source) {
    float length = distance(from, to);
    if (length < 1e-5f) return {};
    Hit hit = nearest(from, (to - from) / length, length, layers, source);
    if (!hit) return {};
    Body* body = hit.body();
    if (force != 0 && body && !body->isKinematic()) body->addForceAt((to - from) * (force / length), hit.point);
    return {hit.object(), hit.point, hit.normal};
}
[[maybe_unused]] static const bool isRegistered = (Obstacle::search = search, true);

}
