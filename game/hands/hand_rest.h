#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class HandPhysics;

// Returns how many metres the hand must stay above `goal` so that its fingers rest on the furniture there. A hand that
// holds an item, or released it a moment ago, has no colliders and would sink into a table; a hand with colliders would
// tip over when it is pressed into one.
float riseAboveFurniture(const HandPhysics& hand, const engine::Pose& goal);

}
