/*
 * Moves the bones of a hand to a recorded pose and reads poses back from them. Each frame a change
 * of pose opens a limited time window, in which the bones approach the pose by a fraction of the
 * remaining way. The hand, finger and bone methods pass that fraction down to one place that
 * writes the bone; a fraction of 1 means at once. Recorded bone names decide whether a joint is
 * mirrored.
 */
#include "game/hands/hand_poser.h"

#include "engine/content/content.h"
#include "game/hands/pose_tools.h"

#include <algorithm>

using namespace engine;

namespace Hestan {

// True for the names of the same bone on different hands: "Bip001 L Finger1" and "Bip001 R Finger1".
static bool isOtherSide(const std::string& a, const std::string& b) {
    // Also keeps the calls below within `b`, which they read as far as `a` reaches.
    if (a.size() != b.size()) return false;
    auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin());
    // Equal names have no mismatch and give false, so a pose recorded from the same hand is not
    // mirrored.
    if (x == a.end() || !((*x == 'L' && *y == 'R') || (*x == 'R' && *y == 'L'))) return false;
    // The side letter must be the only difference: "L Finger1" and "R Finger2" are not a pair.
    return std::equal(x + 1, a.end(), y + 1);
}

// Mirroring negates z of the position, and x and y of the rotation. A pure bend about z keeps its
// value, so fingers close the same way on both hands.
Pose poseFor(const SceneObject& bone, const FingerJoint& joint) {
    const Vector3& p = joint.LocalPosition;
    const Quaternion& q = joint.LocalRotation;
    if (!isOtherSide(joint.TransformName, bone.name())) return {p, q};
    // On both sides fingers run along -x and bend about z, so the two skeletons are mirrored in z.
    return {{p.x, p.y, -p.z}, Quaternion(q.w, -q.x, -q.y, q.z)};
}

void HandPoser::OnPoseChanged() {
    editorAnimationTime = 0;
    doSingleAnimation = true;
}
void HandPoser::onFrame() {
    // Comes first so that a new pose starts to move in the same frame.
    CheckForPoseChange();
    if (ContinuousUpdate || doSingleAnimation) DoPoseUpdate();
}

void HandPoser::CheckForPoseChange() {
    // Poses are compared by name, and clearing `CurrentPose` does not count as a change. Until a
    // first pose has been stored, each frame gets past this line and restarts the window.
    if (previousPose && (!CurrentPose || CurrentPose->name == previousPose->name)) return;
    OnPoseChanged();
    previousPose = CurrentPose;
}

void HandPoser::DoPoseUpdate() {
    if (CurrentPose) {
        UpdateHandPose(CurrentPose->Joints, true);
        AfterDoPsseUpdate.raise(this);
    }
    // Under `ContinuousUpdate` the bones keep moving after the window has closed, and there is no
    // time left to count.
    if (!doSingleAnimation) return;
    editorAnimationTime += world().clock.frameTime;
    if (editorAnimationTime < maxEditorAnimationTime) return;
    editorAnimationTime = 0;
    doSingleAnimation = false;
}

// --- bones

void HandPoser::UpdateHandPose(HandPose* pose, bool lerp) {
    if (pose) UpdateHandPose(pose->Joints, lerp);
}

void HandPoser::UpdateHandPose(const HandPoseDefinition& pose, bool lerp) {
    if (!pose.WristJoint.isNone())
        UpdateJoint(pose.WristJoint, WristJoint, lerp, UpdateWristPosition, UpdateJointRotations);
    UpdateJoints(pose.ThumbJoints, ThumbJoints, lerp);
    UpdateJoints(pose.IndexJoints, IndexJoints, lerp);
    UpdateJoints(pose.MiddleJoints, MiddleJoints, lerp);
    UpdateJoints(pose.RingJoints, RingJoints, lerp);
    UpdateJoints(pose.PinkyJoints, PinkyJoints, lerp);
    UpdateJoints(pose.OtherJoints, OtherJoints, lerp);
}

void HandPoser::UpdateJoints(const Joints& joints, const Bones& bones, bool doLerp) {
    // At speed 15 and 1/60 s per frame the fraction is 0.25, so about a third of the way is left
    // after four frames (0.75^4 = 0.32). The result is a float, which selects the overload below.
    UpdateJoints(joints, bones, doLerp ? world().clock.frameTime * AnimationSpeed : 1);
}

void HandPoser::UpdateJoints(const Joints& joints, const Bones& bones, float amount) {
    if (IsUseHandPose) return;
    // Equal counts pair by index, so differing names, as on the other hand, do not matter.
    // Otherwise names are compared at the same index without a search: for joints A, B, C and
    // bones A, C, only A moves.
    bool byIndex = joints.size() == bones.size(); // otherwise only joints with the bone's name
    for (size_t i = 0; i < std::min(joints.size(), bones.size()); ++i)
        if (bones[i] && (byIndex || joints[i].TransformName == bones[i]->name()))
            UpdateJoint(joints[i], bones[i], amount, UpdateJointPositions, UpdateJointRotations);
}

void HandPoser::UpdateJoint(const FingerJoint& joint, SceneObject* bone, bool doLerp, bool updatePosition,
                            bool updateRotation) {
    UpdateJoint(joint, bone, doLerp ? world().clock.frameTime * AnimationSpeed : 1, updatePosition, updateRotation);
}

// The last argument is ignored; the field `UpdateJointRotations` decides. The check of
// `IsUseHandPose` is repeated here because the wrist does not pass through `UpdateJoints`.
void HandPoser::UpdateJoint(const FingerJoint& joint, SceneObject* bone, float amount, bool updatePosition, bool) {
    if (IsUseHandPose || !bone) return;
    // With the default fields the wrist's position follows at a fraction of 0.25, but stays as it
    // is at exactly 1.
    bool moves = amount == 1 ? UpdateJointPositions : updatePosition;
    if (!moves && !UpdateJointRotations) return;
    // The wrist is never mirrored: its parent is the model itself, which has the same axes for both hands.
    Pose to = bone == WristJoint ? Pose{joint.LocalPosition, joint.LocalRotation} : poseFor(*bone, joint);
    // Position and rotation are written together, so the part that is not updated gets its current
    // value.
    bone->setLocalPose(moves ? lerp(bone->localPosition(), to.position, amount) : bone->localPosition(),
                       UpdateJointRotations ? lerp(bone->localRotation(), to.rotation, amount) : bone->localRotation());
}

FingerJoint HandPoser::GetJointFromTransform(SceneObject* bone) {
    return bone ? FingerJoint{bone->name(), bone->localPosition(), bone->localRotation()} : FingerJoint{};
}

HandPoser::Joints HandPoser::GetJointsFromTransforms(const Bones& bones) {
    Joints joints;
    // Empty entries are dropped, so the result can be shorter than `bones`; `UpdateJoints` then
    // matches the same bones by name.
    for (auto& bone : bones)
        if (bone) joints.push_back(GetJointFromTransform(bone));
    return joints;
}

HandPoseDefinition HandPoser::GetHandPoseDefinition() {
    return {GetWristJoint(), GetThumbJoints(), GetIndexJoints(), GetMiddleJoints(),
            GetRingJoints(), GetPinkyJoints(), GetOtherJoints()};
}

int HandPoser::GetTotalJointsCount() const {
    size_t count = bool(WristJoint);
    // Counts empty entries too, unlike `GetJointsFromTransforms`.
    for (auto* bones : {&ThumbJoints, &IndexJoints, &MiddleJoints, &RingJoints, &PinkyJoints, &OtherJoints})
        count += bones->size();
    return int(count);
}

// Without a tip the result is the zero vector; without a bone before it, the tip itself. With the
// tip at x = 0.10, the previous bone at 0.07 and a radius of 0.01, the result is 0.09.
Vector3 HandPoser::GetFingerTipPositionWithOffset(const Bones& bones, float tipRadius) {
    SceneObject* tip = GetTip(bones);
    if (!tip) return Vector3(0);
    SceneObject* previous = bones.size() > 1 ? bones[bones.size() - 2].get() : nullptr;
    return previous ? tip->position() + normalized(previous->position() - tip->position()) * tipRadius
                    : tip->position();
}

// --- recording

void HandPoser::CreateUniquePose(const std::string& poseName) {
    std::string baseName = poseName.empty() ? "Pose" : poseName, name = baseName;
    // Takes the first free name: "Pose", then "Pose 0", "Pose 1" and so on.
    for (int k = 0; content().has(ResourcePath + name + ".asset"); ++k) name = format("{0} {1}", baseName, k);
    SavePoseAsAsset(name);
}

// Writes no asset, so `CreateUniquePose` ends in this message unless a subclass overrides the
// method.
void HandPoser::SavePoseAsAsset(const std::string&) {
    logInfo("Pose assets can be saved only from the authoring editor. Use another format, such as JSON.");
}
void HandPoser::ResetEditorHandles() { destroyEditorHandles(object()); }

}

using namespace Hestan;
DESCRIBE(Hestan::HandPoser, Component) {
    FIELDS(ShowGizmos, TrackingDevice, ResourcePath, PoseName, CurrentPose, AnimationSpeed, UpdateJointRotations,
           UpdateJointPositions, UpdateWristPosition, IsUseHandPose, WristJoint, ThumbJoints, IndexJoints, MiddleJoints,
           RingJoints, PinkyJoints, OtherJoints);
    EVENTS(AfterDoPsseUpdate);
    FIELDS(ContinuousUpdate, maxEditorAnimationTime);
    METHODS(OnPoseChanged);
}
