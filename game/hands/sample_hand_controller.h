#pragma once

#include "engine/animation/animator.h"
#include "engine/input/input.h"
#include "game/hands/auto_poser.h"
#include "game/hands/hand_pose_blender.h"

namespace Hestan {

enum class PoseType { HandPose, AutoPoseOnce, AutoPoseContinuous, Animator, Other, None };

// Defines how the hand of a `SampleHandController` holds this item.
class PoseableObject : public engine::Component {
public:
    PoseType poseType = PoseType::HandPose;
    engine::Keep<HandPose> EquipHandPose;
    float AutoPoseDuration = 0.15f; // seconds
    int HandPoseID = 0;             // unused, kept for existing content
};

// A hand for simple scenes: it reads the tracked controller itself, and scripts set the held item.
class SampleHandController : public engine::Component {
public:
    ControllerHandedness ControllerSide = ControllerHandedness::Right;
    engine::Ref<PoseableObject> HeldObject;
    engine::Ref<engine::Animator> handAnimator;
    engine::Ref<HandPoser> handPoser;
    engine::Ref<AutoPoser> autoPoser;
    engine::Ref<HandPoseBlender> poseBlender;

    virtual void Update() { DoHandControllerUpdate(); }
    virtual void DoHandControllerUpdate();
    virtual void SetCurrentlyHeldObject(engine::SceneObject* obj);
    virtual void ClearCurrentlyHeldObject();
    virtual void ResetToIdleComponents();
    virtual void UpdateFingerInputs();
    virtual void DoHeldItemPose();
    virtual void DisableContinousAutoPose();
    virtual void DoIdlePose();
    virtual bool HoldingObject() const { return bool(HeldObject); }
    virtual void UpdateXRDevices();
    virtual engine::InputDevice* GetLeftController();
    virtual engine::InputDevice* GetRightController();
    virtual bool GetThumbIsNear() const;
    virtual bool GetIndexIsNear() const;
    // 0 to 1; 0 if the device or its control is missing.
    static float getFeatureUsage(const engine::InputDevice* device, engine::Control usage);
    static float correctValue(float inputValue); // rounds to three decimals

    void onStart() override;
    void onFrame() override { Update(); }

private:
    DESCRIBED;
    engine::Ref<engine::InputDevice> controller;
    bool wasHoldingObject = false;
};

}
