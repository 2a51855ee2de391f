#pragma once

#include "engine/scene/routine.h"
#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"

class TweezersController;

// An object that is stuck in the patient until tweezers pull it out. The tweezers stay at the object until the hand has
// moved far enough.
class TweezerPullableController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    float _vibrateFrequency = 0.2f, _vibrateAmplitude = 0.2f; // have no effect: all pulls vibrate equally
    engine::Keep<engine::Table> LuaObject;
    engine::Keep<engine::Function> LuaPullOutCallback; // called with `LuaObject`, and true if a blow was the cause
    engine::Keep<engine::Function> LuaOnPulling;       // called each frame during the pull
    engine::Callback<void()> OnFroceDropCallback, OnInitCallback, OnPullOutCallback;
    engine::Ref<Transform> _attachPoint;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Vector3 _clampAngleOffset{0}; // degrees; rotation of the object in the tweezers
    bool _isPulling = false, _isPulledOut = false;

    Transform* AttachPoint() const { return _attachPoint; }
    void PullItem(TweezersController* tweezers);
    void ReleasePull();
    void ForcePullOut(TweezersController* tweezers);
    void ForceDrop(bool isHit);
    void IgnoreCollisions() { passThroughPatient(true); }
    void RestoreCollisions() { passThroughPatient(false); }

    void onStart() override;
    void onFrame() override;
    void onAfterFrame() override;
    void onDisable() override { ReleasePull(); }

private:
    DESCRIBED;
    engine::Routine findHands();
    engine::Routine vibrate();
    void lock();
    void comeOut();
    void OnPullOut(bool isHit);
    void endPull();
    void passThroughPatient(bool passes);
    engine::Vector3 handPosition() const; // in world space, so that walking or turning away pulls, too

    engine::Ref<TweezersController> _tweezersController; // null unless they pull this object
    engine::Ref<Transform> patient, leftPhysicalHand, rightPhysicalHand, leftModelHand, rightModelHand;
    engine::Vector3 startOfPull{0};
    bool isLocked = false;
    engine::Pose lockedTweezers, lockedClamp; // relative to the object
};

// A part of the patient that tweezers can clamp and drag.
class Clampable : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<TweezersController> ClampedBy;
    engine::Ref<Hestan::Grabbable> ClampedByGrabbable;
    engine::Ref<Transform> JudgeRef; // moves with the hand: where the part is pulled to
    engine::Ref<Transform> MoveRef;  // moves with the tweezers: where they hold the part
    // Stiffness of the pull in newtons per metre, divided by the length of a physics step in seconds.
    float ForceMultiplier = 5000000;
    engine::Ref<Transform> OtherPoint;              // where the part is attached to the patient
    float MaxDistance = 0.5f, BreakDistance = 0.5f; // metres; beyond their sum from `OtherPoint`, the pull stops
    engine::Ref<RigidGrab> headRigidGrab;
    float hitUnPin = 10;
    engine::Event<> AfterClamp, AfterRelease;

    bool BeingClamped() const { return bool(ClampedBy); }
    void ClampItem(TweezersController* tweezers);
    void ReleaseItem();
    Transform* GetMoveRef(Hestan::Grabber* grabber);
    void HitNpc();
    void CutOff() {}

    void onStart() override { rb = object().get<engine::Body>(); }
    void onStep() override;
    void onAfterFrame() override;
    void onDestroy() override;

private:
    DESCRIBED;
    void pull();
    engine::Quaternion localClampReferenceRotation{1, 0, 0, 0};
    bool hitsInNextStep = false;
    engine::Ref<engine::Body> rb;
};
