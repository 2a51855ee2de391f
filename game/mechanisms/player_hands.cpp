/*
 * Finds the player's hands and camera once for all components that need them, and decides which
 * hand would grab an item. `HandLookup` copies the shared results from `PlayerHands`, which it has
 * search first. `grabberFor` and `handFor` don't use that cache; they start from the item's
 * closest grabber.
 */
#include "game/mechanisms/player_hands.h"

using namespace engine;

namespace Hestan {

void PlayerHands::find() {
    // Several callers in one frame cost one search, even if something is still missing.
    if (lastSearch == world.clock.frame || (left && right && camera)) return;
    lastSearch = world.clock.frame;
    if (!camera) camera = world.findByTag("MainCamera");
    auto assign = [this](Grabber& grabber) {
        if (grabber.IsProp || grabber.IsFakeHand()) return; // a tool, such as tweezers
        if (grabber.HandSide == ControllerHand::Left) left = grabber;
        if (grabber.HandSide == ControllerHand::Right) right = grabber;
    };
    // Searches the whole world, because physical hands are not below the player.
    world.each<Grabber>([&](Grabber& grabber) {
        if (grabber.object().isActive()) assign(grabber);
    });
    // Hands below the player take precedence.
    if (SceneObject* player = world.findByTag("Player"))
        for (Grabber* grabber : player->allInChildren<Grabber>()) assign(*grabber);
}

void HandLookup::lookForCamera(World& world) {
    if (mainCam) return;
    auto& player = world.part<PlayerHands>();
    player.find();
    mainCam = player.camera;
}

void HandLookup::lookForHands(World& world) {
    auto& player = world.part<PlayerHands>();
    player.find();
    // A hand that was not found leaves the earlier reference as it is.
    if (player.left) leftGrabber = player.left;
    if (player.right) rightGrabber = player.right;
}

// A missing hand counts as one without a fresh grip, so this is also true for a grip item when
// there are no hands.
bool HandLookup::isGripStale(const Grabbable& item) const {
    return item.GrabButton == GrabButton::Grip && !(leftGrabber && leftGrabber->FreshGrip) &&
           !(rightGrabber && rightGrabber->FreshGrip);
}

Grabber* grabberFor(Grabbable& item) {
    Grabber* hand = item.GetClosestGrabber();
    if (!hand || !item.IsGrabbable(false)) return nullptr;
    auto* reach = hand->GrabsInTrigger();
    // A hand without a trigger, or with nothing recorded as closest in it, is accepted too.
    return !reach || !reach->ClosestGrabbable || reach->ClosestGrabbable == &item ? hand : nullptr;
}

Grabber* handFor(Grabbable& item) {
    Grabber* candidate = grabberFor(item);
    SceneObject* parent = candidate ? candidate->object().parent() : nullptr;
    return parent && parent->tag() == "Hand" ? candidate : nullptr;
}

}
