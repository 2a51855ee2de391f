/*
 * Stores a player's number and describes the component's fields to the engine.
 */
#include "game/player/player_info.h"

void PlayerInfo::SetPlayerid(int id) {
    HOTFIX(void, SetPlayerid, id);
    playerId = id;
}

DESCRIBE(PlayerInfo, engine::Component) {
    FIELDS(playerId, master);
    METHODS(SetPlayerid);
}
