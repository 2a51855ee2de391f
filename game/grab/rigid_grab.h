#pragma once

#include "game/grab/grabber.h"
#include "game/grab/spring_controller.h"

enum class PullOffType { None, Distance, Velocity };

// On a limb beside its grabbable: while a hand holds the limb, its muscle is pinned to a grab point that a spring pulls
// towards the hand. It also keeps what the scripts equipped on the limb.
class RigidGrab : public engine::Component {
public:
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<engine::SceneObject> targetTransform; // a grab point forced by an item that is attached here
    engine::Ref<SpringController> springController;
    float pullOffDis = 0.5f; // metres from the limb's own place at which the hand loses it
    bool canBePulledOff = false;
    float unPin = 10;
    PullOffType pullOffType = PullOffType::Distance;
    float pullOffDisFreak = 0.2f; // metres at which one equipped item comes off
    float pulloffVelocity = 1;    // metres a second of the hand
    bool onGrab = false;
    std::string grabPointName = "LimbGrabberPoint";
    engine::Ref<engine::SceneObject> grabPoint;
    engine::Ref<Hestan::Grabber> heldGrabber;
    std::vector<engine::Ref<engine::SceneObject>> equipGrabbables; // by priority; the last one comes off first
    bool bPullOff = true;

    void OnGrabEvent(engine::SceneObject* grabber, bool switchHand);
    void OnReleaseEvent(bool switchHand);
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
    void loseEquipment(Hestan::Grabber* holder);
    void letGo(float unPinValue, const engine::Vector3& force);

    engine::Ref<LimbBody> body;
    int muscle = LimbBody::noMuscle;
};
