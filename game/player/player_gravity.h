#pragma once

#include "game/player/moving_platform.h"
#include "game/player/player_controller.h"

namespace Hestan {

// Pulls a capsule under the head.
class CharacterConstraint : public engine::Component {
public:
    virtual void CheckCharacterCollisionMove();
    void onStart() override;
    void onFrame() override { CheckCharacterCollisionMove(); }

private:
    engine::Ref<engine::CharacterCapsule> character;
};

// Stays one metre below its grandparent, whatever height its parent takes.
class CharacterYOffset : public engine::Component {
public:
    void onAfterFrame() override;
};

class PlayerMovingPlatformSupport;

// Lets the player fall. Climbing and things that pull the player switch it off.
class PlayerGravity : public engine::Component {
public:
    bool GravityEnabled = true;
    engine::Vector3 Gravity{0}; // metres a second squared

    void ToggleGravity(bool gravityOn);
    void StopFalling() { _movementY = 0; }

    void onCreate() override;
    void onStart() override;
    void onAfterFrame() override;
    void onStep() override;

private:
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<engine::Body> playerRigidbody;
    engine::Ref<PlayerMovingPlatformSupport> platform;
    float dropOfTheGround(); // metres in this frame
    float _movementY = 0;    // metres a second
    bool isStanding = false;
    engine::Vector3 lastPlace{0};
    engine::Vector3 _initialGravityModifier{0};
};

// Carries the player along on what moves below.
class PlayerMovingPlatformSupport : public engine::Component {
public:
    uint32_t GroundedLayers = 1;
    float DistanceFromGround = 0;
    engine::Ref<MovingPlatform> CurrentPlatform;

    virtual void CheckMovingPlatform();
    virtual void UpdateCurrentPlatform();
    virtual void UpdateDistanceFromGround();
    void StepOff();
    bool StandStill(); // on a floor that moves; false where there is none

    void onStart() override;
    void onDisable() override;
    void onFrame() override { CheckMovingPlatform(); }
    void onAfterFrame() override { goAlong(); }
    void onStep() override;

private:
    bool ride();
    MovingPlatform* carrier();
    void goAlong();
    engine::SceneObject& body();
    engine::Hit groundHit;
    engine::Vector3 onGround{0}; // the point hit, in the space of what it belongs to
    engine::Pose seen;           // of the platform, up to where the hands have come along
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<engine::SceneObject> _initialCharacterParent, _lastHitObject;
    bool wasOnPlatform = false, requiresReparent = false, isHindered = false;
};

}
