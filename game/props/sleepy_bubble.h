#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabbable.h"
#include "game/patient/extensions_behaviour_tree.h"

// The bubble at a sleeping patient's nose. It reports touches to the scripts, which make it burst.
class SleepyBubble : public engine::Component {
public:
    float breakForce = 180; // unused; kept for existing content
    bool bHitForce = false; // unused; kept for existing content
    void onTriggerEnter(engine::Collider& other) override;
};

// Created when the bubble bursts: pushes the patient's head and torso away from it.
class SleepyBubbleBroken : public engine::Component {
public:
    using Rigid = engine::Ref<engine::Body>;
    float breakForce = 30000; // newtons, before it is scaled
    Rigid headRigid;
    engine::Vector3 pos{0};                  // point on the head where it is pushed
    engine::Vector3 dir{0};                  // direction of the push
    double riseTime = 0.25, fallTime = 0.25; // seconds
    float forceMultiplier = 0.3f, maxForcePerFrame = 5000;
    Rigid leftShoulderRigid, rightShoulderRigid, torsoRigid;

    void onStart() override;
    void onStep() override;

private:
    DESCRIBED;
    double forceStartTime = 0;
    bool isApplyingForce = true;
};

// A strand of snivel, which tears off when its tail is pulled too far.
class SnivelControll : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Hestan::Grabbable> HeadGrabbable; // unused; kept for existing content
    engine::Ref<Hestan::Grabbable> TailGrabbable;
    float MaxLength = 0.5f; // metres
    engine::Ref<Transform> StartTransform, EndTransform, BoneRoot;
    engine::Ref<ExtensionsBehaviourTree> enc;
    bool IsAttach = true; // true until the snivel tears off the nose
    engine::Ref<engine::Collider> SelfCollider;
    bool isHold = false;

    void IgnoreCollisionWithHead(Transform* headObject);
    void onCreate() override;
    void onFrame() override;
    void onDisable() override;

private:
    void switchBones(bool on);
};
