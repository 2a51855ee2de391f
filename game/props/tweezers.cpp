/*
 * Controls the tweezers: the angle of their arms, the item between them and the ways to take
 * something out of the patient. `UpdateClampingValue` sets how far they are closed, `onFrame`
 * turns the arms to match, and `clampGrabber` holds the item and reports it through `OnClampEvent`
 * and `OnLoosenEvent`. Items come out either through `ClampRaycaster`, whose ray finds an object
 * that `TryPullOut` then pulls, or through `ClampGrabbableByUI`, which animates the arms and calls
 * `lift` on the way. `TryReleaseByGrabber` ends both kinds of hold. Many calls can destroy the
 * tweezers, hence the repeated `isAlive` checks.
 */
#include "game/props/tweezers.h"

#include "game/grab/grabber.h"
#include "game/mechanisms/grab_highlights.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/puncture.h"
#include "game/scripts/observer.h"

using namespace engine;
using Hestan::ControllerHand;
using Hestan::Grabbable;
using Hestan::Grabber;
using Hestan::SnapZone;

static constexpr int64_t pimpleCameOff = 96004;

static SnapZone* socketOf(SceneObject& item) { return item.parent() ? item.parent()->get<SnapZone>() : nullptr; }

void TweezersController::onCreate() {
    if (!bodyRigidbody) bodyRigidbody = object().get<Body>();
    if (!propItem) propItem = object().get<PropItem>();
    if (!selfGrabbable) selfGrabbable = object().get<Grabbable>();
    // The arms' initial pose counts as fully open. The left angle is stored as a negative one, for
    // example 350 as -10, and `onFrame` adds the 360 again.
    if (leftClampArm) leftMaxAngle = leftClampArm->localEulerAngles().z - 360;
    if (rightClampArm) rightMaxAngle = rightClampArm->localEulerAngles().z;
}

void TweezersController::onStart() {
    listenToClamp(true); // again, because scripts may have set `clampGrabber` after `onEnable`
    if (selfGrabbable) selfGrabbable->ParentHandModel = false;
    auto hand = [&](const char* name) {
        SceneObject* found = world().find(name);
        return found ? found->get<Hestan::HandPhysics>() : nullptr;
    };
    leftHand = hand("leftphysichand");
    rightHand = hand("rightphysichand");
    auto foundOrNull = [](bool isThere) { return isThere ? "found" : "null"; };
    // Missing hands are only logged; `OnClampEvent` then leaves the collisions between hand and
    // item on.
    if (!leftHand || !rightHand)
        logError("leftHand or rightHand is null, leftHand:{0}, rightHand:{1}", foundOrNull(bool(leftHand)),
                 foundOrNull(bool(rightHand)));
}

void TweezersController::onEnable() { listenToClamp(true); }
void TweezersController::onDisable() {
    listenToClamp(false);
    // The animation is stopped first, so that it cannot go on moving the arms of disabled
    // tweezers.
    if (lifting) std::exchange(lifting, nullptr)->kill();
    EndClampGrabbableByUI();
}

void TweezersController::listenToClamp(bool listens) {
    if (!clampGrabber) return;
    // Removing before adding keeps each handler registered once, although both `onEnable` and
    // `onStart` call this.
    clampGrabber->onAfterGrabEvent.remove(*this, &TweezersController::OnClampEvent);
    clampGrabber->onReleaseEvent.remove(*this, &TweezersController::OnLoosenEvent);
    if (!listens) return;
    clampGrabber->onAfterGrabEvent.add(*this, &TweezersController::OnClampEvent);
    clampGrabber->onReleaseEvent.add(*this, &TweezersController::OnLoosenEvent);
}

// --- in a hand

void TweezersController::OnGrab() {
    Grabber* hand = selfGrabbable ? selfGrabbable->GetPrimaryGrabber() : nullptr;
    if (!hand) return;
    // The clamp takes over the side of the holding hand. `OnClampEvent` and the pullable objects
    // read it from there.
    if (clampGrabber) clampGrabber->HandSide = hand->HandSide;
    handController = hand->handPhysics ? hand->handPhysics->object().inChildren<Hestan::HandController>(true) : nullptr;
}

void TweezersController::OnRelease() {
    // Without this check, `regrip` would drop the clamped item and stop a running lift.
    if (isRegripping) return; // the hand only releases the tweezers to grab them again
    if (lifting) std::exchange(lifting, nullptr)->kill();
    EndClampGrabbableByUI();
    TryReleaseByGrabber();
    if (handController) handController->EndCustomGrabBlending();
    handController = nullptr;
    isExtractingPoop = false;
}

// Drops the tweezers, runs `between` while no hand holds them, and grabs them again with the same
// hand. If no hand held them, only `between` runs.
void TweezersController::regrip(const std::function<void()>& between) {
    Ref<Grabber> hand = selfGrabbable ? selfGrabbable->GetPrimaryGrabber() : nullptr;
    // The earlier value is restored at the end, so a nested call does not end the outer one's
    // protection against `OnRelease`.
    bool wasRegripping = std::exchange(isRegripping, true);
    if (hand) selfGrabbable->DropItem(hand);
    if (!isAlive()) return;
    between();
    if (hand && selfGrabbable) hand->GrabGrabbable(selfGrabbable, false, nullptr);
    isRegripping = wasRegripping;
}

void TweezersController::SwitchGrabMode(bool drag) {
    regrip([&] {
        if (selfGrabbable) drag ? selfGrabbable->SwitchToDrag() : selfGrabbable->SwitchToOrigin();
    });
}

// --- the arms

void TweezersController::UpdateClampingValue(float value) {
    // Values from 1 to 2 open the arms again: 1.4 becomes 0.6, and 2 becomes 0. This lets one
    // animation from 0 to 2 close and open them.
    inClampingValue = value > 1 ? 2 - value : value;
    if (handController) handController->SetGrabBlending(inClampingValue);
}

void TweezersController::onFrame() {
    _actionType = ActionType::None;
    if (!InUsed()) return;
    if (shapeChangeProxy && clampGrabber && clampGrabber->HeldGrabbable) {
        // Only the part of the movement after touching the item squeezes it. With a `touchValue`
        // of 0.4, a clamping value of 0.7 gives 0.3 / 0.6 = 0.5. Above 0.9 the squeeze counts as
        // complete, and before the touch it is 0.
        float squeeze = (inClampingValue - touchValue) / (1 - touchValue);
        shapeChangeProxy->ShapeChange(squeeze > 0.9f ? 1 : std::max(squeeze, 0.0f));
        if (!isAlive()) return;
    }
    // `minOpening` keeps the arms from closing further than the item between them allows. An
    // opening of 0.25 between a closed angle of 2 and an open angle of 10 gives 4 degrees.
    float opening = std::max(1 - inClampingValue, minOpening);
    auto turn = [&](SceneObject* arm, float closed, float open) {
        if (!arm) return;
        Vector3 angles = arm->localEulerAngles();
        arm->setLocalEulerAngles({angles.x, angles.y, closed + opening * (open - closed)});
    };
    turn(leftClampArm, leftMinAngle + 360, leftMaxAngle + 360);
    turn(rightClampArm, rightMinAngle, rightMaxAngle);
}

// --- held items

void TweezersController::OnClampEvent(Grabbable* item) {
    if (!item || item->IsSnapZoneProxy) return;
    ControllerHand side = clampGrabber->HandSide;
    Hestan::HandPhysics* hand = side == ControllerHand::Right  ? rightHand
                                : side == ControllerHand::Left ? leftHand
                                                               : nullptr;
    // The hand must not push the item that its own tweezers hold. The collisions stay off until
    // `OnLoosenEvent` ends this.
    handAndItem = hand ? passThrough(hand->object(), item->object()) : IgnoredCollisions();
    if (shapeChangeProxy) shapeChangeProxy->SetClosestClampable(&item->object());
    setExactClampValue(inClampingValue);
    auto* prop = item->object().get<PropItem>();
    PropType kind = prop ? prop->propType : PropType::None;
    // Remembered separately, because the pimple itself may be gone when the tweezers let go.
    isPimpleClamped = kind == PropType::Pimple || kind == PropType::Beripimple;
    if (kind != PropType::BigEarwax) return;
    auto* joint = item->object().get<FixJoint>();
    auto* puncture = item->object().get<PunctureController>();
    // Big earwax that is punctured hangs on a joint, which has to break before the tweezers can
    // carry it away.
    if (joint && puncture && puncture->IsPunctured()) joint->BreakJoint();
}

void TweezersController::OnLoosenEvent(Grabbable* item) {
    handAndItem.end();
    auto* prop = item ? item->object().get<PropItem>() : nullptr;
    // Undoes the `Precise` mode that was set when the tweezers took it.
    if (prop && prop->propType == PropType::Poop) item->GrabMechanic = Hestan::GrabType::Snap;
}

void TweezersController::TryReleaseByGrabber() {
    if (selfGrabbable) selfGrabbable->ParentHandModel = false;
    // A pull started by the ray ends first, and the tweezers are gripped anew, since the pull has
    // moved them away from the hand.
    if (clampRaycaster && clampRaycaster->IsGrabbing()) {
        clampRaycaster->TryReleasePull();
        if (!isAlive()) return;
        regrip([&] {
            if (selfGrabbable) selfGrabbable->ParentHandModel = false;
        });
        if (!isAlive()) return;
    }
    if (shapeChangeProxy) shapeChangeProxy->ShapeChange(0);
    // If a squeezed pimple has disappeared with the patient, only `isPimpleClamped` is left.
    if (isAlive() && clampGrabber && (clampGrabber->HeldGrabbable || isPimpleClamped)) {
        clampGrabber->TryRelease();
        if (!isAlive()) return;
        // The cleanup runs only if the grabber has really let go; otherwise the item stays clamped
        // with its state intact.
        if (!clampGrabber || !clampGrabber->HeldGrabbable) {
            if (std::exchange(isPimpleClamped, false)) letGoOfPimple();
            if (!isAlive()) return;
            touchValue = 0;
            if (auto limb = std::exchange(_clampingLimb, nullptr)) limb->canBeGrabbed = false;
            if (shapeChangeProxy) {
                shapeChangeProxy->ShapeChange(0);
                // Tested again, because the call above may have destroyed the proxy.
                if (shapeChangeProxy) shapeChangeProxy->RemoveClosestClampable();
            }
            isExtractingPoop = false;
        }
    }
    // The ray may look for a new object from now on, whichever kind of hold has just ended.
    if (isAlive() && clampRaycaster) clampRaycaster->EnableClampRaycaster();
}

void TweezersController::letGoOfPimple() {
    regrip([&] {
        // The tweezers may be attached to something themselves. They are detached and put back
        // into their original grab mode between drop and grab, so that the new grab starts from a
        // clean state.
        if (selfGrabbable && selfGrabbable->BAttachToGrabbable()) selfGrabbable->DetachFromGrabbable(true);
        if (selfGrabbable) selfGrabbable->SwitchToOrigin();
    });
    // The joint is destroyed at once, so it is already gone when the observers are called.
    if (auto* joint = object().get<FixJoint>()) SceneObject::destroyNow(*joint);
    Observer::Instance().Dispatch(pimpleCameOff);
}

void TweezersController::SnapToGrab(Grabbable* item) {
    if (!item || !clampGrabber) return;
    // The item is moved before the grab, so that it is held at the tips and not where it lay.
    if (clampPoint) item->object().setPosition(clampPoint->position());
    clampGrabber->GrabGrabbable(item, false, nullptr);
}

void TweezersController::ClampGrabbableFromLua(Grabbable* item) { start(clampAtFrameEnd(item)); }
// `item` is a `Ref`, because it may be destroyed before the frame ends.
Routine TweezersController::clampAtFrameEnd(Ref<Grabbable> item) {
    co_await frameEnd();
    if (item && clampGrabber && !clampGrabber->HeldGrabbable) {
        item->GrabMechanic = Hestan::GrabType::Precise;
        clampGrabber->GrabGrabbable(item, false, nullptr);
    }
    // Reset even if nothing was clamped; otherwise `TryExtractPoopPortion` would refuse further
    // attempts.
    isExtractingPoop = false;
}

// --- lifting something out of the patient

bool TweezersController::prepareLift(Grabbable& item, PropType kind) {
    // Finds what holds the item in the patient and stores it for `lift`. A false result means that
    // this kind cannot be lifted or is no longer attached.
    SceneObject& thing = item.object();
    switch (kind) {
    case PropType::BigEarwax:
    case PropType::Bullet:
    case PropType::Snivel:
        liftedPuncture = thing.get<PunctureController>();
        return liftedPuncture && liftedPuncture->IsPunctured() && liftedPuncture->PunctureJoint();
    case PropType::NoseHair:
        liftedSnapZone = thing.parent() ? thing.parent()->inParents<SnapZone>() : nullptr;
        return bool(liftedSnapZone);
    case PropType::ToothDecay: liftedPullable = thing.get<TweezerPullableController>(); return bool(liftedPullable);
    default: return false;
    }
}

bool TweezersController::ClampGrabbableByUI(Grabbable* item) {
    auto* prop = item ? item->object().get<PropItem>() : nullptr;
    // A running animation blocks a new one, so two items cannot share the stored lift state.
    if (!prop || (lifting && lifting->isActive())) return false;
    // `prepareLift` fills only the member for its own kind, so leftovers of an earlier lift must
    // be cleared or `lift` would act on them, too.
    EndClampGrabbableByUI();
    // A failed `prepareLift` may already have stored a puncture, hence the second clearing.
    if (!prepareLift(*item, prop->propType)) return EndClampGrabbableByUI(), false;
    if (prop->propType == PropType::Snivel) liftedSnapZone = socketOf(item->object());
    liftedItem = item;
    isLiftPending = true;
    // The value runs from 0 to 2: the arms are closed at 1, and open again at 2.
    lifting = tweens::value([this] { return inClampingValue; },
                            [this](float value) {
                                UpdateClampingValue(value);
                                // `lift` runs once, at the first value that reaches `clampWait`,
                                // because `DetachAndGrabItem` clears `isLiftPending`. The
                                // animation then goes on to open the arms.
                                if (isAlive() && isLiftPending && value >= clampWait) lift();
                            },
                            2, clampAnimationLast);
    lifting->target = Ref<Object>(this);
    return true;
}

void TweezersController::lift() {
    // Frees the item from whichever of joint, snap zone or pullable holds it. Each step can run
    // other code, so the next one checks that the tweezers still exist.
    if (liftedPuncture && liftedPuncture->PunctureJoint()) liftedPuncture->PunctureJoint()->BreakJoint();
    if (isAlive() && liftedSnapZone) liftedSnapZone->ReleaseAll();
    if (isAlive() && liftedPullable) liftedPullable->ForcePullOut(this);
    if (isAlive()) DetachAndGrabItem();
}

void TweezersController::DetachAndGrabItem() {
    isLiftPending = false;
    Ref<Grabbable> item = liftedItem;
    if (!item) return;
    if (auto* outline = item->object().get<Outline>()) outline->setEnabled(false);
    // This is the case after `ForcePullOut`, which has already handed the item to the clamp
    // grabber. Detaching it now would tear it out of the tweezers.
    if (clampGrabber && clampGrabber->HeldGrabbable == item) return; // the tweezers already hold it
    item->object().setParent(nullptr);
    if (auto* body = item->object().get<Body>()) {
        body->setKinematic(false);
        body->setUsesGravity(true);
    }
    SnapToGrab(item);
}

void TweezersController::EndClampGrabbableByUI() {
    // The animation is not stopped here. If it is still running, the arms finish their movement
    // without lifting anything.
    isLiftPending = false;
    liftedItem = nullptr;
    liftedPuncture = nullptr;
    liftedPullable = nullptr;
    liftedSnapZone = nullptr;
}

void TweezersController::TryExtractPoopPortion(Grabbable* poop, PropItem*) {
    if (!poop || isExtractingPoop || !clampGrabber || clampGrabber->HeldGrabbable) return;
    // Blocks further attempts until the portion is clamped or the tweezers are released, because
    // the scripts may answer later.
    isExtractingPoop = true;
    float scale = poop->object().localScale().x;
    // The volume is the cube of the scale: 0.5 gives 0.125. If no more than one portion is left,
    // the tweezers take the whole piece.
    if (scale * scale * scale <= POOP_VOLUME_EXTRACT_AMOUNT) return takePoopWhole(*poop, scale);
    // The scripts create the new portion, possibly later.
    if (enc && enc->luaObject) enc->luaObject->call("on_create_small_poop", &poop->object());
    else isExtractingPoop = false;
}

void TweezersController::takePoopWhole(Grabbable& given, float scale) {
    Ref<Grabbable> poop(given);
    guarded("tweezers that take a poop", [&] {
        // The socket must let go first, or two holders would claim the piece. Its release may
        // destroy the piece or the tweezers, which the next line checks.
        if (SnapZone* socket = socketOf(poop->object()); socket && socket->HeldItem == poop) socket->ReleaseAll();
        if (!isAlive() || !poop) return;
        if (auto* size = poop->object().get<Hestan::SnapZoneScale>()) size->Scale = scale;
        poop->GrabMechanic = Hestan::GrabType::Precise;
        if (clampGrabber) clampGrabber->GrabGrabbable(poop, false, nullptr);
    });
    isExtractingPoop = false;
}

// --- the ray

void ClampRaycaster::onFrame() {
    // Closed or busy tweezers forget the object found before, so it cannot be grabbed later by
    // mistake.
    if (!_isEnabled || isGrabbing || !_tweezersController || !_tweezersController->IsMouthOpen)
        return void(HoveredGrabbable = nullptr);
    Hit hit = physics().ray(object().position(), object().forward(), _grabDistance, _grabbableLayers);
    if (!hit) return; // keep the item found before
    SceneObject& thing = *hit.object();
    auto* pullable = thing.get<TweezerPullableController>();
    // Anything else that the ray hits clears the choice, including objects that are already pulled
    // out.
    HoveredGrabbable = pullable && !pullable->_isPulledOut ? thing.get<Grabbable>() : nullptr;
    if (!HoveredGrabbable) return;
    if (auto* light = thing.get<Hestan::GrabbableHighlightHelper>()) light->ClampRaycasterLight();
}

bool ClampRaycaster::begin(bool jumps) {
    if (isGrabbing || !HoveredGrabbable) return false;
    // Must happen before `HoveredGrabbable` is moved to `heldItem`, because the teleport reads it.
    if (jumps) TeleportToGrabbable();
    // Opens the object for grabbing only while the tweezers have it; `TryReleasePull` closes it
    // again unless it came out.
    if (auto* condition = HoveredGrabbable->object().get<GrabbableCondition>()) condition->canBeGrabbed = true;
    isGrabbing = true;
    heldItem = std::exchange(HoveredGrabbable, nullptr);
    return true;
}

void ClampRaycaster::TeleportToGrabbable() {
    if (!_snapToTarget || !_tweezersController) return;
    SceneObject& tool = _tweezersController->object();
    // Moves the tweezers so that the origin of the ray, not their own, lands on the object. With
    // the tweezers at 0.90, the ray at 1.00 and the object at 1.05, they go to 0.95.
    tool.setPosition(tool.position() + HoveredGrabbable->object().position() - object().position());
    heldRoot = HoveredGrabbable->object().root();
}

void ClampRaycaster::TryGrab() {
    if (begin(true) && _grabber) _grabber->GrabGrabbable(heldItem, false, nullptr);
}

void ClampRaycaster::TryClamp() { begin(true); }
void ClampRaycaster::TryPullOut() {
    // No teleport is needed, since `TweezerPullableController` puts the tweezers on the object
    // during the pull.
    if (!begin(false)) return;
    if (auto* pullable = heldItem->object().get<TweezerPullableController>()) pullable->PullItem(_tweezersController);
}

void ClampRaycaster::TryReleasePull() {
    if (_tweezersController) _tweezersController->IsRaycasterClamping = false;
    // `heldItem` is emptied first, so a nested call finds nothing left to release.
    if (Ref<Grabbable> held = std::exchange(heldItem, nullptr)) {
        auto* pullable = held->object().get<TweezerPullableController>();
        bool isOut = pullable && pullable->_isPulledOut; // true: hands can now grab the item, too
        if (auto* condition = held->object().get<GrabbableCondition>()) condition->canBeGrabbed = isOut;
        if (pullable) pullable->ReleasePull();
    }
    // Reset even if the held object was destroyed; otherwise the ray would stay blocked.
    isGrabbing = false;
}

void ClampRaycaster::DisableClampRaycaster() {
    // Only the search stops: an object that is already held stays held until `TryReleasePull`.
    HoveredGrabbable = nullptr;
    _isEnabled = false;
}

DESCRIBE(ClampRaycaster, Component) {
    FIELDS(_tweezersController, _grabber, _grabDistance, _grabbableLayers, _snapToTarget);
    field<&Self::HoveredGrabbable>("HoveredGrabbable").isStored = false;
    field<&Self::_isEnabled>("IsEnabled");
    PROPERTIES(IsGrabbing);
    METHODS(TryGrab, TryClamp, TryPullOut, TryReleasePull, EnableClampRaycaster, DisableClampRaycaster);
}
DESCRIBE_ENUM(TweezersController::ActionType, None, Clamp, Release);
DESCRIBE(TweezersController, Component) {
    constant("POOP_VOLUME_EXTRACT_AMOUNT", Self::POOP_VOLUME_EXTRACT_AMOUNT);
    constant("POOP_SMALL_SCALE_FACTOR", Self::POOP_SMALL_SCALE_FACTOR);
    constant("POOP_MIN_SCALE", Self::POOP_MIN_SCALE);
    FIELDS(enc, bodyRigidbody, propItem, selfGrabbable, clampGrabber, clampRaycaster, leftClampArm, rightClampArm,
           leftMinAngle, rightMinAngle, clampPoint, allowGrabbableNames, _generatingNoseHair, shapeChangeProxy,
           inClampingValue, _clampingLimb, IsMouthOpen, KeepMouseOpen, IsRaycasterClamping, TargetClampOffset);
    field<&Self::_actionType>("_actionType").isStored = false;
    FIELDS(clampWait, clampAnimationLast);
    property<&Self::ExactClampValue, &Self::setExactClampValue>("ExactClampValue");
    PROPERTIES(InUsed, ClampGrabber, DroppingGrabbable);
    METHODS(OnGrab, OnRelease, UpdateClampingValue, TryReleaseByGrabber, SwitchGrabMode, ClampGrabbableByUI,
            EndClampGrabbableByUI, TryExtractPoopPortion, ClampGrabbableFromLua, AdjustClampValueByCollider,
            DetachAndGrabItem, SnapToGrab);
}
