#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

class GrabPointTrigger;

// Marks a grab point to which a hand's model is attached, and returns the model to its hand before the grab point is
// disabled.
class HandGuest : public engine::Component {
public:
    engine::Ref<GrabPointTrigger> host;
    engine::Ref<Grabber> hand;
    void onDisable() override;
};

// Attaches an empty hand's model to the nearest grab point of an item when the hand comes near. Until the grab button
// grabs the item itself, the hand holds a dummy.
class GrabPointTrigger : public engine::Component {
public:
    enum class HandMovement { Instant, Lerp, None };

    HandMovement MoveInStyle = HandMovement::Instant;
    HandMovement MoveOutStyle = HandMovement::Instant; // `None` leaves the hand's model where it is
    float HandSpeed = 20;                              // smoothing rate, per second
    bool LiveUpdateNearestGrabPoint = true; // moves the model when another grab point becomes the nearest one
    engine::Ref<Grabbable> GrabObject, OtherGrabbableMustBeHeld;
    std::vector<engine::Ref<GrabPoint>> GrabPoints;
    engine::Ref<Grabber> currentGrabber;   // the hand whose model is attached
    engine::Ref<Grabber> grabberInTrigger; // the hand inside the trigger

    virtual void UpdateGrabPoint(GrabPoint* newPoint);
    virtual void ReleaseGrabber();

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
    void onDisable() override;

private:
    void updateGrabPoints();
    GrabPoint* nearestPoint(Grabber& grabber);
    void attach(Grabber& grabber);
    void followHand();
    bool canAttach() const { return !OtherGrabbableMustBeHeld || OtherGrabbableMustBeHeld->BeingHeld; }

    engine::Ref<Grabbable> dummyGrabbable;
    engine::Ref<GrabPoint> closestPoint;
};

}
