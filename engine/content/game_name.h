#pragma once

#include <string>

namespace engine {

std::string gameName(); // identifies the game; it is also the name of the folder for saved games
std::string withGameName(const std::string& catalog); // for downloads; add the signature afterwards

}
