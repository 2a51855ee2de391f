#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

// The player's hands and camera, shared by all components that look for them. While one is missing, `find` searches for
// it once per frame at most.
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

// Base of components that depend on the player's hands and camera, such as highlights and rings.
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
