#pragma once

#include "engine/audio/source.h"
#include "engine/graphics/line.h"
#include "game/grab/grabbable_events.h"
#include "game/mechanisms/player_mover.h"
#include "game/player/climbing.h"

namespace Hestan {

// Shoots a line that pulls the player to a fixed target, or a loose target to the player.
class GrappleShot : public GrabbableEvents {
public:
    using Transform = engine::SceneObject;
    float MaxRange = 100;          // metres
    float GrappleReelForce = 0.5f; // smoothing rate, per second
    float MinReelDistance = 0.25f; // metres from the target at which the pull ends
    float GrappleForce = 3;        // only used if the player has a rigid body
    engine::ForceMode GrappleForceMode = engine::ForceMode::Acceleration;
    uint32_t GrappleLayers = 1;
    engine::Ref<Transform> MuzzleTransform;
    engine::Ref<Transform> HitTargetPrefab; // the marker at the target
    engine::Ref<engine::LineRenderer> GrappleLine, HelperLine;
    engine::Keep<engine::AudioClip> GrappleShotSound;
    engine::Ref<Climbable> ClimbHelper; // climbing hold that the player grips after reaching the target
    float currentGrappleDistance = 0;

    void OnTrigger(float triggerValue) override;
    void OnRelease() override;
    void changeGravity(bool on) { player.setGravity(on); }
    void dropGrapple();
    bool isGrappling() const { return grappling; }
    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    void drawGrappleHelper();
    void hideGrappleHelper();
    void showLine(engine::LineRenderer* line, bool shown);
    void aimAt(const engine::Hit& target);
    void followTarget();
    void updateGrappleDistance();
    void shootGrapple();
    void reelInGrapple(float triggerValue);
    void pullTarget();
    void pullPlayer(float triggerValue);
    void arrive();
    void stopClimbing();
    bool isTargetTaken() const;
    void releaseTarget();
    void onReleaseGrapple();

    PlayerMover player;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::Body> grappleTargetRigid;
    engine::Ref<engine::Collider> grappleTargetCollider;
    engine::Ref<Transform> grappleTargetParent;
    engine::Pose markerOnTarget; // the marker's pose relative to the target
    bool grappling = false, wasGrappling = false, validTargetFound = false, climbing = false;
    bool isDynamic = false;      // true: the target is loose and comes to the player
    bool requireRelease = false; // true after a shot, until the trigger is released
};

}
