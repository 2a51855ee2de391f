#pragma once

#include "engine/input/input.h"

namespace engine {

// Directs the keys to a text field or an open list instead of the game. After `releaseKeys`, the game receives them
// again once all are released, so that the key that ended the typing does nothing else.
void captureKeys(World& world, Object& typist);
void releaseKeys(World& world, const Object& typist);

}
