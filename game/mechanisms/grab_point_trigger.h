#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

class GrabPointTrigger;

// On a grip at which a hand's model was shown: sends it home before it would go with the grip.
class HandGuest : public engine::Component {
public:
    engine::Ref<GrabPointTrigger> host;
    engine::Ref<Grabber> hand;
    void onDisable() override;
};

// Shows a free hand at the nearest grip of a thing as soon as it comes near; the grab button then takes the thing
// itself. Meanwhile the hand holds a stand-in.
class GrabPointTrigger : public engine::Component {
public:
    enum class HandMovement { Instant, Lerp, None };

    HandMovement MoveInStyle = HandMovement::Instant;
    HandMovement MoveOutStyle = HandMovement::Instant; // None: the hand's model stays where it was
    float HandSpeed = 20;                              // part of the way a second
    bool LiveUpdateNearestGrabPoint = true;            // follows the hand to a nearer grip
    engine::Ref<Grabbable> GrabObject, OtherGrabbableMustBeHeld;
    std::vector<engine::Ref<GrabPoint>> GrabPoints;
    engine::Ref<Grabber> currentGrabber, grabberInTrigger; // the hand that is shown there, and the one in the volume

    virtual void UpdateGrabPoint(GrabPoint* newPoint);
    virtual void ReleaseGrabber();

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
    void onDisable() override;

private:
    void offerGrips();
    GrabPoint* nearestPoint(Grabber& grabber);
    void attach(Grabber& grabber);
    void followHand();
    bool mayServe() const { return !OtherGrabbableMustBeHeld || OtherGrabbableMustBeHeld->BeingHeld; }

    engine::Ref<Grabbable> dummyGrabbable;
    engine::Ref<GrabPoint> closestPoint;
};

}
