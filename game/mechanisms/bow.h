#pragma once

#include "engine/audio/source.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

class Arrow;

// A pulse that the drawing hand feels once the string is so far out.
struct DrawDefinition {
    float DrawPercentage = 0, HapticAmplitude = 0, HapticFrequency = 0;
};

// One hand holds it, the other one draws an arrow and lets go.
class Bow : public GrabbableEvents {
public:
    using Transform = engine::SceneObject;
    float BowForce = 50; // metres a second, for each metre of draw
    bool AlignBowToArrow = true;
    engine::Ref<Transform> BowModel, ArrowRest;
    bool CanGrabArrowFromKnock = true;
    std::string ArrowPrefabName = "Arrow2";     // among the resources
    engine::Ref<Transform> ArrowRestLeftHanded; // for a bow in the right hand
    engine::Ref<Transform> ArrowKnock;          // on the string
    bool IgnoreXPosition = false, IgnoreYPosition = false, AllowNegativeZ = true;
    bool CanGrabArrow = false; // a free hand is at the string
    engine::Ref<Grabber> ClosestGrabber;
    engine::Ref<Arrow> GrabbedArrow;
    float MaxStringDistance = 0.3f, StringDistance = 0; // metres
    float DrawPercent = 0;
    engine::Ref<engine::Label> PercentageUI;
    engine::Vector3 BowUp{0, 0, 1}; // kept for content
    float AlignBowSpeed = 20;

    void GrabArrow(Arrow* arrow);
    void OnRelease() override;
    virtual void alignArrow();
    virtual void alignBow();
    virtual void ResetBowAlignment();
    void playBowDraw();
    void playBowRelease();
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    Transform* getArrowRest() const;
    bool canGrabArrowFromKnock() const;
    float inputOf(ControllerHand hand, bool trigger) const;
    float getGrabArrowInput() const;
    void takeNewArrow();
    void updateDrawDistance();
    void checkBowHaptics();
    void checkDrawSound();
    void setKnockPosition();
    void resetStringPosition();
    void ReleaseArrow();

    engine::Ref<Grabbable> arrowGrabbable;
    engine::Ref<Grabber> arrowGrabber;
    std::vector<DrawDefinition> drawDefs;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Vector3 initialKnockPosition{0};
    float _lastDrawPercent = 0, _lastDrawHaptic = 0;
    double _lastDrawHapticTime = -1;
    bool playedDrawSound = false;
};

// At the string, on a direct child of the bow: tells it which hand is there.
class ArrowGrabArea : public engine::Component {
public:
    void onStart() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    engine::Ref<Bow> theBow;
};

// A limb that bends with the draw.
class BowArm : public engine::Component {
public:
    engine::Ref<Bow> BowItem;
    float BowPercentStart = 50, RotateDegrees = 10;
    float Speed = 50; // degrees a second
    bool RotateX = true, RotateZ = false;
    void onStart() override;
    void onFrame() override;

private:
    engine::Quaternion _startRotation{1, 0, 0, 0}, _endRotation{1, 0, 0, 0};
};

// Jumps into the hand that comes near.
class AutoGrabGrabbable : public GrabbableEvents {
public:
    using GrabbableEvents::OnBecomesClosestGrabbable;
    void OnBecomesClosestGrabbable(Grabber* touchingGrabber) override;
};

}
