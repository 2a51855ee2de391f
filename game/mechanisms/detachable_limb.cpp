/*
 * Hides a limb by shrinking and deactivating its bone, after giving a loose copy to the hand that
 * tears it off, if there is one. A separate component sets a body's centre of mass once, at the
 * start.
 */
#include "game/mechanisms/detachable_limb.h"

#include "game/grab/grabbable.h"

using namespace engine;

namespace Hestan {

void DetachableLimb::DoDismemberment(Grabber* grabbedBy) {
    // Dropping and activating run other code that may destroy the hand or the copy, so references
    // are held and tested again before the grab.
    if (Ref<Grabber> hand(grabbedBy); hand && ReplaceGrabbableWith) {
        if (hand->HeldGrabbable) hand->HeldGrabbable->DropItem(hand, true, true, false);
        if (!isAlive()) return;
        if (ReplaceGrabbableWith) ReplaceGrabbableWith->setActive(true);
        if (auto* copy = ReplaceGrabbableWith ? ReplaceGrabbableWith->get<Grabbable>() : nullptr; copy && hand) {
            // The copy leaves its parent first, so that a local scale of 1 is also its scale in
            // the world.
            copy->object().setParent(nullptr);
            copy->object().setLocalScale(Vector3(1));
            copy->UpdateOriginalParent();
            hand->GrabGrabbable(copy, false, nullptr);
        }
    }
    if (!isAlive()) return;
    if (ShrinkBone) {
        ShrinkBone->setLocalScale(Vector3(0));
        ShrinkBone->setActive(false);
    }
    if (EnableOnDetach) EnableOnDetach->setActive(true);
}

void DetachableLimb::ReverseDismemberment() {
    if (ShrinkBone) {
        ShrinkBone->setActive(true);
        // The bone comes back with a scale of 1, whatever it had before it was hidden.
        ShrinkBone->setLocalScale(Vector3(1));
    }
    if (EnableOnDetach) EnableOnDetach->setActive(false);
}

void CustomCenterOfMass::onStart() {
    rigid = object().get<Body>();
    SetCenterOfMass(getThisCenterOfMass());
}
void CustomCenterOfMass::SetCenterOfMass(const Vector3& center) {
    if (rigid) rigid->setCenterOfMass(center);
}

}

using namespace Hestan;
DESCRIBE(Hestan::DetachableLimb, Component) {
    FIELDS(ShrinkBone, ReplaceGrabbableWith, EnableOnDetach);
    METHODS(DoDismemberment, ReverseDismemberment);
}
DESCRIBE(Hestan::CustomCenterOfMass, Component) { FIELDS(CenterOfMass, CenterOfMassTransform, ShowGizmo); }
