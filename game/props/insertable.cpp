/*
 * Carries an item from the hand into a socket and back. The socket's trigger calls StartInsert;
 * onFrame then compares the gap with two thresholds and calls AttachTarget or EndProgress. Once
 * attached, a grab calls StartRemoval, and the same comparison leads to DetachTarget, while an
 * early release goes through EndProgress back to AttachTarget. Scripts and grab events can destroy
 * objects or change the flags on the way, so these are checked again at several steps. A separate
 * helper at the end passes ear contacts to a script.
 */
#include "game/props/insertable.h"

#include "game/base/call_if_set.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/scripts/game_utility.h"

using namespace engine;
using Hestan::ControllerHand;
using Hestan::Grabbable;
using Hestan::Grabber;

static ControllerHand sideOf(const Grabber* hand) { return hand ? hand->HandSide : ControllerHand::None; }

void Insertable::onCreate() {
    item = object().get<Grabbable>();
    body = object().get<Body>();
    if (!item) return;
    item->OnGrabEvent.add(*this, &Insertable::StartRemoval);
    item->OnReleaseEvent.add(*this, &Insertable::EndProgress);
}

// --- inserting

void Insertable::StartInsert(Insertor* insertor) {
    // Only a held item can start; a loose one that falls into the trigger is ignored.
    if (isAttached || isInserting || !insertor || !item || !item->BeingHeld) return;
    targetInsertor = insertor;
    attachPoint = insertor->AttachPoint;
    handSide = sideOf(item->GetPrimaryGrabber());
    isInserting = true;
    startVibration();
    callIfSet(LuaOnStartInsert);
}

void Insertable::onFrame() {
    if (isLockedToSocket && attachPoint) object().setLocalPose(Vector3(0), noRotation);
    if (isAttached && !attachPoint) return DetachTarget(); // the socket was destroyed while a hand took the item out
    // Goes on only during a movement in or out: an attached item must be in removal, a loose one
    // in insertion.
    if (!targetInsertor || !attachPoint || (isAttached ? !isRemoving : !isInserting)) return;
    callIfSet(isAttached ? LuaOnRemovalProgress : LuaOnInsertProgress);
    if (!isAlive() || !attachPoint) return;
    // With the defaults, an item being inserted attaches at 0.05 m and gives up at 0.15 m; at 0.10
    // m it stays in progress. An item being taken out detaches at 0.15 m.
    float gap = distance(object().position(), attachPoint->position());
    if (isAttached && isRemoving && gap >= DetachThreshold) DetachTarget();
    else if (!isAttached && isInserting && gap <= AttachThreshold) AttachTarget();
    else if (!isAttached && isInserting && gap >= DetachThreshold) EndProgress();
}

void Insertable::AttachTarget() {
    if (!attachPoint) return;
    bool wasAttached = std::exchange(isAttached, true); // true if the item was released while it was being taken out
    // Cleared before DropItem, whose release event runs EndProgress: with isRemoving still set,
    // that would call AttachTarget again.
    isInserting = isRemoving = false;
    isLockedToSocket = true;
    if (Grabber* hand = item ? item->GetPrimaryGrabber() : nullptr) item->DropItem(hand);
    if (!isAlive() || !isAttached || !attachPoint) return;
    // A snap back must keep the state saved first, because by then the parent and body settings
    // are those of the socket or the grab.
    if (!wasAttached) {
        formerParent = object().parent();
        if (body) wasKinematic = body->isKinematic(), usedGravity = body->usesGravity();
    }
    if (body) {
        body->setKinematic(true);
        body->setUsesGravity(false);
    }
    object().setParent(attachPoint);
    object().setLocalPose(Vector3(0), noRotation);
    DisableCollision();
    listenToSocket(true);
    if (targetInsertor) targetInsertor->OnInsertableAttached(this);
    callIfSet(LuaOnAttachTarget);
}

// --- taking out

void Insertable::StartRemoval(Grabber* grabber) {
    if (!isAttached || isRemoving) return;
    isRemoving = true;
    handSide = sideOf(grabber);
    // Otherwise onFrame would put the item back on the attach point against the pull of the hand.
    isLockedToSocket = false;
    if (body) { // a kinematic body can't follow a hand that moves items by their velocity
        body->setKinematic(item->GrabPhysics == Hestan::GrabPhysics::Kinematic);
        body->setUsesGravity(false);
    }
    startVibration();
    callIfSet(LuaOnStartRemoval, grabber);
}

void Insertable::DetachTarget() {
    bool wasAttached = std::exchange(isAttached, false);
    isRemoving = isLockedToSocket = false;
    EnableCollision();
    listenToSocket(false);
    if (wasAttached) object().setParent(std::exchange(formerParent, nullptr));
    // While the item is held, its release restores these settings.
    if (wasAttached && body && !(item && item->BeingHeld)) {
        body->setKinematic(wasKinematic);
        body->setUsesGravity(usedGravity);
    }
    if (targetInsertor) targetInsertor->OnInsertableDetached(this);
    callIfSet(LuaOnDetachTarget);
}

// A release during insertion only cancels it; during removal it puts the item back in the socket.
void Insertable::EndProgress() {
    isInserting = false;
    if (isRemoving) AttachTarget();
}

// --- grabbing and releasing the socket

void Insertable::listenToSocket(bool listens) {
    Grabbable* socket = targetInsertor ? targetInsertor->GrabbableComp.get() : nullptr;
    if (!socket) return;
    // Removing first keeps a snap back, which calls this again, from adding the listeners twice.
    socket->OnGrabEvent.remove(*this, &Insertable::OnInsertorGrabbed);
    socket->OnReleaseEvent.remove(*this, &Insertable::OnInsertorReleased);
    if (!listens) return;
    socket->OnGrabEvent.add(*this, &Insertable::OnInsertorGrabbed);
    socket->OnReleaseEvent.add(*this, &Insertable::OnInsertorReleased);
}

void Insertable::OnInsertorGrabbed(Grabber*) {
    if (item) item->setEnabled(true);
}

void Insertable::OnInsertorReleased() {
    if (item) item->setEnabled(false);
    DisableCollision();
}

void Insertable::switchColliders(bool on) {
    for (Collider* collider : object().allInChildren<Collider>(true))
        if (!collider->isTrigger()) collider->setEnabled(on);
}

void Insertable::startVibration() {
    // A removal that starts right after an insertion may find the old routine still in its wait;
    // that one then carries on, and no second one starts.
    if (!vibration || !vibration->isRunning()) vibration = start(vibrate());
}

Routine Insertable::vibrate() {
    while (isInserting || isRemoving) {
        Hestan::InputBridge::Instance().VibrateController(VibrationFrequency, VibrationAmplitude, 0.1f, handSide);
        co_await seconds(0.1f);
    }
}

void Insertor::onTriggerEnter(Collider& collider) {
    Grabbable* item = Hestan::grabbableOf(collider);
    if (auto* brought = (item ? item->object() : collider.object()).get<Insertable>()) brought->StartInsert(this);
}

void InsertIntoEarHelper::onTriggerEnter(Collider& collider) {
    if (!enc || !enc->luaObject || !fixJoint || fixJoint->isPunctured()) return;
    // An item that has just dropped off isn't hung up again at once; a difference of exactly 2 is
    // still refused.
    if (world().clock.time - fixJoint->LastPuncturedDropTime <= 2 || collider.object().tag() != "Ear") return;
    // The patient is found by object names, so renaming the container or its child stops the item
    // from being hung up.
    SceneObject* container = GameUtility::FindGameObjectInParents(collider.object(), "b_00001_1_container(Clone)");
    SceneObject* figure = container ? container->child("b_00001_1") : nullptr;
    auto* patient = figure ? figure->get<ExtensionsBehaviourTree>() : nullptr;
    if (!patient || !patient->luaObject) return;
    enc->luaObject->call("hang_on_ear", patient->luaObject, collider.object().name() == "RightBigEarwaxSnapZone");
}

DESCRIBE(Insertable, Component) {
    FIELDS(AttachThreshold, DetachThreshold, VibrationFrequency, VibrationAmplitude);
    PROPERTIES(IsAttached, InInsertingProgress, InRemovalProgress);
    FIELDS(LuaObject, LuaOnStartInsert, LuaOnInsertProgress, LuaOnAttachTarget, LuaOnStartRemoval, LuaOnRemovalProgress,
           LuaOnDetachTarget);
    METHODS(StartInsert, StartRemoval, EndProgress, AttachTarget, DetachTarget, DisableCollision, EnableCollision,
            OnInsertorGrabbed, OnInsertorReleased);
}
DESCRIBE(Insertor, Component) { FIELDS(AttachPoint, GrabbableComp); }
DESCRIBE(InsertIntoEarHelper, Component) { FIELDS(enc, fixJoint); }
