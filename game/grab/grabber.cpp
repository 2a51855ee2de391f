/*
 * Turns the grip input of a hand, or the requests of a script, into grabbing, holding and
 * releasing one item at a time. Each frame, `onFrame` tells the candidates found by
 * `GrabbablesInTrigger` about changes, reads the input and calls `TryGrab` or `TryRelease`. A
 * distant item passes through `flyingGrabbable` first, and `GrabGrabbable` then makes it
 * `HeldGrabbable`. Letting go runs through the item: `DropItem` leads back to `DidDrop`, which
 * clears the hand's state. Listeners run in the middle of these steps and may destroy the hand or
 * the item, so both are tested again after such calls.
 */
#include "game/grab/grabber.h"

#include "engine/input/input.h"
#include "engine/physics/body.h"
#include "game/controls/controller_changes.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"
#include "game/grab/player_rig.h"
#include "game/grab/snap_zone.h"
#include "game/grab/spring_controller.h"

using namespace engine;

namespace Hestan {

// Any side other than `Right` gives the left device, so `isControllerLost` has to rule out `None`
// before it asks.
static InputDevice* controllerOf(const Grabber& hand) {
    bool isRight = hand.HandSide == ControllerHand::Right;
    return hand.world().part<Input>().device(isRight ? InputDevice::RightHand : InputDevice::LeftHand);
}

void Grabber::onStart() {
    // Recorded before anything can move the hand, because `returnToOrigin` restores this pose
    // after a `TeleportGrab`.
    origin = {object().localPosition(), object().localRotation()};
    rb = object().get<Body>();
    if (!rb) { // kinematic, so that held items don't push the hand
        rb = object().add<Body>();
        rb->setKinematic(true);
    }
    grabsInTrigger = object().get<GrabbablesInTrigger>();
    if (!handPhysics) handPhysics = object().inParents<HandBody>();
    joint = object().get<ConfigurableJoint>();
    // The joint is on the physical hand, if there is one, so that obstacles that stop a held item stop the hand too.
    if (!joint) {
        SceneObject& holder = handPhysics ? handPhysics->object() : object();
        // The joint is disabled as it is added, so that it doesn't act on the hand while nothing
        // is held.
        joint = static_cast<ConfigurableJoint&>(
            holder.add(classOf<ConfigurableJoint>(), [](Component& added) { added.setEnabled(false); }));
        joint->rotationDriveMode = ConfigurableSettings::DriveMode::Slerp;
    }
    input = InputBridge::Instance();
    if (HandsGraphics) {
        HandsGraphics->isHidden = true; // so that a copy of a held item doesn't include the hand
        // Parent, local pose and scale are what `ResetHandGraphics` restores, so they must be read
        // before the first grab can change them.
        handsGraphicsParent = HandsGraphics->parent();
        handsGraphicsPose = {HandsGraphics->localPosition(), HandsGraphics->localRotation()};
        handsGraphicsScale = HandsGraphics->localScale();
        handsGraphicsGrabberOffset = object().toLocal(HandsGraphics->position());
        handsGraphicsGrabberOffsetRotation = object().localEulerAngles();
    }
    if (rb->isKinematic()) rb->setCollisionMode(CollisionMode::ContinuousSpeculative);
    // An assigned tracker comes first, then one on this object, then a new one. Only a new one is
    // given this hand's side; the others keep their own setting.
    if (!velocityTracker) {
        velocityTracker = object().get<VelocityTracker>();
        if (!velocityTracker) {
            velocityTracker = object().add<VelocityTracker>();
            velocityTracker->controllerHand = HandSide;
        }
    }
    springController = object().inChildren<SpringController>();
    if (!RigidGrabPoint && springController) RigidGrabPoint = springController->object();
    // Comes after the setup above, since a grab may already use the joint, the tracker and the
    // stored pose of the hand graphics.
    if (EquipGrabbableOnStart) GrabGrabbable(EquipGrabbableOnStart, false, nullptr);
    // Restarts the grace period of `isControllerLost` when the device of this side goes away.
    world().part<ControllerChanges>().onChange.add(*this, [this](ControllerHand hand) {
        if (hand == HandSide && !controllerOf(*this)) controllerLostFor = 0;
    });
}

// `onStart` searches the children; if that found nothing, the parents are searched here. A failed
// search is repeated at the next call.
SpringController* Grabber::GetSpringController() {
    if (!springController) springController = object().inParents<SpringController>();
    return springController;
}

void Grabber::onFrame() {
    if (flyingGrabbable) {
        flyingTime += world().clock.frameTime;
        // An item that hasn't arrived after 5 seconds is given up, because a set `flyingGrabbable`
        // blocks grabs of other items.
        if (flyingTime > 5) resetFlyingGrabbable();
    }
    if (isAway && !HoldingItem()) returnToOrigin(); // the item was taken without a release
    checkGrabbableEvents();
    // `isControllerLost` has to stay the first operand: it also counts the time of the loss, so it
    // must run in each frame that gets here. Forced grabs and releases work without a controller.
    if (isControllerLost() && !ForceGrab && !ForceRelease) return;
    // Must precede the input checks, which read `FreshGrip` and `waitsForRelease`.
    updateFreshGrabStatus();
    // One frame either grabs or releases, so a single toggle press can't do both. `ForceGrab` wins
    // over `ForceRelease`. `CanDropRelease` and `isAutoAttach` hold back only the player's input,
    // not `ForceRelease`.
    if ((!HoldingItem() && InputCheckGrab()) || ForceGrab) TryGrab();
    else if (((HoldingItem() || RemoteGrabbingItem()) && inputCheckRelease() && CanDropRelease && !isAutoAttach) ||
             ForceRelease)
        TryRelease();
}

// A hand that is destroyed or hidden drops its item. A prop keeps its item, which is hidden with it. Clearing the
// candidates keeps them from staying highlighted.
void Grabber::onDisable() {
    if (world().isQuitting()) return;
    // If only this component is disabled while its object stays active, the item remains in the
    // hand.
    bool isGone = !object().isActive() || isBeingDestroyed();
    if (isGone && !IsProp) {
        if (HeldGrabbable) HeldGrabbable->DropItem(this, false, true, false);
        resetFlyingGrabbable();
    }
    if (!grabsInTrigger) return;
    grabsInTrigger->ClosestGrabbable = nullptr;
    grabsInTrigger->setClosestRemoteGrabbable(nullptr);
    // With both candidates cleared, this call sends the "no longer closest" events and removes
    // this hand from the items' valid grabbers.
    checkGrabbableEvents();
}

// --- input

// True while a controller has been disconnected for less than `grace`, and in the frame in which it returns: its input
// would look like an open hand, and then like a new grip. After a longer loss the hand has come to rest, so it drops
// its item without throwing it. A hand that returns closed takes nothing until it has opened.
bool Grabber::isControllerLost() {
    constexpr float grace = 0.3f; // seconds
    if (HandSide == ControllerHand::None) return false;
    InputDevice* controller = controllerOf(*this);
    bool isConnected = controller && controller->has(Control::Grip);
    // `exchange` yields the value from before this frame, so the first frame of a loss tests 0 and
    // counts as lost. With frames of 0.125 s the tested values are 0, 0.125, 0.25 and 0.375: three
    // frames are bridged, and the fourth is treated as an open hand. While the headset is off, the
    // cap of 0.15 keeps the value below `grace`, so the loss doesn't run out.
    float wasLostFor = std::exchange(controllerLostFor, isConnected ? 0 : controllerLostFor + world().clock.frameTime);
    // Players who look out of the headset for a moment keep their item, but don't hang on a ladder.
    if (world().part<ControllerChanges>().isHeadsetTakenOff && HeldGrabbable && HeldGrabbable->CanBeMoved())
        controllerLostFor = std::min(controllerLostFor, grace / 2);
    // The first connection isn't a return. `neverConnected` stays exact while frame times are
    // added, because neighbouring floats near 1e9 are 64 apart.
    bool isBack = isConnected && wasLostFor > 0 && wasLostFor < neverConnected;
    if (isBack) waitsForRelease = true;
    return isBack || (!isConnected && wasLostFor < grace);
}

void Grabber::updateFreshGrabStatus() {
    float grip = getGrabInput(GrabButton::Grip);
    // Between the two thresholds nothing changes. With the defaults, a grip of 0.7 neither renews
    // `FreshGrip` nor adds to `currentGrabTime`; only 0.5 or less starts over.
    if (grip <= ReleaseGripAmount) {
        currentGrabTime = 0;
        FreshGrip = true;
    }
    if (grip > GripAmount) currentGrabTime += world().clock.frameTime;
    if (currentGrabTime > GrabCheckSeconds) FreshGrip = false;
    // Looks at grip, trigger and `GrabAction` together, so the wait ends only when all of them are
    // open.
    if (squeeze(GrabButton::GripOrTrigger) <= ReleaseGripAmount) waitsForRelease = false;
}

static constexpr const char* inheritWarning =
    "Inherit found on both Grabber and Grabbable. Consider updating the Grabber's DefaultHoldType";

// The item's own type comes first, then the hand's default. If both are `Inherit`, a warning is
// logged and `HoldDown` is used, so callers never get `Inherit`.
HoldType Grabber::getHoldType(Grabbable* item) {
    HoldType type = item ? item->Grabtype : HoldType::Inherit;
    if (type == HoldType::Inherit) type = DefaultHoldType;
    if (type != HoldType::Inherit) return type;
    logWarning(inheritWarning);
    return HoldType::HoldDown;
}

GrabButton Grabber::GetGrabButton(Grabbable* item) {
    GrabButton button = item ? item->GrabButton : GrabButton::Inherit;
    if (button == GrabButton::Inherit) button = DefaultGrabButton;
    if (button != GrabButton::Inherit) return button;
    logWarning(inheritWarning);
    return GrabButton::Grip;
}

// Fetches the input bridge if `onStart` hasn't done so yet. A prop with side `None` reads as an
// open hand, and so does `Inherit`.
float Grabber::getGrabInput(GrabButton button) {
    if (!input) input = InputBridge::Instance();
    if (HandSide == ControllerHand::None) return 0;
    bool right = HandSide == ControllerHand::Right;
    float grip = right ? input->RightGrip : input->LeftGrip, trigger = right ? input->RightTrigger : input->LeftTrigger;
    switch (button) {
    case GrabButton::Grip: return grip;
    case GrabButton::Trigger: return trigger;
    case GrabButton::GripOrTrigger: return std::max(grip, trigger);
    default: return 0;
    }
}

bool Grabber::getToggleInput(GrabButton button) {
    if (!input) input = InputBridge::Instance();
    if (HandSide == ControllerHand::None) return false;
    bool right = HandSide == ControllerHand::Right;
    bool grip = right ? input->RightGripDown : input->LeftGripDown,
         trigger = right ? input->RightTriggerDown : input->LeftTriggerDown;
    switch (button) {
    case GrabButton::Grip: return grip;
    case GrabButton::Trigger: return trigger;
    case GrabButton::GripOrTrigger: return grip || trigger;
    default: return false;
    }
}

bool Grabber::GetInputDownForGrabbable(Grabbable* item) {
    if (!item) return false;
    HoldType type = getHoldType(item);
    GrabButton button = GetGrabButton(item);
    // A forced grab skips every check below, even `bGrabbable`, but still needs an item.
    if (ForceGrab) return true;
    if (!item->bGrabbable) return false;
    // A toggle is decided by the press itself, so the two rules for buttons that stay closed don't
    // apply to it.
    if (type == HoldType::Toggle) return getToggleInput(button);
    // Only the grip is timed in `updateFreshGrabStatus`, so this limit doesn't concern the
    // trigger.
    if (button == GrabButton::Grip && !FreshGrip) return false;
    if (waitsForRelease) return false;
    return squeeze(button) >= GripAmount;
}

float Grabber::squeeze(GrabButton button) {
    return std::max(getGrabInput(button), GrabAction ? GrabAction->value() : 0);
}

bool Grabber::inputCheckRelease() {
    // A flying item comes first, so letting go of the button during the flight cancels it.
    Grabbable* item = flyingGrabbable ? flyingGrabbable : HeldGrabbable;
    if (!item) return false;
    GrabButton button = GetGrabButton(item);
    // The release threshold lies below the grab threshold, so that a wavering finger doesn't drop
    // the item: with the defaults, a grip closed to 0.9 holds until it falls to 0.5.
    return getHoldType(item) == HoldType::Toggle ? getToggleInput(button) : squeeze(button) <= ReleaseGripAmount;
}

Grabbable* Grabber::getClosestOrRemote() const {
    if (!grabsInTrigger) return nullptr;
    // An item within reach wins over a distant one, as in `TryGrab`.
    return grabsInTrigger->ClosestGrabbable ? grabsInTrigger->ClosestGrabbable.get()
                                            : grabsInTrigger->ClosestRemoteGrabbable();
}

// Taking an item out of another hand can require this hand to stay near it for a while. With
// `GrabCheckSeconds` at 0.5, a hand that is too far away renews the time stamp about every 0.25 s.
// On arrival the stamp is thus up to 0.25 s old, and a press counts after a further 0.25 to 0.5 s.
// Other candidates depend on the button alone.
bool Grabber::InputCheckGrab() {
    Grabbable* item = getClosestOrRemote();
    bool isPressed = GetInputDownForGrabbable(item);
    if (!item || !item->BeingHeld || item->SecondaryGrabBehavior != OtherGrabBehavior::SwapHands ||
        !item->limitSwapHand || item->limitSwapHand->swapDistance <= 0)
        return isPressed;
    LimitSwapHand& limit = *item->limitSwapHand;
    double now = world().clock.time, elapsed = now - limit.lastNotPassedTime;
    if (distance(item->object().position(), object().position()) <= limit.swapDistance)
        return isPressed && elapsed >= GrabCheckSeconds;
    if (elapsed >= 0.5f * GrabCheckSeconds) limit.lastNotPassedTime = now;
    return false;
}

// --- events for the candidates

void Grabber::checkGrabbableEvents() {
    if (!grabsInTrigger) return;
    auto change = [this](Ref<Grabbable>& previous, Grabbable* current, auto noLonger, auto becomes) {
        // Compares and keeps references rather than plain pointers, because the listeners called
        // below may destroy either item.
        Ref<Grabbable> next(current);
        if (previous == next) return;
        if (Ref<Grabbable> former = previous) {
            notifyListeners(former->object().all<GrabbableEvents>(), noLonger);
            if (former) former->RemoveValidGrabber(this);
        }
        // A hand that holds something doesn't announce a new candidate, but still remembers it
        // below.
        if (next && !HoldingItem()) {
            notifyListeners(next->object().all<GrabbableEvents>(), becomes);
            if (next) next->AddValidGrabber(this);
        }
        previous = next;
    };
    change(
        previousClosest, grabsInTrigger->ClosestGrabbable,
        [this](GrabbableEvents& l) {
            // The first call may destroy the listener, so the second is made only if it still
            // exists. The other three callbacks do the same.
            Ref<GrabbableEvents> alive(l);
            l.OnNoLongerClosestGrabbable(HandSide);
            if (alive) alive->OnNoLongerClosestGrabbable(this);
        },
        [this](GrabbableEvents& l) {
            Ref<GrabbableEvents> alive(l);
            l.OnBecomesClosestGrabbable(HandSide);
            if (alive) alive->OnBecomesClosestGrabbable(this);
        });
    // `change` ignores an unchanged candidate. One that was found while the hand was full would
    // otherwise not be registered after the hand is emptied.
    if (grabsInTrigger->ClosestGrabbable && !HoldingItem()) grabsInTrigger->ClosestGrabbable->AddValidGrabber(this);
    change(
        previousClosestRemote, grabsInTrigger->ClosestRemoteGrabbable(),
        [this](GrabbableEvents& l) {
            Ref<GrabbableEvents> alive(l);
            l.OnNoLongerClosestRemoteGrabbable(HandSide);
            if (alive) alive->OnNoLongerClosestRemoteGrabbable(this);
        },
        [this](GrabbableEvents& l) {
            Ref<GrabbableEvents> alive(l);
            l.OnBecomesClosestRemoteGrabbable(HandSide);
            if (alive) alive->OnBecomesClosestRemoteGrabbable(this);
        });
}

// --- grabbing

bool Grabber::mayGrab(const Grabbable& item) const {
    return !_onlyGrabSpecificItems || item.object().tag() == _specificItemTag;
}

// `TeleportGrab` moves only this object, so the physical hand's pose doesn't apply while `isAway`.
Pose Grabber::closingPose() const { return handPhysics && !isAway ? handPhysics->closingPose() : object().pose(); }

std::array<Vector3, 2> Grabber::gripPoints() const {
    Pose hand = closingPose();
    if (!handPhysics) return {hand.position, hand.position};
    // Mirrors the sideways offset: x is 0.02 for the left hand and -0.02 for the right. Without a
    // physical hand both points coincide.
    float inwards = HandSide == ControllerHand::Left ? 1 : -1;
    return {hand.position, hand.position + hand.rotation * Vector3(0.02f * inwards, 0.035f, 0.06f)};
}

// For a near item, the result tells whether it is now held; for a distant one, only that it is on
// its way. A near item that refuses this hand ends the attempt, without a fallback to the distant
// one.
bool Grabber::TryGrab() {
    if (HoldingItem() || !grabsInTrigger) return false;
    if (Grabbable* candidate = grabsInTrigger->ClosestGrabbable) {
        if (!candidate->CanThisHandGrabbed(HandSide == ControllerHand::Right)) return false;
        GrabGrabbable(candidate, false, nullptr);
        return HeldGrabbable == candidate;
    }
    Grabbable* remote = grabsInTrigger->ClosestRemoteGrabbable();
    return remote && !flyingGrabbable && mayGrab(*remote) && startRemoteGrab(*remote);
}

void Grabber::RemoteGrabGrabbable(Grabbable* item) {
    if (item && !flyingGrabbable) startRemoteGrab(*item);
}

bool Grabber::startRemoteGrab(Grabbable& item) {
    // `TryRelease` couldn't free the hand in these cases, so the item would arrive at a full hand.
    bool keepsHeldItem = HeldGrabbable && (isSnapToParent || !HeldGrabbable->CanBeDropped);
    if (keepsHeldItem || !item.IsGrabbable(true)) return false;
    // Set before the calls, because `TeleportGrab` leads to `GrabGrabbable`, which clears it. Set
    // afterwards, it would mark an item already in the hand as still flying.
    flyingGrabbable = item;
    flyingTime = 0;
    if (item.EnableTeleportGrab) TeleportGrab(&item, nullptr);
    else item.GrabRemoteItem(*this);
    return true;
}

void Grabber::resetFlyingGrabbable() {
    // The other hand may have pulled the item to itself since.
    if (Ref<Grabbable> flying = std::exchange(flyingGrabbable, nullptr); flying && flying->FlyingToGrabber() == this)
        flying->ResetGrabbing();
    flyingTime = 0;
}

void Grabber::GrabGrabbable(Grabbable* given, bool forceEnableGrabTrans, GrabPoint* specifiedPoint) {
    Ref<Grabbable> item(given);
    Ref<GrabPoint> point(specifiedPoint);
    if (!item || !mayGrab(*item) || !item->isEnabled() || (flyingGrabbable && flyingGrabbable != item)) return;
    // An item that this hand holds is taken again only to move the grip to another point.
    bool changesGrip = point && point != item->ActiveGrabPoint && item->GetPrimaryGrabber() == this;
    if (HeldGrabbable == item && !changesGrip) return;
    // Cleared before `TryRelease`, which would otherwise reset the arriving item through
    // `resetFlyingGrabbable`.
    flyingGrabbable = nullptr;
    flyingTime = 0;
    if (HeldGrabbable) TryRelease();
    if (!isAlive() || !item) return;
    if (HeldGrabbable) { // still holds an item that can't be dropped
        if (item->FlyingToGrabber() == this) item->ResetGrabbing();
        return;
    }
    // Set before the event and `GrabItem`, so that listeners already see the hand as full.
    HeldGrabbable = item;
    FreshGrip = waitsForRelease = false;
    // An item may be taken out of a snap zone, so only one that enters a zone during the event
    // ends the grab.
    bool wasInZone = item->isInZone();
    onGrabEvent.raise(item.get());
    if (!isAlive() || !item || HeldGrabbable != item) return;
    if (item->isInZone() && !wasInZone) return void(HeldGrabbable = nullptr); // moved into a snap zone by a listener
    // A dynamic grab point is moved to where the hand is now. This has to happen before
    // `GrabItem`, which works with the points.
    if (auto points = item->GetGrabPoints(HandSide); !points.empty() && points[0]->IsDynamic && HandsGraphics)
        points[0]->object().setPose(HandsGraphics->position(), object().rotation());
    item->GrabItem(*this, forceEnableGrabTrans, point);
    if (!isAlive()) return;
    if (!item || (HeldGrabbable == item && !item->BeingHeld))
        HeldGrabbable = nullptr; // the item refused the grab or was destroyed
    if (!item || HeldGrabbable != item) return;
    onAfterGrabEvent.raise(item.get());
    if (item && isAlive()) item->OnGrabFinalEvent.raise(this);
}

void Grabber::TeleportGrab(Grabbable* grabbable, GrabPoint* specifiedPoint) {
    if (!grabbable || HeldGrabbable == grabbable || !grabbable->IsGrabbable(false)) return;
    object().setPose(grabbable->object().pose());
    // Set before the grab: if the item refuses, `onFrame` finds an empty hand that is away and
    // brings it back.
    isAway = true;
    if (velocityTracker) velocityTracker->ignoreJump(); // otherwise the jump would count as velocity and throw the item
    GrabGrabbable(grabbable, false, specifiedPoint);
}

// --- releasing

void Grabber::returnToOrigin() {
    object().setLocalPose(origin.position, origin.rotation);
    if (std::exchange(isAway, false) && velocityTracker) velocityTracker->ignoreJump();
}
void Grabber::OnRestPositon() { returnToOrigin(); }

void Grabber::DidDrop() {
    // Emptied first, so that everything called from here on sees a free hand.
    Ref<Grabbable> item = std::exchange(HeldGrabbable, nullptr);
    // The item left a closed hand, for example at a grip of 0.8 with a threshold of 0.5. Without
    // the wait, the hand could take it again at once.
    if (item && squeeze(GetGrabButton(item)) > ReleaseGripAmount) waitsForRelease = true;
    object().setLocalEulerAngles(Vector3(0));
    LastDropTime = world().clock.time;
    resetFlyingGrabbable();
    ResetHandGraphics();
    // Raised last, when the hand's state and graphics are restored, so a listener can start a new
    // grab.
    if (item) onReleaseEvent.raise(item.get());
}

// An item with `CanBeDropped` false stays in `HeldGrabbable`, so callers that need a free hand
// must check it afterwards.
void Grabber::TryRelease() {
    if (isSnapToParent) return;
    if (HeldGrabbable && HeldGrabbable->CanBeDropped) HeldGrabbable->DropItem(this);
    if (!isAlive()) return;
    returnToOrigin();
    resetFlyingGrabbable();
}

void Grabber::HideHandGraphics() {
    if (HandsGraphics) HandsGraphics->setActive(false);
}

void Grabber::ResetHandGraphics() {
    if (!HandsGraphics) return;
    HandsGraphics->setActive(true);
    // The parent has to be restored before the pose and scale, which are relative to it.
    HandsGraphics->setParent(handsGraphicsParent);
    HandsGraphics->setLocalPose(handsGraphicsPose.position, handsGraphicsPose.rotation);
    HandsGraphics->setLocalScale(handsGraphicsScale);
}

Vector3 Grabber::GetGrabberAveragedVelocity() const {
    return velocityTracker ? velocityTracker->GetWeightedVelocity() : Vector3(0);
}
Vector3 Grabber::GetGrabberAveragedAngularVelocity() {
    return velocityTracker ? velocityTracker->GetWeightedAngularVelocity() : Vector3(0);
}
Vector3 Grabber::GetPhysicalVelocity() {
    // The physical hand's body is preferred, because it shows how the hand really moved when
    // obstacles hold it back.
    Body* body = handPhysics && handPhysics->rigid ? handPhysics->rigid : rb;
    return body ? body->velocity() : Vector3(0);
}

void Grabber::SetGrabSpecificItem(const std::string& itemTag) {
    _specificItemTag = itemTag;
    _onlyGrabSpecificItems = true;
    // An item that can't be dropped stays in the hand despite a different tag.
    if (HeldGrabbable && HeldGrabbable->object().tag() != itemTag) TryRelease();
    logInfo("{0} Only Grab Item With Tag: {1}!!!", object().name(), itemTag);
}

void Grabber::AllowGrabAll() {
    _onlyGrabSpecificItems = false;
    logInfo("{0} Allow Grab All !!!", object().name());
}

// --- items that are pinned to another object

void Grabber::PullDownGrabbable() {
    Ref<Grabbable> item = HeldGrabbable;
    if (!item) return;
    if (auto* scale = item->object().get<SnapZoneScale>()) item->object().setLocalScale(scale->originscale);
    item->DropItem(this);
    if (!item) return;
    item->SwitchToOrigin();
    GrabGrabbable(item, false, nullptr);
    if (!fixedJointController) return;
    fixedJointController->setParent(&object());
    fixedJointController->setLocalPose(Vector3(0), noRotation);
}

void Grabber::PushIntoGrabbable(Grabbable* intoGrabbable, FixJoint*& fixJoint) {
    // Cleared first, so the caller gets null when nothing is held or the attachment fails.
    fixJoint = nullptr;
    if (!HeldGrabbable) return;
    fixJoint = HeldGrabbable->AttachToGrabbable(intoGrabbable, HandSide, 1, true, nullptr, PunctureType::Npc);
    if (fixJoint) RefreshSpingController(intoGrabbable, fixJoint);
}

void Grabber::RefreshSpingController(Grabbable*, FixJoint* fixJoint) {
    Ref<Grabbable> item = HeldGrabbable;
    // The drop and the new grab run listeners, which may destroy the joint before it is used
    // below.
    Ref<FixJoint> pin(fixJoint);
    if (!item) return;
    bool wasAttached = item->BAttachToGrabbable();
    item->DropItem(this);
    if (!item) return;
    // Skip this if a listener has attached or detached the item.
    if (item->BAttachToGrabbable() == wasAttached) item->SwitchToDrag();
    GrabGrabbable(item, false, nullptr);
    GrabItemRefreshSpingController(pin);
}

void Grabber::GrabItemRefreshSpingController(FixJoint* fixJoint) {
    // Reuses the object that `PullDownGrabbable` put under the hand, then the remembered one, and
    // creates one only if neither exists.
    if (SceneObject* kept = object().child(fixedJointControllerName)) fixedJointController = kept;
    if (!fixedJointController) {
        fixedJointController = world().create(fixedJointControllerName);
        fixedJointController->isHidden = true;
    }
    // Without a parent, it stays where the hand is now instead of following it, and the joint gets
    // it as its `springController`.
    fixedJointController->setParent(nullptr);
    fixedJointController->setPose(object().pose());
    if (fixJoint) fixJoint->springController = fixedJointController;
}

}

using namespace Hestan;
DESCRIBE(Hestan::HandBody, Component) {}
DESCRIBE(Hestan::PlayerRig, Component) {}
DESCRIBE(Hestan::Grabber, Component) {
    // For state that has meaning only while the game runs, such as the held item or the last drop
    // time: described by name, but not stored.
    constexpr auto notStored = [](Field& field) { field.isStored = false; };
    FIELDS(_onlyGrabSpecificItems, _specificItemTag, IsProp, HandSide, DefaultHoldType, DefaultGrabButton, GrabAction,
           GripAmount, ReleaseGripAmount, GrabCheckSeconds, EquipGrabbableOnStart, HandsGraphics, _grabbableParent);
    notStored(field<&Self::HeldGrabbable>("HeldGrabbable"));
    FIELDS(ForceGrab, ForceRelease, CanDropRelease);
    notStored(field<&Self::LastDropTime>("LastDropTime"));
    FIELDS(isSnapToParent, snapToParentSpeed, isAutoAttach);
    notStored(field<&Self::PreviousPosition>("PreviousPosition"));
    notStored(field<&Self::DummyTransform>("DummyTransform"));
    FIELDS(RigidGrabPoint);
    notStored(field<&Self::FreshGrip>("FreshGrip"));
    EVENTS(onGrabEvent, onAfterGrabEvent, onReleaseEvent);
    FIELDS(velocityTracker, handPhysics);
    PROPERTIES(GrabbableParent, HoldingItem, RemoteGrabbingItem, GrabsInTrigger, RemoteGrabbingGrabbable);
    readOnly<&Self::handsGraphicsGrabberOffset>("handsGraphicsGrabberOffset");
    readOnly<&Self::handsGraphicsGrabberOffsetRotation>("handsGraphicsGrabberOffsetRotation");
    property<&Self::GetSpringController>("SpringController");
    METHODS(SetGrabSpecificItem, AllowGrabAll);
    // The default lets callers by name leave out the grab point; `GrabGrabbable` below has
    // defaults for its last two parameters.
    method<&Self::TeleportGrab>("TeleportGrab").defaults(nullptr);
    METHODS(OnRestPositon, InputCheckGrab, GetInputDownForGrabbable, GetGrabButton, GetGrabInput, TryGrab,
            RemoteGrabGrabbable, IsFakeHand);
    method<&Self::GrabGrabbable>("GrabGrabbable").defaults(false, nullptr);
    METHODS(DidDrop, HideHandGraphics, ResetHandGraphics, TryRelease, GetGrabberAveragedVelocity,
            GetGrabberAveragedAngularVelocity, GetPhysicalVelocity, PullDownGrabbable, PushIntoGrabbable,
            RefreshSpingController, GrabItemRefreshSpingController);
}
