#pragma once

#include "engine/graphics/gl/display.h"

namespace engine {

// The player's headset with its controllers, through whatever OpenXR runtime the system has. Where there is neither, it
// does nothing. While the player wears it, the display draws for it; once it is put down, lost, or closed from its own
// menu, the game goes on at the desk.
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
    static bool wantsGlx(); // of the window, before there is one: its runtime takes pictures from there

    // Until it is time to draw for it: seconds since the frame before, or nothing when no headset sets the pace.
    std::optional<float> waitForFrame();
    bool isWorn() const;
    Event<bool> onFocus; // false: the player looks at a menu of the headset's system

private:
    struct State;
    std::shared_ptr<State> state;
};

}
