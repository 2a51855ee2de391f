#pragma once

#include "engine/physics/collider.h"

namespace Hestan {

// True for hands, and for the items that they hold.
bool isInHands(const engine::Collider& collider);

}
