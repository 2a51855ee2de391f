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
    void climbThroughOpening(const engine::Vector3& hold);
    void moveBody(const engine::Vector3& offset);
    void DoPhysicalClimbing();
    engine::SceneObject& body() const { return characterController->object(); }
    float hipHeight() const { return characterController->center().y; } // metres above the feet
    engine::Vector3 eyes() const;
    float headroom();
    uint32_t groundLayers() const;
    engine::Hit floorBelow(const engine::Vector3& from, float lowest);

    // A place on a ladder where the player stands without holding it.
    struct Foothold {
        engine::Ref<engine::Collider> rung; // null if there is none
        engine::Vector3 feet{0};            // the feet's position relative to the rung
    };
    void land();
    void stepOnto(const Foothold& rung);
    void moveToLanding();
    void stepDown();
    bool hasLegroom(const engine::Vector3& feet, const engine::Hit& floor, float gap);
    engine::Vector3 placeOnFloor(const engine::Vector3& feet);
    Foothold findRung(const engine::Vector3& ladder, float above);
    void releaseAll();

    std::vector<engine::Ref<Grabber>> climbers;
    engine::Ref<Grabber> loggedClimber; // the hand whose grip was logged last
    engine::Ref<Climbable> lastHold;    // the object that a hand gripped last
    bool isHolding = false, wasGrippingClimbable = false, hasCheckedRigidPlayer = false, isRigidPlayer = false;
    // Metres that the hand has pushed the body down while the player stood on the ground. Negative: pulled up while the
    // head touched a ceiling.
    float pushed = 0;
    float pulledFrom = 0;                 // height of the feet when a hand gripped last, in metres
    std::vector<engine::Vector3> landing; // path of the feet to the place where the player will stand
    Foothold foothold;
    engine::Ref<HestanPlayerController> rig;
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<PlayerGravity> playerGravity;
    engine::Ref<engine::Body> playerRigid;
    engine::Vector3 previousLeftControllerPosition{0}, previousRightControllerPosition{0};
};

}
