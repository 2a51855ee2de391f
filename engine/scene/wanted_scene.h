#pragma once

#include <string>

namespace engine {

// What whoever started the program wants to play; empty: what the game's rules say. world.part<WantedScene>().
struct WantedScene {
    std::string address;
};

}
