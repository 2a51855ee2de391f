#pragma once

#include "engine/ui/canvas.h"
#include "engine/ui/label.h"
#include "game/grab/near_ring.h"
#include "game/mechanisms/player_hands.h"

namespace Hestan {

// Shows a ring on an item that is near, and a larger one while a hand could grab the item. Ring sizes are pixels per
// unit of the canvas, so a larger number makes the ring smaller.
class RingHelper : public engine::Component, public HandLookup {
public:
    engine::Ref<Grabbable> grabbable; // null: the parent's grabbable
    engine::Color RingColor{1, 1, 1, 1};
    engine::Color RingSelectedColor{1, 1, 1, 1};          // colour while the right hand could grab the item
    engine::Color RingSecondarySelectedColor{1, 1, 1, 1}; // colour while the left hand could grab the item
    float ringSizeInRange = 1500, ringSizeGrabbable = 1100;
    float RingFadeSpeed = 5; // opacity per second
    engine::Ref<Grabber> closestGrabber;
    bool handsFull = false;

    virtual void AssignCamera() { lookForCamera(world()); }
    virtual void AssignGrabbers() { lookForHands(world()); }
    engine::Color getSelectedColor();

    void onStart() override;
    void onFrame() override;

private:
    void show();
    void fade();
    engine::Ref<engine::Canvas> canvas;
    engine::Ref<engine::Label> text;
    engine::Ref<engine::CanvasScaler> scaler;
    float initialOpacity = 1, currentOpacity = 1;
    int framesToSkip = 0; // frames until the next check, while the player is too far away
};

// Creates a ring at the grab point of an item.
class GrabbableRingHelper : public GrabbableEvents {
public:
    bool RingOnValidPickup = true;
    float RingHelperScale = 0.2f;
    void onStart() override;
};

// The ring of an empty snap zone. It grows while an item is about to snap in.
class SnapZoneRingHelper : public engine::Component {
public:
    engine::Ref<SnapZone> Snap;
    engine::Color RestingColor{0.5f, 0.5f, 0.5f, 1}, ValidSnapColor{1, 1, 1, 1};
    float RestingScale = 1000, ValidSnapScale = 800;
    float ScaleSpeed = 50; // smoothing rate, per second
    bool validSnap = false;
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<engine::CanvasScaler> ringCanvas;
    engine::Ref<engine::Label> ringText;
    engine::Ref<GrabbablesInTrigger> nearbyGrabbables;
};

}

// Marks a place on the patient where an item can be put: filled while the item is close, hollow otherwise.
class NearRingHelper : public NearRing {
public:
    engine::Color RingColor{1, 1, 1, 1};
    bool ShowRingHelper = false;
    bool useUpdate = true;       // without effect; scripts reach it through `AccessoryDetectPoint`
    float UpdateInterval = 0.1f; // seconds between two rotations towards the camera
    float standardValue = 7000;  // pixels per unit

    void DoUpdate(float deltaTime, float unscaledDeltaTime) override;
    void ShowCanvas(bool show);
    void SetText(bool close);
    virtual void AssignCamera();

    void onCreate() override;
    void onFrame() override { DoUpdate(0, 0); }
    void onDestroy() override;

private:
    engine::Ref<engine::Component> updateHelper; // a NearRingUpdater
    engine::Ref<engine::Canvas> canvas;
    engine::Ref<engine::CanvasScaler> canvasScaler;
    engine::Ref<engine::Label> text;
    engine::Ref<engine::SceneObject> mainCam;
    double lastUpdateTime = 0;
};
