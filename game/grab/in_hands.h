#pragma once

#include "engine/physics/collider.h"

namespace Hestan {

class Grabbable;

// True for hands, and for the items that they hold.
bool isInHands(const engine::Collider& collider);

// True for an item on the joint of a physical hand while its grabber points it in another direction than the hand's,
// for example at the second hand.
bool isTurnedInHand(const Grabbable& item);

}
