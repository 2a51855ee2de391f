#pragma once

#include "engine/scene/world.h"

namespace engine {

// The objects of an instance that is built in advance. Searches don't find them. When the instance is used, they are
// registered as if they had been created at that moment.
struct PrebuiltObjects {
    std::vector<SceneObject*> objects; // in the order in which they will be registered
    uint64_t componentCount = 0;

    // Collects all objects that are created. While it is null, they are added to the world directly.
    static inline PrebuiltObjects* current = nullptr;

    class Scope {
    public:
        explicit Scope(PrebuiltObjects* next) : previous(std::exchange(current, next)) {}
        Scope(const Scope&) = delete;
        ~Scope() { current = previous; }

    private:
        PrebuiltObjects* previous;
    };
};

}
