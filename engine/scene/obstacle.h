#pragma once

#include "engine/scene/object.h"

namespace engine {

// What small flying things fly against: the nearest solid thing between two points, pushed by so many newtons, but not
// the one that `source` is a part of. Physics answers; in a world without it all is air.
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
