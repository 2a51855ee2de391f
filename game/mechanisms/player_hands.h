#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

// The player as the marks on things see him: looked up once a frame for all of them, also while he lacks a hand.
class PlayerHands {
public:
    explicit PlayerHands(engine::World& world) : world(world) {}

    engine::Ref<Grabber> left, right;
    engine::Ref<engine::SceneObject> eye;
    void look();

private:
    engine::World& world;
    uint64_t lookedIn = ~uint64_t(0); // a frame
};

// What a mark on a thing knows about whoever may take it.
struct SeesHands {
    engine::Ref<Grabber> leftGrabber, rightGrabber;
    engine::Ref<engine::SceneObject> mainCam;

    bool seesBothHands() const { return leftGrabber && rightGrabber; }
    bool areHandsFull() const { return seesBothHands() && leftGrabber->HoldingItem() && rightGrabber->HoldingItem(); }
    // It wants a grip, and both hands closed theirs too long ago to take anything with it.
    bool isGripStale(const Grabbable& item) const;
    void lookForCamera(engine::World& world);
    void lookForHands(engine::World& world);
};

// The hand, or the tool that grabs, that would take this thing now; of all that are near, it takes one.
Grabber* takerOf(Grabbable& item);
// The same, for hands alone.
Grabber* handFor(Grabbable& item);

}
