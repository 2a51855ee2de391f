#pragma once

#include "engine/ui/label.h"
#include "game/grab/grabbable.h"
#include "game/grab/velocity_tracker.h"
#include "game/render/outline.h"

// Keeps a jointed part, such as a button's cap, between its rest position and a point `move` metres below. Works only
// while at least one position axis is locked; locked axes stay at rest.
class JointHelperButton : public engine::Component {
public:
    float move = 0.028f; // metres of travel
    bool LockXPosition = false, LockYPosition = false, LockZPosition = false;
    bool LockXScale = true, LockYScale = true, LockZScale = true;
    bool LockXRotation = false, LockYRotation = false, LockZRotation = false;
    engine::Vector3 initialPosition{0}, initialRotation{0}, initialScale{1}; // local; rotations in degrees
    engine::Vector3 currentPosition{0}, currentScale{1}, currentRotation{0};

    void lockPosition();

    void onCreate() override;
    void onStep() override { lockPosition(); }
    void onAfterFrame() override { lockPosition(); }
};

// Locks rotation axes of a jointed bone. While any axis is locked, the roll is limited to that of `initialRotation`.
class JointHelperSpine : public engine::Component {
public:
    bool LockXRotation = false, LockYRotation = false, LockZRotation = false;
    engine::Vector3 initialRotation{0}, currentRotation{0}; // degrees

    void lockPosition();
    void onStep() override { lockPosition(); }
    void onAfterFrame() override { lockPosition(); }
};

// Makes a hand that grabs this cloth grab `TargetGrabbable` instead.
class ClothGrabbableRef : public engine::Component {
public:
    engine::Ref<Hestan::Grabbable> TargetGrabbable;
    void SetGrabbable(Hestan::Grabbable* grabbable);
    void UpdateLayer(bool toOrigin);
    void UpdateOutline(bool enable);

    void onCreate() override;
    void onDestroy() override;

private:
    void buildTrigger();
    int originalLayer = 0;
    engine::Ref<Outline> outline;
    engine::Ref<engine::BoxCollider> boxCollider;
};

// A debugging aid: shows the speed of both hands.
class VelocityTrackerDebug : public engine::Component {
public:
    engine::Ref<Hestan::VelocityTracker> leftHand, rightHand;
    engine::Ref<engine::Label> leftHandSpeedText, rightHandSpeedText;
    void onFrame() override;
};
