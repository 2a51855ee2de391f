#pragma once

#include "game/player/moving_platform.h"
#include "game/player/player_controller.h"

namespace Hestan {

// Moves a capsule under the player's head.
class CharacterConstraint : public engine::Component {
public:
    virtual void CheckCharacterCollisionMove();
    void onStart() override;
    void onFrame() override { CheckCharacterCollisionMove(); }

private:
    engine::Ref<engine::CharacterCapsule> character;
};

// Keeps its object one metre below the grandparent, whatever the parent's height.
class CharacterYOffset : public engine::Component {
public:
    void onAfterFrame() override;
};

class PlayerMovingPlatformSupport;

// Applies gravity to the player. Climbing and mechanisms that pull the player disable it.
class PlayerGravity : public engine::Component {
public:
    bool GravityEnabled = true;
    engine::Vector3 Gravity{0}; // metres per second squared

    // Climbing and tools turn gravity off and later on again. It returns once all of them have turned it on.
    void ToggleGravity(bool gravityOn);
    void StopFalling() { verticalSpeed = 0; }

    void onCreate() override;
    void onStart() override;
    void onAfterFrame() override;
    void onStep() override;

private:
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<engine::Body> playerRigidbody;
    engine::Ref<PlayerMovingPlatformSupport> platform;
    engine::Ref<ClimbingBody> climbing;
    float groundDrop();
    float verticalSpeed = 0; // metres per second
    bool isStanding = false;
    int stops = 0; // number of callers that have turned gravity off
    engine::Vector3 lastPosition{0};
    engine::Vector3 initialGravity{0};
};

// Moves the player along with a platform below.
class PlayerMovingPlatformSupport : public engine::Component {
public:
    uint32_t GroundedLayers = 1;
    float DistanceFromGround = 0;
    engine::Ref<MovingPlatform> CurrentPlatform;

    virtual void CheckMovingPlatform();
    virtual void UpdateCurrentPlatform();
    virtual void UpdateDistanceFromGround();
    void StepOff();
    bool StandStill(); // keeps the player on the displayed floor of a platform; false if they aren't on one

    void onStart() override;
    void onDisable() override;
    void onFrame() override { CheckMovingPlatform(); }
    void onAfterFrame() override { followPlatform(); }
    void onStep() override;

private:
    bool ridePlatform();
    MovingPlatform* attachedPlatform();
    void followPlatform();
    engine::SceneObject& carrier();
    void undoScale();
    void moveBelow(engine::SceneObject* parent);
    engine::SceneObject& body();
    engine::Hit groundHit;
    engine::Vector3 groundPoint{0}; // the ground hit, in the local space of the object that was hit
    engine::Pose followedPose;      // the platform's pose when the hands last followed it
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<engine::SceneObject> initialParent, lastGround, seat;
    bool wasOnPlatform = false, requiresReparent = false, isHindered = false;
};

}
