#pragma once

#include "engine/scene/world.h"

namespace engine {

// While one lives, game time stands still: behind a question, or an ad. Then it goes on as fast as before.
class Standstill {
public:
    explicit Standstill(Clock& clock) : clock(clock), former(std::exchange(clock.scale, 0.0f)) {}
    Standstill(const Standstill&) = delete;
    ~Standstill() {
        if (clock.scale == 0) clock.scale = former; // else somebody has decided otherwise meanwhile
    }

private:
    Clock& clock;
    float former;
};

}
