#pragma once

#include "engine/scene/world.h"

// What the player sees while the game itself is still on its way. Like the message it needs nothing but the engine.
class StartProgress : public engine::Component {
public:
    std::string text;
    float progress = 0; // 0 to 1

    void onGui() override;
};
