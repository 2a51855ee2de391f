/*
 * Blends the fingers between two poses in one pass: the whole hand is first put into `Pose1`, then
 * each finger is moved from there towards `Pose2` by its value. The finger methods start from the
 * bones as they stand, so the blend depends on that first step. The empty hand repeats the pass
 * each frame; a tool's blend runs only when it is called.
 */
#include "game/hands/hand_pose_blender.h"

#include <algorithm>

using namespace engine;

namespace Hestan {

HandPoser* FingerBlender::findPoser() {
    if (!handPoser) handPoser = object().get<HandPoser>();
    return handPoser;
}
void FingerBlender::UpdateThumb(float amount) {
    if (Pose2 && findPoser()) handPoser->UpdateJoints(Pose2->Joints.ThumbJoints, handPoser->ThumbJoints, amount);
}
void FingerBlender::UpdateIndex(float amount) {
    if (Pose2 && findPoser()) handPoser->UpdateJoints(Pose2->Joints.IndexJoints, handPoser->IndexJoints, amount);
}
void FingerBlender::UpdateMiddle(float amount) {
    if (Pose2 && findPoser()) handPoser->UpdateJoints(Pose2->Joints.MiddleJoints, handPoser->MiddleJoints, amount);
}
void FingerBlender::UpdateRing(float amount) {
    if (Pose2 && findPoser()) handPoser->UpdateJoints(Pose2->Joints.RingJoints, handPoser->RingJoints, amount);
}
void FingerBlender::UpdatePinky(float amount) {
    if (Pose2 && findPoser()) handPoser->UpdateJoints(Pose2->Joints.PinkyJoints, handPoser->PinkyJoints, amount);
}

// Overwrites the three finger values, so values set singly before are lost. `lastGripValue` tells
// `DoIdleBlendPose` that this grip has been applied.
void FingerBlender::UpdateGrip(float amount) {
    MiddleValue = RingValue = PinkyValue = amount;
    UpdateMiddle(amount);
    UpdateRing(amount);
    UpdatePinky(amount);
    lastGripValue = amount;
}

// --- the empty hand

void HandPoseBlender::onFrame() {
    if (!UpdatePose) return;
    UpdatePoseFromInputs();
    // `UpdateHandPose` raises no event itself, so listeners are told here, even if `Pose1` is not
    // set.
    if (findPoser()) handPoser->AfterDoPsseUpdate.raise(handPoser);
}

void HandPoseBlender::DoIdleBlendPose() {
    if (!Pose1 || !findPoser()) return;
    // Without this reset, a finger at value 0.5 would cover half of the remaining way in each
    // frame (0.5, 0.75, 0.875) and drift to `Pose2`.
    handPoser->UpdateHandPose(Pose1, false);
    UpdateThumb(ThumbValue);
    UpdateIndex(IndexValue);
    // The grip wins only in the call where it has changed; later calls use the single values,
    // which may have been set since.
    if (GripValue != lastGripValue) return UpdateGrip(GripValue);
    UpdateMiddle(MiddleValue);
    UpdateRing(RingValue);
    UpdatePinky(PinkyValue);
}

bool HandPoseBlender::FistBump() const {
    return std::min({ThumbValue, IndexValue, MiddleValue, RingValue, PinkyValue}) > 0.9f;
}
bool HandPoseBlender::Clap(SceneObject* target) const {
    return std::max({ThumbValue, IndexValue, MiddleValue, RingValue, PinkyValue}) < 0.1f && IsFacingTarget(target);
}
bool HandPoseBlender::IsFacingTarget(SceneObject* target) const {
    // The cosine of 60 degrees is 0.5, so the target must lie within 60 degrees of the forward
    // axis.
    return target && dot(object().forward(), normalized(target->position() - object().position())) > 0.5f;
}

// --- a tool

void GrabHandPoseBlender::DoIdleBlendPose() {
    if (!Pose1 || !findPoser()) return;
    handPoser->UpdateHandPose(Pose1, false);
    UpdateThumb(IndexValue);
    UpdateIndex(IndexValue);
    UpdateMiddle(IndexValue);
    UpdateRing(IndexValue);
    UpdatePinky(IndexValue);
}

void GrabHandPoseBlender::ResetBlending() {
    ThumbValue = IndexValue = MiddleValue = RingValue = PinkyValue = GripValue = 0;
    // This class has no per-frame update, so the zeros reach the bones only through this call,
    // which leaves the hand in `Pose1`.
    UpdatePoseFromInputs();
}

}

using namespace Hestan;
DESCRIBE(Hestan::FingerBlender, Component) {
    FIELDS(Pose1, Pose2, ThumbValue, IndexValue, MiddleValue, RingValue, PinkyValue, GripValue, IsUseHandPose);
    // Aliases for older scripts.
    field<&Self::ThumbValue>("ThumbValue_").isStored = false;
    field<&Self::IndexValue>("IndexValue_").isStored = false;
    field<&Self::MiddleValue>("MiddleValue_").isStored = false;
    field<&Self::RingValue>("RingValue_").isStored = false;
    field<&Self::PinkyValue>("PinkyValue_").isStored = false;
    field<&Self::GripValue>("GripValue_").isStored = false;
    METHODS(UpdatePoseFromInputs, DoIdleBlendPose, UpdateThumb, UpdateIndex, UpdateMiddle, UpdateRing, UpdatePinky,
            UpdateGrip);
}
DESCRIBE(Hestan::HandPoseBlender, Hestan::FingerBlender) {
    FIELDS(UpdatePose);
    METHODS(FistBump, Clap, IsFacingTarget);
}
DESCRIBE(Hestan::GrabHandPoseBlender, Hestan::FingerBlender) { method<&Self::ResetBlending>("ResetBlending"); }
