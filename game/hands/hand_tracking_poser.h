#pragma once

#include "game/hands/hand_pose_blender.h"

namespace Hestan {

// Connects a hand model to optical hand tracking. While the hand is tracked, the pose blender is disabled.
class HandTrackingPoser : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class AxisMapping { NormalX, NormalY, NormalZ, InverseX, InverseY, InverseZ };
    struct AxisChoice {
        std::string label;
        AxisMapping mapping;
    };

    engine::Ref<HandPoser> handPoser;
    engine::Ref<HandPoseBlender> handPoseBlender;
    TrackableDevice trackableDevice = TrackableDevice::HMD; // LeftController or RightController: the side of this hand
    AxisMapping xMapping = AxisMapping::NormalX, yMapping = AxisMapping::NormalY, zMapping = AxisMapping::NormalZ;
    bool enableDebug = false; // true: copies the tracked fingers each frame
    HandPoser::Bones thumbJoints, indexJoints, middleJoints, ringJoints, pinkyJoints; // bones of the tracked skeleton
    HandPoser::Bones visualHandJoints;
    std::vector<AxisChoice> AxisMappingChoices{{"X", AxisMapping::NormalX},   {"Y", AxisMapping::NormalY},
                                               {"Z", AxisMapping::NormalZ},   {"-X", AxisMapping::InverseX},
                                               {"-Y", AxisMapping::InverseY}, {"-Z", AxisMapping::InverseZ}};

    void updateHandTracking(bool isTracking) { onHandTrackingChange(isTracking); }
    void onHandTrackingChange(bool isTracking);
    void UpdateJoint(Transform* bone, const engine::Pose& jointPose);
    void DebugUpdateJoint(Transform* bone, const engine::Quaternion& rotation);
    engine::Quaternion RemapRotation(const engine::Quaternion& rotation) const;
    static float RemapAxis(const engine::Vector3& axis, AxisMapping mapping);
    static void CalculateLocalTransformPose(const engine::Pose& parentPose, const engine::Pose& jointPose,
                                            engine::Pose& jointLocalPose);
    void UpdateJoints(Transform* root);

    void onCreate() override;
    void onFrame() override;
};

}
