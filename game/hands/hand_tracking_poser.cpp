/*
 * Turns a hand model's bones to match a tracked hand and switches the pose blender off while
 * tracking lasts. At creation the component enters itself as the left or right hand of the
 * visualizer above it, if there is one. Rotations then arrive joint by joint, relative to the
 * parent bone, or, with `enableDebug` set, are copied in world space from the tracked skeleton in
 * onFrame. Both ways pass through the same change of axes.
 */
#include "game/hands/hand_tracking_poser.h"

#include "game/controls/hand_visualizer.h"

#include <algorithm>

using namespace engine;

namespace Hestan {

void HandTrackingPoser::onCreate() {
    // References that were set beforehand are kept.
    if (!handPoser) handPoser = object().get<HandPoser>();
    if (!handPoseBlender) handPoseBlender = object().get<HandPoseBlender>();
    auto* visualizer = object().inParents<HandVisualizer>();
    // `HMD`, the default of the field, names no side, so such a hand isn't registered.
    if (!visualizer || trackableDevice == TrackableDevice::HMD) return;
    (trackableDevice == TrackableDevice::LeftController ? visualizer->leftHand : visualizer->rightHand) = this;
}

void HandTrackingPoser::onHandTrackingChange(bool isTracking) {
    if (handPoseBlender) handPoseBlender->setEnabled(!isTracking);
}

// Converts a tracked rotation to the model: tracked bones point along z with the back of the hand at y, the model's
// along -x with the back at -y.
static Quaternion toModelAxes(const Quaternion& tracked) {
    // Read from right to left: the inverse takes the model's -x to z and its -y to y, and
    // `tracked` then turns these to where the tracked bone points.
    return tracked * lookRotation(forward, up) * inverse(lookRotation(-right, -up));
}
// The position in `jointPose` is ignored, so the model keeps its own bone lengths.
void HandTrackingPoser::UpdateJoint(SceneObject* bone, const Pose& jointPose) {
    if (bone) bone->setLocalRotation(toModelAxes(jointPose.rotation));
}
void HandTrackingPoser::DebugUpdateJoint(SceneObject* bone, const Quaternion& rotation) {
    if (bone) bone->setRotation(toModelAxes(rotation));
}

void HandTrackingPoser::onFrame() {
    if (!enableDebug) return;
    onHandTrackingChange(true);
    if (!handPoser) return;
    std::pair<HandPoser::Bones&, HandPoser::Bones&> fingers[] = {{thumbJoints, handPoser->ThumbJoints},
                                                                 {indexJoints, handPoser->IndexJoints},
                                                                 {middleJoints, handPoser->MiddleJoints},
                                                                 {ringJoints, handPoser->RingJoints},
                                                                 {pinkyJoints, handPoser->PinkyJoints}};
    // The shorter list sets the limit, so a skeleton with more or fewer joints than the model is
    // fine.
    for (auto& [tracked, bones] : fingers)
        for (size_t i = 0; i < std::min(tracked.size(), bones.size()); ++i)
            if (tracked[i]) DebugUpdateJoint(bones[i], tracked[i]->rotation());
}

Quaternion HandTrackingPoser::RemapRotation(const Quaternion& rotation) const {
    Vector3 angles = eulerAngles(rotation);
    return euler(RemapAxis(angles, xMapping), RemapAxis(angles, yMapping), RemapAxis(angles, zMapping));
}
// Values 0 to 2 pick a component and 3 to 5 the same component negated: for angles (10, 20, 30),
// InverseY is 4 and gives -20. A value outside the enum gives 0.
float HandTrackingPoser::RemapAxis(const Vector3& axis, AxisMapping mapping) {
    int index = int(mapping);
    return index < 0 || index > 5 ? 0 : index < 3 ? axis[index] : -axis[index - 3];
}
void HandTrackingPoser::CalculateLocalTransformPose(const Pose& parentPose, const Pose& jointPose,
                                                    Pose& jointLocalPose) {
    // Solves parent * local = joint: with an unrotated parent at x = 1 and a joint at x = 3, the
    // local x is 2.
    jointLocalPose = parentPose.inverse() * jointPose;
}

// Rebuilds the list in a fixed order: root, palm, then the chains from thumb to little finger. A
// null root leaves it empty, and a missing finger is left out without a gap.
void HandTrackingPoser::UpdateJoints(SceneObject* root) {
    visualHandJoints.clear();
    if (!root) return;
    static constexpr std::string_view parts[] = {"Thumb", "Index", "Middle", "Ring", "Little", "Palm"};
    SceneObject* roots[6] = {};
    for (SceneObject* child : root->children())
        for (int part = 0; part < 6; ++part)
            if (child->name().find(parts[part]) != std::string::npos) {
                // If two children match the same part, the later one wins.
                roots[part] = child;
                break;
            }
    visualHandJoints.push_back(root);
    if (roots[5]) visualHandJoints.push_back(roots[5]);
    // Follows the first child down to the tip, so side branches of a finger are not listed.
    for (int finger = 0; finger < 5; ++finger)
        for (SceneObject* joint = roots[finger]; joint; joint = joint->childAt(0)) visualHandJoints.push_back(joint);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::HandTrackingPoser::AxisMapping, NormalX, NormalY, NormalZ, InverseX, InverseY, InverseZ);
DESCRIBE(Hestan::HandTrackingPoser, Component) {
    FIELDS(handPoser, handPoseBlender, trackableDevice, xMapping, yMapping, zMapping, enableDebug, thumbJoints,
           indexJoints, middleJoints, ringJoints, pinkyJoints);
    METHODS(updateHandTracking);
}
