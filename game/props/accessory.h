#pragma once

#include "engine/content/loading.h"
#include "game/mechanisms/grab_rings.h"
#include "game/props/on_body.h"

namespace Hestan {
class HandPhysics;
}

// A place on the patient where one accessory can hang. While it is free, a ring may show it.
class AccessoryDetectPoint : public engine::Component {
public:
    std::string _attachObjectName; // the bone that it belongs to
    bool RingOnValidPickup = true;
    engine::Vector3 RingHelperOffset{0}, RingHelperRot{0}; // degrees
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
    void EnableRaycastHit(bool open); // only then rays find it

    void onStart() override;

private:
    DESCRIBED;
    void makeRing(engine::Loading& loaded);
    int _originalLayer = 0;
};

// Hangs on the patient where a point takes it: an eye mask, a sticker.
class AccessoryController : public engine::Component {
public:
    engine::Event<engine::Keep<engine::Table>, AccessoryDetectPoint*>
        OnAttachToNpc; // the patient's table, and the place

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void OnPullOff(Hestan::Grabbable*);

    void onCreate() override;
    void onStart() override;
    void onFrame() override { body.update(); }

private:
    DESCRIBED;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Ref<Hestan::GrabbableRelayEvents> _grabbableEvents;
    Hestan::ControllerHand _handSide = Hestan::ControllerHand::Left;
    OnBody body;
    Passing handAndPatient; // so that the hand can take it off
    engine::Ref<AccessoryDetectPoint> _accessoryDetectPoint;
};
