#pragma once

#include "engine/input/input.h"

namespace engine {

// Reads the window's keyboard, mouse, touches and game controllers at the start of each frame.
class SdlDevices {
public:
    explicit SdlDevices(World& world);
    ~SdlDevices();
    SdlDevices(const SdlDevices&) = delete;
    // Ignores all input until the player presses something, and then calls `takeOver`. For while a recording plays.
    void waitForPlayer(std::function<void()> takeOver);

private:
    struct State;
    std::shared_ptr<State> state;
};

}
