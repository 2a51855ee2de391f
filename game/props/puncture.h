#pragma once

#include "game/mechanisms/grab_highlights.h"
#include "game/props/on_body.h"

class ExtensionsBehaviourTree;

// At the tip of a sharp tool, on a trigger: says what it touches that can be pierced.
class PuncturableCollider : public engine::Component {
public:
    engine::Callback<void(engine::Collider*)> OnEnterAction, OnExitAction;
    engine::Callback<void(PropItem*)> OnEnterForBrokenAction; // a pimple and the like, which only bursts
    std::vector<PropType> excludePropItemTypes;

    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
};

// Around the tip, on a trigger: feels how far a pimple and the like is pushed in.
class PuncturableSpringCollider : public engine::Component {
public:
    engine::Callback<void(PropItem*, float)> OnStayAction; // with how far, 0 to 1
    engine::Callback<void(engine::Collider*)> OnEnterAction;
    float CD = 0.1f; // seconds between two reports
    bool bGrab = false;

    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
    void onStep() override;
    void onDisable() override;

private:
    struct Pushed {
        engine::Ref<engine::Collider> collider;
        engine::Ref<PropItem> item;
        engine::Vector3 from{0};
        float since = std::numeric_limits<float>::max(); // seconds
    };
    std::vector<Pushed> pushed;
};

// What makes a tool sharp: its tip goes into the patient and stays there, takes things onto itself, or squeezes
// pimples, until it is pulled out again.
class PunctureController : public Hestan::OutlineVeto {
public:
    using Transform = engine::SceneObject;

    // How the tool sits: along which of its own axes it slides, and how far in and out, in metres.
    bool isMoveForward = true;
    float puncturePushDepth = 0.02f, puncturePullDepth = -0.02f;
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true, bSingleDirection = false;
    float coldingTime = 2; // seconds of rest after it came out
    double lastPunctureTime = 0;
    engine::Ref<PuncturableCollider> puncturableCollider;
    engine::Ref<PuncturableSpringCollider> puncturableSpringCollider;
    PunctureType punctureType = PunctureType::None;
    engine::Ref<engine::Body> _puncturedRb;
    engine::Event<Transform*> OnBreakEvent, OnJointEvent; // what it leaves, and what it enters
    bool force_joint = true;                              // false: it only tells
    engine::Ref<Transform> SpringTransform;               // what pulls at it while no hand does

    FixJoint* PunctureJoint() const { return _punctureJoint; }
    bool IsPunctured() const { return _isPunctured; }
    bool bNearPullOffPuncture() const;
    bool IsShowOutline() const override;
    bool NeedReleaseJoint() const { return _isPunctured && punctureType != PunctureType::Item; }

    void InitializePuncture(Transform* other, bool bTinyItem, bool forcePuncture);
    void InitializePunctureCollider(engine::Collider* collider, bool bTinyItem, bool forcePuncture);
    // A puncture whose joint the scripts have made.
    void PushInGrabble(Hestan::Grabber* grabber, Hestan::Grabbable* intoGrabbable, Hestan::Grabbable* grabbable,
                       FixJoint* joint);
    void SetPunctureJoint(FixJoint* joint);
    void SetPuncturedGrabble(Hestan::Grabbable* grabbable);
    void SetPunctureType() { punctureType = PunctureType::Npc; }
    void SetAsPunctured();
    void ClearPunctureState();
    void ForceReleasePuncture() { ReleasePuncture(); }
    Transform* GetPointer();
    Transform* GetPotionParticlePointer();
    void onGrabEvent(Hestan::Grabber* grabber);

    void onCreate() override;
    void onFrame() override;
    void onDestroy() override;

private:
    DESCRIBED;
    void OnEnterForBroken(PropItem* item);
    void OnPuncturableTriggerEnter(engine::Collider* collider) { InitializePunctureCollider(collider, false, false); }
    void OnSpringTriggerEnterction(engine::Collider* collider) { InitializePunctureCollider(collider, true, false); }
    void OnSpringTriggerStayAction(PropItem* item, float ratio);
    void LockOnSpringTriggerStayAction(float length);
    void OnKillSelfBeauseExtrusion() { ReleasePuncture(); }
    void OnItemGrabReleaseEvent(Hestan::Grabber*);
    void OnTinyItemNpcGrabReleaseEvent(Hestan::Grabber*);
    void OnFixJointBreak();

    PunctureType kindOf(Transform& other, bool isTiny) const;
    bool CreatePunctureJoint();
    bool skewer();
    bool enter();
    FixJoint* PushIntoGrabbableBySelf(Hestan::Grabbable* into);
    void RefreshJointConfig(bool registerBreakEvent);
    void refuse();
    void followTaker();
    void followHolder();
    void ReleasePuncture();
    void listenTo(Hestan::Grabbable* item, bool listens);
    void tellPrick(Transform& part, bool into);
    void ApplyHapticFeedback(float intensity);

    engine::Ref<PropItem> _thisPropItem, _puncturedPropItem;
    engine::Ref<Hestan::Grabbable> _thisgrabbable, _puncturedGrabble;
    engine::Ref<FixJoint> _punctureJoint;
    bool _isPunctured = false, _isInitialized = false;
    bool wasRemoteGrabbable = false;      // what it has skewered
    int64_t _puncturePullOffTime = -1000; // milliseconds, unscaled, at the latest puncture
    StuckIn flesh;
    Passing passing, leaving; // the tool and what it sticks in, until it is clear of it
};
