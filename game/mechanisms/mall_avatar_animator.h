#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Lets a figure on display float up and down.
class Mall_Avatar_Animator : public engine::Component {
public:
    float speed = 1;    // radians a second
    float range = 0.1f; // metres to each side
    void onStart() override { originalY = object().localPosition().y; }
    void onFrame() override;

private:
    float originalY = 0;
};

}
