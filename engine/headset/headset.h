#pragma once

#include "engine/graphics/gl/display.h"

namespace engine {

// The player's headset and its controllers, through the system's OpenXR runtime. Does nothing without a headset or a
// runtime. While the player wears the headset, the display draws for it. Once it is taken off, lost, or closed from its
// own menu, the game continues on the desktop.
//
//     while (!world.isOver()) {
//         std::optional<float> passed = headset.waitForFrame();
//         world.frame(passed ? *passed : …);
//     }
class Headset {
public:
    Headset(World& world, Display& display);
    ~Headset();
    Headset(const Headset&) = delete;
    // Returns true if the runtime supports GLX. The game's window should then have a GLX context.
    static bool wantsGlx();

    // Waits until it is time to draw for the headset. Returns the seconds since the previous frame, or nullopt while
    // no headset is in use.
    std::optional<float> waitForFrame();
    bool isWorn() const;
    Event<bool> onFocus; // false while a menu of the headset's system is open

private:
    struct State;
    std::shared_ptr<State> state;
};

}
