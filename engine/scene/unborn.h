#pragma once

#include "engine/scene/world.h"

namespace engine {

// Objects that are built ahead of their time. Nobody finds them or counts on them, and among all others they get the
// place that they would have if they had been made at their birth.
struct Unborn {
    std::vector<SceneObject*> objects; // as they will be listed
    uint64_t components = 0;

    static inline Unborn* present = nullptr; // to whom belongs what is made now; none: to the world

    class Among {
    public:
        explicit Among(Unborn* unborn) : before(std::exchange(present, unborn)) {}
        Among(const Among&) = delete;
        ~Among() { present = before; }

    private:
        Unborn* before;
    };
};

}
