#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Keeps the second hand from snatching an item that the first one holds.
class LimitSwapHand : public engine::Component {
public:
    float swapDistance = 0.2f;    // metres; 0 or less: no limit
    double lastNotPassedTime = 0; // of the last refusal, game time
};

}
