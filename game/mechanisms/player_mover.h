#pragma once

#include "engine/physics/character.h"
#include "game/player/player_gravity.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

class PlayerClimbing;

// Moves the player for tools that pull them through the air. Does nothing without a player.
struct PlayerMover {
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<PlayerGravity> playerGravity;
    engine::Ref<PlayerClimbing> playerClimbing;
    engine::Ref<engine::Body> playerRigid;

    void find(engine::World& world);
    bool isRigid() const {
        return smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::Rigidbody;
    }
    void move(const engine::Vector3& offset); // metres
    void setGravity(bool on);

private:
    bool disabledGravity = false; // whether this tool has turned gravity off; only then may it turn gravity on
};

}
