#pragma once

#include "engine/scene/world.h"

// Shows the progress of the first download. Like `StartMessage`, it uses no content.
class StartProgress : public engine::Component {
public:
    std::string text;
    float progress = 0; // 0 to 1

    void onGui() override;
};
