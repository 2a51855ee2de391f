#pragma once

#include "engine/scene/template.h"

namespace engine {

// Builds the template without running any callbacks, and returns all mistakes in it with their files and places. The
// objects stay in the world.
std::vector<std::string> checkTemplate(Template& content, World& world);

}
