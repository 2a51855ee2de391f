#pragma once

#include "engine/scene/world.h"

namespace engine {

// Stops game time for dialogs, ads and the pause menu. These may overlap; time continues when the last one ends.
class TimeStops {
public:
    explicit TimeStops(World& world) : clock(world.clock) {}

    void begin() {
        if (clock.scale != 0 && std::exchange(isPaused, false))
            --stopCount; // a script has restarted time without calling `resume`
        if (clock.scale != 0 || !stopCount) previousScale = clock.scale;
        ++stopCount;
        clock.scale = 0;
    }
    void end() {
        if (--stopCount == 0 && clock.scale == 0)
            clock.scale = previousScale; // unless a script has set another scale meanwhile
    }
    bool isStopped() const { return stopCount > 0 && clock.scale == 0; }

    // Sets the speed of game time. While a dialog or an ad stops time, the new speed applies afterwards. A speed above
    // 0 also ends `pause`.
    void setScale(float scale) {
        if (scale != 0 && std::exchange(isPaused, false)) --stopCount;
        setPace(scale);
    }
    // Like `setScale`, but doesn't end `pause`.
    void setPace(float scale) { (stopCount ? previousScale : clock.scale) = scale; }

    // Stops time for scripts. Several calls count as one.
    void pause() {
        if (isPaused && clock.scale == 0) return;
        begin();
        isPaused = true;
    }
    void resume() { setScale(1); }

private:
    Clock& clock;
    int stopCount = 0;
    float previousScale = 1;
    bool isPaused = false;
};

// Stops game time as long as it exists, for example behind a dialog or an ad.
class TimeStop {
public:
    explicit TimeStop(World& world) : time(world.part<TimeStops>()) { time.begin(); }
    TimeStop(const TimeStop&) = delete;
    ~TimeStop() { time.end(); }

private:
    TimeStops& time;
};

}
