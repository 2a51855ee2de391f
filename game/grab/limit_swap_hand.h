#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Lets the second hand take an item out of the first one only from close by.
class LimitSwapHand : public engine::Component {
public:
    float swapDistance = 0.2f;    // metres; 0 or less: no limit
    double lastNotPassedTime = 0; // game time of the last refusal
};

}
