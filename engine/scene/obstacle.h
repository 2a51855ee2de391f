#pragma once

#include "engine/scene/object.h"

namespace engine {

// The nearest solid object between two points, for particles. `force` is applied to that object, in newtons; the
// body that contains `source` is ignored. Physics provides the search; without physics there are no obstacles.
struct Obstacle {
    SceneObject* object = nullptr;
    Vector3 point{0}, normal{0};
    explicit operator bool() const { return object; }

    using Search = Obstacle (*)(const Vector3& from, const Vector3& to, float force, uint32_t layers,
                                const SceneObject* source);
    static inline constinit Search search = nullptr;
    static Obstacle between(const Vector3& from, const Vector3& to, float force, uint32_t layers,
                            const SceneObject* source = nullptr) {
        return search ? search(from, to, force, layers, source) : Obstacle{};
    }
};

}
