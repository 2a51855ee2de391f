#pragma once

#include "engine/input/input.h"

namespace engine {

// Directs the keys to a text field or an open list instead of the game. After `giveKeysBack`, the game receives them
// again once all are released, so that the key that ended the typing does nothing else.
void takeKeys(World& world, Object& typist);
void giveKeysBack(World& world, const Object& typist);

}
