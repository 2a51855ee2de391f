#pragma once

#include "engine/content/loading.h"
#include "game/mechanisms/grab_rings.h"
#include "game/props/on_body.h"

namespace Hestan {
class HandPhysics;
}

// A point on the patient that accepts one accessory. While it is free, a ring can mark it.
class AccessoryDetectPoint : public engine::Component {
public:
    std::string _attachObjectName; // name of the bone that the accessory hangs on
    bool RingOnValidPickup = true;
    engine::Vector3 RingHelperOffset{0}; // position of the ring, relative to this point
    engine::Vector3 RingHelperRot{0};    // rotation of the ring, degrees
    engine::Ref<NearRingHelper> rh;

    bool ShowRingHelper() const { return rh && rh->ShowRingHelper; }
    void ShowRingHelper(bool show) {
        if (rh) rh->ShowRingHelper = show;
    }
    bool UseUpdate() const { return rh && rh->useUpdate; }
    void UseUpdate(bool use) {
        if (rh) rh->useUpdate = use;
    }
    void ShowCanvas(bool show) {
        if (rh) rh->ShowCanvas(show);
    }
    void SetText(bool close) {
        if (rh) rh->SetText(close);
    }
    void EnableRaycastHit(bool open); // true: rays can hit the point

    void onStart() override;

private:
    DESCRIBED;
    void makeRing(engine::Loading& loaded);
    int originalLayer = 0;
};

// An accessory that can be put on the patient at an `AccessoryDetectPoint`, such as an eye mask or a sticker.
class AccessoryController : public engine::Component {
public:
    // Raised when the accessory is put on, with the patient's script table and the point.
    engine::Event<engine::Keep<engine::Table>, AccessoryDetectPoint*> OnAttachToNpc;

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void OnPullOff(Hestan::Grabbable*);

    void onCreate() override;
    void onStart() override;
    void onFrame() override { body.update(); }
    void onDestroy() override { freePoint(); }

private:
    DESCRIBED;
    void freePoint();
    engine::Ref<Hestan::Grabbable> item;
    engine::Ref<Hestan::GrabbableRelayEvents> grabbableEvents;
    Hestan::ControllerHand handSide = Hestan::ControllerHand::Left;
    OnBody body;
    engine::IgnoredCollisions handAndPatient; // the hand that takes the accessory off doesn't collide with the patient
    engine::Ref<AccessoryDetectPoint> detectPoint;
};
