#pragma once

#include "game/grab/grabbable.h"
#include "game/grab/snap_zone.h"

namespace Hestan {

// Flies back into its socket soon after it was let go.
class ReturnToSnapZone : public engine::Component {
public:
    engine::Ref<SnapZone> ReturnTo;
    float LerpSpeed = 15;       // metres a second
    float ReturnDelay = 0.1f;   // seconds
    float SnapDistance = 0.05f; // metres at which the socket takes it
    void onStart() override;
    void onFrame() override;
    void onDisable() override { stopGliding(); }

private:
    void glide();
    void stopGliding();
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::Body> rigid;
    bool useGravityInitial = true, isGliding = false;
    float currentDelay = 0; // since it could go home
};

// A thing that is no thing: taking it lets go at once, and something happens.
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
