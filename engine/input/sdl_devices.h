#pragma once

#include "engine/input/input.h"

namespace engine {

// Reads the window's keyboard, mouse, touches and game controllers at the start of each frame.
class SdlDevices {
public:
    explicit SdlDevices(World& world);
    ~SdlDevices();
    SdlDevices(const SdlDevices&) = delete;
    // Ignores all input, for example while a recording plays, until the player presses something. Then calls
    // `takeOver`.
    void waitForPlayer(std::function<void()> takeOver);

private:
    struct State;
    std::shared_ptr<State> state;
};

// The player's game controller, for scripts.
struct GameController {
    // Returns what is printed on a button such as "leftShoulder", because it differs between makes.
    static std::string Label(const std::string& button);
};

}
