#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/player/player_controller.h"

namespace Hestan {

class PlayerClimbing;
class PlayerGravity;

// A fixed hold for climbing, such as a rung or an edge. It stays in place, and the hand that grabs it moves the player.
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

// Moves the player opposite to the hand that holds a `Climbable`: pulling it down lifts the player. Walking and gravity
// are off during a climb.
class PlayerClimbing : public ClimbingBody {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> LeftControllerTransform, RightControllerTransform;
    bool ApplyHapticsOnGrab = true;                                                 // unused, kept for existing content
    float VibrateFrequency = 0.3f, VibrateAmplitude = 0.1f, VibrateDuration = 0.1f; // unused, kept for existing content
    bool GrippingClimbable = false;

    virtual void AddClimber(Climbable* climbable, Grabber* grabber);
    virtual void RemoveClimber(Grabber* grabber);
    bool GrippingAtLeastOneClimbable() override;
    bool isOnRung() override;
    virtual void checkClimbing();
    bool IsRigidbodyPlayer();

    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    static bool isGripping(const engine::Ref<Grabber>& grabber) { return grabber && grabber->HoldingItem(); }
    static engine::Vector3 gripOf(const Grabber& grabber);
    Grabber* leadingHand() const;
    void setClimbing(bool gripping);
    void beginTurn() { addToPrevious(-1); }
    void endTurn() { addToPrevious(1); }
    void addToPrevious(float sign);
    engine::Vector3 pullOf(const Grabber& hand);
    engine::Vector3 stopAtObstacles(engine::Vector3 offset);
    engine::Vector3 eyes() const;
    float headroom();
    void climbThroughOpening(const engine::Vector3& hold);
    void land(std::vector<engine::Vector3> offsets);
    void moveToLanding();
    void stepDown();
    void moveBody(const engine::Vector3& offset);
    void settleOnRung();
    void DoPhysicalClimbing();
    uint32_t groundLayers() const;
    engine::Hit floorBelow(const engine::Vector3& from, float lowest);
    engine::Vector3 offsetToStand();
    engine::Vector3 offsetOntoRung(const engine::Vector3& middle, float feet, const engine::Vector3& ladder,
                                   float above);
    engine::Vector3 offsetFromHolds(engine::Vector3 middle, float feet);
    float riseThroughFloor(const engine::Vector3& middle, float feet);
    float riseToGround(const engine::Vector3& middle, float feet);
    engine::Vector3 offsetOntoFloor(const engine::Vector3& middle, float feet);
    void releaseAll();

    std::vector<engine::Ref<Grabber>> climbers;
    engine::Ref<Grabber> loggedClimber; // the hand whose grip was logged last
    engine::Ref<Climbable> lastHold;    // the object that a hand gripped last
    bool wasGrippingClimbable = false, hasCheckedRigidPlayer = false, isRigidPlayer = false;
    // Metres that the hand has pushed the body down while the player stood on the ground. Negative: pulled up while the
    // head touched a ceiling.
    float pushed = 0;
    float pulledFrom = 0; // height of the feet when a hand gripped last, in metres
    // Displacements that remain after a climb until the player has room to stand, in metres.
    std::vector<engine::Vector3> landing;
    bool isLanding = false;      // true from the end of a climb until the next one
    bool isAtFloorsEdge = false; // the last climb has ended at the opening of a loft, whose edge may be in the way
    engine::Ref<engine::Collider> rung; // below the feet of a player who has let go of a ladder, or null
    engine::Vector3 feetOnRung{0};      // the body's position relative to this rung
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<PlayerGravity> playerGravity;
    engine::Ref<engine::Body> playerRigid;
    engine::Vector3 previousLeftControllerPosition{0}, previousRightControllerPosition{0};
};

}
