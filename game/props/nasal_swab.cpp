/*
 * Guides a held swab into a nostril, ties it to a joint there and returns it to the hand when it
 * comes out. On contact, `onTriggerEnter` calls `attach`, aligns the swab and calls `pin`.
 * `isEntered` holds from the first contact, `isInserted` only once the joint is ready. Each way
 * out passes through `unpin`, which clears both.
 */
#include "game/props/nasal_swab.h"

#include "game/base/call_if_set.h"
#include "game/grab/grabber.h"
#include "game/patient/whole_patient.h"

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;

void NasalSwabController::onStart() {
    thisGrabbable = object().get<Grabbable>();
    // Measured once, to place the tip on the nostril later. Without a tip it stays 0, and the
    // swab's own origin goes there.
    if (swabTip) tipDistance = distance(object().position(), swabTip->position());
    if (!_springController) {
        _springController = world().create("SpringController");
        _springController->isHidden = true;
    }
    if (!thisGrabbable) return;
    thisGrabbable->OnGrabEvent.add(*this, &NasalSwabController::OnGrabEvent);
    thisGrabbable->OnGrabReleaseEvent.add(*this, &NasalSwabController::OnGrabReleaseEvent);
    thisGrabbable->OnPullOffEvent.add(*this, &NasalSwabController::OnPullOff);
}

void NasalSwabController::onDestroy() {
    // The object was created separately and hangs below the nostril after an insertion, so it
    // would outlive the swab.
    if (_springController) _springController->destroy();
}

void NasalSwabController::onFrame() {
    if (world().clock.frameTime <= 0) return; // the hand also moves while the game is paused
    if (isInserted && thisGrabbable && (nose.slipsOut(*thisGrabbable) || isTornOut())) OnFixJointBreak();
    if (!isEntered && passing.areApart()) passing.end();
}

// --- inserting

void NasalSwabController::TextTriggerEnter() {
    if (nostrilCollider) onTriggerEnter(*nostrilCollider);
    else logError("Nostril Collider is not assigned!");
}

void NasalSwabController::onTriggerEnter(Collider& collider) {
    if (!isGrabbed() || isEntered || collider.object().tag() != "Nostril") return;
    // A swab that was jerked out sideways may fly through the nostril on its way back into the hand.
    constexpr double returnTime = 0.5; // seconds
    // A swab that came out at 10.0 s is ignored until 10.5 s. `cameOutAt` starts at -1, so even an
    // insertion at time 0 is not held back.
    if (world().clock.time < cameOutAt + returnTime) return;
    isEntered = true;
    thisGrabbable->updateGrabbable = false;
    targetNostril = collider.object();
    Ref<Grabber> hand = thisGrabbable->GetPrimaryGrabber();
    if (hand) attach(hand);
    // `attach` drops and regrabs the swab and calls a script. Any of these may destroy the swab or
    // pull it off, in which case `unpin` has cleared `isEntered`.
    if (!isAlive() || !isEntered || !targetNostril) return;
    insertionDirection = targetNostril->up();
    // The swab's up axis points out of the nostril. Its forward axis comes from its present right
    // axis, so its turn about its own length still depends on how it was held.
    object().setRotation(lookRotation(cross(insertionDirection, object().right()), -insertionDirection));
    // Needs the new rotation: with a tip distance of 0.12 m, the origin lands 0.12 m outside the
    // nostril and the tip at it.
    object().setPosition(targetNostril->position() + object().up() * tipDistance);
    pin(hand);
}

void NasalSwabController::attach(Grabber* given) {
    Ref<Grabber> hand(given);
    logInfo("<color=green>---------进入鼻孔: {0}</color>", targetNostril->name());
    SceneObject& patient = patientRoot(*targetNostril);
    SceneObject* bone = patient.child("RagdollRoot/Bip001 Pelvis/Bip001 Spine1/Bip001 Head");
    if (auto* head = bone ? bone->get<Grabbable>() : nullptr) {
        passing = passThrough(object(), patient);
        thisGrabbable->AttachToGrabbable(head, Hestan::ControllerHand::None, 1, false, nullptr, PunctureType::Npc);
    }
    thisGrabbable->DropItem(hand);
    if (isAlive() && thisGrabbable && hand) hand->GrabGrabbable(thisGrabbable, false, nullptr);
    if (isAlive()) callIfSet(luaOnSwabAttach, luaObject, hand);
}

void NasalSwabController::pin(Grabber* hand) {
    fixJoint = object().get<FixJoint>();
    if (!fixJoint) return;
    fixJoint->SetTarget(targetNostril, true, targetNostril, true, nullptr);
    fixJoint->punctureType = PunctureType::Swab;
    _springController->setParent(targetNostril);
    // This pose marks where the hand began. As a child of the nostril it follows the head, and
    // `isTornOut` measures the hand's distance from it.
    _springController->setPose(hand ? hand->object().pose() : targetNostril->pose());
    fixJoint->SetSpringController(_springController);
    fixJoint->OnPunctureGrab(hand, nullptr);
    fixJoint->maxPositionOffset = {insertDepth, -insertDepth};
    // Removed first, so that a repeated insertion does not register the handler twice.
    fixJoint->OnBreakEvent.remove(*this, &NasalSwabController::OnFixJointBreak);
    fixJoint->OnBreakEvent.add(*this, &NasalSwabController::OnFixJointBreak);
    nose = StuckIn(*targetNostril);
    isInserted = true;
}

void NasalSwabController::OnGrabEvent(Grabber* grabber) {
    // The regrab in `attach` comes before `isInserted` is set; `pin` passes that hand to the joint
    // itself.
    if (isInserted && fixJoint) fixJoint->OnPunctureGrab(grabber, nullptr);
}

void NasalSwabController::OnGrabReleaseEvent(Grabber*) {
    if (fixJoint) fixJoint->OnPunctureRelease();
}

// --- coming out

// The joint breaks only when the hand pulls along the nostril. A hand that goes far in another direction takes the swab
// out, too.
bool NasalSwabController::isTornOut() const {
    constexpr float reach = 0.25f; // metres from the hand's initial position
    Grabber* hand = thisGrabbable->GetPrimaryGrabber();
    return hand && _springController && distance(hand->object().position(), _springController->position()) > reach;
}

void NasalSwabController::unpin() {
    // Only a swab that was really inserted starts the waiting time; resetting a loose one does
    // not.
    if (isInserted) cameOutAt = world().clock.time;
    isInserted = isEntered = false;
    if (!fixJoint) return;
    // The handler goes before the target is cleared, so that releasing the joint cannot lead back
    // into `OnFixJointBreak`.
    fixJoint->OnBreakEvent.remove(*this, &NasalSwabController::OnFixJointBreak);
    fixJoint->SetTarget(nullptr, false, nullptr, false, nullptr);
}

void NasalSwabController::OnFixJointBreak() {
    // Comes first, so that a pull-off event raised by the detaching finds `isEntered` false and
    // does nothing.
    unpin();
    thisGrabbable->DetachFromGrabbable(true);
    if (isAlive() && thisGrabbable) backToHand(*thisGrabbable);
}

void NasalSwabController::Reset() {
    if (isInserted || thisGrabbable->BAttachToGrabbable()) return OnFixJointBreak();
    unpin();
    thisGrabbable->SwitchToOrigin();
}

void NasalSwabController::OnPullOff(Grabbable*) {
    if (isEntered) unpin();
}

DESCRIBE(NasalSwabController, Component) {
    FIELDS(swabTip, attachDepth, disattachDistance, insertDepth, initValue, luaObject, luaOnSwabAttach, nostrilCollider,
           swabCollider, _springController);
    PROPERTIES(isGrabbed, wasInsert);
    METHODS(TextTriggerEnter, FixJointBreak, Reset);
}
