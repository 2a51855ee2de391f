/*
 * Shows which item a hand could take, in two independent ways. Listeners react to grab events:
 * they collect pairs of reach and hand, and highlight while any pair is left, with an outline or
 * with other materials. The helper instead checks hands, camera, grip and snap zone in each frame
 * and sets the outline to match. When it is controlled by the clamp, that check is off and a ray
 * lights the outline for a moment.
 */
#include "game/mechanisms/grab_highlights.h"

#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

void HighlightListener::OnGrab(Grabber*) {
    // Events that end these candidacies later find nothing to erase and merely remove the
    // highlight again.
    candidateFor.clear();
    UnhighlightItem();
}
void HighlightListener::becomeCandidate(Reach reach, ControllerHand hand) {
    candidateFor.emplace(reach, hand);
    HighlightItem();
}
void HighlightListener::endCandidacy(Reach reach, ControllerHand hand) {
    candidateFor.erase({reach, hand});
    // An item that is near one hand and in remote reach of the other stays highlighted until both
    // have ended.
    if (candidateFor.empty()) UnhighlightItem();
}

void HighlightListener::OnBecomesClosestGrabbable(ControllerHand hand) {
    if (HighlightOnGrabbable) becomeCandidate(Reach::Near, hand);
}
void HighlightListener::OnNoLongerClosestGrabbable(ControllerHand hand) {
    if (HighlightOnGrabbable) endCandidacy(Reach::Near, hand);
}
void HighlightListener::OnBecomesClosestRemoteGrabbable(ControllerHand hand) {
    if (HighlightOnRemoteGrabbable) becomeCandidate(Reach::Remote, hand);
}
void HighlightListener::OnNoLongerClosestRemoteGrabbable(ControllerHand hand) {
    if (HighlightOnRemoteGrabbable) endCandidacy(Reach::Remote, hand);
}

void GrabbableHighlight::setOutline(bool shown) {
    // The outline belongs to the grabbed item, which may be a different object from the one with
    // this component.
    SceneObject& item = grab ? grab->object() : object();
    auto* outline = item.get<Outline>();
    if (!outline) return logWarning("Outline component not found on {0}", item.name());
    outline->setEnabled(shown);
}

void GrabbableHighlightMaterial::onStart() {
    if (!Renderer) Renderer = object().inChildren<engine::Renderer>();
    // Remembers the original materials before any highlight replaces them, unless the content
    // already lists some.
    if (Renderer && StandardMaterials.empty()) StandardMaterials = Renderer->sharedMaterials();
}
void GrabbableHighlightMaterial::HighlightItem() {
    if (Renderer && !HighlightMaterials.empty()) Renderer->setSharedMaterials(HighlightMaterials);
}
void GrabbableHighlightMaterial::UnhighlightItem() {
    if (Renderer && !StandardMaterials.empty()) Renderer->setSharedMaterials(StandardMaterials);
}

// --- GrabbableHighlightHelper

void GrabbableHighlightHelper::onStart() {
    grabbable = object().get<Grabbable>();
    outline = object().get<Outline>();
    punctureController = object().get<OutlineVeto>();
    AssignCamera();
    AssignGrabbers();
    // Called directly so that the parent at the start is examined too, not only later changes.
    onTreeChange();
}

void GrabbableHighlightHelper::onTreeChange() {
    SceneObject* parent = object().parent();
    snapZone = parent ? parent->get<SnapZone>() : nullptr;
    // The zone's own grabbable matters only for an item in a zone, so it is null elsewhere.
    grabbableParent = snapZone ? parent->get<Grabbable>() : nullptr;
}

void GrabbableHighlightHelper::onFrame() {
    if (controlledByClamp || !grabbable || !outline) return;
    if (!mainCam) AssignCamera();
    if (!mainCam) return;
    if (bool shown = shouldShow(); outline->isEnabled() != shown) outline->setEnabled(shown);
}

bool GrabbableHighlightHelper::shouldShow() {
    // An item in a zone also counts as near when the hand's closest grabbable is the zone's owner.
    bool isNear = grabbable->GetClosestGrabber() || (grabbableParent && grabbableParent->GetClosestGrabber());
    if (!isNear || !bShowOutline || !grabbable->bGrabbable ||
        (punctureController && !punctureController->IsShowOutline()))
        return false;
    // The hands may not exist yet when this starts, so the search is repeated until both are
    // found; without both, nothing is shown.
    if (!hasBothHands()) AssignGrabbers();
    if (!hasBothHands()) return false;
    return snapZone && snapZone->HeldItem == grabbable ? canLeaveSnapZone() : canBeGrabbed();
}

bool GrabbableHighlightHelper::canLeaveSnapZone() {
    if (!snapZone->CanRemoveItem || !snapZone->CanDropItem) return false;
    // The zone must belong to a grabbable that is active and not held. A hand suited to either the
    // owner or the item is then enough.
    if (!grabbableParent || grabbableParent->BeingHeld || !grabbableParent->isActive()) return false;
    return !isGripStale(*grabbableParent) && (handFor(*grabbableParent) || handFor(*grabbable));
}

bool GrabbableHighlightHelper::canBeGrabbed() {
    if (grabbable->BeingHeld || !grabbable->isActive() || areHandsFull() || isGripStale(*grabbable)) return false;
    if (grabbable->OtherGrabbableMustBeGrabbed && !grabbable->OtherGrabbableMustBeGrabbed->BeingHeld) return false;
    // Reach is measured from the camera, not from the hand.
    return distance(object().position(), mainCam->position()) <= grabbable->RemoteGrabDistance && handFor(*grabbable);
}

void GrabbableHighlightHelper::ClampRaycasterLight() {
    if (!controlledByClamp || !outline) return;
    // Each call renews the time, but a countdown starts only if the outline was off, so repeated
    // calls share one. Calls at 0 and 0.06 seconds keep the outline until about 0.16.
    highlightDuration = 0.1f;
    if (outline->isEnabled()) return;
    outline->setEnabled(true);
    start(fadeAfterRay());
}

Routine GrabbableHighlightHelper::fadeAfterRay() {
    for (; highlightDuration > 0; co_await nextFrame()) highlightDuration -= world().clock.frameTime;
    if (outline) outline->setEnabled(false);
}
// Hides the ray's outline, because deactivating the object ends the routine that would hide it.
void GrabbableHighlightHelper::onDisable() {
    // Clearing the time marks the countdown as finished, so a later call can't act on the old
    // value.
    if (std::exchange(highlightDuration, 0) > 0 && outline) outline->setEnabled(false);
}

}

using namespace Hestan;
DESCRIBE(Hestan::HighlightListener, Hestan::GrabbableEvents) {
    FIELDS(HighlightOnGrabbable, HighlightOnRemoteGrabbable);
}
DESCRIBE(Hestan::GrabbableHighlight, Hestan::HighlightListener) {}
DESCRIBE(Hestan::GrabbableHighlightMaterial, Hestan::HighlightListener) {
    FIELDS(StandardMaterials, HighlightMaterials, Renderer);
}
DESCRIBE(Hestan::OutlineVeto, Component) {}
DESCRIBE(Hestan::GrabbableHighlightHelper, Component) { FIELDS(controlledByClamp, bShowOutline); }
