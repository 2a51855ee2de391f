#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// On an item: a hand can take it out of the other hand only from within `swapDistance`.
class LimitSwapHand : public engine::Component {
public:
    float swapDistance = 0.2f;    // metres; 0 or less: no limit
    double lastNotPassedTime = 0; // game time of the last refusal
};

}
