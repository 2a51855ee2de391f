/*
 * Decides on each frame what shapes a virtual hand, and when the hand's colliders are solid.
 * Update first looks for a grab or a drop, then reads the controller inputs, then applies the
 * override pose, the idle pose or the held item's pose; items with a second pose are blended
 * inside the grab check instead. The animator, the fixed poser, the auto poser and the blenders
 * compete for the same hand, so the Enable and Disable methods pass control between them.
 * PreviousHeldObject records the item already handled. HandCollision reads the resulting grip and
 * point amounts to tell a fist from a pointing finger.
 */
#include "game/hands/hand_controller.h"

#include "engine/content/content.h"
#include "engine/physics/selective_queries.h"
#include "game/base/layers.h"
#include "game/grab/grabbable.h"

using namespace engine;

namespace Hestan {

// False when the component has to be looked up again.
template <class T> static bool isUsable(const Ref<T>& component) { return component && component->isActive(); }

void HandController::onStart() {
    rigid = object().get<Body>();
    offsetHelper = object().get<ControllerOffsetHelper>();
    // The helper starts as a child of the hand but moves to HandAnchor when there is one. The hand
    // is parented before its local pose is set, so the offset is relative to the anchor.
    offsetTransform = world().create("OffsetHelper", &object());
    if (HandAnchor) {
        object().setParent(HandAnchor);
        offsetTransform->setParent(HandAnchor);
        if (ResetHandAnchorPosition) object().setLocalPose(offsetPosition(), euler(offsetRotation()));
    }
    if (!grabber) grabber = object().inChildren<Grabber>();
    if (grabber) {
        // These events react at the moment of a grab or release; CheckForGrabChange also polls the
        // held item on each Update.
        grabber->onAfterGrabEvent.add(*this, &HandController::OnGrabberGrabbed);
        grabber->onReleaseEvent.add(*this, &HandController::OnGrabberReleased);
    }
    if (!grabPoseBlender) grabPoseBlender = object().inChildren<GrabHandPoseBlender>();
    SetHandAnimator();
}

void HandController::Update() {
    // The flag is cleared even when the hand is empty. With an item held, forgetting
    // PreviousHeldObject makes CheckForGrabChange treat the item as newly grabbed and run
    // OnGrabChange again.
    if (!HandPoseOverride && std::exchange(wasOverridden, false) && held())
        PreviousHeldObject = nullptr; // restarts the item's own pose
    CheckForGrabChange();
    UpdateFromInputs();
    if (HandPoseOverride) UpdateHandPoser();
    else if (!HoldingObject()) UpdateIdleState();
    else if (!isUsingGrabBlend) UpdateHeldObjectState();
}

void HandController::UpdateFromInputs() {
    if (!isUsable(grabber)) {
        grabber = object().inChildren<Grabber>();
        GripAmount = PointAmount = ThumbAmount = 0;
        return;
    }
    InputBridge& input = InputBridge::Instance();
    // A grabber without a side leaves the raw inputs at their last values, and the amounts below
    // are still computed from them.
    if (grabber->HandSide != ControllerHand::None) {
        isIndexNear = isRight() ? input.RightTriggerNear : input.LeftTriggerNear;
        isThumbNear = isRight() ? input.RightThumbNear : input.LeftThumbNear;
        triggerInput = isRight() ? input.RightTrigger : input.LeftTrigger;
        gripInput = isRight() ? input.RightGrip : input.LeftGrip;
    }
    GripAmount = gripInput;
    ThumbAmount = isThumbNear ? 0 : 1;
    // A finger resting on the trigger points only partly: a trigger of 0.4 gives 0.6 * 0.5 = 0.3,
    // or 0.15 on SteamVR. Only a lifted finger reaches 1, which HandCollision relies on to
    // recognise pointing.
    PointAmount = (1 - triggerInput) * (input.InputSource == XRInputSource::SteamVR ? 0.25f : 0.5f);
    // With touch sensing, the finger counts as lifted when it is away from the trigger and the
    // trigger is not fully pressed. Without it, an untouched trigger value of 0 is the only sign.
    bool isLifted = input.SupportsIndexTouch ? !isIndexNear && PointAmount != 0 : triggerInput == 0;
    if (isLifted) PointAmount = 1;
}

// --- grabbing and releasing

void HandController::CheckForGrabChange() {
    if (!grabber) return;
    if (grabber->RemoteGrabbingItem()) DisablePoseBlender();
    Grabbable* item = held();
    if (!item && PreviousHeldObject.identityOrNull()) return OnGrabDrop(); // also when the item was destroyed
    if (item && PreviousHeldObject != &item->object()) return OnGrabChange(&item->object());
    if (HandPoseOverride) isUsingGrabBlend = false; // blending restarts after the override
    else if (CheckGrabPoseBlending()) UpdateGrabBlending(hasCustomTrigger ? customTrigger : triggerOfHand());
}

void HandController::OnGrabChange(SceneObject* newlyHeldObject) {
    if (Grabbable* item = held(); item && !HandPoseOverride) {
        switch (item->handPoseType) {
        case HandPoseType::AnimatorID: EnableHandAnimator(); break;
        case HandPoseType::HandPose:
            if (!item->SelectedHandPose) break;
            EnableHandPoser();
            DisablePoseBlender();
            if (!handPoser) break;
            handPoser->CurrentPose = item->SelectedHandPose;
            handPoser->OnPoseChanged(); // the poser ignores a pose with the previous one's name
            break;
        case HandPoseType::AutoPoseOnce: EnableAutoPoser(false); break;
        case HandPoseType::AutoPoseContinuous: EnableAutoPoser(true); break;
        case HandPoseType::None: break;
        }
    }
    // Recorded even when an override is active or the item has no usable pose, so the switch above
    // runs once per item and not on every frame.
    PreviousHeldObject = newlyHeldObject;
}

void HandController::OnGrabDrop() {
    // A trigger state left over from the last item would make UpdateCurrentHandPose withhold the
    // next item's own pose.
    triggerdown = false;
    if (std::exchange(isUsingGrabBlend, false) && grabPoseBlender) grabPoseBlender->ResetBlending();
    switch (IdlePoseType) {
    case HandPoserType::HandPoser:
        // The pose blender is not stopped here, unlike in the Animator case, because
        // UpdateHandPoserIdleState uses it to shape the empty hand.
        DisableAutoPoser();
        if (handPoser) handPoser->CurrentPose = nullptr;
        break;
    case HandPoserType::Animator:
        DisablePoseBlender();
        EnableHandAnimator();
        DisableAutoPoser();
        break;
    case HandPoserType::AutoPoser: EnableAutoPoser(true); break;
    case HandPoserType::None: break;
    }
    // Clearing this keeps CheckForGrabChange from running the drop a second time after the release
    // event has already done so.
    PreviousHeldObject = nullptr;
}

void HandController::OnGrabberGrabbed(Grabbable* item) {
    if (!item) return;
    if (!item->SelectedHandPose) {
        if (item->handPoseType != HandPoseType::HandPose) return;
        // The default is written to the item itself, so OnGrabChange and UpdateHandPoser find a
        // selected pose there too.
        item->SelectedHandPose = GetDefaultClosedPose();
    }
    UpdateCurrentHandPose();
}

void HandController::OnGrabberReleased(Grabbable*) { OnGrabDrop(); }

// Auto-posed items need no work here, because EnableAutoPoser has already set the poser to run
// once or continuously when the item was grabbed.
void HandController::UpdateHeldObjectState() {
    if (IsAnimatorGrabbable()) UpdateAnimimationStates();
    else if (IsHandPoserGrabbable()) UpdateHandPoser();
}

void HandController::UpdateIdleState() {
    switch (IdlePoseType) {
    case HandPoserType::HandPoser: return UpdateHandPoserIdleState();
    case HandPoserType::Animator: return UpdateAnimimationStates();
    case HandPoserType::AutoPoser: return EnableAutoPoser(true);
    case HandPoserType::None: return;
    }
}

bool HandController::IsAnimatorGrabbable() const {
    return HandAnimator && held() && held()->handPoseType == HandPoseType::AnimatorID;
}
bool HandController::IsHandPoserGrabbable() const {
    return handPoser && held() && held()->handPoseType == HandPoseType::HandPose;
}

bool HandController::IsAutoPoserGrabbable() const {
    return autoPoser && held() &&
           (held()->handPoseType == HandPoseType::AutoPoseOnce ||
            held()->handPoseType == HandPoseType::AutoPoseContinuous);
}

// --- pose override

void HandController::SetHandPoseOverride(HandPose* handPose) {
    HandPoseOverride = handPose;
    if (handPose) return UpdateHandPoser();
    if (HoldingObject()) return; // the next frame restores the item's pose
    OnGrabDrop();
    UpdateIdleState();
}

// --- tools with a second grip

float HandController::triggerOfHand() const {
    InputBridge& input = InputBridge::Instance();
    return isRight() ? input.RightTrigger : input.LeftTrigger;
}
HandPose* HandController::secondPoseOf(const Grabbable& item) const {
    return isRight() ? item.SecondRightHandPose : item.SecondLeftHandPose;
}
// Replaces the hand's trigger as the blend input for as long as hasCustomTrigger is set, so a tool
// can drive the pose by its own value.
void HandController::SetGrabBlending(float triggerValue) {
    customTrigger = triggerValue;
    hasCustomTrigger = true;
}
bool HandController::CheckGrabPoseBlending() const { return held() && held()->HaveSecondHandPose; }

void HandController::UpdateGrabBlending(float value) {
    if (!isUsingGrabBlend) InitializeGrabBlending();
    if (!grabPoseBlender) return;
    // Moves a share of the remaining distance on each call. With a share of 0.25 and a target of
    // 1, the value goes from 0 to 0.25 and then to 0.4375.
    grabPoseBlender->IndexValue = lerp(grabPoseBlender->IndexValue, value, lerpAmount(HandAnimationSpeed));
    grabPoseBlender->UpdatePoseFromInputs();
}

void HandController::InitializeGrabBlending() {
    // The blender must be on the visible hand, because an avatar has its own hands.
    if (findPoser() && !(grabPoseBlender && &grabPoseBlender->object() == &handPoser->object()))
        grabPoseBlender = handPoser->object().getOrAdd<GrabHandPoseBlender>();
    // Leaving before the flag is set means that the next UpdateGrabBlending call tries the setup
    // again.
    if (!grabPoseBlender || !held()) return;
    grabPoseBlender->Pose1 = held()->SelectedHandPose;
    grabPoseBlender->Pose2 = secondPoseOf(*held());
    DisableHandAnimator();
    DisableAutoPoser();
    DisablePoseBlender();
    // Once the flag below is set, Update skips UpdateHeldObjectState. Otherwise UpdateHandPoser
    // would see the empty CurrentPose and put the item's first pose back over the blend.
    if (handPoser) handPoser->CurrentPose = nullptr;
    isUsingGrabBlend = true;
}

void HandController::OnGrabTriggerChange(SceneObject*) {
    if (!handPoser || !held() || grabber->HandSide == ControllerHand::None) return;
    // Only a fully pressed trigger counts as down; 0.99 still selects the first pose. The pose is
    // assigned only when this state flips.
    bool isDown = triggerOfHand() == 1;
    if (isDown == triggerdown) return;
    triggerdown = isDown;
    handPoser->CurrentPose = isDown ? secondPoseOf(*held()) : held()->SelectedHandPose.get();
}

// --- the empty hand

void HandController::UpdateHandPoserIdleState() {
    DisableHandAnimator();
    if (!SetupPoseBlender()) return;
    // During a remote grab the blender stays as CheckForGrabChange left it, switched off.
    if (!grabber || !grabber->RemoteGrabbingItem()) poseBlender->UpdatePose = true;
    // Stops only the finger values from being updated; the blender itself has already been
    // switched on above.
    if (DoneUpdatePoseBlender) return;
    if (UseIndexFingerTracking && InputBridge::Instance().IsValveIndexController()) return UpdateIndexFingerBlending();
    float amount = lerpAmount(handPoser->AnimationSpeed);
    poseBlender->ThumbValue = lerp(poseBlender->ThumbValue, isThumbNear ? 1.0f : 0.0f, amount);
    // A finger resting on the trigger bends slightly: an input of 0 becomes 0.1, while 0.6 stays
    // 0.6.
    float index = isIndexNear ? std::max(triggerInput, 0.1f) : triggerInput;
    poseBlender->IndexValue = lerp(poseBlender->IndexValue, index, amount);
    poseBlender->GripValue = gripInput;
}

HandPoser* HandController::findPoser() {
    if (!isUsable(handPoser)) handPoser = object().inChildren<HandPoser>();
    return handPoser;
}

// Returns true only when both handPoser and poseBlender are set, so callers may use them without a
// check. A blender that already exists keeps its own poses; only a newly added one receives the
// defaults, and it stays off until the idle state starts it.
bool HandController::SetupPoseBlender() {
    if (!findPoser()) return false;
    if (!isUsable(poseBlender)) poseBlender = handPoser->object().inChildren<HandPoseBlender>();
    if (poseBlender) return true;
    poseBlender = handPoser->object().add<HandPoseBlender>();
    poseBlender->UpdatePose = false;
    poseBlender->Pose1 = GetDefaultOpenPose();
    poseBlender->Pose2 = GetDefaultClosedPose();
    return true;
}

Keep<HandPose> HandController::GetDefaultOpenPose() {
    return DefualtOpenHandPose ? DefualtOpenHandPose : content().resource<HandPose>("Open");
}
Keep<HandPose> HandController::GetDefaultClosedPose() {
    return DefualtClosedHandPose ? DefualtClosedHandPose : content().resource<HandPose>("Closed");
}

// --- a fixed pose

void HandController::UpdateHandPoser() {
    if (!DoUpdateHandPoser) return;
    findPoser();
    if (HandPoseOverride) { // no other component may write the bones
        // Update reads this flag after the override ends to restore the held item's pose.
        wasOverridden = true;
        DisableHandAnimator();
        DisableAutoPoser();
    } else if (!IsHandPoserGrabbable()) {
        return;
    }
    DisablePoseBlender();
    // The override is tested first because an overridden hand may be empty or have no poser.
    // Without an override, IsHandPoserGrabbable has already ensured that both the poser and the
    // held item exist.
    if (HandPoseOverride || !handPoser->CurrentPose || handPoser->CurrentPose != held()->SelectedHandPose)
        UpdateCurrentHandPose();
}

void HandController::UpdateCurrentHandPose() {
    if (!handPoser) return;
    if (HandPoseOverride) handPoser->CurrentPose = HandPoseOverride;
    else if (held() && !triggerdown) handPoser->CurrentPose = held()->SelectedHandPose;
    handPoser->OnPoseChanged();
}

// --- the hand's animator: "Flex" closes the hand, "Pose" selects a grip, layer 1 lifts the thumb, 2 the index finger

void HandController::SetHandAnimator() {
    if (!HandAnimator || !HandAnimator->object().isActive()) HandAnimator = object().inChildren<Animator>();
}

void HandController::UpdateAnimimationStates() {
    if (!DoUpdateAnimationStates) return;
    // An item posed by the animator needs it running, so it is switched back on here if something
    // has turned it off since the grab.
    if (IsAnimatorGrabbable() && !HandAnimator->isActive()) EnableHandAnimator();
    if (!isUsable(HandAnimator) || !HandAnimator->controller) return;
    float amount = lerpAmount(HandAnimationSpeed);
    smoothedGrip = lerp(smoothedGrip, GripAmount, amount);
    smoothedThumb = lerp(smoothedThumb, ThumbAmount, amount);
    smoothedPoint = lerp(smoothedPoint, PointAmount, amount);
    HandAnimator->setFloat("Flex", smoothedGrip);
    HandAnimator->setLayerWeight(1, smoothedThumb);
    HandAnimator->setLayerWeight(2, smoothedPoint);
    if (Grabbable* item = held()) {
        // Discards the thumb and finger weights just written for the empty hand. An active grab
        // point then sets its own weights from the unsmoothed amounts.
        for (int layer : {0, 1, 2}) HandAnimator->setLayerWeight(layer, 0);
        PoseId = int(item->CustomHandPose);
        if (GrabPoint* point = item->ActiveGrabPoint) {
            HandAnimator->setLayerWeight(0, 1);
            HandAnimator->setFloat("Flex", 1);
            setAnimatorBlend(point->IndexBlendMin, point->IndexBlendMax, PointAmount, 2);
            setAnimatorBlend(point->ThumbBlendMin, point->ThumbBlendMax, ThumbAmount, 1);
        } else if (grabber->HoldingItem()) {
            // Code that reads these amounts before the next UpdateFromInputs, such as
            // HandCollision, sees a closed fist whatever the fingers are doing.
            PointAmount = ThumbAmount = 0;
            GripAmount = 1;
        }
    }
    HandAnimator->setInteger("Pose", held() ? PoseId : 0);
}

void HandController::setAnimatorBlend(float, float max, float input, int layer) {
    // With a max of 0.8 and an input of 0.5, the layer gets a weight of 0.4.
    HandAnimator->setLayerWeight(layer, max * input);
}

// --- enabling and disabling

void HandController::EnableHandPoser() {
    if (handPoser) DisableHandAnimator();
}

// Must tolerate repeated calls, since an idle hand of type AutoPoser calls it on every frame. The
// animator and the pose blender are switched off even when no auto poser is found.
void HandController::EnableAutoPoser(bool continuous) {
    if (!autoPoser || !autoPoser->object().isActive())
        autoPoser = (handPoser ? handPoser->object() : object()).inChildren<AutoPoser>();
    if (autoPoser) {
        // A stop scheduled earlier would otherwise end the pose that is being started now.
        autoPoser->cancelScheduledStop();
        autoPoser->UpdateContinuously = continuous;
        if (!continuous) autoPoser->UpdateAutoPoseOnce();
        if (handPoser) handPoser->CurrentPose = nullptr;
    }
    DisableHandAnimator();
    DisablePoseBlender();
}

void HandController::DisableAutoPoser() {
    if (!autoPoser) return;
    autoPoser->cancelScheduledStop();
    autoPoser->UpdateContinuously = false;
}

void HandController::DisablePoseBlender() {
    if (poseBlender) poseBlender->UpdatePose = false;
}
void HandController::EnableHandAnimator() {
    if (HandAnimator && !HandAnimator->isEnabled()) HandAnimator->setEnabled(true);
    // Cleared even if the animator was already running, so that no fixed pose remains set beside
    // it.
    if (handPoser) handPoser->CurrentPose = nullptr;
}
void HandController::DisableHandAnimator() {
    if (HandAnimator && HandAnimator->isEnabled()) HandAnimator->setEnabled(false);
}

// --- collisions

void HandCollision::onStart() {
    handColliders.clear();
    for (Collider* collider : object().allInChildren<Collider>(true))
        if (!collider->isTrigger()) handColliders.push_back(collider);
}

void HandCollision::onFrame() {
    if (!EnableHandCollision) return;
    bool holding = HandGrabber && HandGrabber->HoldingItem();
    PointAmount = HandControl ? HandControl->PointAmount : 0;
    GripAmount = HandControl ? HandControl->GripAmount : 0;
    // The limit depends on the scaling in UpdateFromInputs: a trigger of 0.7 gives a PointAmount
    // of 0.075 on SteamVR, which is a fist, but 0.15 elsewhere, which is not.
    MakingFist = GripAmount > 0.9f && (double(PointAmount) < 0.1 || PointAmount > 1);
    bool pointing = PointAmount > 0.9f && GripAmount > 0.9f;
    // The hand stays non-solid for half a second after a drop, which gives the item time to leave
    // it. A LastDropTime of 0 does not count as a drop.
    bool justDropped =
        HandGrabber && HandGrabber->LastDropTime > 0 && world().clock.time - HandGrabber->LastDropTime < 0.5;
    bool isSolid = EnableCollisionOnAllPoses || (holding && EnableCollisionDuringGrab) ||
                   (pointing && EnableCollisionOnPoint) || (MakingFist && EnableCollisionOnFist);
    // Takes precedence over EnableCollisionOnAllPoses and over both poses.
    if ((holding && !EnableCollisionDuringGrab) || justDropped) isSolid = false;
    // Tested only on the change to solid. A refused change leaves wasSolid false, so the test
    // repeats on each frame until the hand is clear; a hand that is already solid stays so when it
    // comes near an item or a patient.
    if (isSolid && !wasSolid && (isNearHeldItem() || isInPatient())) isSolid = false;
    wasSolid = isSolid;
    for (auto& collider : handColliders)
        if (collider) collider->setEnabled(isSolid);
}

// True while the hand is near an item that the other hand holds. A hand that has just loaded a magazine or released the
// slide is still inside the pistol; if it collided at once, it would tear the pistol out of the other hand.
bool HandCollision::isNearHeldItem() const {
    if (!HandGrabber) return false;
    return isAnyInSphere(HandGrabber->object().position(), 0.07f, allLayers, [this](Collider& c) {
        Grabbable* item = grabbableOf(c);
        // The item in this hand is excluded, or holding it would block the hand's own collision.
        return item && item->BeingHeld && item != HandGrabber->HeldGrabbable;
    });
}

// True while the hand is inside a patient. A hand that releases an item pressed on the patient moves on into the body;
// if it collided before the fingers are out, it would get stuck there.
bool HandCollision::isInPatient() {
    // The larger reach for leaving prevents flicker at the surface. A hand 5 cm from the body
    // counts as outside if it was outside at the last check, but as still inside if it was inside.
    float reach = wasInPatient ? 0.1f : 0.01f; // metres
    wasInPatient = HandGrabber && physics().checkSphere(HandGrabber->object().position(), reach, 1u << layers::ragdoll,
                                                        Triggers::Ignore);
    return wasInPatient;
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::HandPoserType, HandPoser, Animator, AutoPoser, None);
DESCRIBE(Hestan::HandController, Component) {
    FIELDS(HandAnchor, ResetHandAnchorPosition, HandAnimator, handPoser, autoPoser, poseBlender, grabPoseBlender,
           IdlePoseType, UseIndexFingerTracking, DoneUpdatePoseBlender, HandAnimationSpeed, grabber, HandPoseOverride,
           DefualtOpenHandPose, DefualtClosedHandPose);
    // This value and the four below are rewritten while the hand runs, so a stored copy would soon
    // be replaced.
    field<&Self::GripAmount>("GripAmount").isStored = false;
    field<&Self::PointAmount>("PointAmount").isStored = false;
    field<&Self::ThumbAmount>("ThumbAmount").isStored = false;
    field<&Self::PoseId>("PoseId").isStored = false;
    field<&Self::PreviousHeldObject>("PreviousHeldObject").isStored = false;
    FIELDS(DoUpdateAnimationStates, DoUpdateHandPoser);
    METHODS(Update, SetHandPoseOverride, SetGrabBlending, EndCustomGrabBlending, UpdateHeldObjectState, UpdateIdleState,
            HoldingObject, CheckForGrabChange, OnGrabTriggerChange, OnGrabChange, OnGrabDrop, SetHandAnimator,
            UpdateFromInputs, UpdateAnimimationStates, IsAnimatorGrabbable, UpdateHandPoser, IsHandPoserGrabbable,
            UpdateHandPoserIdleState, UpdateIndexFingerBlending, SetupPoseBlender, GetDefaultOpenPose,
            GetDefaultClosedPose, EnableHandPoser, EnableAutoPoser, DisablePoseBlender, DisableAutoPoser,
            IsAutoPoserGrabbable, EnableHandAnimator, DisableHandAnimator, OnGrabberGrabbed, UpdateCurrentHandPose,
            OnGrabberReleased);
}
DESCRIBE(Hestan::HandCollision, Component) {
    FIELDS(HandControl, HandGrabber, EnableHandCollision, EnableCollisionOnPoint, EnableCollisionOnFist,
           EnableCollisionOnAllPoses, EnableCollisionDuringGrab);
}
