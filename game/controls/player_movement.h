#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Events that notify the hands and held items when the player is moved. Raised by the player's own components.
struct PlayerMovement {
    static inline engine::PerWorld<engine::Event<>> beforeTeleport, afterTeleport, beforeTurn, afterTurn, beforeMove,
        afterMove;
    static inline engine::PerWorld<bool> isMovedByStick; // the stick moves the player in this frame
    // Transforms a simulated pose on a moving platform to the displayed one, because the simulation is ahead.
    static inline engine::PerWorld<engine::Pose> simulatedToDisplayed;

    // Calls `move`, which moves the player, and makes the hands and held items follow.
    template <class Move> static void withHands(Move&& move) {
        beforeMove->raise();
        move();
        afterMove->raise();
    }
};

}
