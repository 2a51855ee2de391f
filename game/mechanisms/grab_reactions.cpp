/*
 * Two reactions to grabbing. ReturnToSnapZone checks in each frame whether its item is free, waits
 * for the delay, glides it home without gravity and hands it to the zone. GrabAction turns a grab
 * into an event by dropping the item first.
 */
#include "game/mechanisms/grab_reactions.h"

#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void ReturnToSnapZone::onStart() {
    grab = object().get<Grabbable>();
    rigid = object().get<Body>();
    useGravityInitial = rigid && rigid->usesGravity();
}

void ReturnToSnapZone::onFrame() {
    bool isFree = grab && !grab->BeingHeld && !grab->attachToGrabbable && !grab->isInZone();
    // An occupied zone also resets the delay, so the wait starts again once the zone is empty.
    if (!isFree || !ReturnTo || ReturnTo->HeldItem) {
        currentDelay = 0;
        return stopGliding();
    }
    currentDelay += world().clock.frameTime;
    if (currentDelay >= ReturnDelay) glide();
}

void ReturnToSnapZone::glide() {
    isGliding = true;
    if (rigid) rigid->setUsesGravity(false);
    Vector3 home = ReturnTo->object().position();
    // At LerpSpeed 15, a frame of 0.02 s moves the item by at most 0.3 m.
    object().setPosition(moveTowards(object().position(), home, world().clock.frameTime * LerpSpeed));
    if (distance(object().position(), home) >= SnapDistance) return;
    // Ends the glide before the zone takes the item; otherwise the next frame would overwrite its
    // gravity setting.
    stopGliding();
    ReturnTo->GrabGrabbable(grab, true);
}

// Restores gravity, so that the item falls if another one has taken the snap zone.
void ReturnToSnapZone::stopGliding() {
    bool isCarried = grab && grab->BeingHeld && grab->GrabPhysics != GrabPhysics::None; // its release restores gravity
    if (std::exchange(isGliding, false) && rigid && !isCarried) rigid->setUsesGravity(useGravityInitial);
}

void GrabAction::OnGrab(Grabber* grabber) {
    if (!g) g = object().get<Grabbable>();
    if (!grabber) return;
    Ref<Grabber> hand(grabber);
    if (g) g->DropItem(grabber, false, false, false);
    // The drop can run other code, so the component and the hand are checked again.
    if (!isAlive() || !hand || hand->RemoteGrabbingItem() || hand->HoldingItem()) return;
    double now = world().clock.time;
    // With 0.2 s, grabs at 5.0 and 5.1 raise one event. The ignored grab is still dropped and does
    // not prolong the wait.
    if (now - lastGrabTime < minTimeBetweenGrabs) return;
    lastGrabTime = now;
    OnGrabEvent.raise(hand.get());
}

}

using namespace Hestan;
DESCRIBE(Hestan::ReturnToSnapZone, Component) { FIELDS(ReturnTo, LerpSpeed, ReturnDelay, SnapDistance); }
DESCRIBE(Hestan::GrabAction, Hestan::GrabbableEvents) {
    EVENTS(OnGrabEvent);
    FIELDS(minTimeBetweenGrabs);
}
