#pragma once

namespace engine {

float& screenDensity(); // pixels an inch of the player's screen; the window writes it

}
