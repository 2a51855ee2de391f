#pragma once

#include "engine/scene/template.h"

namespace engine {

// All that a game would stumble over while it builds this, each with its file and place. What stands in the world then
// has not begun to live.
std::vector<std::string> mistakesIn(Template& content, World& world);

}
