#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// What the ray through the middle of a phone's screen hits; the player's own component writes it.
struct ScreenCentre {
    static inline engine::PerWorld<engine::Ref<engine::SceneObject>> lastHitObject;
};

}
