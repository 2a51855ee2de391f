#pragma once

#include "engine/physics/ignored_collisions.h"
#include "game/grab/grabber.h"
#include "game/grab/spring_controller.h"

enum class PullOffType { None, Distance, Velocity };

// Lets a hand hold the limb on the same object: the limb's muscle is pinned to a grab point that a spring pulls towards
// the hand. Also keeps the list of items that the scripts equipped on the limb.
class RigidGrab : public engine::Component {
public:
    engine::Ref<Hestan::Grabbable> grabbable;
    // Grab point of a hand that holds an item attached to this limb; null if there is none.
    engine::Ref<engine::SceneObject> targetTransform;
    engine::Ref<SpringController> springController;
    float pullOffDis = 0.5f; // metres between grab point and animated limb at which the hand loses the limb
    bool canBePulledOff = false;
    float unPin = 10;
    PullOffType pullOffType = PullOffType::Distance;
    float pullOffDisFreak = 0.2f; // metres between grab point and limb at which an equipped item comes off
    float pulloffVelocity = 1;    // metres per second of the hand at which an equipped item comes off
    bool onGrab = false;
    std::string grabPointName = "LimbGrabberPoint";
    engine::Ref<engine::SceneObject> grabPoint;
    engine::Ref<Hestan::Grabber> heldGrabber;
    std::vector<engine::Ref<engine::SceneObject>> equipGrabbables; // by priority; the last one comes off first
    bool bPullOff = true;

    void OnGrabEvent(engine::SceneObject* grabber, bool switchHand);
    void OnReleaseEvent(bool switchHand);
    // Called when a hand has released the limb or an item attached to it. Another hand that still holds one of them
    // keeps the limb or takes it over.
    void releaseFrom(Hestan::Grabber* hand, bool switchHand);
    void DoHit(float unPinValue, const engine::Vector3& forceDir);
    void EquipGrabbable(engine::SceneObject* grabbableObject);
    void UnequipGrabbable(engine::SceneObject* grabbableObject);
    engine::SceneObject* PopEquipGrabbable();
    bool IsEquipGrabbablesEmpty() const { return equipGrabbables.empty(); }
    float forceManual();
    engine::Vector3 forceVector() { return body ? body->force(muscle) : engine::Vector3(0); }
    std::string GrabPointName() { return grabPointName; }

    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    DESCRIBED;
    void OnHitEvent(engine::Vector3 hitForce, engine::Vector3 hitPoint, bool isDead, bool isHit);
    engine::SceneObject* remainingGrabPoint() const;
    void loseEquipment(Hestan::Grabber* holder);
    void releaseMuscle(float unPinValue, const engine::Vector3& force);

    engine::Ref<LimbBody> body;
    int muscle = LimbBody::noMuscle;
    engine::IgnoredCollisions passing; // a hand that holds an item attached to the limb passes through the limb
};
