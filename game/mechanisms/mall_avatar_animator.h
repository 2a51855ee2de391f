#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Makes a displayed figure float up and down.
class Mall_Avatar_Animator : public engine::Component {
public:
    float speed = 1;    // radians per second
    float range = 0.1f; // metres above and below the original height
    void onStart() override { originalY = object().localPosition().y; }
    void onFrame() override;

private:
    float originalY = 0;
};

}
