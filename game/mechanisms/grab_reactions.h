#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/snap_zone.h"

namespace Hestan {

// Returns an item to its snap zone soon after it was released.
class ReturnToSnapZone : public engine::Component {
public:
    engine::Ref<SnapZone> ReturnTo;
    float LerpSpeed = 15;       // metres per second
    float ReturnDelay = 0.1f;   // seconds
    float SnapDistance = 0.05f; // metres from the zone at which the item snaps in
    void onStart() override;
    void onFrame() override;
    void onDisable() override { stopGliding(); }

private:
    void glide();
    void stopGliding();
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::Body> rigid;
    bool useGravityInitial = true, isGliding = false;
    float currentDelay = 0; // seconds since the item was released
};

// Triggers an action instead of being held: a grabbed item is dropped at once, and `OnGrabEvent` is raised.
class GrabAction : public GrabbableEvents {
public:
    GrabberEvent OnGrabEvent;
    double lastGrabTime = 0;
    float minTimeBetweenGrabs = 0.2f; // seconds
    void OnGrab(Grabber* grabber) override;

private:
    engine::Ref<Grabbable> g;
};

}
