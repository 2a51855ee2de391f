#pragma once

namespace engine {

float& screenDensity(); // pixels per inch of the player's screen; set by the window

}
