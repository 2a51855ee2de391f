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
    bool holds = thisGrabber && grab && thisGrabber->HeldGrabbable == grab;
    return holds ? thisGrabber.get() : grab ? grab->GetPrimaryGrabber() : nullptr;
}
bool GrabbableEvents::isFromPrimaryHand() const {
    Grabber* hand = primaryHand();
    return !inputGrabber || !hand || inputGrabber == hand;
}

void GrabbableRelayEvents::OnGrab(Grabber* grabber) {
    thisGrabber = grabber;
    onGrab.raiseUnguarded(grabber);
}

void GrabbableRelayEvents::ClearAllListeners() {
    auto clear = [](auto&... events) { (events.removeAll(), ...); };
    clear(onGrab, onRelease, onBecomesClosestGrabbable, onNoLongerClosestGrabbable, onBecomesClosestRemoteGrabbable,
          onNoLongerClosestRemoteGrabbable, onGrip, onTrigger, onTriggerDown, onTriggerUp, onButton1, onButton1Down,
          onButton1Up, onButton2, onButton2Down, onButton2Up, onSnapZoneEnter, onSnapZoneExit, onPullOff, onGrabRemote,
          onSnapZoneGetIn, onSnapZoneGetOut);
}

static bool hearsTrigger(GrabbableRelayEvents& events) {
    return events.onTrigger || events.onTriggerDown || events.onTriggerUp;
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabbableEvents, Component) {
    field<&Self::grab>("grab");
    field<&Self::thisGrabber>("thisGrabber");
    field<&Self::input>("input");
    field<&Self::inputGrabber>("inputGrabber");
    method<&Self::OnGrab>("OnGrab");
    method<&Self::OnRelease>("OnRelease");
    method<Args<ControllerHand>::of(&Self::OnBecomesClosestGrabbable)>("OnBecomesClosestGrabbable");
    method<Args<Grabber*>::of(&Self::OnBecomesClosestGrabbable)>("OnBecomesClosestGrabbable");
    method<Args<ControllerHand>::of(&Self::OnNoLongerClosestGrabbable)>("OnNoLongerClosestGrabbable");
    method<Args<Grabber*>::of(&Self::OnNoLongerClosestGrabbable)>("OnNoLongerClosestGrabbable");
    method<Args<ControllerHand>::of(&Self::OnBecomesClosestRemoteGrabbable)>("OnBecomesClosestRemoteGrabbable");
    method<Args<Grabber*>::of(&Self::OnBecomesClosestRemoteGrabbable)>("OnBecomesClosestRemoteGrabbable");
    method<Args<ControllerHand>::of(&Self::OnNoLongerClosestRemoteGrabbable)>("OnNoLongerClosestRemoteGrabbable");
    method<Args<Grabber*>::of(&Self::OnNoLongerClosestRemoteGrabbable)>("OnNoLongerClosestRemoteGrabbable");
    method<&Self::OnGrip>("OnGrip");
    method<&Self::OnTrigger>("OnTrigger");
    method<&Self::OnTriggerDown>("OnTriggerDown");
    method<&Self::OnTriggerUp>("OnTriggerUp");
    method<&Self::OnButton1>("OnButton1");
    method<&Self::OnButton1Down>("OnButton1Down");
    method<&Self::OnButton1Up>("OnButton1Up");
    method<&Self::OnButton2>("OnButton2");
    method<&Self::OnButton2Down>("OnButton2Down");
    method<&Self::OnButton2Up>("OnButton2Up");
    method<&Self::OnSnapZoneEnter>("OnSnapZoneEnter");
    method<&Self::OnSnapZoneExit>("OnSnapZoneExit");
    method<&Self::OnSnapZoneGetIn>("OnSnapZoneGetIn");
    method<&Self::OnSnapZoneGetOut>("OnSnapZoneGetOut");
    method<&Self::OnPullOff>("OnPullOff");
    method<&Self::OnGrabRemote>("OnGrabRemote");
}
DESCRIBE(Hestan::GrabbableRelayEvents, Hestan::GrabbableEvents) {
    event<&Self::onGrab>("onGrab");
    event<&Self::onRelease>("onRelease");
    event<&Self::onBecomesClosestGrabbable>("onBecomesClosestGrabbable");
    event<&Self::onNoLongerClosestGrabbable>("onNoLongerClosestGrabbable");
    event<&Self::onBecomesClosestRemoteGrabbable>("onBecomesClosestRemoteGrabbable");
    event<&Self::onNoLongerClosestRemoteGrabbable>("onNoLongerClosestRemoteGrabbable");
    event<&Self::onGrip>("onGrip");
    event<&Self::onTrigger>("onTrigger");
    event<&Self::onTriggerDown>("onTriggerDown");
    event<&Self::onTriggerUp>("onTriggerUp");
    event<&Self::onButton1>("onButton1");
    event<&Self::onButton1Down>("onButton1Down");
    event<&Self::onButton1Up>("onButton1Up");
    event<&Self::onButton2>("onButton2");
    event<&Self::onButton2Down>("onButton2Down");
    event<&Self::onButton2Up>("onButton2Up");
    event<&Self::onSnapZoneEnter>("onSnapZoneEnter");
    event<&Self::onSnapZoneExit>("onSnapZoneExit");
    event<&Self::onPullOff>("onPullOff");
    event<&Self::onGrabRemote>("onGrabRemote");
    event<&Self::onSnapZoneGetIn>("onSnapZoneGetIn");
    event<&Self::onSnapZoneGetOut>("onSnapZoneGetOut");
    method<&Self::ClearAllListeners>("ClearAllListeners");
    extension<&hearsTrigger>("HearsTrigger");
}
