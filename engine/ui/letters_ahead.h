#pragma once

#include "engine/ui/font.h"

namespace engine {

// The letters of a text that is still to be shown are drawn a few in each frame, so that its first sight takes no time.
void drawLettersAhead(Font& font, std::string_view text);
void drawAwaitedLetters(); // those of this frame; the panels do it

}
