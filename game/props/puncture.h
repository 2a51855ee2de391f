#pragma once

#include "game/mechanisms/grab_highlights.h"
#include "game/props/on_body.h"

class ExtensionsBehaviourTree;

// On the trigger at a sharp tool's tip: reports what the tip touches and can pierce.
class PuncturableCollider : public engine::Component {
public:
    engine::Callback<void(engine::Collider*)> OnEnterAction, OnExitAction;
    engine::Callback<void(PropItem*)> OnEnterForBrokenAction; // raised for items that burst, such as pimples
    std::vector<PropType> excludePropItemTypes;

    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
};

// On a trigger around the tip: measures how far an item that bursts, such as a pimple, is pushed in.
class PuncturableSpringCollider : public engine::Component {
public:
    engine::Callback<void(PropItem*, float)> OnStayAction; // receives the item and its depth, 0 to 1
    engine::Callback<void(engine::Collider*)> OnEnterAction;
    float CD = 0.1f;    // seconds between two reports
    bool bGrab = false; // unused; kept for existing content

    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;
    void onStep() override;
    void onDisable() override;

private:
    struct Pushed {
        engine::Ref<engine::Collider> collider;
        engine::Ref<PropItem> item;
        engine::Vector3 from{0};
        float since = std::numeric_limits<float>::max(); // seconds since the last report
    };
    std::vector<Pushed> pushed;
};

// Lets the tip of a sharp tool stick in the patient, skewer items or squeeze pimples, until it is pulled out again.
class PunctureController : public Hestan::OutlineVeto {
public:
    using Transform = engine::SceneObject;

    // true: the tool goes in along the positive direction of its free axis; false: along the negative one
    bool isMoveForward = true;
    // Metres that the tool can be pushed deeper, and pulled back before it comes out.
    float puncturePushDepth = 0.02f, puncturePullDepth = -0.02f;
    // The tool's own axes along which it can't slide.
    bool lockPositionX = true, lockPositionY = true, lockPositionZ = true;
    bool bSingleDirection = false; // true: the tool only slides in the negative direction of its free axis
    float coldingTime = 2;         // seconds after the tool came out until it can pierce again
    double lastPunctureTime = 0;
    engine::Ref<PuncturableCollider> puncturableCollider;
    engine::Ref<PuncturableSpringCollider> puncturableSpringCollider;
    PunctureType punctureType = PunctureType::None;
    engine::Ref<engine::Body> _puncturedRb;
    engine::Event<Transform*> OnBreakEvent; // raised with the object that the tool comes out of
    engine::Event<Transform*> OnJointEvent; // raised with the object that the tool pierces
    bool force_joint = true;                // false: the tool only raises the events and doesn't stick
    engine::Ref<Transform> SpringTransform; // target of the joint's spring while no hand holds the tool

    FixJoint* PunctureJoint() const { return punctureJoint; }
    bool IsPunctured() const { return isPunctured; }
    bool bNearPullOffPuncture() const;
    bool IsShowOutline() const override;
    bool NeedReleaseJoint() const { return isPunctured && punctureType != PunctureType::Item; }

    void InitializePuncture(Transform* other, bool bTinyItem, bool forcePuncture);
    void InitializePunctureCollider(engine::Collider* collider, bool bTinyItem, bool forcePuncture);
    // Takes over a puncture whose joint was created by the scripts.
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
    void cancelPuncture();
    void followItem();
    void followHand();
    void ReleasePuncture();
    void listenTo(Hestan::Grabbable* item, bool listens);
    void reportPrick(Transform& part, bool into);
    void ApplyHapticFeedback(float intensity);

    engine::Ref<PropItem> ownProp, puncturedProp;
    engine::Ref<Hestan::Grabbable> _thisgrabbable, puncturedItem;
    engine::Ref<FixJoint> punctureJoint;
    bool isPunctured = false, isInitialized = false;
    int64_t latestPuncture = -1000; // start of the latest puncture, unscaled milliseconds
    StuckIn flesh;
    engine::IgnoredCollisions passing; // no collisions with the pierced object until the tool has left it
};
