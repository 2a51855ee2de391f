#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Events that notify the hands and held items when the player is moved. Raised by the player's own components.
struct PlayerMovement {
    static inline engine::PerWorld<engine::Event<>> beforeTeleport, afterTeleport, beforeTurn, afterTurn, beforeMove,
        afterMove;
    static inline engine::PerWorld<bool> isMovedByStick; // true in frames in which the stick moves the player
    // Transforms a simulated pose on a moving platform to the displayed one. The simulated platform is up to a physics
    // step ahead of the displayed one.
    static inline engine::PerWorld<engine::Pose> simulatedToDisplayed;

    // Calls `move`, which moves the player, and makes the hands and held items follow. `turns`: it also turns the
    // player.
    template <class Move> static void withHands(Move&& move, bool turns = false) {
        (turns ? beforeTurn : beforeMove)->raise();
        move();
        (turns ? afterTurn : afterMove)->raise();
    }
};

}
