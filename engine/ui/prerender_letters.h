#pragma once

#include "engine/ui/font.h"

namespace engine {

// Renders the letters of a text ahead of time, a few in each frame, so that its first display causes no delay.
void prerenderLetters(Font& font, std::string_view text);
void prerenderNextLetters(); // renders the next few letters; called once a frame

}
