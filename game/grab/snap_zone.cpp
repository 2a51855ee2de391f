/*
 * Keeps one item at a time in a zone. DoUpdate, called by the patient's updater or else by
 * onFrame, looks for a freshly dropped item nearby and passes it to GrabGrabbable, which frees it
 * from hands and other zones, places it and disables it as configured; ReleaseAll reverses this.
 * Ordinary items become children of the zone, while a rope keeps its parent and onStep moves its
 * body. Listeners run in between and may destroy the zone or the item or snap another one, so the
 * code tests its references again after such calls.
 */
#include "game/grab/snap_zone.h"

#include "engine/scene/lists.h"
#include "engine/scene/template.h"
#include "game/base/vr_utils.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabbables_in_trigger.h"
#include "game/grab/grabber.h"
#include "game/grab/near_ring.h"

using namespace engine;

namespace Hestan {

// --- components on items

Pose SnapZoneOffset::offsetFor(const std::string& zone) const {
    // The zone is recognised by its object's name. The first entry with that name counts; without
    // one, the general offset applies.
    for (auto& own : SnapZoneOffsets)
        if (own.SnapZoneName == zone) return {own.PositionOffset, euler(own.RotationOffset)};
    return {LocalPositionOffset, euler(LocalRotationOffset)};
}

void SnapZoneOffset::Replace() {
    // Takes the parent for the zone, so this is useful only while the item is snapped in.
    if (SceneObject* parent = object().parent()) {
        Pose place = offsetFor(parent->name());
        object().setLocalPose(place.position, place.rotation);
    }
}

void SnapZoneOffset::AddOffset() {
    if (SceneObject* parent = object().parent())
        SnapZoneOffsets.push_back({parent->name(), object().localPosition(), object().localEulerAngles()});
}
void SnapZoneScale::onStart() {
    if (auto* relay = object().get<GrabbableRelayEvents>())
        relay->onPullOff.add(*this, &SnapZoneScale::OnGrabbablePullOff);
}

// --- the zone

SceneObject& SnapZone::SnapRefTransform() {
    // Created on first use, as a child of the zone, so the target of a rope's end moves along with
    // the zone.
    if (!snapRefTransform) snapRefTransform = world().create("SnapRopePointRef", &object());
    return *snapRefTransform;
}

// Returns the new parent for an item that was stored as a child of the zone: an ancestor that doesn't move, but is
// destroyed together with the zone.
static SceneObject* fixedAncestorOf(SceneObject& zone) {
    // The walk continues to the root, so the topmost body decides: for room > patient with body >
    // arm with body > zone, the result is the room. A body on the root itself gives null, and so
    // does a zone that is the root.
    SceneObject* ground = &zone.root();
    for (SceneObject* o = &zone; o; o = o->parent())
        if (o->get<Body>()) ground = o->parent();
    return ground == &zone ? nullptr : ground;
}

void SnapZone::onStart() {
    UpdateHelper = object().root().inChildren<SnapZoneUpdater>(true);
    if (UpdateHelper) UpdateHelper->RegisterSnapZone(this);
    gZone = object().get<GrabbablesInTrigger>();
    targetScale = ScaleItem;
    if (HeldItem && HeldItem->isInZone()) return; // a script has already filled the zone
    // HeldItem is emptied first, because GrabGrabbable would otherwise release the item as if it
    // were already snapped in.
    Ref<Grabbable> first = StartingItem ? StartingItem : std::exchange(HeldItem, nullptr);
    if (!first) return;
    // GrabGrabbable refuses an item whose parent is a zone, so such an item has to move out first.
    if (first->object().parent() == &object()) { // placed there by the content
        first->object().setParent(fixedAncestorOf(object()));
        first->UpdateOriginalParent();
    }
    first->object().setPosition(object().position());
    Keep<AudioClip> sound = std::exchange(SoundOnSnap, nullptr); // no sound, because the item is there from the start
    GrabGrabbable(first, true);
    SoundOnSnap = sound;
}

void SnapZone::onDestroy() {
    if (UpdateHelper) UpdateHelper->UnregisterSnapZone(this);
    // Otherwise an item that isn't destroyed together with the zone, such as a rope's end, would stay disabled.
    if (HeldItem && !HeldItem->isBeingDestroyed() && !world().isQuitting()) ReleaseAll();
}
void SnapZone::onFrame() {
    bool isUpdated = UpdateHelper && UpdateHelper->object().isActive(); // a hidden patient doesn't update the zones
    if (!isUpdated) DoUpdate(world().clock.frameTime, world().clock.unscaledFrameTime);
}

void SnapZone::DoUpdate(float, float) {
    double now = world().clock.time;
    // The search runs only once per interval; calls in between use its last result. With an
    // interval of 0.1 seconds, a search at 5.00 serves until a call later than 5.10.
    if (lastUpdateTime == 0 || now - lastUpdateTime > UpdateInterval) {
        cachedClosestGrabbable = getClosestGrabbable();
        lastUpdateTime = now;
    }
    ClosestGrabbable = cachedClosestGrabbable;
    // The hand has let go of the item. If the item is near, the zone takes it back below.
    if (HeldItem && !HeldItem->BeingHeld && HeldItem->isPulledFromZone()) ReleaseAll();
    // Try once for each drop: an item that was rejected is tried again only after a hand has dropped it again.
    bool isNew = ClosestGrabbable &&
                 (lastAutoSnapped != ClosestGrabbable || lastAutoSnappedDrop != ClosestGrabbable->LastDropTime);
    if (!HeldItem && isNew && !ClosestGrabbable->BeingHeld && wasJustDropped(*ClosestGrabbable) &&
        distance(ClosestGrabbable->object().position(), object().position()) < MinSnapZoneDistance) {
        // Noted before the attempt, so that a refusal by CheckCanSnap or a cool-down also counts
        // as the one try for this drop.
        lastAutoSnapped = ClosestGrabbable;
        lastAutoSnappedDrop = ClosestGrabbable->LastDropTime;
        GrabGrabbable(ClosestGrabbable, true);
    }
    if (HeldItem) updateHeld();
    // An attached item isn't free, for example one on a patient's finger.
    bool isFree = trackedItem && !trackedItem->BeingHeld && !trackedItem->attachToGrabbable;
    // An item that must not be dropped returns from any distance, without the name and drop time
    // tests.
    if (!CanDropItem && !HeldItem && isFree) GrabGrabbable(trackedItem, true);
}

void SnapZone::updateHeld() {
    // GrabGrabbable clears lastHeldItem, so the prop is looked up again even when the same item
    // returns.
    if (lastHeldItem != HeldItem) {
        cachedPropItem = HeldItem->object().get<PropItem>();
        lastHeldItem = HeldItem;
    }
    Grabbable& item = *HeldItem;
    if (cachedPropItem && cachedPropItem->EnableDistanceRelease) {
        if (distance(item.object().position(), object().position()) > cachedPropItem->ReleaseDistance) ReleaseAll();
        // For such an item distance alone decides: it is neither handed over nor disabled again
        // here.
        return;
    }
    bool isRope = item.LinkType() != RopeLinkType::None;
    // An item with another parent has been taken away. A rope is never made a child of the zone,
    // so its parent says nothing.
    if (item.BeingHeld || (!isRope && item.object().parent() != &object())) return handOver();
    // Tests the first collider as a sample: if something else has enabled it, all of them are
    // disabled again.
    bool colliderIsBack = !disabledColliders.empty() && disabledColliders[0] && disabledColliders[0]->isEnabled();
    if ((DisableGrabbable && item.isEnabled()) || colliderIsBack) {
        disableGrabbable(item);
        disableCollider(item);
    }
}

// Called when a hand has grabbed the held item: releases the item from the zone and repeats the grab as usual.
void SnapZone::handOver() {
    Ref<Grabbable> item = ReleaseAll();
    // There is no hand if the item merely got another parent; then it just stays released.
    Ref<Grabber> hand = item ? item->GetPrimaryGrabber() : nullptr;
    if (!hand) return;
    item->DropItem(hand);
    // The drop may have destroyed either of them, so both are tested again.
    if (item && hand) hand->GrabGrabbable(item, false, nullptr);
}

bool SnapZone::wasJustDropped(const Grabbable& item) const {
    // An item that was never dropped has the time 0 and would otherwise seem freshly dropped
    // during the first moments of the game.
    return world().clock.time - item.LastDropTime < MaxDropTime && item.LastDropTime > 0;
}

bool SnapZone::accepts(Grabbable& item) const {
    const std::string& name = item.object().name();
    if (item.OtherGrabbableMustBeGrabbed || !item.CanBeSnappedToSnapZone || item.object().get<SnapZone>()) return false;
    // Allowed names must match completely, while excluded ones match any part: allowing "Cup"
    // refuses "Cup 1", and excluding "Cup" refuses both.
    if (!OnlyAllowNames.empty() &&
        std::find(OnlyAllowNames.begin(), OnlyAllowNames.end(), name) == OnlyAllowNames.end())
        return false;
    for (auto& part : ExcludeTransformNames)
        if (name.find(part) != std::string::npos) return false;
    // A held item is accepted too, so ClosestGrabbable can show it before the hand lets go;
    // DoUpdate still waits for the drop.
    return item.BeingHeld || wasJustDropped(item);
}

Grabbable* SnapZone::getClosestGrabbable() {
    if (!gZone) return nullptr;
    Grabbable* closest = nullptr;
    float nearest = 99980000; // square metres
    for (auto& [collider, item] : gZone->NearbyGrabbables) {
        if (!item) continue;
        float gap = lengthSquared(item->object().position() - object().position());
        // Comparing squared distances first avoids the name tests for items that are farther away
        // anyway.
        if (gap >= nearest || !accepts(*item)) continue;
        nearest = gap;
        closest = item;
    }
    return closest;
}

void SnapZone::GrabGrabbable(Grabbable* given, bool sendevent) {
    // A plain pointer wouldn't show that a listener has destroyed the item.
    Ref<Grabbable> item(given);
    if (!item) return;
    if (SceneObject* parent = item->object().parent(); parent && parent->get<SnapZone>()) return;
    if (CheckCanSnap && !CheckCanSnap(item)) return;
    if (!item || !isAlive()) return;
    double now = world().clock.time;
    if (auto* coolDown = item->object().get<SnapZoneCoolDown>()) {
        // With a CoolDownTime of 1, a snap at 10.0 blocks further ones until 11.0. The time is set
        // before the item is placed, so an attempt that a listener thwarts below counts as well.
        if (now - coolDown->LastSnapTime < coolDown->CoolDownTime) return;
        coolDown->LastSnapTime = now;
    }
    if (HeldItem) ReleaseAll();
    if (item && isAlive() && !HeldItem) takeFromHands(*item);
    if (item && item->isPulledFromZone()) item->snappedInto->ReleaseAll(); // a hand pulled it out of another zone
    // A listener may have moved the item elsewhere or filled the zone.
    if (!item || !isAlive() || HeldItem || item->BeingHeld || item->isInZone()) return;
    HeldItem = item;
    item->snappedInto = this;
    lastHeldItem = nullptr;
    disabledColliders.clear();
    heldItemRigid = item->object().get<Body>();
    // Must be read before the body is made kinematic, because ReleaseAll restores this value. For
    // an attached item, the body's present state isn't used.
    heldItemWasKinematic =
        heldItemRigid && (item->attachToGrabbable ? item->WasKinematic() : heldItemRigid->isKinematic());
    if (heldItemRigid) heldItemRigid->setKinematic(true);
    auto* scale = item->object().get<SnapZoneScale>();
    // Must be known before place, which applies it.
    targetScale = scale ? scale->Scale : ScaleItem;
    place(*item);
    disableGrabbable(*item);
    disableCollider(*item);
    LastSnapTime = now;
    // Queued before the events: if a listener of OnSnapEvent releases the item at once, its exit
    // messages come after these and not before.
    addNotifications(*item, true);
    // Both ways raise OnSnapEvent. With false, SnappedEvent comes first and no sound is played.
    if (sendevent) {
        OnSnapEvent.raise(item.get());
        if (isAlive()) playSound(SoundOnSnap);
    } else {
        SnappedEvent.raise();
        if (isAlive()) OnSnapEvent.raise(item.get());
    }
    if (isAlive()) sendNotifications();
}

void SnapZone::addNotifications(Grabbable& item, bool isIn) {
    for (auto* listener : item.object().all<GrabbableEvents>()) notifications.push_back({listener, isIn});
}

void SnapZone::sendNotifications() {
    guarded("a grab listener", [&] {
        while (isAlive() && !notifications.empty()) {
            auto [to, isIn] = notifications.front();
            // Removed before the call, so that a nested release or snap inside the listener
            // continues with the next message and doesn't repeat this one.
            notifications.erase(notifications.begin());
            if (to) isIn ? to->OnSnapZoneEnter() : to->OnSnapZoneExit();
            SnapZone* zone = isAlive() ? this : nullptr;
            // The first call may have destroyed the listener or the zone; a destroyed zone is
            // passed as null.
            if (to) isIn ? to->OnSnapZoneGetIn(zone) : to->OnSnapZoneGetOut(zone);
        }
    });
    notifications.clear(); // a listener that throws skips the remaining ones
}

void SnapZone::takeFromHands(Grabbable& given) {
    Ref<Grabbable> item(given);
    if (item->RemoteGrabbing()) {
        // Clears the grabber's reference only if it still means this item and not a later one.
        if (Grabber* goal = item->FlyingToGrabber(); goal && goal->flyingGrabbable == item)
            goal->flyingGrabbable = nullptr;
        item->ResetGrabbing();
    }
    // Goes through a copy, because dropping the item changes the list of its grabbers.
    for (auto& hand : std::vector<Ref<Grabber>>(item->HeldByGrabbers()))
        if (item && hand && hand->HeldGrabbable == item) item->DropItem(hand, false, true, false);
}

void SnapZone::place(Grabbable& item) {
    auto& offset = item.object().getOrAdd<SnapZoneOffset>();
    Pose where = offset.offsetFor(object().name());
    bool isRope = item.LinkType() != RopeLinkType::None;
    if (!isRope) item.object().setParent(&object());
    // For a rope the pose and scale go to the reference point, and the rope itself is not moved
    // yet.
    SceneObject& placed = isRope ? SnapRefTransform() : item.object();
    placed.setLocalPose(where.position, where.rotation);
    placed.setLocalScale(Vector3(targetScale));
    if (!isRope) return;
    item.TurnToForceMovePoint(); // `onStep` moves the rope's end into the zone
    journeyLength = distance(placed.position(), item.object().position());
}

void SnapZone::onStep() {
    if (!HeldItem || HeldItem->LinkType() != RopeLinkType::ForceMove || !heldItemRigid) return;
    SceneObject &end = SnapRefTransform(), &item = HeldItem->object();
    // With a length of 0.5, a speed of 5 and 0.05 seconds since the snap, t is 0.5. As the blend
    // starts from the current position, that is half of the remaining way; from 0.1 seconds on, t
    // is 1 and the end stays in the zone. A length of 0 would divide by zero, so it gives 1
    // directly.
    float t = journeyLength > 0 ? clamp01(float(world().clock.time - LastSnapTime) * snapSpeed / journeyLength) : 1;
    heldItemRigid->moveTo(lerp(item.position(), end.position(), t));
    heldItemRigid->turnTo(slerp(item.rotation(), end.rotation(), world().clock.step * 20));
}

Grabbable* SnapZone::ReleaseAll() {
    Ref<Grabbable> item = HeldItem;
    if (!item) {
        // The item may have been destroyed while snapped in; this drops the reference to it.
        HeldItem = nullptr;
        return nullptr;
    }
    if (!CanDropItem) trackedItem = item;
    for (auto& collider : disabledColliders)
        if (collider) collider->setEnabled(true);
    disabledColliders.clear();
    // Cleared before the calls below, so that a listener that calls back finds an empty zone and
    // can fill it.
    HeldItem = nullptr;
    item->leaveZone(object());
    item->setEnabled(true);
    // While a hand holds the item, its body and parent belong to that grab and are left alone.
    if (!item->BeingHeld) {
        if (heldItemRigid) heldItemRigid->setKinematic(heldItemWasKinematic);
        item->ResetParent();
    }
    playSound(SoundOnUnsnap);
    if (gZone) gZone->RemoveNearbyGrabbable(item);
    addNotifications(*item, false);
    OnDetachEvent.raise(item.get());
    if (isAlive()) sendNotifications();
    // Null also if a listener has put the item into a zone meanwhile, so callers must go on with
    // this result and not with their former item.
    return item && !item->isInZone() ? item.get() : nullptr;
}

void SnapZone::disableGrabbable(Grabbable& item) {
    auto* prop = item.object().get<PropItem>();
    // A prop that can be grabbed out of the zone stays enabled; updateHeld then notices the hand
    // and hands the item over.
    if (DisableGrabbable && (!prop || !prop->SnapZoneItemGrabbable)) item.setEnabled(false);
}

void SnapZone::disableCollider(Grabbable& item) {
    if (!DisableColliders) return;
    for (Collider* collider : item.object().allInChildren<Collider>()) {
        if (collider->isTrigger() || !collider->isEnabled()) continue; // stays disabled after the release
        collider->setEnabled(false);
        // updateHeld can come here repeatedly for the same item, so a collider may already be
        // listed.
        addOnce(disabledColliders, collider);
    }
}

// --- taking the item out on request

bool SnapZone::CanBeRemoved() {
    if (!CanRemoveItem) return false;
    // An item of the Toggle type must stay for 0.1 seconds after the snap. An empty zone also
    // gives true here, so callers test HeldItem themselves.
    return !HeldItem || HeldItem->Grabtype != HoldType::Toggle || world().clock.time - LastSnapTime >= 0.1;
}

void SnapZone::duplicate(Grabbable& item) {
    Pose place{object().position(), noRotation};
    SceneObject& copy = Template::of(item.object())->instantiate(world(), nullptr, &place);
    // The item has already left the zone here, so this parent isn't the zone; otherwise
    // GrabGrabbable would refuse the copy.
    copy.setParent(item.object().parent());
    auto* twin = copy.get<Grabbable>();
    if (twin) twin->UpdateOriginalParent();
    GrabGrabbable(twin, true);
}

void SnapZone::GrabEquipped(Grabber* grabber) {
    if (!grabber || !HeldItem || !CanBeRemoved()) return;
    Ref<Grabber> hand(grabber);
    Ref<Grabbable> item = ReleaseAll();
    if (!item || !hand) return;
    if (distance(item->object().position(), hand->object().position()) > 0.2f)
        item->object().setPosition(hand->object().position());
    // Comes before the hand's grab, which could change the parent that the copy takes over. The
    // copy refills the zone and the original goes to the hand.
    if (DuplicateItemOnGrab) duplicate(*item);
    if (hand) hand->GrabGrabbable(item, false, nullptr);
}

void SnapZone::GrabEquippedByPunch() {
    if (!HeldItem || !CanBeRemoved()) return;
    // No hand takes the item here: it is just released where it is.
    Ref<Grabbable> item = ReleaseAll();
    if (item && DuplicateItemOnGrab) duplicate(*item);
}

void SnapZone::playSound(const Keep<AudioClip>& clip) {
    if (clip && world().clock.time > 0.1)
        VRUtils::Instance().PlaySpatialClipAt(clip, object().position(), 0.75f); // initial items snap in silently
}

}

using namespace Hestan;
DESCRIBE(Hestan::SnapZoneUpdater, Component) {}
DESCRIBE(NearRing, Component) {}
DESCRIBE(Hestan::SnapZoneOffsetData, Record) {
    constructor<>();
    FIELDS(SnapZoneName, PositionOffset, RotationOffset);
}
DESCRIBE(Hestan::SnapZoneOffset, Component) {
    FIELDS(LocalPositionOffset, LocalRotationOffset, SnapZoneOffsets);
    METHODS(Replace, AddOffset);
}
DESCRIBE(Hestan::SnapZoneScale, Component) {
    FIELDS(Scale);
    field<&Self::originscale>("originscale").isStored = false;
    METHODS(OnSnapZoneExit, OnGrabbablePullOff);
}
DESCRIBE(Hestan::SnapZoneCoolDown, Component) {
    FIELDS(CoolDownTime);
    // A game time has meaning only in the running game, so it is accessible but not stored with
    // the content.
    field<&Self::LastSnapTime>("LastSnapTime").isStored = false;
}
DESCRIBE(Hestan::SnapZone, Component) {
    FIELDS(HeldItem, StartingItem, CanDropItem, CanSwapItem, CanRemoveItem, ScaleItem, DisableColliders,
           DisableGrabbable, DuplicateItemOnGrab, MaxDropTime, MinSnapZoneDistance);
    field<&Self::LastSnapTime>("LastSnapTime").isStored = false;
    FIELDS(OnlyAllowNames, ExcludeTransformNames);
    EVENTS(CheckCanSnap);
    FIELDS(SoundOnSnap, SoundOnUnsnap);
    EVENTS(OnSnapEvent, SnappedEvent, OnDetachEvent);
    FIELDS(UpdateHelper, UpdateInterval);
    field<&Self::ClosestGrabbable>("ClosestGrabbable").isStored = false;
    FIELDS(snapSpeed);
    PROPERTIES(SnapRefTransform);
    METHODS(DoUpdate);
    // A caller that omits the second argument gets true: OnSnapEvent and the sound, without
    // SnappedEvent.
    method<&Self::GrabGrabbable>("GrabGrabbable").defaults(true);
    METHODS(GrabEquippedByPunch, GrabEquipped, CanBeRemoved, ReleaseAll);
}
