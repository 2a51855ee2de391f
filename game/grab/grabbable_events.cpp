/*
 * Gives components on an item hooks for grabbing, input and snap zones, and can pass them on as
 * events. `OnGrab` records the hand, `primaryHand` checks whether that hand still holds the item,
 * and `isFromPrimaryHand` compares the result with the hand whose input is being reported. The
 * relay class raises its events from the hooks, and the descriptions at the end register fields,
 * methods and events by name.
 */
#include "game/grab/grabbable_events.h"

#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

void GrabbableEvents::onCreate() {
    grab = object().get<Grabbable>();
    input = InputBridge::Instance();
}
void GrabbableEvents::OnGrab(Grabber* grabber) { thisGrabber = grabber; }
Grabber* GrabbableEvents::primaryHand() const {
    // `thisGrabber` outlives the release, and that hand may hold another item by now, so its
    // `HeldGrabbable` must be compared.
    bool holds = thisGrabber && grab && thisGrabber->HeldGrabbable == grab;
    return holds ? thisGrabber.get() : grab ? grab->GetPrimaryGrabber() : nullptr;
}
bool GrabbableEvents::isFromPrimaryHand() const {
    Grabber* hand = primaryHand();
    // Without an `inputGrabber` or a primary hand, there is nothing to tell apart, and the call
    // counts as primary.
    return !inputGrabber || !hand || inputGrabber == hand;
}

void GrabbableRelayEvents::OnGrab(Grabber* grabber) {
    // Replaces the base method without calling it, so the hand must be stored here too, and before
    // the event, whose listeners may ask for `primaryHand`.
    thisGrabber = grabber;
    onGrab.raiseUnguarded(grabber);
}

void GrabbableRelayEvents::ClearAllListeners() {
    // The list is written by hand: a new event must be added here as well as to `EVENTS`, or its
    // listeners would survive the clearing.
    auto clear = [](auto&... events) { (events.removeAll(), ...); };
    clear(onGrab, onRelease, onBecomesClosestGrabbable, onNoLongerClosestGrabbable, onBecomesClosestRemoteGrabbable,
          onNoLongerClosestRemoteGrabbable, onGrip, onTrigger, onTriggerDown, onTriggerUp, onButton1, onButton1Down,
          onButton1Up, onButton2, onButton2Down, onButton2Up, onSnapZoneEnter, onSnapZoneExit, onPullOff, onGrabRemote,
          onSnapZoneGetIn, onSnapZoneGetOut);
}

// True as soon as one of the three trigger events has a listener.
static bool hasTriggerListener(GrabbableRelayEvents& events) {
    return events.onTrigger || events.onTriggerDown || events.onTriggerUp;
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabbableEvents, Component) {
    FIELDS(grab, thisGrabber, input, inputGrabber);
    METHODS(OnGrab, OnRelease);
    // Overloads share one registered name, so `Args` selects each by its parameter type.
    method<Args<ControllerHand>::of(&Self::OnBecomesClosestGrabbable)>("OnBecomesClosestGrabbable");
    method<Args<Grabber*>::of(&Self::OnBecomesClosestGrabbable)>("OnBecomesClosestGrabbable");
    method<Args<ControllerHand>::of(&Self::OnNoLongerClosestGrabbable)>("OnNoLongerClosestGrabbable");
    method<Args<Grabber*>::of(&Self::OnNoLongerClosestGrabbable)>("OnNoLongerClosestGrabbable");
    method<Args<ControllerHand>::of(&Self::OnBecomesClosestRemoteGrabbable)>("OnBecomesClosestRemoteGrabbable");
    method<Args<Grabber*>::of(&Self::OnBecomesClosestRemoteGrabbable)>("OnBecomesClosestRemoteGrabbable");
    method<Args<ControllerHand>::of(&Self::OnNoLongerClosestRemoteGrabbable)>("OnNoLongerClosestRemoteGrabbable");
    method<Args<Grabber*>::of(&Self::OnNoLongerClosestRemoteGrabbable)>("OnNoLongerClosestRemoteGrabbable");
    METHODS(OnGrip, OnTrigger, OnTriggerDown, OnTriggerUp, OnButton1, OnButton1Down, OnButton1Up, OnButton2,
            OnButton2Down, OnButton2Up, OnSnapZoneEnter, OnSnapZoneExit, OnSnapZoneGetIn, OnSnapZoneGetOut, OnPullOff,
            OnGrabRemote);
}
DESCRIBE(Hestan::GrabbableRelayEvents, Hestan::GrabbableEvents) {
    EVENTS(onGrab, onRelease, onBecomesClosestGrabbable, onNoLongerClosestGrabbable, onBecomesClosestRemoteGrabbable,
           onNoLongerClosestRemoteGrabbable, onGrip, onTrigger, onTriggerDown, onTriggerUp, onButton1, onButton1Down,
           onButton1Up, onButton2, onButton2Down, onButton2Up, onSnapZoneEnter, onSnapZoneExit, onPullOff, onGrabRemote,
           onSnapZoneGetIn, onSnapZoneGetOut);
    METHODS(ClearAllListeners);
    // Registers the free function above under this name, although the class has no such method.
    extension<&hasTriggerListener>("HearsTrigger");
}
