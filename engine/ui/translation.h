#pragma once

#include <string>

namespace engine {

// Returns the text in the player's language. Only needed for patterns such as "{0} of {1}", because labels translate
// their whole text.
std::string translated(const std::string& text);

}
