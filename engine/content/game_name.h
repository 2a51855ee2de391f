#pragma once

#include <string>

namespace engine {

std::string gameName(); // the folder that keeps a player's saved games tells one game from another
std::string withGameName(const std::string& catalog); // for the network; its signature comes behind

}
