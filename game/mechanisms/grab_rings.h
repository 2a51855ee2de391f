#pragma once

#include "engine/ui/canvas.h"
#include "engine/ui/label.h"
#include "game/grab/near_ring.h"
#include "game/mechanisms/player_hands.h"

namespace Hestan {

// Floats on a thing that is near: a small ring, and a larger one while a hand could take it. The size is set through
// the canvas's pixels per unit, so a larger number makes it smaller.
class RingHelper : public engine::Component, public SeesHands {
public:
    engine::Ref<Grabbable> grabbable; // none: the parent's
    engine::Color RingColor{1, 1, 1, 1};
    engine::Color RingSelectedColor{1, 1, 1, 1}, RingSecondarySelectedColor{1, 1, 1, 1}; // the second for the left hand
    float ringSizeInRange = 1500, ringSizeGrabbable = 1100;
    float RingFadeSpeed = 5; // opacity a second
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
    float _initalOpacity = 1, _currentOpacity = 1;
    int rest = 0; // frames in which nobody can have come near
};

// Puts a ring on its thing, where a hand takes it.
class GrabbableRingHelper : public GrabbableEvents {
public:
    bool RingOnValidPickup = true;
    float RingHelperScale = 0.2f;
    void onStart() override;
};

// The ring of an empty socket, which grows while a thing is ready to drop into it.
class SnapZoneRingHelper : public engine::Component {
public:
    engine::Ref<SnapZone> Snap;
    engine::Color RestingColor{0.5f, 0.5f, 0.5f, 1}, ValidSnapColor{1, 1, 1, 1};
    float RestingScale = 1000, ValidSnapScale = 800;
    float ScaleSpeed = 50; // part of the way a second
    bool validSnap = false;
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<engine::CanvasScaler> ringCanvas;
    engine::Ref<engine::Label> ringText;
    engine::Ref<GrabbablesInTrigger> nearbyGrabbables;
};

}

// Marks a place on the patient where something can be put: filled while such a thing is close, else hollow.
class NearRingHelper : public NearRing {
public:
    engine::Color RingColor{1, 1, 1, 1};
    bool ShowRingHelper = false, useUpdate = true;
    float UpdateInterval = 0.1f; // seconds between two turns towards the camera
    float standardValue = 7000;  // pixels per unit

    void DoUpdate(float deltaTime, float unscaledDeltaTime) override;
    void ShowCanvas(bool show);
    void SetText(bool close);
    virtual void AssignCamera();

    void onCreate() override;
    void onFrame() override { DoUpdate(0, 0); }
    void onDestroy() override;

private:
    engine::Ref<engine::Component> _updateHelper; // a NearRingUpdater
    engine::Ref<engine::Canvas> _canvas;
    engine::Ref<engine::CanvasScaler> _canvasScaler;
    engine::Ref<engine::Label> _text;
    engine::Ref<engine::SceneObject> _mainCam;
    double _lastUpdateTime = 0;
};
