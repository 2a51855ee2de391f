#include "game/player/player_info.h"

void PlayerInfo::SetPlayerid(int id) {
    HOTFIX(void, SetPlayerid, id);
    playerId = id;
}

DESCRIBE(PlayerInfo, engine::Component) {
    field<&Self::playerId>("playerId");
    field<&Self::master>("master");
    method<&Self::SetPlayerid>("SetPlayerid");
}
