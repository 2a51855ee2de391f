#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class HandPhysics;

// True while the hand holds an item that doesn't follow it, such as a lever or a patient's limb.
bool holdsImmovableItem(const HandPhysics& hand);

// Returns how many metres the hand must stay above `goal` so that its fingers rest on the furniture there. A hand that
// holds an item, or released it a moment ago, has no colliders and would sink into a table; a hand with colliders would
// tip over when it is pressed into one.
float riseAboveFurniture(const HandPhysics& hand, const engine::Pose& goal);

}
