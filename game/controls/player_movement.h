#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// What hands and the things in them hear when the player is moved. The player's own classes raise these under their names.
struct PlayerMovement {
    static inline engine::PerWorld<engine::Event<>> beforeTeleport, afterTeleport, beforeTurn, afterTurn, beforeMove, afterMove;
    static inline engine::PerWorld<bool> isMovedByStick; // in this frame
};

}
