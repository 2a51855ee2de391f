/*
 * Holds a texture's tiling and offset, which are applied at start.
 */
#pragma once

#include "engine/scene/component.h"

namespace Hestan {

class ScaleMaterialHelper : public engine::Component {
public:
    engine::Vector2 Tiling{1, 1}, Offset{0, 0};
    void onStart() override;
};

}
