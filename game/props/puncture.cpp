#include "game/props/puncture.h"

#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/patient/whole_patient.h"
#include "game/props/insertable.h"
#include "game/scripts/game_utility.h"

#include <limits>

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;

// The thing that a collider is of: a bone of the patient, or a prop whose colliders lie below it.
static SceneObject* thingOf(const Collider& collider) {
    Grabbable* item = Hestan::grabbableOf(collider);
    SceneObject* thing = item ? &item->object() : &collider.object();
    return thing->get<Insertable>() ? nullptr : thing;
}

// --- the tip

void PuncturableCollider::onTriggerEnter(Collider& collider) {
    SceneObject* thing = thingOf(collider);
    if (!thing || !thing->get<Body>() || !thing->get<Grabbable>()) return;
    Ref<PuncturableCollider> self(this);
    Ref<Collider> touched(collider);
    Ref<PropItem> item = thing->get<PropItem>();
    if (item && item->Broken) OnEnterForBrokenAction(item);
    if (!self || !touched) return;
    bool isExcluded = item && std::count(excludePropItemTypes.begin(), excludePropItemTypes.end(), item->propType);
    if (!item || (item->Spiked && !isExcluded)) OnEnterAction(touched);
}
void PuncturableCollider::onTriggerExit(Collider& collider) {
    if (thingOf(collider)) OnExitAction(&collider);
}

void PuncturableSpringCollider::onTriggerEnter(Collider& collider) {
    SceneObject* thing = thingOf(collider);
    auto* item = thing && thing->get<Body>() ? thing->get<PropItem>() : nullptr;
    if (!item || !item->Broken) return;
    if (item->BeforeBrokenLock) return OnEnterAction(&collider);
    bool isKnown = std::any_of(pushed.begin(), pushed.end(), [&](auto& p) { return p.collider == &collider; });
    if (!isKnown) pushed.push_back({collider, item, thing->position()});
}
void PuncturableSpringCollider::onTriggerExit(Collider& collider) {
    SceneObject* thing = thingOf(collider);
    if (!thing) return;
    std::erase_if(pushed, [&](auto& p) { return p.collider == &collider; });
    if (auto* item = thing->get<PropItem>()) OnStayAction(item, 0);
}
void PuncturableSpringCollider::onStep() {
    if (pushed.empty()) return;
    std::erase_if(pushed, [](auto& p) { return !p.collider || !p.item; });
    std::vector<std::pair<Ref<PropItem>, float>> due;
    for (Pushed& p : pushed) {
        p.since += world().clock.step;
        if (p.since < CD) continue;
        p.since = 0;
        float way = distance(p.from, p.item->object().position());
        due.emplace_back(p.item, way > 0.00001f ? clamp01(way / p.item->TinyItemMaxDepth) : 0);
    }
    Ref<PuncturableSpringCollider> self(this);
    for (auto& [item, ratio] : due)
        if (self && item) OnStayAction(item, ratio);
}
void PuncturableSpringCollider::onDisable() { pushed.clear(); }

// --- the tool

void PunctureController::onCreate() {
    if (!_thisgrabbable) _thisgrabbable = object().get<Grabbable>();
    _thisPropItem = object().get<PropItem>();
    if (auto* tip = puncturableCollider.get()) {
        GameUtility::IgnoreCollision(object(), tip->object(), true);
        tip->OnEnterAction.add(*this, &PunctureController::OnPuncturableTriggerEnter);
        tip->OnEnterForBrokenAction.add(*this, &PunctureController::OnEnterForBroken);
    }
    if (auto* spring = puncturableSpringCollider.get()) {
        GameUtility::IgnoreCollision(object(), spring->object(), true);
        spring->OnStayAction.add(*this, &PunctureController::OnSpringTriggerStayAction);
        spring->OnEnterAction.add(*this, &PunctureController::OnSpringTriggerEnterction);
    }
}
void PunctureController::onFrame() {
    // The patient may go with the needle in it.
    if (_isPunctured && _puncturedGrabble.lifeOrNone() && !_puncturedGrabble) OnFixJointBreak();
    if (_isPunctured && punctureType == PunctureType::Item) followTaker();
    if (_isPunctured && punctureType == PunctureType::Npc) followHolder();
    if (!leaving) return;
    if (leaving.isApart()) leaving.end();
    else leaving.renew(); // coming off has given the bone back
}
// The joint feels only a hand that pulls along the needle. To one that goes far any other way the thing comes, too.
void PunctureController::followTaker() {
    constexpr float reach = 0.25f, near = 0.05f; // metres
    Grabber* hand = _puncturedGrabble ? _puncturedGrabble->GetPrimaryGrabber() : nullptr;
    if (!hand || !_punctureJoint) return;
    SceneObject& item = _puncturedGrabble->object();
    if (distance(hand->object().position(), item.position()) < reach) return;
    item.setPosition(moveTowards(hand->object().position(), item.position(), near));
    _punctureJoint->BreakJoint();
}
void PunctureController::followHolder() {
    constexpr float reach = 0.4f, drawn = 0.05f; // metres
    if (!_thisgrabbable || !_punctureJoint) return;
    Grabber* hand = _thisgrabbable->GetPrimaryGrabber();
    bool isFar = hand && distance(hand->object().position(), object().position()) > reach;
    // However slowly it is drawn out: the patient would come along by it, off his chair.
    SceneObject* from = _punctureJoint->springController;
    Vector3 out = -object().directionToWorld(_punctureJoint->moveForward);
    bool isDrawn = hand && from && dot(hand->object().position() - from->position(), out) > drawn;
    if (flesh.slipsOut(*_thisgrabbable) || isFar || isDrawn) _punctureJoint->BreakJoint();
}
void PunctureController::onDestroy() {
    if (_isPunctured && _puncturedRb && punctureType != PunctureType::Item && !world().isQuitting())
        tellPrick(_puncturedRb->object(), false);
}

bool PunctureController::bNearPullOffPuncture() const {
    return int64_t(world().clock.unscaledTime * 1000) - _puncturePullOffTime < 200;
}
bool PunctureController::IsShowOutline() const {
    return !_isPunctured || punctureType == PunctureType::Item ||
           (_thisPropItem && _thisPropItem->propType == PropType::Arrow);
}
SceneObject* PunctureController::GetPointer() {
    return puncturableCollider ? &puncturableCollider->object() : &object();
}
SceneObject* PunctureController::GetPotionParticlePointer() {
    return puncturableSpringCollider ? &puncturableSpringCollider->object() : &object();
}

void PunctureController::tellPrick(SceneObject& part, bool into) {
    if (auto* patient = bridgeOfPatient(part)) patient->NpcOnPrick(&part, into, &object());
}
void PunctureController::ApplyHapticFeedback(float intensity) {
    Grabber* hand = _thisgrabbable ? _thisgrabbable->GetPrimaryGrabber() : nullptr;
    if (hand && hand->HandsGraphics)
        Hestan::InputBridge::Instance().VibrateController(0.1f, intensity, 0.05f, hand->HandSide);
}

// --- in

PunctureType PunctureController::kindOf(SceneObject& other, bool isTiny) const {
    auto* item = other.get<PropItem>();
    return isTiny ? PunctureType::TinyItem : item && item->Spiked ? PunctureType::Item : PunctureType::Npc;
}
void PunctureController::InitializePunctureCollider(Collider* collider, bool bTinyItem, bool forcePuncture) {
    if (SceneObject* thing = collider ? thingOf(*collider) : nullptr)
        InitializePuncture(thing, bTinyItem, forcePuncture);
}
void PunctureController::InitializePuncture(SceneObject* other, bool bTinyItem, bool forcePuncture) {
    if (!_thisgrabbable || _isPunctured || !other) return;
    Body* body = other->get<Body>();
    if (!forcePuncture && (!_thisgrabbable->BeingHeld || !body)) return;
    auto* pierced = other->get<Grabbable>();
    if (!pierced || pierced == _thisgrabbable || world().clock.time - lastPunctureTime < coldingTime) return;

    Ref<PunctureController> self(this);
    punctureType = kindOf(*other, bTinyItem);
    _puncturedRb = body;
    _puncturedGrabble = pierced;
    flesh = StuckIn(*other);
    _puncturedPropItem = other->get<PropItem>();
    if (bTinyItem && _puncturedPropItem) {
        _puncturedPropItem->onKillSelfBeauseExtrusion.clear();
        _puncturedPropItem->onKillSelfBeauseExtrusion.add(*this, &PunctureController::OnKillSelfBeauseExtrusion);
    }
    leaving.end();
    passing = Passing(object(), *other);
    bool isJoined = CreatePunctureJoint();
    if (!self) return;
    if (!isJoined) {
        if (force_joint) refuse();
        return;
    }
    if (!_isPunctured || !_punctureJoint) return; // a listener has ended it
    _punctureJoint->onTinyItemPullPush.clear();
    if (punctureType == PunctureType::TinyItem)
        _punctureJoint->onTinyItemPullPush.add(*this, &PunctureController::LockOnSpringTriggerStayAction);
    _puncturePullOffTime = int64_t(world().clock.unscaledTime * 1000);
    SceneObject* parent = _puncturedGrabble ? _puncturedGrabble->object().parent() : nullptr;
    static const char* const kinds[] = {"None", "TinyItem", "Item", "Npc", "Swab"};
    logInfo("InitializePuncture OK, WhoAmI:{0}, other:{1}, otherParent:{2}, punctureType:{3}", object().name(),
            _puncturedGrabble ? _puncturedGrabble->object().name() : "", parent ? parent->name() : "",
            kinds[int(punctureType)]);
}
// Nothing came of it: all is as it was.
void PunctureController::refuse() {
    if (_puncturedPropItem && punctureType == PunctureType::TinyItem)
        _puncturedPropItem->onKillSelfBeauseExtrusion.clear();
    passing.end();
    _puncturedRb = nullptr;
    _puncturedGrabble = nullptr;
    _puncturedPropItem = nullptr;
    punctureType = PunctureType::None;
}

bool PunctureController::CreatePunctureJoint() {
    Ref<PunctureController> self(this);
    Ref<SceneObject> pierced = _puncturedGrabble->object();
    if (!force_joint) {
        OnJointEvent.raise(pierced);
        if (self && pierced) OnBreakEvent.raise(pierced);
        return false;
    }
    if (!_puncturedGrabble->couldBePunctured) return false;
    bool isIn = punctureType == PunctureType::Item ? skewer() : enter();
    if (!self || !isIn) return false;
    if (_punctureJoint) _punctureJoint->punctureType = punctureType;
    OnJointEvent.raise(pierced);
    if (self) ApplyHapticFeedback(0.2f);
    return bool(self);
}

// A thing goes onto the tool.
bool PunctureController::skewer() {
    Ref<PunctureController> self(this);
    Ref<Grabbable> item = _puncturedGrabble;
    if (Grabber* hand = item->GetPrimaryGrabber()) item->DropItem(hand);
    if (!self || !item) return false;
    FixJoint* joint =
        item->AttachToGrabbable(_thisgrabbable, Hestan::ControllerHand::None, 1, true, nullptr, PunctureType::Npc);
    if (!joint) return false;
    wasRemoteGrabbable = std::exchange(item->RemoteGrabbable, false);
    listenTo(item, true);
    _punctureJoint = joint;
    _isPunctured = true;
    RefreshJointConfig(true);
    if (_puncturedPropItem) _puncturedPropItem->OnFixJoint2Grabbable(&object());
    return self && _isPunctured;
}

// The tool goes into something.
bool PunctureController::enter() {
    Ref<PunctureController> self(this);
    Ref<Grabbable> tool = _thisgrabbable, into = _puncturedGrabble;
    if (punctureType == PunctureType::Npc && _punctureJoint && tool->BAttachToGrabbable())
        tool->DetachFromGrabbable(true);
    if (!self || !tool || !into) return false;
    Ref<Grabber> hand = tool->GetPrimaryGrabber();
    FixJoint* made = nullptr;
    if (hand) hand->PushIntoGrabbable(into, made);
    else made = PushIntoGrabbableBySelf(into);
    if (!self || !tool || !into || !made || !tool->BAttachToGrabbable()) return false;
    _punctureJoint = made;
    _isPunctured = true;
    RefreshJointConfig(true);
    made->OnPunctureGrab(hand, nullptr);
    listenTo(tool, true);
    if (punctureType == PunctureType::TinyItem) {
        if (_puncturedPropItem) _puncturedPropItem->RunEnterExitExtrusionHandle(&object(), true);
        return self && _isPunctured;
    }
    passing = Passing(object(), wholePatient(into->object()));
    tellPrick(into->object(), true);
    return self && _isPunctured;
}
FixJoint* PunctureController::PushIntoGrabbableBySelf(Grabbable* into) {
    FixJoint* joint =
        _thisgrabbable->AttachToGrabbable(into, Hestan::ControllerHand::None, 1, true, nullptr, PunctureType::Npc);
    _thisgrabbable->SwitchToDrag();
    if (!SpringTransform) SpringTransform = world().create("PunctureSpring");
    if (joint) joint->springController = SpringTransform;
    return joint;
}
void PunctureController::RefreshJointConfig(bool registerBreakEvent) {
    if (!_punctureJoint) return;
    FixJoint& joint = *_punctureJoint;
    if (registerBreakEvent) {
        joint.OnBreakEvent.remove(*this, &PunctureController::OnFixJointBreak);
        joint.OnBreakEvent.add(*this, &PunctureController::OnFixJointBreak);
    }
    joint.SetMaxPushPullDepth(puncturePushDepth, puncturePullDepth);
    joint.SetBMoveForward(isMoveForward);
    joint.bDistanceBreak = true;
    joint.SetContraint(lockPositionX, lockPositionY, lockPositionZ);
    joint.SetSingleDirection(bSingleDirection);
    if (_puncturedGrabble)
        _puncturedGrabble->pullOffForce = _puncturedGrabble->pullOffVelocity = std::numeric_limits<float>::infinity();
}

void PunctureController::PushInGrabble(Grabber* grabber, Grabbable* intoGrabbable, Grabbable* grabbable,
                                       FixJoint* joint) {
    if (!grabber || !grabbable || std::exchange(_isInitialized, true)) return;
    Ref<PunctureController> self(this);
    Ref<Grabber> hand(grabber);
    Ref<Grabbable> pierced(grabbable);
    Ref<FixJoint> pin(joint);
    hand->RefreshSpingController(intoGrabbable, joint);
    if (!self || !pierced) return;
    SetPunctureType();
    SetPuncturedGrabble(pierced);
    SetPunctureJoint(pin);
    if (pin) {
        pin->OnPunctureGrab(hand, nullptr);
        pin->punctureType = PunctureType::Npc;
    }
    tellPrick(pierced->object(), true);
    if (!self) return;
    ApplyHapticFeedback(0.2f);
    _isPunctured = true;
}
void PunctureController::SetPunctureJoint(FixJoint* joint) {
    _punctureJoint = joint;
    RefreshJointConfig(true);
}
void PunctureController::SetPuncturedGrabble(Grabbable* grabbable) {
    _puncturedGrabble = grabbable;
    if (!grabbable) return;
    flesh = StuckIn(grabbable->object());
    _puncturedRb = grabbable->object().get<Body>();
    if (_puncturedRb) return; // it goes on moving as it did
    _puncturedRb = grabbable->object().add<Body>();
    _puncturedRb->setKinematic(true);
    _puncturedRb->setUsesGravity(false);
}
void PunctureController::SetAsPunctured() {
    _isPunctured = true;
    SetPunctureType();
}
void PunctureController::ClearPunctureState() {
    _isPunctured = false;
    punctureType = PunctureType::None;
}

// --- squeezing

void PunctureController::OnEnterForBroken(PropItem* item) {
    if (item) item->RunExtrusionHandle(&object(), 1);
}
void PunctureController::OnSpringTriggerStayAction(PropItem* item, float ratio) {
    Ref<PunctureController> self(this);
    if (item) item->RunExtrusionHandle(&object(), ratio);
    if (self && ratio > 0.99f && _puncturedGrabble && _punctureJoint) _punctureJoint->BreakJoint();
}
void PunctureController::LockOnSpringTriggerStayAction(float length) {
    if (_puncturedPropItem)
        OnSpringTriggerStayAction(_puncturedPropItem, clamp01(length / _puncturedPropItem->TinyItemMaxDepth));
}

// --- hands, while it is in

void PunctureController::listenTo(Grabbable* item, bool listens) {
    if (!item) return;
    auto release = punctureType == PunctureType::Item ? &PunctureController::OnItemGrabReleaseEvent
                                                      : &PunctureController::OnTinyItemNpcGrabReleaseEvent;
    item->OnGrabEvent.remove(*this, &PunctureController::onGrabEvent);
    item->OnGrabReleaseEvent.remove(*this, release);
    if (!listens) return;
    item->OnGrabEvent.add(*this, &PunctureController::onGrabEvent);
    item->OnGrabReleaseEvent.add(*this, release);
}
void PunctureController::onGrabEvent(Grabber* grabber) {
    if (!_punctureJoint || !grabber) return;
    grabber->GrabItemRefreshSpingController(_punctureJoint);
    RefreshJointConfig(false);
    _punctureJoint->OnPunctureGrab(grabber, nullptr);
}
void PunctureController::OnItemGrabReleaseEvent(Grabber*) {
    if (_punctureJoint) _punctureJoint->springController = nullptr;
}
void PunctureController::OnTinyItemNpcGrabReleaseEvent(Grabber*) {
    if (_punctureJoint) _punctureJoint->OnPunctureRelease();
}

// --- out

void PunctureController::OnFixJointBreak() {
    Ref<PunctureController> self(this);
    if (Ref<SceneObject> left = _puncturedRb ? &_puncturedRb->object() : nullptr) {
        OnBreakEvent.raise(left);
        if (self && left && punctureType != PunctureType::Item) tellPrick(*left, false);
    }
    if (!self) return;
    ReleasePuncture();
    if (!self) return;
    auto joint = std::exchange(_punctureJoint, nullptr);
    auto* pinned = joint ? joint->object().get<Grabbable>() : nullptr;
    if (joint && !(pinned && pinned->BAttachToGrabbable())) { // else a listener has put it elsewhere
        joint->targetPosition = joint->targetRotation = nullptr;
        joint->punctureType = PunctureType::None;
    }
    punctureType = PunctureType::None;
}

void PunctureController::ReleasePuncture() {
    if (!std::exchange(_isPunctured, false)) return;
    lastPunctureTime = world().clock.time; // else it would go in again at once
    Ref<PunctureController> self(this);
    Ref<FixJoint> joint = _punctureJoint;
    Ref<SceneObject> left = _puncturedRb ? &_puncturedRb->object() : nullptr;
    bool isSkewered = punctureType == PunctureType::Item;
    Ref<Grabbable> item = isSkewered ? _puncturedGrabble : _thisgrabbable;
    if (joint) joint->OnBreakEvent.remove(*this, &PunctureController::OnFixJointBreak);
    listenTo(item, false);
    leaving = std::move(passing);
    if (Ref<PropItem> squeezed = std::exchange(_puncturedPropItem, nullptr)) {
        squeezed->onKillSelfBeauseExtrusion.clear();
        squeezed->RunEnterExitExtrusionHandle(&object(), false);
    }
    if (self && item) {
        if (isSkewered) item->RemoteGrabbable = wasRemoteGrabbable;
        item->DetachFromGrabbable(true);
        if (self && item && !item->BAttachToGrabbable())
            backToHand(*item); // else this is a listener of that very detaching
    }
    if (self && left && !isSkewered) tellPrick(*left, false);
    if (!self) return;
    if (joint) joint->OnPunctureRelease();
    if (self) _puncturedRb = nullptr;
}

DESCRIBE(PuncturableCollider, Component) {
    event<&Self::OnEnterAction>("OnEnterAction");
    event<&Self::OnEnterForBrokenAction>("OnEnterForBrokenAction");
    event<&Self::OnExitAction>("OnExitAction");
    field<&Self::excludePropItemTypes>("excludePropItemTypes");
}
DESCRIBE(PuncturableSpringCollider, Component) {
    event<&Self::OnStayAction>("OnStayAction");
    event<&Self::OnEnterAction>("OnEnterAction");
    field<&Self::CD>("CD");
    field<&Self::bGrab>("bGrab");
}
DESCRIBE(PunctureController, Hestan::OutlineVeto) {
    field<&Self::isMoveForward>("isMoveForward");
    field<&Self::puncturePushDepth>("puncturePushDepth");
    field<&Self::puncturePullDepth>("puncturePullDepth");
    field<&Self::lockPositionX>("lockPositionX");
    field<&Self::lockPositionY>("lockPositionY");
    field<&Self::lockPositionZ>("lockPositionZ");
    field<&Self::bSingleDirection>("bSingleDirection");
    field<&Self::coldingTime>("coldingTime");
    field<&Self::lastPunctureTime>("lastPunctureTime");
    field<&Self::puncturableCollider>("puncturableCollider");
    field<&Self::puncturableSpringCollider>("puncturableSpringCollider");
    field<&Self::punctureType>("punctureType");
    field<&Self::_thisgrabbable>("_thisgrabbable");
    field<&Self::_puncturedRb>("_puncturedRb");
    event<&Self::OnBreakEvent>("OnBreakEvent");
    event<&Self::OnJointEvent>("OnJointEvent");
    field<&Self::force_joint>("force_joint");
    field<&Self::SpringTransform>("SpringTransform");
    property<&Self::PunctureJoint>("PunctureJoint");
    property<&Self::IsPunctured>("IsPunctured");
    property<&Self::bNearPullOffPuncture>("bNearPullOffPuncture");
    property<&Self::IsShowOutline>("IsShowOutline");
    property<&Self::NeedReleaseJoint>("NeedReleaseJoint");
    method<&Self::InitializePuncture>("InitializePuncture");
    method<&Self::InitializePunctureCollider>("InitializePunctureCollider");
    method<&Self::PushInGrabble>("PushInGrabble");
    method<&Self::SetPunctureJoint>("SetPunctureJoint");
    method<&Self::SetPunctureType>("SetPunctureType");
    method<&Self::SetPuncturedGrabble>("SetPuncturedGrabble");
    method<&Self::SetAsPunctured>("SetAsPunctured");
    method<&Self::ClearPunctureState>("ClearPunctureState");
    method<&Self::ForceReleasePuncture>("ForceReleasePuncture");
    method<&Self::GetPointer>("GetPointer");
    method<&Self::GetPotionParticlePointer>("GetPotionParticlePointer");
    method<&Self::onGrabEvent>("onGrabEvent");
}
