#pragma once

#include "engine/input/input.h"

namespace engine {

// Keyboard, mouse, touches and game controllers of the window, read at the start of each frame while it lives.
class SdlDevices {
public:
    explicit SdlDevices(World& world);
    ~SdlDevices();
    SdlDevices(const SdlDevices&) = delete;
    // They stay silent until the player presses something, which then calls this: a recording plays meanwhile.
    void waitForPlayer(std::function<void()> takeOver);

private:
    struct State;
    std::shared_ptr<State> state;
};

}
