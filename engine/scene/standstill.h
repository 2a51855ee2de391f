#pragma once

#include "engine/scene/world.h"

namespace engine {

// Who holds game time: questions, ads, the pause menu. They may overlap; time runs again once the last one lets go.
class TimeHolds {
public:
    explicit TimeHolds(World& world) : clock(world.clock) {}

    void begin() {
        if (clock.scale != 0 && std::exchange(isPaused, false))
            --holders; // a script has set time going without `resume`
        if (clock.scale != 0 || !holders) former = clock.scale;
        ++holders;
        clock.scale = 0;
    }
    void end() {
        if (--holders == 0 && clock.scale == 0) clock.scale = former; // else somebody has decided otherwise meanwhile
    }
    bool areAny() const { return holders > 0 && clock.scale == 0; }

    // How fast the game shall go. Behind a question or an ad it goes on standing still, and is as fast once that has
    // gone.
    void setScale(float scale) {
        if (scale != 0 && std::exchange(isPaused, false)) --holders;
        setPace(scale);
    }
    // The same, but neither does the scripts' own hold end.
    void setPace(float scale) { (holders ? former : clock.scale) = scale; }

    // The scripts' own hold: there is one, however often they ask.
    void pause() {
        if (isPaused && clock.scale == 0) return;
        begin();
        isPaused = true;
    }
    void resume() { setScale(1); }

private:
    Clock& clock;
    int holders = 0;
    float former = 1;
    bool isPaused = false;
};

// While one lives, game time stands still: behind a question, or an ad. Then it goes on as fast as before.
class Standstill {
public:
    explicit Standstill(World& world) : time(world.part<TimeHolds>()) { time.begin(); }
    Standstill(const Standstill&) = delete;
    ~Standstill() { time.end(); }

private:
    TimeHolds& time;
};

}
