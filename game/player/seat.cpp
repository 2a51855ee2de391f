/*
 * Registers `Seat` as a component and exposes its `index` by name.
 */
#include "game/player/seat.h"

using namespace engine;
DESCRIBE(Hestan::Seat, Component) { field<&Self::index>("index"); }
