/*
 * Answers two questions for code that meets an item: whether a collider belongs to a hand or a
 * held item, and whether an item is turned away from the hand that holds it.
 */
#include "game/grab/in_hands.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"

namespace Hestan {

bool isInHands(const engine::Collider& collider) {
    auto* item = collider.object().inParents<Grabbable>();
    return (item && item->BeingHeld) || collider.object().inParents<HandBody>();
}

bool isTurnedInHand(const Grabbable& item) {
    const Grabber* grabber = item.GetPrimaryGrabber();
    // A joint on the grabber's own object means that no separate hand exists to differ from.
    if (!grabber || !grabber->joint || &grabber->joint->object() == &grabber->object()) return false;
    return engine::angle(grabber->object().localRotation(), inverse(engine::euler(item.GrabRotationOffset()))) > 0.1f;
}

}
