#pragma once

#include "game/controls/controller_bindings.h"

class RigidGrab;

namespace Hestan {

class Grabbable;
class Grabber;
class InputBridge;
class SnapZone;

using FloatEvent = engine::Event<float>;
using FloatFloatEvent = engine::Event<float, float>;
using GrabberEvent = engine::Event<Grabber*>;
using GrabbableEvent = engine::Event<Grabbable*>;
using SnapZoneEvent = engine::Event<SnapZone*>;

// The base of all that reacts to what happens to the grabbable on its object. Override the hooks that you need.
class GrabbableEvents : public engine::Component {
public:
    engine::Ref<Grabbable> grab;
    engine::Ref<Grabber> thisGrabber; // the one of the latest grab; it stays after the release
    engine::Ref<InputBridge> input;
    engine::Ref<Grabber> inputGrabber; // whose hand an input hook is for: two hands call it twice

    // Two hands on a thing call each input hook twice, and the idle one's 0 would undo what the other one pulls.
    // Whoever wants one answer listens only while this is true: for the hand that took it, or else the first one that
    // holds it.
    bool isMeant() const;
    Grabber* meantHand() const; // none while nobody holds it

    void onCreate() override; // an override does this too

    virtual void OnGrab(Grabber* grabber);
    virtual void OnRelease() {}
    virtual void OnBecomesClosestGrabbable(ControllerHand) {}
    virtual void OnBecomesClosestGrabbable(Grabber*) {}
    virtual void OnNoLongerClosestGrabbable(ControllerHand) {}
    virtual void OnNoLongerClosestGrabbable(Grabber*) {}
    virtual void OnBecomesClosestRemoteGrabbable(ControllerHand) {}
    virtual void OnBecomesClosestRemoteGrabbable(Grabber*) {}
    virtual void OnNoLongerClosestRemoteGrabbable(ControllerHand) {}
    virtual void OnNoLongerClosestRemoteGrabbable(Grabber*) {}
    virtual void OnGrip(float) {} // each frame while held, as the following
    virtual void OnTrigger(float) {}
    virtual void OnTriggerDown() {}
    virtual void OnTriggerUp() {}
    virtual void OnButton1() {}
    virtual void OnButton1Down() {}
    virtual void OnButton1Up() {}
    virtual void OnButton2() {}
    virtual void OnButton2Down() {}
    virtual void OnButton2Up() {}
    virtual void OnSnapZoneEnter() {}
    virtual void OnSnapZoneExit() {}
    virtual void OnSnapZoneGetIn(SnapZone*) {}
    virtual void OnSnapZoneGetOut(SnapZone*) {}
    virtual void OnPullOff(Grabbable*) {}    // from that one
    virtual void OnGrabRemote(Grabbable*) {} // it starts to fly to a hand
};

// Passes every hook on to events that content and scripts wire up.
class GrabbableRelayEvents : public GrabbableEvents {
public:
    GrabberEvent onGrab;
    engine::Event<> onRelease, onBecomesClosestGrabbable, onNoLongerClosestGrabbable, onBecomesClosestRemoteGrabbable,
        onNoLongerClosestRemoteGrabbable;
    FloatEvent onGrip, onTrigger;
    engine::Event<> onTriggerDown, onTriggerUp, onButton1, onButton1Down, onButton1Up, onButton2, onButton2Down,
        onButton2Up, onSnapZoneEnter, onSnapZoneExit;
    GrabbableEvent onPullOff, onGrabRemote;
    SnapZoneEvent onSnapZoneGetIn, onSnapZoneGetOut;

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    using GrabbableEvents::OnNoLongerClosestGrabbable;
    using GrabbableEvents::OnNoLongerClosestRemoteGrabbable;
    void OnGrab(Grabber* grabber) override;
    void OnRelease() override { onRelease.raiseUnguarded(); }
    void OnBecomesClosestGrabbable(ControllerHand) override { onBecomesClosestGrabbable.raiseUnguarded(); }
    void OnNoLongerClosestGrabbable(ControllerHand) override { onNoLongerClosestGrabbable.raiseUnguarded(); }
    void OnBecomesClosestRemoteGrabbable(ControllerHand) override { onBecomesClosestRemoteGrabbable.raiseUnguarded(); }
    void OnNoLongerClosestRemoteGrabbable(ControllerHand) override {
        onNoLongerClosestRemoteGrabbable.raiseUnguarded();
    }
    void OnGrip(float value) override { onGrip.raiseUnguarded(value); }
    void OnTrigger(float value) override { onTrigger.raiseUnguarded(value); }
    void OnTriggerDown() override { onTriggerDown.raiseUnguarded(); }
    void OnTriggerUp() override { onTriggerUp.raiseUnguarded(); }
    void OnButton1() override { onButton1.raiseUnguarded(); }
    void OnButton1Down() override { onButton1Down.raiseUnguarded(); }
    void OnButton1Up() override { onButton1Up.raiseUnguarded(); }
    void OnButton2() override { onButton2.raiseUnguarded(); }
    void OnButton2Down() override { onButton2Down.raiseUnguarded(); }
    void OnButton2Up() override { onButton2Up.raiseUnguarded(); }
    void OnSnapZoneEnter() override { onSnapZoneEnter.raiseUnguarded(); }
    void OnSnapZoneExit() override { onSnapZoneExit.raiseUnguarded(); }
    void OnSnapZoneGetIn(SnapZone* zone) override { onSnapZoneGetIn.raiseUnguarded(zone); }
    void OnSnapZoneGetOut(SnapZone* zone) override { onSnapZoneGetOut.raiseUnguarded(zone); }
    void OnPullOff(Grabbable* from) override { onPullOff.raiseUnguarded(from); }
    void OnGrabRemote(Grabbable* item) override { onGrabRemote.raiseUnguarded(item); }

    void ClearAllListeners(); // those added at run time
    void onDestroy() override { ClearAllListeners(); }
};

// Calls a hook of each listener; what one throws is logged, and the next operation of the caller goes on.
template <class Listeners, class Call> void tellListeners(const Listeners& listeners, Call&& call) {
    auto present = listeners; // one of them may change the list
    engine::guarded("a grab listener", [&] {
        for (auto& listener : present)
            if (engine::Ref<GrabbableEvents> alive = listener) call(*alive);
    });
}

}
