/*
 * Looks up the player's movement components once in `find` and then passes offsets and gravity
 * changes on to them.
 */
#include "game/mechanisms/player_mover.h"

#include "game/player/climbing.h"

using namespace engine;

namespace Hestan {

void PlayerMover::find(World& world) {
    SceneObject* player = world.findByTag("Player");
    if (!player) return logInfo("No player object found.");
    characterController = player->inChildren<CharacterCapsule>();
    smoothLocomotion = player->inChildren<SmoothLocomotion>();
    playerGravity = player->inChildren<PlayerGravity>();
    playerClimbing = player->inChildren<PlayerClimbing>();
    playerRigid = player->get<Body>();
}

void PlayerMover::move(const Vector3& offset) {
    // Only one of the two moves the player, or the offset would count twice.
    if (smoothLocomotion) smoothLocomotion->MoveCharacter(offset);
    else if (characterController) characterController->move(offset);
}

void PlayerMover::setGravity(bool on) {
    // Ignores repeated calls, and a call to turn gravity on unless this object turned it off.
    if (on != disabledGravity || !playerGravity) return;
    disabledGravity = !on;
    playerGravity->ToggleGravity(on);
}

}
