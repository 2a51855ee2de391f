#pragma once

#include "engine/audio/source.h"
#include "engine/physics/ignored_collisions.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

class Arrow;

// A haptic pulse for the drawing hand, sent when the draw reaches `DrawPercentage`.
struct DrawDefinition {
    float DrawPercentage = 0, HapticAmplitude = 0, HapticFrequency = 0;
};

// One hand holds the bow; the other one draws an arrow and releases it.
class Bow : public GrabbableEvents {
public:
    using Transform = engine::SceneObject;
    float BowForce = 50; // speed of the arrow in metres per second, for each metre of draw
    bool AlignBowToArrow = true;
    engine::Ref<Transform> BowModel, ArrowRest;
    bool CanGrabArrowFromKnock = true;
    std::string ArrowPrefabName = "Arrow2";     // resource name of the arrow's template
    engine::Ref<Transform> ArrowRestLeftHanded; // replaces `ArrowRest` while the right hand holds the bow
    engine::Ref<Transform> ArrowKnock;          // the point of the string that the hand draws
    bool IgnoreXPosition = false, IgnoreYPosition = false, AllowNegativeZ = true;
    bool CanGrabArrow = false; // true while a hand at the string can take an arrow there, as soon as it is empty
    engine::Ref<Grabber> ClosestGrabber;
    engine::Ref<Arrow> GrabbedArrow;
    float MaxStringDistance = 0.3f, StringDistance = 0; // metres
    float DrawPercent = 0;
    engine::Ref<engine::Label> PercentageUI;
    engine::Vector3 LastValidPosition{0}, BowUp{0, 0, 1}; // unused, kept for existing content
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
    void dropArrow();

    engine::Ref<Grabbable> arrowGrabbable;
    engine::Ref<Grabber> arrowGrabber;
    std::vector<DrawDefinition> drawDefs;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Vector3 initialKnockPosition{0};
    float lastDrawPercent = 0, lastHapticPercent = 0;
    double lastHapticTime = -1;
    bool playedDrawSound = false;
};

// A trigger at the string, on a direct child of the bow. Reports a hand inside it to the bow.
class ArrowGrabArea : public engine::Component {
public:
    void onStart() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    engine::Ref<Bow> theBow;
    engine::IgnoredCollisions passing; // the fingers at the string pass through the bow instead of pushing it away
};

// Rotates a limb of the bow while the string is drawn.
class BowArm : public engine::Component {
public:
    engine::Ref<Bow> BowItem;
    float BowPercentStart = 50, RotateDegrees = 10;
    float Speed = 50; // degrees per second
    bool RotateX = true, RotateZ = false;
    void onStart() override;
    void onFrame() override;

private:
    engine::Quaternion startRotation{1, 0, 0, 0}, endRotation{1, 0, 0, 0};
};

// An item that a hand grabs automatically as soon as no other item is closer.
class AutoGrabGrabbable : public GrabbableEvents {
public:
    using GrabbableEvents::OnBecomesClosestGrabbable;
    void OnBecomesClosestGrabbable(Grabber* touchingGrabber) override;
};

}
