#pragma once

#include "engine/audio/source.h"
#include "engine/graphics/particles.h"
#include "game/grab/grabbable_events.h"
#include "game/mechanisms/player_mover.h"

namespace Hestan {

// Pushes the player along the item's z axis while its trigger is pulled.
class HandJet : public GrabbableEvents {
public:
    float JetForce = 10; // metres per second; newtons for a player with a rigid body
    engine::Ref<engine::ParticleEffect> JetFX;
    bool DisableGravityWhileHeld = true; // false: gravity is only off while the jet pushes

    void OnGrab(Grabber* grabber) override;
    void OnRelease() override;
    void OnTrigger(float triggerValue) override;
    void OnTriggerUp() override;
    void ChangeGravity(bool gravityOn) { player.setGravity(gravityOn); }
    void onStart() override;
    void onStep() override;
    void onDisable() override;

private:
    void doJet(float triggerValue);
    void stopJet();
    PlayerMover player;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Vector3 addRigidForce{0};
};

}
