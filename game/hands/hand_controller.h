#pragma once

#include "engine/animation/animator.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/hands/auto_poser.h"
#include "game/hands/controller_offset_helper.h"
#include "game/hands/hand_pose_blender.h"

namespace Hestan {

// The component that poses an empty hand.
enum class HandPoserType { HandPoser, Animator, AutoPoser, None };

// Reads the controller's sensors and chooses how the hand is posed. In order of priority: `HandPoseOverride`, the
// second grip of a tool, the pose of the held item, `IdlePoseType`.
class HandController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> HandAnchor; // the tracked controller
    bool ResetHandAnchorPosition = true;
    engine::Ref<engine::Animator> HandAnimator;
    engine::Ref<HandPoser> handPoser;
    engine::Ref<AutoPoser> autoPoser;
    engine::Ref<HandPoseBlender> poseBlender;
    engine::Ref<GrabHandPoseBlender> grabPoseBlender;
    HandPoserType IdlePoseType = HandPoserType::HandPoser;
    bool UseIndexFingerTracking = true, DoneUpdatePoseBlender = false;
    bool triggerdown = false;
    float HandAnimationSpeed = 20;
    engine::Ref<Grabber> grabber;
    engine::Keep<HandPose> HandPoseOverride;
    engine::Keep<HandPose> DefualtOpenHandPose, DefualtClosedHandPose;
    float GripAmount = 0, PointAmount = 0, ThumbAmount = 0; // 0 to 1; ThumbAmount is 1 while the thumb is lifted
    int PoseId = 0;                                         // the `Pose` parameter of the hand's animator
    engine::Ref<Transform> PreviousHeldObject;
    bool DoUpdateAnimationStates = true, DoUpdateHandPoser = true;

    engine::Vector3 offsetPosition() const { return offsetHelper ? offsetHelper->OffsetPosition : engine::Vector3(0); }
    engine::Vector3 offsetRotation() const { return offsetHelper ? offsetHelper->OffsetRotation : engine::Vector3(0); }

    // --- overrides
    void SetHandPoseOverride(HandPose* handPose); // null removes the override
    void SetGrabBlending(float triggerValue);     // replaces the trigger's value until `EndCustomGrabBlending`
    void EndCustomGrabBlending() { hasCustomTrigger = false; }
    virtual void OnGrabTriggerChange(Transform* newlyHeldObject);

    // --- the held item
    virtual bool HoldingObject() const { return grabber && grabber->HeldGrabbable; }
    virtual void CheckForGrabChange();
    virtual void OnGrabChange(Transform* newlyHeldObject);
    virtual void OnGrabDrop();
    virtual void OnGrabberGrabbed(Grabbable* grabbable);
    virtual void OnGrabberReleased(Grabbable* grabbable);
    virtual void UpdateHeldObjectState();
    virtual void UpdateIdleState();
    virtual void UpdateFromInputs();

    // --- components that pose the hand
    virtual void SetHandAnimator();
    virtual void UpdateAnimimationStates();
    virtual void UpdateHandPoser();
    virtual void UpdateHandPoserIdleState();
    virtual void UpdateIndexFingerBlending() {}
    virtual void UpdateCurrentHandPose();
    virtual bool SetupPoseBlender();
    virtual engine::Keep<HandPose> GetDefaultOpenPose();
    virtual engine::Keep<HandPose> GetDefaultClosedPose();
    virtual bool IsAnimatorGrabbable() const;
    virtual bool IsHandPoserGrabbable() const;
    virtual bool IsAutoPoserGrabbable() const;
    virtual void EnableHandPoser();
    virtual void EnableAutoPoser(bool continuous);
    virtual void DisablePoseBlender();
    virtual void DisableAutoPoser();
    virtual void EnableHandAnimator();
    virtual void DisableHandAnimator();
    bool CheckGrabPoseBlending() const;
    void UpdateGrabBlending(float value);
    void InitializeGrabBlending();
    void setAnimatorBlend(float min, float max, float input, int layer);

    virtual void Update();
    void onStart() override;
    void onFrame() override { Update(); }

private:
    DESCRIBED;
    bool isRight() const { return grabber && grabber->HandSide == ControllerHand::Right; }
    float triggerOfHand() const;
    Grabbable* held() const { return grabber ? grabber->HeldGrabbable.get() : nullptr; }
    HandPose* secondPoseOf(const Grabbable& item) const;
    float lerpAmount(float speed) const { return engine::clamp01(world().clock.frameTime * speed); }
    HandPoser* findPoser();

    float smoothedGrip = 0, smoothedPoint = 0, smoothedThumb = 0; // values that the animator receives
    bool isThumbNear = false, isIndexNear = false;
    float triggerInput = 0, gripInput = 0;
    bool isUsingGrabBlend = false, hasCustomTrigger = false, wasOverridden = false;
    float customTrigger = 0;
    engine::Ref<ControllerOffsetHelper> offsetHelper;
    engine::Ref<engine::Body> rigid;
    engine::Ref<Transform> offsetTransform;
};

// Enables the hand's colliders only in poses that are meant to push: a fist or a pointing finger.
class HandCollision : public engine::Component {
public:
    engine::Ref<HandController> HandControl;
    engine::Ref<Grabber> HandGrabber;
    bool EnableHandCollision = true, EnableCollisionOnPoint = true, EnableCollisionOnFist = true;
    bool EnableCollisionOnAllPoses = false, EnableCollisionDuringGrab = false;
    float PointAmount = 0, GripAmount = 0;
    bool MakingFist = false;
    std::vector<engine::Ref<engine::Collider>> handColliders;
    void onStart() override;
    void onFrame() override;

private:
    bool isNearHeldItem() const;
    bool isInPatient();
    bool wasSolid = true, wasInPatient = false;
};

}
