#pragma once

#include "engine/input/input.h"

namespace engine {

// Whoever types has the keys: a text field, an open list. The stroke that ends it means nothing to the game, which
// hears of keys again once all are up.
void takeKeys(World& world, Object& typist);
void giveKeysBack(World& world, const Object& typist);

}
