#pragma once

#include "engine/scene/world.h"

// Whose body this is.
class PlayerInfo : public engine::Component {
public:
    int playerId = 0;
    bool master = false; // the player of this device
    void SetPlayerid(int id);
};
