#pragma once

#include "engine/physics/character.h"
#include "game/player/player_gravity.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

class PlayerClimbing;

// The player as tools that pull him through the air know him. Without one they move nothing.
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
    void move(const engine::Vector3& way); // as a capsule, metres
    void setGravity(bool on);

private:
    bool tookGravity = false; // only who took it gives it back
};

}
