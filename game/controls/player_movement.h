#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// What hands and the things in them hear when the player is moved. The player's own classes raise these under their
// names.
struct PlayerMovement {
    static inline engine::PerWorld<engine::Event<>> beforeTeleport, afterTeleport, beforeTurn, afterTurn, beforeMove,
        afterMove;
    static inline engine::PerWorld<bool> isMovedByStick; // in this frame
    // A lift is ahead in a physics step of where its rider has seen it last: this leads from there to what he has seen.
    static inline engine::PerWorld<engine::Pose> asSeen;

    // Hands and what they hold come along with whatever `move` does to the player.
    template <class Move> static void withHands(Move&& move) {
        beforeMove->raise();
        move();
        afterMove->raise();
    }
};

}
