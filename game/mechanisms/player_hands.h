#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

// The player's hands and camera. While one is missing, they are looked up once per frame for all highlights and rings.
class PlayerHands {
public:
    explicit PlayerHands(engine::World& world) : world(world) {}

    engine::Ref<Grabber> left, right;
    engine::Ref<engine::SceneObject> camera;
    void find();

private:
    engine::World& world;
    uint64_t lastSearch = ~uint64_t(0); // frame number
};

// The player's hands and camera, as a highlight or ring needs them.
struct HandLookup {
    engine::Ref<Grabber> leftGrabber, rightGrabber;
    engine::Ref<engine::SceneObject> mainCam;

    bool hasBothHands() const { return leftGrabber && rightGrabber; }
    bool areHandsFull() const { return hasBothHands() && leftGrabber->HoldingItem() && rightGrabber->HoldingItem(); }
    // True if the item needs the grip button, and both hands have pressed it for too long to start a new grab.
    bool isGripStale(const Grabbable& item) const;
    void lookForCamera(engine::World& world);
    void lookForHands(engine::World& world);
};

// Returns the hand or grabbing tool that would grab the item now, or null. Each grabs only the closest item in its
// reach.
Grabber* grabberFor(Grabbable& item);
// Like `grabberFor`, but without tools.
Grabber* handFor(Grabbable& item);

}
