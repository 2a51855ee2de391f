#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/player/player_controller.h"

namespace Hestan {

class PlayerClimbing;

// A rung, an edge: it does not come into the hand, but holds the hand, and the body moves instead.
class Climbable : public Grabbable {
public:
    engine::Ref<PlayerClimbing> playerClimbing;

    using Grabbable::DropItem;
    void GrabItem(Grabber& grabbedBy, bool forceEnableGrabTrans, GrabPoint* specifiedPoint) override;
    void DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand) override;
    void onStart() override;

private:
    void findPlayer();
};

// Moves the body against the hand that holds on: pulled down, it lifts the player. Nobody walks or falls meanwhile.
class PlayerClimbing : public ClimbingBody {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> LeftControllerTransform, RightControllerTransform;
    bool ApplyHapticsOnGrab = true;
    float VibrateFrequency = 0.3f, VibrateAmplitude = 0.1f, VibrateDuration = 0.1f;
    bool GrippingClimbable = false;

    virtual void AddClimber(Climbable* climbable, Grabber* grabber);
    virtual void RemoveClimber(Grabber* grabber);
    bool GrippingAtLeastOneClimbable() override;
    virtual void checkClimbing();
    bool IsRigidbodyPlayer();

    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    static bool holdsOn(const engine::Ref<Grabber>& grabber) { return grabber && grabber->HoldingItem(); }
    static engine::Vector3 gripOf(const Grabber& grabber);
    Grabber* leadingHand() const;
    void hold(bool gripping);
    engine::Vector3 wayOf(const Grabber& hand);
    void moveBody(const engine::Vector3& way);
    void DoPhysicalClimbing();
    float wayUpToGround();
    void letGo();

    std::vector<engine::Ref<Grabber>> climbers;
    engine::Ref<Grabber> told; // whose grip stands in the log
    bool wasGrippingClimbable = false, _checkedRigidPlayer = false, _isRigidPlayer = false;
    float rise = 0; // metres that are left until the feet stand on what the body was pulled over
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<engine::Component> playerGravity;
    engine::Ref<engine::Body> playerRigid;
    engine::Vector3 previousLeftControllerPosition{0}, previousRightControllerPosition{0};
};

}
