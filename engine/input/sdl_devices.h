#pragma once

#include "engine/input/input.h"

namespace engine {

// Keyboard, mouse, touches and game controllers of the window, read at the start of each frame while it lives.
class SdlDevices {
public:
    explicit SdlDevices(World& world);
    ~SdlDevices();
    SdlDevices(const SdlDevices&) = delete;

private:
    struct State;
    std::shared_ptr<State> state;
};

}
