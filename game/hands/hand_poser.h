#pragma once

#include "engine/core/event.h"
#include "game/controls/controller_bindings.h"
#include "game/grab/hand_pose.h"

namespace Hestan {

// Assigns the bones of a hand model to fingers, and moves them to poses.
class HandPoser : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Bones = std::vector<engine::Ref<Transform>>; // from the root of a finger to its tip
    using Joints = std::vector<FingerJoint>;

    bool ShowGizmos = true;
    TrackableDevice TrackingDevice = TrackableDevice::RightController;
    std::string ResourcePath = "content/poses/", PoseName = "Default";
    engine::Keep<HandPose> CurrentPose; // the pose that the hand moves to
    float AnimationSpeed = 15;          // rate of approach to a pose, per second
    bool UpdateJointRotations = true, UpdateJointPositions = false;
    bool UpdateWristPosition = true; // for gradual movement; otherwise `UpdateJointPositions` applies to the wrist too
    bool IsUseHandPose = false;      // true: no bone is moved
    engine::Ref<Transform> WristJoint;
    Bones ThumbJoints, IndexJoints, MiddleJoints, RingJoints, PinkyJoints, OtherJoints;
    engine::Event<HandPoser*> AfterDoPsseUpdate; // raised after each update of the bones
    bool ContinuousUpdate = false; // false: the movement stops `maxEditorAnimationTime` after each change of pose

    HandPoseDefinition HandPoseJoints() { return GetHandPoseDefinition(); }
    void OnPoseChanged();

    // Moves the hand to the pose: at once, or with `lerp` by one frame's step.
    virtual void UpdateHandPose(HandPose* pose, bool lerp);
    virtual void UpdateHandPose(const HandPoseDefinition& pose, bool lerp);
    virtual void UpdateJoint(const FingerJoint& joint, Transform* bone, bool doLerp, bool updatePosition,
                             bool updateRotation);
    virtual void UpdateJoint(const FingerJoint& joint, Transform* bone, float lerpAmount, bool updatePosition,
                             bool updateRotation);
    virtual void UpdateJoints(const Joints& joints, const Bones& bones, bool doLerp);
    virtual void UpdateJoints(const Joints& joints, const Bones& bones, float lerpAmount);

    virtual HandPoseDefinition GetHandPoseDefinition(); // the current pose of the bones
    virtual Joints GetJointsFromTransforms(const Bones& bones);
    virtual FingerJoint GetJointFromTransform(Transform* bone);
    FingerJoint GetWristJoint() { return GetJointFromTransform(WristJoint); }
    Joints GetThumbJoints() { return GetJointsFromTransforms(ThumbJoints); }
    Joints GetIndexJoints() { return GetJointsFromTransforms(IndexJoints); }
    Joints GetMiddleJoints() { return GetJointsFromTransforms(MiddleJoints); }
    Joints GetRingJoints() { return GetJointsFromTransforms(RingJoints); }
    Joints GetPinkyJoints() { return GetJointsFromTransforms(PinkyJoints); }
    Joints GetOtherJoints() { return GetJointsFromTransforms(OtherJoints); }

    int GetTotalJointsCount() const;
    static Transform* GetTip(const Bones& bones) { return bones.empty() ? nullptr : bones.back().get(); }
    Transform* GetThumbTip() const { return GetTip(ThumbJoints); }
    Transform* GetIndexTip() const { return GetTip(IndexJoints); }
    Transform* GetMiddleTip() const { return GetTip(MiddleJoints); }
    Transform* GetRingTip() const { return GetTip(RingJoints); }
    Transform* GetPinkyTip() const { return GetTip(PinkyJoints); }
    // The fingertip's position, moved back by `tipRadius`: the centre of a sphere that ends where the finger ends.
    static engine::Vector3 GetFingerTipPositionWithOffset(const Bones& bones, float tipRadius);

    virtual void CreateUniquePose(const std::string& poseName);
    virtual void SavePoseAsAsset(const std::string& poseName);
    virtual HandPose* GetHandPoseAsset() { return nullptr; }
    virtual void DoPoseUpdate();
    virtual void ResetEditorHandles();

    void CheckForPoseChange();
    void onFrame() override;

private:
    DESCRIBED;
    engine::Keep<HandPose> previousPose;
    bool doSingleAnimation = true;
    float editorAnimationTime = 0, maxEditorAnimationTime = 2; // seconds
};

// Returns the bone's local pose for a recorded joint; mirrored if the joint was recorded from the other hand.
engine::Pose poseFor(const engine::SceneObject& bone, const FingerJoint& joint);

}
