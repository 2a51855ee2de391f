#include "game/props/insertable.h"

#include "game/base/ask.h"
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
    _grabbable = object().get<Grabbable>();
    _rigidbody = object().get<Body>();
    if (!_grabbable) return;
    _grabbable->OnGrabEvent.add(*this, &Insertable::StartRemoval);
    _grabbable->OnReleaseEvent.add(*this, &Insertable::EndProgress);
}

// --- in

void Insertable::StartInsert(Insertor* insertor) {
    if (isAttached || isInserting || !insertor || !_grabbable || !_grabbable->BeingHeld) return;
    _targetInsertor = insertor;
    _targetAttachPoint = insertor->AttachPoint;
    _heldByHandSide = sideOf(_grabbable->GetPrimaryGrabber());
    isInserting = true;
    startVibration();
    ask(LuaOnStartInsert);
}
void Insertable::onFrame() {
    if (_isLockPosition && _targetAttachPoint) object().setLocalPose(Vector3(0), noRotation);
    if (!_targetInsertor || !_targetAttachPoint || (isAttached ? !isRemoving : !isInserting)) return;
    Ref<Insertable> self(this);
    ask(isAttached ? LuaOnRemovalProgress : LuaOnInsertProgress);
    if (!self || !_targetAttachPoint) return;
    float way = distance(object().position(), _targetAttachPoint->position());
    if (isAttached && isRemoving && way >= DetachThreshold) DetachTarget();
    else if (!isAttached && isInserting && way <= AttachThreshold) AttachTarget();
    else if (!isAttached && isInserting && way >= DetachThreshold) EndProgress();
}

void Insertable::AttachTarget() {
    if (!_targetAttachPoint) return;
    Ref<Insertable> self(this);
    bool isBack = std::exchange(isAttached, true); // it was let go half way out
    isInserting = isRemoving = false;
    _isLockPosition = true;
    if (Grabber* hand = _grabbable ? _grabbable->GetPrimaryGrabber() : nullptr) _grabbable->DropItem(hand);
    if (!self || !isAttached || !_targetAttachPoint) return;
    if (!isBack) {
        formerParent = object().parent();
        if (_rigidbody) wasKinematic = _rigidbody->isKinematic(), usedGravity = _rigidbody->usesGravity();
    }
    if (_rigidbody) {
        _rigidbody->setKinematic(true);
        _rigidbody->setUsesGravity(false);
    }
    object().setParent(_targetAttachPoint);
    object().setLocalPose(Vector3(0), noRotation);
    DisableCollision();
    listenToSocket(true);
    if (_targetInsertor) _targetInsertor->OnInsertableAttached(this);
    ask(LuaOnAttachTarget);
}

// --- out

void Insertable::StartRemoval(Grabber* grabber) {
    if (!isAttached || isRemoving) return;
    isRemoving = true;
    _heldByHandSide = sideOf(grabber);
    _isLockPosition = false;
    if (_rigidbody) { // a kinematic body can't follow a hand that moves things by their velocity
        _rigidbody->setKinematic(_grabbable->GrabPhysics == Hestan::GrabPhysics::Kinematic);
        _rigidbody->setUsesGravity(false);
    }
    startVibration();
    ask(LuaOnStartRemoval, grabber);
}
void Insertable::DetachTarget() {
    isAttached = isRemoving = _isLockPosition = false;
    EnableCollision();
    listenToSocket(false);
    object().setParent(std::exchange(formerParent, nullptr));
    if (_rigidbody && !(_grabbable && _grabbable->BeingHeld)) { // else the hand's letting go does that
        _rigidbody->setKinematic(wasKinematic);
        _rigidbody->setUsesGravity(usedGravity);
    }
    if (_targetInsertor) _targetInsertor->OnInsertableDetached(this);
    ask(LuaOnDetachTarget);
}
void Insertable::EndProgress() {
    isInserting = false;
    if (isRemoving) AttachTarget();
}

// --- the socket in a hand

void Insertable::listenToSocket(bool listens) {
    Grabbable* socket = _targetInsertor ? _targetInsertor->GrabbableComp.get() : nullptr;
    if (!socket) return;
    socket->OnGrabEvent.remove(*this, &Insertable::OnInsertorGrabbed);
    socket->OnReleaseEvent.remove(*this, &Insertable::OnInsertorReleased);
    if (!listens) return;
    socket->OnGrabEvent.add(*this, &Insertable::OnInsertorGrabbed);
    socket->OnReleaseEvent.add(*this, &Insertable::OnInsertorReleased);
}
void Insertable::OnInsertorGrabbed(Grabber*) {
    if (_grabbable) _grabbable->setEnabled(true);
}
void Insertable::OnInsertorReleased() {
    if (_grabbable) _grabbable->setEnabled(false);
    DisableCollision();
}
void Insertable::switchColliders(bool on) {
    for (Collider* collider : object().allInChildren<Collider>(true))
        if (!collider->isTrigger()) collider->setEnabled(on);
}

void Insertable::startVibration() {
    if (!vibration || !vibration->isRunning()) vibration = start(vibrate());
}
Routine Insertable::vibrate() {
    while (isInserting || isRemoving) {
        Hestan::InputBridge::Instance().VibrateController(VibrationFrequency, VibrationAmplitude, 0.1f,
                                                          _heldByHandSide);
        co_await seconds(0.1f);
    }
}

void Insertor::onTriggerEnter(Collider& collider) {
    Grabbable* item = Hestan::grabbableOf(collider);
    if (auto* brought = (item ? item->object() : collider.object()).get<Insertable>()) brought->StartInsert(this);
}

void InsertIntoEarHelper::onTriggerEnter(Collider& collider) {
    if (!enc || !enc->luaObject || !fixJoint || fixJoint->isPunctured()) return;
    if (world().clock.time - fixJoint->LastPuncturedDropTime <= 2 || collider.object().tag() != "Ear") return;
    SceneObject* container = GameUtility::FindGameObjectInParents(collider.object(), "b_00001_1_container(Clone)");
    SceneObject* figure = container ? container->child("b_00001_1") : nullptr;
    auto* patient = figure ? figure->get<ExtensionsBehaviourTree>() : nullptr;
    if (!patient || !patient->luaObject) return;
    enc->luaObject->call("hang_on_ear", patient->luaObject, collider.object().name() == "RightBigEarwaxSnapZone");
}

DESCRIBE(Insertable, Component) {
    field<&Self::AttachThreshold>("AttachThreshold");
    field<&Self::DetachThreshold>("DetachThreshold");
    field<&Self::VibrationFrequency>("VibrationFrequency");
    field<&Self::VibrationAmplitude>("VibrationAmplitude");
    property<&Self::IsAttached>("IsAttached");
    property<&Self::InInsertingProgress>("InInsertingProgress");
    property<&Self::InRemovalProgress>("InRemovalProgress");
    field<&Self::LuaObject>("LuaObject");
    field<&Self::LuaOnStartInsert>("LuaOnStartInsert");
    field<&Self::LuaOnInsertProgress>("LuaOnInsertProgress");
    field<&Self::LuaOnAttachTarget>("LuaOnAttachTarget");
    field<&Self::LuaOnStartRemoval>("LuaOnStartRemoval");
    field<&Self::LuaOnRemovalProgress>("LuaOnRemovalProgress");
    field<&Self::LuaOnDetachTarget>("LuaOnDetachTarget");
    method<&Self::StartInsert>("StartInsert");
    method<&Self::StartRemoval>("StartRemoval");
    method<&Self::EndProgress>("EndProgress");
    method<&Self::AttachTarget>("AttachTarget");
    method<&Self::DetachTarget>("DetachTarget");
    method<&Self::DisableCollision>("DisableCollision");
    method<&Self::EnableCollision>("EnableCollision");
    method<&Self::OnInsertorGrabbed>("OnInsertorGrabbed");
    method<&Self::OnInsertorReleased>("OnInsertorReleased");
}
DESCRIBE(Insertor, Component) {
    field<&Self::AttachPoint>("AttachPoint");
    field<&Self::GrabbableComp>("GrabbableComp");
}
DESCRIBE(InsertIntoEarHelper, Component) {
    field<&Self::enc>("enc");
    field<&Self::fixJoint>("fixJoint");
}
