/*
 * Lets a tool pierce props and patients, holds both together with a joint and takes them apart
 * again. The trigger colliders report what they touch; `InitializePuncture` checks and records the
 * target, then `CreatePunctureJoint` attaches the item to the tool (`skewer`) or the tool to the
 * target (`enter`). While pierced, `onFrame` decides when to break the joint, and the break runs
 * `OnFixJointBreak` and `ReleasePuncture`. Events and grab calls can run listeners that destroy
 * the tool or end the puncture, so objects are held in `Ref`, and `isAlive` and `isPunctured` are
 * tested again after them.
 */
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

// Returns the object that a collider belongs to: a bone of the patient, or a prop. Null for an `Insertable`.
static SceneObject* objectOf(const Collider& collider) {
    Grabbable* item = Hestan::grabbableOf(collider);
    SceneObject* found = item ? &item->object() : &collider.object();
    return found->get<Insertable>() ? nullptr : found;
}

// --- the tip

void PuncturableCollider::onTriggerEnter(Collider& collider) {
    SceneObject* found = objectOf(collider);
    if (!found || !found->get<Body>() || !found->get<Grabbable>()) return;
    Ref<Collider> touched(collider);
    Ref<PropItem> item = found->get<PropItem>();
    if (item && item->Broken) OnEnterForBrokenAction(item);
    // The listener may have destroyed the item. Its empty reference would then pass below as an
    // object without a `PropItem`, so the collider is checked too.
    if (!isAlive() || !touched) return;
    // An object without a `PropItem`, such as a bone, is reported in any case; a prop only if it
    // is `Spiked` and its type is not excluded.
    bool isExcluded = item && std::count(excludePropItemTypes.begin(), excludePropItemTypes.end(), item->propType);
    if (!item || (item->Spiked && !isExcluded)) OnEnterAction(touched);
}

void PuncturableCollider::onTriggerExit(Collider& collider) {
    if (objectOf(collider)) OnExitAction(&collider);
}

void PuncturableSpringCollider::onTriggerEnter(Collider& collider) {
    SceneObject* found = objectOf(collider);
    auto* item = found && found->get<Body>() ? found->get<PropItem>() : nullptr;
    if (!item || !item->Broken) return;
    if (item->BeforeBrokenLock) return OnEnterAction(&collider);
    // An entry remembers where the item was when it came in, as the start for its depth in
    // `onStep`. A collider already listed keeps its first position.
    bool isKnown = std::any_of(pushed.begin(), pushed.end(), [&](auto& p) { return p.collider == &collider; });
    if (!isKnown) pushed.push_back({collider, item, found->position()});
}

void PuncturableSpringCollider::onTriggerExit(Collider& collider) {
    SceneObject* found = objectOf(collider);
    if (!found) return;
    std::erase_if(pushed, [&](auto& p) { return p.collider == &collider; });
    // Ratio 0 tells the listeners that the item is no longer squeezed.
    if (auto* item = found->get<PropItem>()) OnStayAction(item, 0);
}

void PuncturableSpringCollider::onStep() {
    if (pushed.empty()) return;
    std::erase_if(pushed, [](auto& p) { return !p.collider || !p.item; });
    // Reports are collected first, because a listener may change `pushed` or destroy this object
    // while they are sent.
    std::vector<std::pair<Ref<PropItem>, float>> due;
    for (Pushed& p : pushed) {
        p.since += world().clock.step;
        if (p.since < CD) continue;
        p.since = 0;
        // Depth is how far the item itself has moved since it entered; movement of the tool does
        // not count. With a `TinyItemMaxDepth` of 0.02, a depth of 0.005 gives a ratio of 0.25.
        // The lower bound also prevents 0 / 0 for an item whose maximum is 0.
        float depth = distance(p.from, p.item->object().position());
        due.emplace_back(p.item, depth > 0.00001f ? clamp01(depth / p.item->TinyItemMaxDepth) : 0);
    }
    for (auto& [item, ratio] : due)
        if (isAlive() && item) OnStayAction(item, ratio);
}

// Otherwise items left behind while this is disabled would still be reported after it is enabled
// again.
void PuncturableSpringCollider::onDisable() { pushed.clear(); }

// --- the tool

void PunctureController::onCreate() {
    if (!_thisgrabbable) _thisgrabbable = object().get<Grabbable>();
    ownProp = object().get<PropItem>();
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
    // End the puncture if the patient has left while the needle was still in.
    if (isPunctured && puncturedItem.identityOrNull() && !puncturedItem) OnFixJointBreak();
    bool isPaused = world().clock.frameTime <= 0; // the hand moves even then
    if (isPunctured && !isPaused && punctureType == PunctureType::Item) followItem();
    if (isPunctured && !isPaused && punctureType == PunctureType::Npc) followHand();
    // Collisions with the pierced object come back only when the two are apart; earlier, physics
    // would push the tool out of it.
    if (!isPunctured && passing.areApart()) passing.end();
}

// The joint breaks only when the hand pulls along the needle. If the hand takes a skewered item far in another
// direction, move the item to the hand and break the joint.
void PunctureController::followItem() {
    constexpr float reach = 0.25f, near = 0.05f; // metres
    Grabber* hand = puncturedItem ? puncturedItem->GetPrimaryGrabber() : nullptr;
    if (!hand || !punctureJoint) return;
    SceneObject& item = puncturedItem->object();
    if (distance(hand->object().position(), item.position()) < reach) return;
    // Ends 5 cm from the hand, on the side where the item was. The joint is broken after the move,
    // so its listeners find the item there.
    item.setPosition(moveTowards(hand->object().position(), item.position(), near));
    punctureJoint->BreakJoint();
}

void PunctureController::followHand() {
    constexpr float reach = 0.4f, drawn = 0.05f; // metres
    if (!_thisgrabbable || !punctureJoint) return;
    Grabber* hand = _thisgrabbable->GetPrimaryGrabber();
    bool isFar = hand && distance(hand->object().position(), object().position()) > reach;
    // Break the joint even if the needle is drawn out slowly; otherwise it would pull the patient off the chair.
    SceneObject* from = punctureJoint->springController;
    // `out` points back along the needle, and only the hand's travel in that direction counts:
    // 0.08 m at 60 degrees to it gives 0.04 and holds, while 0.06 m straight back breaks the
    // joint.
    Vector3 out = -object().directionToWorld(punctureJoint->moveForward);
    bool isDrawn = hand && from && dot(hand->object().position() - from->position(), out) > drawn;
    if (!flesh.slipsOut(*_thisgrabbable) && !isFar && !isDrawn) return;
    // The limb has already moved in this frame; without this, the needle would leave its bruise where the limb was.
    if (puncturedItem && puncturedItem->isActive()) punctureJoint->followTarget();
    punctureJoint->BreakJoint();
}

void PunctureController::onDestroy() {
    // A tool destroyed while it is in a patient still reports that the needle is out. This is
    // skipped at shutdown, and for a skewered item, which is not reported on entry either.
    if (isPunctured && _puncturedRb && punctureType != PunctureType::Item && !world().isQuitting())
        reportPrick(_puncturedRb->object(), false);
}

bool PunctureController::bNearPullOffPuncture() const {
    // True for the first 200 ms after `InitializePuncture` succeeded, measured in unscaled time,
    // so a pause does not extend it.
    return int64_t(world().clock.unscaledTime * 1000) - latestPuncture < 200;
}

bool PunctureController::IsShowOutline() const {
    return !isPunctured || punctureType == PunctureType::Item || (ownProp && ownProp->propType == PropType::Arrow);
}

SceneObject* PunctureController::GetPointer() {
    return puncturableCollider ? &puncturableCollider->object() : &object();
}

SceneObject* PunctureController::GetPotionParticlePointer() {
    return puncturableSpringCollider ? &puncturableSpringCollider->object() : &object();
}

void PunctureController::reportPrick(SceneObject& part, bool into) {
    if (auto* patient = behaviourTreeOf(part)) patient->NpcOnPrick(&part, into, &object());
}

void PunctureController::ApplyHapticFeedback(float intensity) {
    Grabber* hand = _thisgrabbable ? _thisgrabbable->GetPrimaryGrabber() : nullptr;
    if (hand && hand->HandsGraphics)
        Hestan::InputBridge::Instance().VibrateController(0.1f, intensity, 0.05f, hand->HandSide);
}

// --- piercing

PunctureType PunctureController::kindOf(SceneObject& other, bool isTiny) const {
    auto* item = other.get<PropItem>();
    // The caller's tiny flag wins over `Spiked`. Everything else is `Npc`, including a prop that
    // is not `Spiked`.
    return isTiny ? PunctureType::TinyItem : item && item->Spiked ? PunctureType::Item : PunctureType::Npc;
}

void PunctureController::InitializePunctureCollider(Collider* collider, bool bTinyItem, bool forcePuncture) {
    if (SceneObject* found = collider ? objectOf(*collider) : nullptr)
        InitializePuncture(found, bTinyItem, forcePuncture);
}

void PunctureController::InitializePuncture(SceneObject* other, bool bTinyItem, bool forcePuncture) {
    if (!_thisgrabbable || isPunctured || !other) return;
    Body* body = other->get<Body>();
    // Forcing skips only these two checks; the target must still be grabbable, differ from the
    // tool and come after the cooldown. A forced target may have no body, so `_puncturedRb` can be
    // null.
    if (!forcePuncture && (!_thisgrabbable->BeingHeld || !body)) return;
    auto* pierced = other->get<Grabbable>();
    if (!pierced || pierced == _thisgrabbable || world().clock.time - lastPunctureTime < coldingTime) return;

    // The target is recorded before the joint exists, because `CreatePunctureJoint`, `skewer` and
    // `enter` read it from these fields.
    punctureType = kindOf(*other, bTinyItem);
    _puncturedRb = body;
    puncturedItem = pierced;
    flesh = StuckIn(*other);
    puncturedProp = other->get<PropItem>();
    if (bTinyItem && puncturedProp) {
        // Clearing drops the listeners of others too, so this tool is then the only one.
        puncturedProp->onKillSelfBeauseExtrusion.clear();
        puncturedProp->onKillSelfBeauseExtrusion.add(*this, &PunctureController::OnKillSelfBeauseExtrusion);
    }
    passing = passThrough(object(), *other);
    // False is also the normal result without `force_joint`; the recorded target is then kept, and
    // only a failed joint is rolled back.
    if (!CreatePunctureJoint()) {
        if (isAlive() && force_joint) cancelPuncture();
        return;
    }
    if (!isPunctured || !punctureJoint) return; // a listener has already ended the puncture
    punctureJoint->onTinyItemPullPush.clear();
    if (punctureType == PunctureType::TinyItem)
        punctureJoint->onTinyItemPullPush.add(*this, &PunctureController::LockOnSpringTriggerStayAction);
    latestPuncture = int64_t(world().clock.unscaledTime * 1000);
    SceneObject* parent = puncturedItem ? puncturedItem->object().parent() : nullptr;
    // Indexed by the value of `punctureType`, so the order must follow the enum.
    static const char* const kinds[] = {"None", "TinyItem", "Item", "Npc", "Swab"};
    logInfo("InitializePuncture OK, WhoAmI:{0}, other:{1}, otherParent:{2}, punctureType:{3}", object().name(),
            puncturedItem ? puncturedItem->object().name() : "", parent ? parent->name() : "",
            kinds[int(punctureType)]);
}

// Restores the previous state after a puncture that failed.
void PunctureController::cancelPuncture() {
    if (puncturedProp && punctureType == PunctureType::TinyItem) puncturedProp->onKillSelfBeauseExtrusion.clear();
    // No cooldown is started here, so a failed attempt can be repeated at once.
    passing.end();
    _puncturedRb = nullptr;
    puncturedItem = nullptr;
    puncturedProp = nullptr;
    punctureType = PunctureType::None;
}

bool PunctureController::CreatePunctureJoint() {
    Ref<SceneObject> pierced = puncturedItem->object();
    if (!force_joint) {
        // Without a joint the puncture is momentary: listeners get the joint event and, directly
        // after it, the break event.
        OnJointEvent.raise(pierced);
        if (isAlive() && pierced) OnBreakEvent.raise(pierced);
        return false;
    }
    if (!puncturedItem->couldBePunctured) return false;
    bool isIn = punctureType == PunctureType::Item ? skewer() : enter();
    if (!isIn) return false;
    // `skewer` attaches with `Npc` although the kind is `Item`, so the joint gets its real kind
    // here.
    if (punctureJoint) punctureJoint->punctureType = punctureType;
    OnJointEvent.raise(pierced);
    if (isAlive()) ApplyHapticFeedback(0.2f);
    return isAlive();
}

// Attaches the pierced item to the tool.
bool PunctureController::skewer() {
    Ref<Grabbable> item = puncturedItem;
    // The hand lets go first, so that the item follows the tool and not the hand.
    if (Grabber* hand = item->GetPrimaryGrabber()) item->DropItem(hand);
    if (!isAlive() || !item) return false;
    FixJoint* joint =
        item->AttachToGrabbable(_thisgrabbable, Hestan::ControllerHand::None, 1, true, nullptr, PunctureType::Npc);
    if (!joint) return false;
    item->RemoteGrabbable = false; // until it is off the tool
    listenTo(item, true);
    // Must be set before `RefreshJointConfig`, which does nothing without a joint.
    punctureJoint = joint;
    isPunctured = true;
    RefreshJointConfig(true);
    if (puncturedProp) puncturedProp->OnFixJoint2Grabbable(&object());
    return isAlive() && isPunctured;
}

// Attaches the tool to the pierced object.
bool PunctureController::enter() {
    Ref<Grabbable> tool = _thisgrabbable, into = puncturedItem;
    if (punctureType == PunctureType::Npc && punctureJoint && tool->BAttachToGrabbable())
        tool->DetachFromGrabbable(true);
    if (!isAlive() || !tool || !into) return false;
    Ref<Grabber> hand = tool->GetPrimaryGrabber();
    // The hand fills in `made`; a tool that nobody holds attaches itself.
    FixJoint* made = nullptr;
    if (hand) hand->PushIntoGrabbable(into, made);
    else made = PushIntoGrabbableBySelf(into);
    if (!isAlive() || !tool || !into || !made || !tool->BAttachToGrabbable()) return false;
    punctureJoint = made;
    isPunctured = true;
    RefreshJointConfig(true);
    made->OnPunctureGrab(hand, nullptr);
    listenTo(tool, true);
    if (punctureType == PunctureType::TinyItem) {
        if (puncturedProp) puncturedProp->RunEnterExitExtrusionHandle(&object(), true);
    } else {
        // Replaces the exemption from collisions with the pierced part by one for the whole
        // patient, so that the needle does not push against other limbs.
        passing = passThrough(object(), patientRoot(into->object()));
        reportPrick(into->object(), true);
    }
    return isAlive() && isPunctured;
}

FixJoint* PunctureController::PushIntoGrabbableBySelf(Grabbable* into) {
    FixJoint* joint =
        _thisgrabbable->AttachToGrabbable(into, Hestan::ControllerHand::None, 1, true, nullptr, PunctureType::Npc);
    _thisgrabbable->SwitchToDrag();
    // Stands in for the hand that would otherwise drive the joint; made once and reused.
    if (!SpringTransform) SpringTransform = world().create("PunctureSpring");
    if (joint) joint->springController = SpringTransform;
    return joint;
}

void PunctureController::RefreshJointConfig(bool registerBreakEvent) {
    if (!punctureJoint) return;
    FixJoint& joint = *punctureJoint;
    if (registerBreakEvent) {
        // Removing first keeps a single registration however often the joint is configured; two
        // would handle one break twice.
        joint.OnBreakEvent.remove(*this, &PunctureController::OnFixJointBreak);
        joint.OnBreakEvent.add(*this, &PunctureController::OnFixJointBreak);
    }
    joint.SetMaxPushPullDepth(puncturePushDepth, puncturePullDepth);
    joint.SetBMoveForward(isMoveForward);
    joint.bDistanceBreak = true;
    joint.SetContraint(lockPositionX, lockPositionY, lockPositionZ);
    joint.SetSingleDirection(bSingleDirection);
    // No finite pull reaches these limits, so the item cannot be torn off by force or speed; the
    // puncture has to end through the joint.
    if (puncturedItem)
        puncturedItem->pullOffForce = puncturedItem->pullOffVelocity = std::numeric_limits<float>::infinity();
}

void PunctureController::PushInGrabble(Grabber* grabber, Grabbable* intoGrabbable, Grabbable* grabbable,
                                       FixJoint* joint) {
    // The flag is set only when both hand and item are given, so a call with null does not use up
    // the one initialization.
    if (!grabber || !grabbable || std::exchange(isInitialized, true)) return;
    Ref<Grabber> hand(grabber);
    Ref<Grabbable> pierced(grabbable);
    Ref<FixJoint> pin(joint);
    hand->RefreshSpingController(intoGrabbable, joint);
    if (!isAlive() || !pierced) return;
    SetPunctureType();
    // Must precede `SetPunctureJoint`, whose `RefreshJointConfig` sets the pull-off limits of
    // `puncturedItem`.
    SetPuncturedGrabble(pierced);
    SetPunctureJoint(pin);
    if (pin) {
        pin->OnPunctureGrab(hand, nullptr);
        pin->punctureType = PunctureType::Npc;
    }
    reportPrick(pierced->object(), true);
    if (!isAlive()) return;
    ApplyHapticFeedback(0.2f);
    isPunctured = true;
}

void PunctureController::SetPunctureJoint(FixJoint* joint) {
    punctureJoint = joint;
    RefreshJointConfig(true);
}

void PunctureController::SetPuncturedGrabble(Grabbable* grabbable) {
    puncturedItem = grabbable;
    if (!grabbable) return;
    flesh = StuckIn(grabbable->object());
    _puncturedRb = grabbable->object().get<Body>();
    if (_puncturedRb) return; // an existing body keeps its settings
    // Made kinematic and without gravity below, so that the added body does not make the object
    // fall.
    _puncturedRb = grabbable->object().add<Body>();
    _puncturedRb->setKinematic(true);
    _puncturedRb->setUsesGravity(false);
}

void PunctureController::SetAsPunctured() {
    isPunctured = true;
    SetPunctureType();
}

void PunctureController::ClearPunctureState() {
    // Resets the state only. The joint and the listeners stay, and a later `ReleasePuncture`
    // returns at once because `isPunctured` is already false.
    isPunctured = false;
    punctureType = PunctureType::None;
}

// --- squeezing

void PunctureController::OnEnterForBroken(PropItem* item) {
    if (item) item->RunExtrusionHandle(&object(), 1);
}

void PunctureController::OnSpringTriggerStayAction(PropItem* item, float ratio) {
    if (item) item->RunExtrusionHandle(&object(), ratio);
    // A full squeeze ends the puncture. The handler above may have destroyed the tool or released
    // the item, hence the checks.
    if (isAlive() && ratio > 0.99f && puncturedItem && punctureJoint) punctureJoint->BreakJoint();
}

void PunctureController::LockOnSpringTriggerStayAction(float length) {
    // Turns the joint's length into the same kind of ratio as in `onStep`: 0.015 of 0.02 gives
    // 0.75.
    if (puncturedProp) OnSpringTriggerStayAction(puncturedProp, clamp01(length / puncturedProp->TinyItemMaxDepth));
}

// --- grabbing and releasing during a puncture

void PunctureController::listenTo(Grabbable* item, bool listens) {
    if (!item) return;
    // The release handler depends on `punctureType`, so listening must end before the type
    // changes; otherwise the wrong handler is removed and the right one stays.
    auto release = punctureType == PunctureType::Item ? &PunctureController::OnItemGrabReleaseEvent
                                                      : &PunctureController::OnTinyItemNpcGrabReleaseEvent;
    item->OnGrabEvent.remove(*this, &PunctureController::onGrabEvent);
    item->OnGrabReleaseEvent.remove(*this, release);
    if (!listens) return;
    item->OnGrabEvent.add(*this, &PunctureController::onGrabEvent);
    item->OnGrabReleaseEvent.add(*this, release);
}

void PunctureController::onGrabEvent(Grabber* grabber) {
    if (!punctureJoint || !grabber) return;
    grabber->GrabItemRefreshSpingController(punctureJoint);
    RefreshJointConfig(false);
    punctureJoint->OnPunctureGrab(grabber, nullptr);
}

void PunctureController::OnItemGrabReleaseEvent(Grabber*) {
    // With the hand gone, the joint has no controller until `onGrabEvent` lets the next hand
    // refresh it.
    if (punctureJoint) punctureJoint->springController = nullptr;
}

void PunctureController::OnTinyItemNpcGrabReleaseEvent(Grabber*) {
    if (punctureJoint) punctureJoint->OnPunctureRelease();
}

// --- coming out

void PunctureController::OnFixJointBreak() {
    if (Ref<SceneObject> left = _puncturedRb ? &_puncturedRb->object() : nullptr) {
        OnBreakEvent.raise(left);
        if (isAlive() && left && punctureType != PunctureType::Item) reportPrick(*left, false);
    }
    if (!isAlive()) return;
    // Needs `punctureJoint` and `punctureType` as they were, so both are reset only afterwards.
    ReleasePuncture();
    if (!isAlive()) return;
    auto joint = std::exchange(punctureJoint, nullptr);
    auto* pinned = joint ? joint->object().get<Grabbable>() : nullptr;
    if (joint && !(pinned && pinned->BAttachToGrabbable())) { // a listener may have attached the tool elsewhere
        joint->targetPosition = joint->targetRotation = nullptr;
        joint->punctureType = PunctureType::None;
    }
    punctureType = PunctureType::None;
}

void PunctureController::ReleasePuncture() {
    // Detaching can lead back here through a listener; the cleared flag makes the nested call
    // return at once.
    if (!std::exchange(isPunctured, false)) return;
    lastPunctureTime = world().clock.time; // starts the cooldown; otherwise the tool would pierce again at once
    Ref<FixJoint> joint = punctureJoint;
    Ref<SceneObject> left = _puncturedRb ? &_puncturedRb->object() : nullptr;
    bool isSkewered = punctureType == PunctureType::Item;
    // What has to be detached is the side that was attached: the item after `skewer`, the tool
    // after `enter`.
    Ref<Grabbable> item = isSkewered ? puncturedItem : _thisgrabbable;
    // Unregistered before detaching, so that the detachment is not handled as another break.
    if (joint) joint->OnBreakEvent.remove(*this, &PunctureController::OnFixJointBreak);
    listenTo(item, false);
    if (Ref<PropItem> squeezed = std::exchange(puncturedProp, nullptr)) {
        squeezed->onKillSelfBeauseExtrusion.clear();
        squeezed->RunEnterExitExtrusionHandle(&object(), false);
    }
    if (isAlive() && item) {
        item->DetachFromGrabbable(true);
        // If the item is still attached, this was called by a listener while it detaches.
        if (isAlive() && item && !item->BAttachToGrabbable()) backToHand(*item);
    }
    if (isAlive() && left && !isSkewered) reportPrick(*left, false);
    if (!isAlive()) return;
    if (joint) joint->OnPunctureRelease();
    // `passing` is left active: `onFrame` ends it once the two are apart.
    _puncturedRb = nullptr;
}

DESCRIBE(PuncturableCollider, Component) {
    EVENTS(OnEnterAction, OnEnterForBrokenAction, OnExitAction);
    FIELDS(excludePropItemTypes);
}
DESCRIBE(PuncturableSpringCollider, Component) {
    EVENTS(OnStayAction, OnEnterAction);
    FIELDS(CD, bGrab);
}
DESCRIBE(PunctureController, Hestan::OutlineVeto) {
    FIELDS(isMoveForward, puncturePushDepth, puncturePullDepth, lockPositionX, lockPositionY, lockPositionZ,
           bSingleDirection, coldingTime, lastPunctureTime, puncturableCollider, puncturableSpringCollider,
           punctureType, _thisgrabbable, _puncturedRb);
    EVENTS(OnBreakEvent, OnJointEvent);
    FIELDS(force_joint, SpringTransform);
    PROPERTIES(PunctureJoint, IsPunctured, bNearPullOffPuncture, IsShowOutline, NeedReleaseJoint);
    METHODS(InitializePuncture, InitializePunctureCollider, PushInGrabble, SetPunctureJoint, SetPunctureType,
            SetPuncturedGrabble, SetAsPunctured, ClearPunctureState, ForceReleasePuncture, GetPointer,
            GetPotionParticlePointer, onGrabEvent);
}
