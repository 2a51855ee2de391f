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

// Base class of components that react to events of the grabbable on the same object. Override the hooks that you need.
class GrabbableEvents : public engine::Component {
public:
    engine::Ref<Grabbable> grab;
    engine::Ref<Grabber> thisGrabber; // hand of the latest grab; kept after the release
    engine::Ref<InputBridge> input;
    // Hand whose input the current hook reports; with two hands, each hook is called once per hand.
    engine::Ref<Grabber> inputGrabber;

    // False while an input hook is called for another hand than `primaryHand`. Listeners that need a single value
    // ignore such calls; otherwise the other hand's trigger value of 0 would count as releasing the trigger.
    bool isFromPrimaryHand() const;
    // Returns the hand that grabbed the item last or, after its release, the first one that still holds the item. Null
    // while no hand holds it.
    Grabber* primaryHand() const;

    void onCreate() override; // overrides must call this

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
    virtual void OnGrip(float) {}    // called each frame while held
    virtual void OnTrigger(float) {} // called each frame while held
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
    virtual void OnPullOff(Grabbable*) {}    // called when the item is detached from the given one
    virtual void OnGrabRemote(Grabbable*) {} // called when the item starts to fly to a hand
};

// Raises an event for each hook, to which content and scripts can subscribe.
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

    void ClearAllListeners(); // removes the listeners that were added at run time
    void onDestroy() override { ClearAllListeners(); }
};

// Calls a hook of each listener. An exception is logged and skips the remaining listeners, but doesn't reach the
// caller.
template <class Listeners, class Call> void notifyListeners(const Listeners& listeners, Call&& call) {
    auto copy = listeners; // because listeners may change the list
    engine::guarded("a grab listener", [&] {
        for (auto& listener : copy)
            if (engine::Ref<GrabbableEvents> alive = listener) call(*alive);
    });
}

}
