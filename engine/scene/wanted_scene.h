#pragma once

#include <string>

namespace engine {

// The scene that the program was started with; empty to let the game's scripts choose. Accessed as
// `world.part<WantedScene>()`.
struct WantedScene {
    std::string address;
};

}
