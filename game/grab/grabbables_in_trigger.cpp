/*
 * Collects the items whose colliders enter a trigger and picks the one that a hand would grab.
 * Trigger callbacks fill `NearbyGrabbables`, keyed by collider; the frame update first prunes that
 * map, then scores what is left against the palm and the fingertips. The remote candidate does not
 * come from the trigger but from the object last hit at the screen centre. Without a `Grabber` on
 * the same object the map is still kept up to date, but no closest item is chosen. The query
 * methods filter a map passed by the caller, and `GetClosestGrabbable` also removes entries from
 * the component's own maps.
 */
#include "game/grab/grabbables_in_trigger.h"

#include "engine/graphics/renderer.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/controls/screen_centre.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/prop_item.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

void GrabbablesInTrigger::onStart() { grabber = object().get<Grabber>(); }

bool GrabbablesInTrigger::isUsable(const Ref<Collider>& col, const Ref<Grabbable>& grab) const {
    return col && grab && col->isEnabled() && grab->isActive();
}
float GrabbablesInTrigger::distanceTo(const Grabbable& grab) const {
    return distance(object().position(), grab.object().position());
}

void GrabbablesInTrigger::onFrame() {
    // Every second frame is enough, unless frames are so long that a thrown item would pass the hand in between.
    if (frameCounter++ % 2 == 0 && world().clock.frameTime < 0.025f) return;
    // With a hand the update goes on even when nothing is near, because the former closest item
    // must be cleared and the remote one still has to be found.
    if (!grabber && NearbyGrabbables.empty()) return;
    // Must come first: `findClosest` uses the colliders and items of the map without checking them
    // for null.
    prune();
    findClosest();
    findClosestRemote();
    if (DebugGrabbables) showDebugLists();
}

// Removes entries that were destroyed, disabled or moved out of reach. They return by entering the trigger again.
void GrabbablesInTrigger::prune() {
    // `onFrame` has already raised the counter, so an update after an odd count sees an even
    // number here and does meet the multiples of 60. The general distance check is a rare fallback
    // for colliders that left without an exit callback.
    bool checksDistance = frameCounter % 60 == 0;
    std::erase_if(NearbyGrabbables, [&](auto& entry) {
        auto& [col, grab] = entry;
        if (!isUsable(col, grab)) return true;
        // With a `BreakDistance` of 0.3, an item 0.35 m away is dropped at the next update of a
        // hand, while a snap zone keeps it. Zero or less means no such limit.
        bool canBreak = grabber && grab->BreakDistance > 0; // snap zones ignore `BreakDistance`
        if (!canBreak && !checksDistance) return false;
        float gap = distanceTo(*grab);
        return (canBreak && gap > grab->BreakDistance) || (checksDistance && gap > 2 * nearbyGrabbableDistance);
    });
}

bool GrabbablesInTrigger::isCandidate(Grabbable& grab) {
    if (grab.ExcludeGrabberLayer & object().layerBit() || !grab.IsGrabbable(false)) return false;
    auto* zone = grab.IsSnapZoneProxy ? grab.object().get<SnapZone>() : nullptr;
    return !zone || zone->HeldItem; // an empty zone has nothing to grab
}

// Returns the visible part of the item in a snap zone, whose colliders may be disabled, or null.
static Renderer* itemIn(const Grabbable& grab) {
    auto* zone = grab.IsSnapZoneProxy ? grab.object().get<SnapZone>() : nullptr;
    return zone && zone->HeldItem ? zone->HeldItem->object().inChildren<Renderer>() : nullptr;
}

void GrabbablesInTrigger::findClosest() {
    // Cleared before the early return, so a hand that holds something has no closest item. The
    // former one is remembered for its head start below.
    Ref<Grabbable> former = std::exchange(ClosestGrabbable, nullptr);
    if (!grabber || grabber->HoldingItem()) return;
    auto [palm, fingertips] = grabber->gripPoints();
    Vector3 own = object().position();
    float nearest = unlimited;
    for (auto& [col, grab] : NearbyGrabbables) {
        Vector3 position = grab->object().position();
        // Measured from this object and not from the palm, with the same reach that `prune` uses:
        // 1 m for the default of 0.5.
        if (distance(own, position) > 2 * nearbyGrabbableDistance) continue;
        // Players aim at the nearest visible part of an item; the position decides between items that touch the hand.
        // Limbs count from their joint, because a hand that takes an item from a patient also touches the patient.
        bool countsFromSurface = !col->isTrigger() && col->object().layer() != layers::ragdoll;
        Renderer* stored = itemIn(*grab);
        float gap = grab == former ? -0.006f : 0; // keeps a hand between two items from switching back and forth
        for (const Vector3& point : {palm, fingertips}) {
            // The sum can only grow from here, so an item that is already no better than the best
            // one is given up before the next surface query.
            if (gap >= nearest) break;
            Vector3 visible = countsFromSurface ? col->closestPoint(point) : position;
            // Clamping gives the nearest point of the axis-aligned bounds, or the hand point
            // itself when it lies inside them.
            if (stored) visible = glm::clamp(point, stored->bounds().min(), stored->bounds().max());
            // Adds up both hand points. Two items that touch both have surface distances of 0;
            // with positions 0.1 m and 0.2 m from each point they score 0.002 and 0.004. If the
            // second was the former choice, its head start makes that -0.002 and it stays chosen.
            gap += distance(visible, point) + 0.01f * distance(position, point);
        }
        // `isCandidate` is asked last, so that it runs just for items that would win. On a tie,
        // the item found earlier stays.
        if (gap >= nearest || !isCandidate(*grab)) continue;
        nearest = gap;
        ClosestGrabbable = grab;
    }
}

// Replaces the former result even when nothing was hit, so a value from
// `setClosestRemoteGrabbable` lasts until the next update that gets here.
void GrabbablesInTrigger::findClosestRemote() {
    SceneObject* hit = *ScreenCentre::lastHitObject;
    closestRemoteGrabbable = hit ? hit->get<Grabbable>() : nullptr;
    if (hit && !closestRemoteGrabbable) // a part of an item
        if (auto* child = hit->get<GrabbableChild>()) closestRemoteGrabbable = child->ParentGrabbable;
}

// Does more than search: entries that are unusable, out of reach or not grabbable at the moment
// are erased from all three maps, not just from the one passed in. Such an item has to be added
// again before it can be found.
Grabbable* GrabbablesInTrigger::GetClosestGrabbable(const Map& grabbables, bool remoteOnly, bool) {
    Grabbable* closest = nullptr;
    float nearest = 2 * nearbyGrabbableDistance;
    // Collected first and erased after the loop, because `grabbables` may be one of the maps below
    // and erasing would invalidate the loop's iterator.
    std::vector<Ref<Collider>> gone;
    for (auto& [col, grab] : grabbables) {
        if (!isUsable(col, grab) || !grab->IsGrabbable(remoteOnly) || distanceTo(*grab) > 2 * nearbyGrabbableDistance) {
            // The test for no result yet admits an item exactly at the limit: at 1 m with a limit
            // of 1 m it is not rejected, but not nearer than `nearest` either.
            gone.push_back(col);
        } else if (float gap = distanceTo(*grab); gap < nearest || !closest) {
            nearest = gap;
            closest = grab;
        }
    }
    for (auto& col : gone)
        for (Map* map : {&NearbyGrabbables, &ValidGrabbables, &ValidRemoteGrabbables}) map->erase(col);
    return closest;
}

// The break distance rules out just the item that is currently closest, whereas
// `SanitizeGrabbables` applies it to each entry.
bool GrabbablesInTrigger::isValidGrabbable(Collider* col, Grabbable* grab) {
    return isUsable(col, grab) && distanceTo(*grab) <= 2 * nearbyGrabbableDistance && isCandidate(*grab) &&
           !(ClosestGrabbable == grab && grab->BreakDistance > 0 && distanceTo(*grab) > grab->BreakDistance);
}

// The result is a reference to a member that the next call overwrites. Do not pass it back in as
// `grabs`, because it is cleared before it is read.
const GrabbablesInTrigger::Map& GrabbablesInTrigger::SanitizeGrabbables(const Map& grabs) {
    filtered.clear();
    for (auto& [col, grab] : grabs)
        if (isUsable(col, grab) && !(grab->ExcludeGrabberLayer & object().layerBit()) &&
            (grab->BreakDistance <= 0 || distanceTo(*grab) <= grab->BreakDistance))
            filtered.emplace(col, grab);
    return filtered;
}

// Uses its own map, so it can take the result of `SanitizeGrabbables`, but not its own former
// result. Overriding `isValidGrabbable` changes what passes.
const GrabbablesInTrigger::Map& GrabbablesInTrigger::GetValidGrabbables(const Map& grabs) {
    valid.clear();
    for (auto& [col, grab] : grabs)
        if (isValidGrabbable(col, grab)) valid.emplace(col, grab);
    return valid;
}

// --- entering and leaving the trigger

void GrabbablesInTrigger::AddNearbyGrabbable(Collider* col, Grabbable* grabObject) {
    // `emplace` leaves an existing entry alone, so a collider that is added twice keeps its first
    // item.
    if (col && grabObject && grabObject->isEnabled()) NearbyGrabbables.emplace(col, grabObject);
}
void GrabbablesInTrigger::RemoveNearbyGrabbable(Collider* col, Grabbable* grabObject) {
    if (grabObject) NearbyGrabbables.erase(Ref<Collider>(col));
}
// Takes out one entry at most and returns at once, since the loop could not advance an erased
// iterator.
void GrabbablesInTrigger::RemoveNearbyGrabbable(Grabbable* grabObject) {
    for (auto entry = NearbyGrabbables.begin(); entry != NearbyGrabbables.end(); ++entry)
        if (entry->second == grabObject) return void(NearbyGrabbables.erase(entry));
}
void GrabbablesInTrigger::AddValidRemoteGrabbable(Collider* col, Grabbable* grabObject) {
    if (col && grabObject && grabObject->RemoteGrabbable && !grabObject->BeingHeld)
        ValidRemoteGrabbables.emplace(col, grabObject);
}
void GrabbablesInTrigger::RemoveValidRemoteGrabbable(Collider* col, Grabbable* grabObject) {
    if (grabObject) ValidRemoteGrabbables.erase(Ref<Collider>(col));
}

void GrabbablesInTrigger::onTriggerEnter(Collider& collider) {
    SceneObject& touched = collider.object();
    if (RejectNonePropItem) {
        auto* prop = touched.get<PropItem>();
        if (!prop) return;
        // Has to happen before the item is added, because the early returns below end the method.
        if (prop->propType == PropType::Pimple || prop->propType == PropType::Beripimple)
            if (auto* limb = touched.get<LimbGrabbableCondition>()) limb->canBeGrabbed = true;
    }
    // Looks for the item on the touched object itself first, then through a child part, then
    // through a reference; the first match wins.
    if (auto* grabbable = touched.get<Grabbable>()) return AddNearbyGrabbable(&collider, grabbable);
    if (auto* child = touched.get<GrabbableChild>(); child && child->ParentGrabbable)
        return AddNearbyGrabbable(&collider, child->ParentGrabbable);
    auto* reference = touched.get<GrabbableReference>();
    if (!reference || !reference->targetGrabbable) return;
    AddNearbyGrabbable(&collider, reference->targetGrabbable);
    // The reference keeps a list of the triggers it is in, and `onTriggerExit` takes this one out
    // again.
    auto& joined = reference->JoinGrabbablesInTrigger;
    addOnce(joined, this);
}

void GrabbablesInTrigger::onTriggerExit(Collider& collider) {
    // Erasing by collider needs no lookup of the item and does nothing if `prune` has already
    // removed the entry.
    NearbyGrabbables.erase(Ref<Collider>(collider));
    if (auto* reference = collider.object().get<GrabbableReference>())
        std::erase(reference->JoinGrabbablesInTrigger, this);
}

// An item with several colliders is listed once for each. The call to `GetValidGrabbables`
// overwrites the map that earlier callers may still refer to.
void GrabbablesInTrigger::showDebugLists() {
    auto list = [](auto& objects, const Map& map) {
        objects.clear();
        for (auto& [col, grab] : map)
            if (grab) objects.push_back(grab->object());
    };
    list(debugNearbyGrabbables, NearbyGrabbables);
    list(debugValidGrabbables, GetValidGrabbables(NearbyGrabbables));
    list(debugValidRemoteGrabbables, ValidRemoteGrabbables);
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabbablesInTrigger, Component) {
    FIELDS(RejectNonePropItem, nearbyGrabbableDistance);
    // The maps and the closest item are rebuilt from trigger callbacks and updates while running,
    // so they are not stored.
    field<&Self::NearbyGrabbables>("NearbyGrabbables").isStored = false;
    field<&Self::ValidGrabbables>("ValidGrabbables").isStored = false;
    field<&Self::ValidRemoteGrabbables>("ValidRemoteGrabbables").isStored = false;
    field<&Self::ClosestGrabbable>("ClosestGrabbable").isStored = false;
    FIELDS(FireGrabbableEvents, RaycastRemoteGrabbables, RemoteGrabbablesMustBeVisible, RemoteCollisionLayers,
           DebugGrabbables);
    field<&Self::debugNearbyGrabbables>("debugNearbyGrabbables").isStored = false;
    field<&Self::debugValidGrabbables>("debugValidGrabbables").isStored = false;
    field<&Self::debugValidRemoteGrabbables>("debugValidRemoteGrabbables").isStored = false;
    FIELDS(remoteGrabber);
    property<&Self::ClosestRemoteGrabbable, &Self::setClosestRemoteGrabbable>("ClosestRemoteGrabbable");
    method<&Self::GetClosestGrabbable>("GetClosestGrabbable").defaults(false, false);
    METHODS(GetValidGrabbables, SanitizeGrabbables, AddNearbyGrabbable);
    // The two overloads share a name, so each is picked by its argument types.
    method<Args<Collider*, Grabbable*>::of(&Self::RemoveNearbyGrabbable)>("RemoveNearbyGrabbable");
    method<Args<Grabbable*>::of(&Self::RemoveNearbyGrabbable)>("RemoveNearbyGrabbable");
    METHODS(AddValidRemoteGrabbable, RemoveValidRemoteGrabbable);
}
