#pragma once

#include <string>

namespace engine {

std::string gameName(); // identifies the game; it is also the name of the folder for saved games
std::string withGameName(const std::string& catalog); // adds the game's name to a catalog; sign it afterwards

}
