#include "game/mechanisms/player_hands.h"

using namespace engine;

namespace Hestan {

void PlayerHands::look() {
    if (lookedIn == world.clock.frame || (left && right && eye)) return;
    lookedIn = world.clock.frame;
    if (!eye) eye = world.findByTag("MainCamera");
    auto take = [this](Grabber& grabber) {
        if (grabber.HandSide == ControllerHand::Left) left = grabber;
        if (grabber.HandSide == ControllerHand::Right) right = grabber;
    };
    world.each<Grabber>([&](Grabber& grabber) { // physical hands stand beside the player, and tweezers grab too
        if (grabber.object().isActive() && !grabber.IsProp && !grabber.IsFakeHand()) take(grabber);
    });
    if (SceneObject* player = world.findByTag("Player"))
        for (Grabber* grabber : player->allInChildren<Grabber>()) take(*grabber);
}

void SeesHands::lookForCamera(World& world) {
    if (mainCam) return;
    auto& player = world.part<PlayerHands>();
    player.look();
    mainCam = player.eye;
}
void SeesHands::lookForHands(World& world) {
    auto& player = world.part<PlayerHands>();
    player.look();
    if (player.left) leftGrabber = player.left;
    if (player.right) rightGrabber = player.right;
}
bool SeesHands::isGripStale(const Grabbable& item) const {
    return item.GrabButton == GrabButton::Grip && !(leftGrabber && leftGrabber->FreshGrip) &&
           !(rightGrabber && rightGrabber->FreshGrip);
}

Grabber* takerOf(Grabbable& item) {
    Grabber* hand = item.GetClosestGrabber();
    if (!hand || !item.IsGrabbable(false)) return nullptr;
    auto* reach = hand->GrabsInTrigger();
    return !reach || !reach->ClosestGrabbable || reach->ClosestGrabbable == &item ? hand : nullptr;
}
Grabber* handFor(Grabbable& item) {
    Grabber* taker = takerOf(item);
    SceneObject* parent = taker ? taker->object().parent() : nullptr;
    return parent && parent->tag() == "Hand" ? taker : nullptr;
}

}
