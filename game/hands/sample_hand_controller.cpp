/*
 * Poses a hand from its controller in each frame: read the device, move the finger values of the
 * blender, then apply either the held item's pose or the idle blend. `wasHoldingObject` records
 * that the current item has been dealt with, so its pose is set once per grab and the idle state
 * is restored once after it. Scripts choose the item with SetCurrentlyHeldObject and end the grab
 * with ClearCurrentlyHeldObject.
 */
#include "game/hands/sample_hand_controller.h"

#include "engine/content/content.h"

using namespace engine;

namespace Hestan {

void SampleHandController::onStart() {
    handAnimator = object().inChildren<Animator>();
    handPoser = object().inChildren<HandPoser>();
    autoPoser = object().inChildren<AutoPoser>();
    poseBlender = object().inChildren<HandPoseBlender>();
    // A hand without a blender gets one that blends between the open and the closed pose.
    if (!poseBlender) {
        poseBlender = object().add<HandPoseBlender>();
        poseBlender->Pose1 = content().resource<HandPose>("Open");
        poseBlender->Pose2 = content().resource<HandPose>("Closed");
    }
    // DoIdlePose asks for the blend instead, which leaves the fingers alone while an item is held.
    poseBlender->UpdatePose = false;
}

void SampleHandController::DoHandControllerUpdate() {
    UpdateXRDevices();
    UpdateFingerInputs();
    if (HoldingObject()) return DoHeldItemPose();
    if (std::exchange(wasHoldingObject, false)) ResetToIdleComponents(); // the item was destroyed
    DoIdlePose();
}

// --- the controller

InputDevice* SampleHandController::GetLeftController() { return world().part<Input>().device(InputDevice::LeftHand); }
InputDevice* SampleHandController::GetRightController() { return world().part<Input>().device(InputDevice::RightHand); }
void SampleHandController::UpdateXRDevices() {
    // Looked up again in each update, so a controller that connects later is picked up.
    controller = ControllerSide == ControllerHandedness::Right ? GetRightController() : GetLeftController();
}
float SampleHandController::getFeatureUsage(const InputDevice* device, Control usage) {
    return device ? clamp01(device->value(usage)) : 0;
}
// For example, 0.1234 becomes 0.123, and 0.0004 becomes 0.
float SampleHandController::correctValue(float inputValue) { return float(roundEven(inputValue * 1000) / 1000); }

bool SampleHandController::GetThumbIsNear() const {
    return getFeatureUsage(controller, Control::PrimaryTouched) > 0 ||
           getFeatureUsage(controller, Control::SecondaryTouched) > 0 ||
           getFeatureUsage(controller, Control::ThumbstickTouched) > 0;
}

bool SampleHandController::GetIndexIsNear() const { return getFeatureUsage(controller, Control::TriggerTouched) > 0; }

void SampleHandController::UpdateFingerInputs() {
    if (!poseBlender) return;
    // The share of the remaining way covered in this frame: at speed 15 and 1/60 s it is 0.25. The
    // clamp keeps a frame longer than 1/15 s from overshooting the target.
    float amount = clamp01(world().clock.frameTime * (handPoser ? handPoser->AnimationSpeed : 15));
    poseBlender->ThumbValue = lerp(poseBlender->ThumbValue, GetThumbIsNear() ? 1.0f : 0.0f, amount);
    float index = correctValue(getFeatureUsage(controller, Control::Trigger));
    // A finger that rests on the trigger without pulling it is already slightly bent.
    if (GetIndexIsNear()) index = std::max(index, 0.1f);
    poseBlender->IndexValue = lerp(poseBlender->IndexValue, index, amount);
    // Unlike thumb and index, the grip follows the controller without easing.
    poseBlender->GripValue = correctValue(getFeatureUsage(controller, Control::Grip));
}

// --- the held item

void SampleHandController::SetCurrentlyHeldObject(SceneObject* obj) {
    HeldObject = obj ? obj->get<PoseableObject>() : nullptr;
}

void SampleHandController::ClearCurrentlyHeldObject() {
    if (HeldObject) {
        HeldObject = nullptr;
        ResetToIdleComponents();
    }
    wasHoldingObject = false;
}

// Hands the fingers back to the poser and blender: the auto poser and the animator are switched
// off, and the pose of the last item is forgotten.
void SampleHandController::ResetToIdleComponents() {
    if (handPoser) {
        handPoser->setEnabled(true);
        handPoser->CurrentPose = nullptr;
    }
    if (autoPoser) autoPoser->setEnabled(false);
    if (handAnimator) handAnimator->setEnabled(false);
}

void SampleHandController::DoIdlePose() {
    if (poseBlender) poseBlender->DoIdleBlendPose();
}
void SampleHandController::DisableContinousAutoPose() {
    if (autoPoser) autoPoser->UpdateContinuously = false;
}

void SampleHandController::DoHeldItemPose() { // only once after each grab
    if (std::exchange(wasHoldingObject, true)) return;
    bool automatic =
        HeldObject->poseType == PoseType::AutoPoseOnce || HeldObject->poseType == PoseType::AutoPoseContinuous;
    // The other pose types leave the hand as it is, and so does an automatic type on a hand
    // without an auto poser. The grab still counts as handled, so this isn't tried again in the
    // next frame.
    if (HeldObject->poseType != PoseType::HandPose && !(automatic && autoPoser)) return;
    if (handAnimator) handAnimator->setEnabled(false);
    if (autoPoser) autoPoser->setEnabled(automatic);
    if (handPoser) {
        handPoser->CurrentPose = automatic ? nullptr : HeldObject->EquipHandPose;
        handPoser->OnPoseChanged(); // the poser ignores a pose with the previous one's name
    }
    if (!automatic) return;
    autoPoser->UpdateContinuously = true;
    // A call left from an earlier grab would end this one too soon: with 0.15 s, an item grabbed
    // 0.1 s after the previous one would get 0.05 s of posing.
    cancelCalls("DisableContinousAutoPose");
    callAfter(
        HeldObject->AutoPoseDuration, [this] { DisableContinousAutoPose(); }, "DisableContinousAutoPose");
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::PoseType, HandPose, AutoPoseOnce, AutoPoseContinuous, Animator, Other, None);
DESCRIBE(Hestan::PoseableObject, Component) { FIELDS(poseType, EquipHandPose, AutoPoseDuration, HandPoseID); }
DESCRIBE(Hestan::SampleHandController, Component) {
    FIELDS(ControllerSide, HeldObject);
    METHODS(SetCurrentlyHeldObject, ClearCurrentlyHeldObject);
}
