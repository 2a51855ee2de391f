#pragma once

#include "engine/scene/world.h"

// Identifies the player to whom a body belongs.
class PlayerInfo : public engine::Component {
public:
    int playerId = 0;
    bool master = false; // true for the player of this device
    void SetPlayerid(int id);
};
