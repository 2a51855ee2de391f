#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// The object under the middle of a phone's screen. Set by `CenterRaycastInteraction`.
struct ScreenCentre {
    static inline engine::PerWorld<engine::Ref<engine::SceneObject>> lastHitObject;
};

}
