#pragma once

#include "engine/scene/routine.h"
#include "game/grab/grabbable.h"
#include "game/grab/rigid_grab.h"

class TweezersController;

// Something that is stuck in the patient until tweezers pull it out: they hold on to it, and the hand has to go a
// little way before it gives.
class TweezerPullableController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    float _vibrateFrequency = 0.2f, _vibrateAmplitude = 0.2f;
    engine::Keep<engine::Table> LuaObject;
    engine::Keep<engine::Function> LuaPullOutCallback, LuaOnPulling; // the first one also gets whether it was a blow
    engine::Callback<void()> OnFroceDropCallback, OnInitCallback, OnPullOutCallback;
    engine::Ref<Transform> _attachPoint;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Vector3 _clampAngleOffset{0}; // degrees, as it lies in the tweezers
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
    engine::Vector3 handPlace() const; // in the room: who walks or turns away pulls, too

    engine::Ref<TweezersController> _tweezersController;
    engine::Ref<Transform> _npcGo, _leftPhysicalHand, _rightPhysicalHand, _leftModelHand, _rightModelHand;
    engine::Vector3 _originalPhysicalHandPosition{0};
    bool isLocked = false;
    engine::Pose lockedTweezers, lockedClamp; // as the item sees them
};

// A part of the patient that tweezers can clamp and drag about.
class Clampable : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<TweezersController> ClampedBy;
    engine::Ref<Hestan::Grabbable> ClampedByGrabbable;
    engine::Ref<Transform> JudgeRef, MoveRef;       // where the hand wants it; where the tweezers hold it
    float ForceMultiplier = 5000000;                // of the pull, times the step's seconds: newtons a metre
    engine::Ref<Transform> OtherPoint;              // where it hangs on the patient
    float MaxDistance = 0.5f, BreakDistance = 0.5f; // metres: beyond both together nothing pulls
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
    bool _toHitNpc = false;
    engine::Ref<engine::Body> rb;
};
