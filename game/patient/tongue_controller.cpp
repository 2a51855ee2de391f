/*
 * Takes a patient's tongue through three states: at rest in the mouth, held by a hand, and gliding
 * back. A grab remembers the pose of the hand's target and ties the tongue to the jaw; from then
 * on `onStep` moves that target back into a box whenever the hand leaves it. `letGo` undoes this
 * and starts the return to the resting pose, which `onStart` must have recorded. A hand that
 * merely comes near takes another route, through `TryAutoAttach`, until a grab takes over or
 * `endAutoAttach` cancels it.
 */
#include "game/patient/tongue_controller.h"

#include "game/patient/whole_patient.h"

using namespace engine;
using namespace Hestan;

void TongueController::onStart() {
    SceneObject* jaw = patientRoot(object()).child("RagdollRoot/Bip001 Pelvis/Bip001 Spine1/Bip001 Head/xiaba02");
    if (!jaw) logError("未找到下巴对象 xiaba02，请检查病人的对象模板");
    else if (!(headGrabbable = jaw->get<Grabbable>()))
        logError("下巴对象 xiaba02 上没有 Grabbable 组件，请检查病人的对象模板");
    if (!shetouGrabbable) return;
    SceneObject& tongue = shetouGrabbable->object();
    // The resting pose is kept relative to this parent, so it still fits after the patient has
    // moved.
    restingParent = tongue.parent();
    restingPosition = tongue.localPosition();
    restingAngles = eulerAngles(tongue.localRotation());
    restingScale = tongue.localScale();
    shetouGrabbable->OnGrabEvent.add(*this, &TongueController::OnGrab);
    shetouGrabbable->OnReleaseEvent.add(*this, &TongueController::OnRelease);
    for (auto* grabber : world().all<Grabber>())
        if (grabber->object().name() == "Grabber") cachedGrabbers.push_back(grabber);
}

// A hand may still hold the tongue of a patient who was hidden.
void TongueController::onEnable() {
    if (shetouGrabbable) OnGrab(shetouGrabbable->GetPrimaryGrabber());
}

// Frees the hand, also when the tongue is destroyed.
void TongueController::onDisable() {
    // Calls `letGo` directly, because `OnRelease` would do nothing while `isCanRelease` is false.
    if (isGrabbed) letGo();
    endAutoAttach();
}

void TongueController::OnGrab(Grabber* grabber) {
    if (!grabber) return;
    if (returnSequence) returnSequence->kill(); // otherwise it would go on moving the tongue
    holdGrabber = grabber;
    isGrabbed = true;
    SceneObject* above = grabber->object().parent();
    holdHandPhysics = above ? above->get<HandPhysics>() : nullptr;
    // The target's pose is recorded once per hold. A second call during the hold could find the
    // target already moved by `onStep` and would take that for the original.
    if (!holdHandPhysics) logError("未找到HandPhysics组件，约束功能将无法正常工作");
    else if (handTarget() && !std::exchange(hasRecordedOriginalState, true))
        originalAttachTo = {handTarget()->localPosition(), handTarget()->localRotation()};
    // The automatic attachment has become a real hold. Forgetting the hand here keeps
    // `endAutoAttach` from restoring its collisions and resetting its graphics in the middle of
    // the hold.
    if (grabber == autoAttachGrabber) {
        grabber->isAutoAttach = false;
        autoAttachGrabber = nullptr;
    }
    if (headGrabbable && hasScripts()) {
        extensionsBehaviourTree->CallLuaFunction("set_tongue_out", true);
        shetouGrabbable->AttachToGrabbable(headGrabbable, ControllerHand::None, std::numeric_limits<float>::max(),
                                           false, nullptr, PunctureType::Npc);
    }
    IgnoreCollision(&grabber->object(), true);
}

void TongueController::OnRelease() {
    if (isCanRelease) letGo();
}

void TongueController::letGo() {
    // Comes before the references are cleared, because `freeHand` reaches the target through
    // `holdHandPhysics`.
    freeHand();
    if (holdGrabber) IgnoreCollision(&holdGrabber->object(), false);
    holdGrabber = nullptr;
    holdHandPhysics = nullptr;
    // `isCanGrab` stays false until the return has finished, so `TryAutoAttach` ignores a tongue
    // on its way back.
    isGrabbed = isCanGrab = false;
    if (shetouGrabbable) shetouGrabbable->DetachFromGrabbable(true);
    if (hasScripts()) extensionsBehaviourTree->CallLuaFunction("set_tongue_out", false);
    if (shetouGrabbable && restingParent) returnToMouth();
}

void TongueController::freeHand() {
    isConstraintActive = false;
    if (!holdHandPhysics) return;
    // Clearing the flag lets the next hold record its own pose.
    if (handTarget() && std::exchange(hasRecordedOriginalState, false))
        handTarget()->setLocalPose(originalAttachTo.position, originalAttachTo.rotation);
    holdHandPhysics->UnlockTransform();
}

void TongueController::returnToMouth() {
    constexpr float time = 0.25f; // seconds
    SceneObject& tongue = shetouGrabbable->object();
    // Precedes the tweens, whose goals are local to this parent.
    tongue.setParent(restingParent);
    returnSequence = tweens::sequence();
    returnSequence->append(tweens::localPosition(tongue, restingPosition, time));
    returnSequence->join(tweens::localRotation(tongue, euler(restingAngles), time));
    returnSequence->join(tweens::localScale(tongue, restingScale, time));
    returnSequence->onComplete.add(*this, [this] {
        isCanGrab = true;
        auto* body = shetouGrabbable ? shetouGrabbable->object().get<Body>() : nullptr;
        if (body) body->setKinematic(true); // otherwise the tongue would fall out of the mouth
    });
}

// Keeps the hand that holds the tongue inside a box, because the tongue has a limited length.
void TongueController::onStep() {
    bool isHeld = shetouGrabbable && shetouGrabbable->BeingHeld && holdGrabber && restingParent && handTarget();
    if (!isHeld) {
        if (isConstraintActive) freeHand();
        return;
    }
    SceneObject& target = *handTarget();
    // Undoes the shift of the previous step before measuring. Otherwise the clamped position would
    // be measured again, and the target would stay at the edge after the hand had come back.
    if (hasRecordedOriginalState)
        target.setLocalPose(originalAttachTo.position, originalAttachTo.rotation); // the hand's pose, without limits
    physicsHandPosition = target.position() - restingParent->position();
    // Only x and y are limited. With limits of -0.05 and 0.05, an x of 0.08 becomes 0.05, while z
    // passes unchanged. `std::max` guarantees `std::clamp` an upper limit that isn't below the
    // lower one.
    Vector3 inside(std::clamp(physicsHandPosition.x, minX, std::max(minX, maxX)),
                   std::clamp(physicsHandPosition.y, minY, std::max(minY, maxY)), physicsHandPosition.z);
    // Measures the clamped offset: (0.05, 0, 0.13) is about 0.139 long, so a `maxLength` of 0.12
    // drops the tongue.
    if (maxLength > 0 && isCanRelease && length(inside) > maxLength) return shetouGrabbable->DropItem(holdGrabber);
    bool isOutside = isGrabbed && inside != physicsHandPosition;
    // Locks or unlocks only when the hand crosses the edge of the box, not in each step.
    if (std::exchange(isConstraintActive, isOutside) != isOutside) {
        if (isOutside) holdHandPhysics->LockTransform();
        else holdHandPhysics->UnlockTransform();
    }
    if (!isOutside) return;
    constrainedAttachPosition = restingParent->position() + inside;
    target.setPosition(constrainedAttachPosition);
}

void TongueController::IgnoreCollision(SceneObject* grabberTransform, bool flag) {
    if (!grabberTransform) return logError("grabberTransform 为 null，无法忽略碰撞");
    if (!grabberTransform->parent()) return logError("grabberTransform 的父对象为 null，无法获取 HandPhysics 组件");
    auto* hand = grabberTransform->parent()->get<HandPhysics>();
    if (!hand) return logError("未找到物理手对象，无法忽略碰撞");
    // The map entry keeps the collisions off, so erasing it brings them back. The jaw serves only
    // to find the patient.
    if (!flag) passingHands.erase(hand);
    else if (headGrabbable) passingHands[hand] = hand->passFingersThrough(patientRoot(headGrabbable->object()));
}

// --- near hands

void TongueController::CheckForNearbyGrabbers() {
    if (!shetouGrabbable) return;
    // Stays at 100 if no empty hand is found, which is beyond the default `detachDistance` and so
    // ends the attachment.
    float closest = 100;
    for (auto& grabber : cachedGrabbers) {
        if (!grabber || grabber->object().name() != "Grabber" || grabber->HoldingItem() ||
            grabber->RemoteGrabbingItem())
            continue;
        float away = distance(grabber->object().position(), shetouGrabbable->object().position());
        closest = std::min(closest, away);
        // The gap between the two distances prevents flicker. With 0.1 and 0.15, a hand attached
        // at 0.09 stays attached at 0.12 and is let go at 0.16.
        if (away >= attachDistance || lastFrameAutoAttach) continue;
        autoAttachGrabber = grabber;
        TryAutoAttach(grabber);
        lastFrameAutoAttach = true;
        return;
    }
    if (closest > detachDistance) endAutoAttach();
}

void TongueController::endAutoAttach() {
    // Cleared even without an attached hand, so that the next approach can try again.
    lastFrameAutoAttach = false;
    if (!autoAttachGrabber) return;
    IgnoreCollision(&autoAttachGrabber->object(), false);
    autoAttachGrabber->isAutoAttach = false;
    if (shetouGrabbable) shetouGrabbable->AutoAttach = false;
    autoAttachGrabber->ResetHandGraphics();
    autoAttachGrabber = nullptr;
}

void TongueController::TryAutoAttach(Grabber* grabber) {
    if (!isCanGrab || isGrabbed || !grabber || !shetouGrabbable) return;
    logError("检测到手靠近舌头，距离小于阈值，触发自动附着");
    if (autoAttachGrabber != grabber) endAutoAttach(); // one hand at a time
    autoAttachGrabber = grabber;
    IgnoreCollision(&grabber->object(), true);
    shetouGrabbable->AutoAttach = grabber->isAutoAttach = true;
    shetouGrabbable->autoAttach(grabber);
    shetouGrabbable->checkParentHands(grabber);
}

DESCRIBE(TongueController, Component) {
    FIELDS(extensionsBehaviourTree, shetouGrabbable, attachDistance, detachDistance, isCanRelease, minX, maxX, minY,
           maxY, maxLength);
    METHODS(CheckForNearbyGrabbers, TryAutoAttach);
}
