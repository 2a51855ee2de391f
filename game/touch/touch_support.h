#pragma once

#include "engine/input/input.h"

namespace Palmvane {

struct TouchUsers {
    int touches = 0, mouse = 0;
};

// Fingers, and a mouse that stands in for one, are read for as long as somebody wants them.
class TouchSupport {
public:
    static void want(engine::World& world, int touches, int mouse) {
        users->touches += touches;
        users->mouse += mouse;
        engine::Input& input = world.part<engine::Input>();
        if (touches != 0) input.readsTouches = users->touches > 0;
        if (mouse != 0) input.mouseTouches = users->mouse > 0;
    }

private:
    static inline engine::PerWorld<TouchUsers> users;
};

}
