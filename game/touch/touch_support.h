#pragma once

#include "engine/input/input.h"

namespace Palmvane {

struct TouchUsers {
    int touches = 0, mouse = 0;
};

// Turns on touch input, and its simulation by the mouse, as long as at least one component requests it.
class TouchSupport {
public:
    // Adds to the number of requests; negative numbers withdraw them.
    static void request(engine::World& world, int touches, int mouse) {
        users->touches += touches;
        users->mouse += mouse;
        engine::Input& input = world.part<engine::Input>();
        if (touches != 0) input.readsTouches = users->touches > 0;
        if (mouse != 0) input.mouseTouches = users->mouse > 0;
    }

private:
    static inline engine::PerWorld<TouchUsers> users;
};

// Keeps a manager's object when the scene changes. An object inside a scene ends with it; otherwise it would keep the
// whole scene.
inline void surviveScenes(engine::SceneObject& manager) {
    if (!manager.parent()) manager.survivesScenes = true;
}

}
