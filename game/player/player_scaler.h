/*
 * Holds one uniform scale and the objects that receive it in each frame.
 */
#pragma once

#include "engine/scene/component.h"

namespace Hestan {

class PlayerScaler : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> ScaleObjects;
    float Scale = 1;
    float scaleSpeed = 0.1f; // unused; kept for stored content
    void onFrame() override;
};

}
