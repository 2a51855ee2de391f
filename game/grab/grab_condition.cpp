/*
 * Tracks which hand colliders touch a limb and allows grabbing it while at least one hand does.
 * Contact begin and end both lead to `updateTouch`, which keeps a list of colliders per hand and
 * updates that hand's flag and hit point, then `canBeGrabbed`. While a hand is closing, the end of
 * a contact is applied with a delay.
 */
#include "game/grab/grab_condition.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

void GrabbableCondition::onStart() { grabbable = object().get<Hestan::Grabbable>(); }

void LimbGrabbableCondition::onStart() {
    GrabbableCondition::onStart();
    // The base starts out grabbable; a limb has to be touched first.
    canBeGrabbed = false;
}
void LimbGrabbableCondition::onContactBegin(const Contact& contact) {
    // `updateTouch` reads the first contact point when a touch begins.
    if (contact.points.empty()) return;
    updateTouch(contact, true);
}

static bool isClosing(SceneObject* hand, Hestan::Grabbable* limb) {
    auto* grabber = hand ? hand->inChildren<Hestan::Grabber>() : nullptr;
    return grabber && grabber->FreshGrip && grabber->GetGrabInput(grabber->GetGrabButton(limb)) > 0.05f;
}

void LimbGrabbableCondition::onContactEnd(const Contact& contact) {
    constexpr float closingTime = 0.3f; // seconds
    // The fingers of a closing hand curl away from the skin before the grip is closed far enough to grab.
    if (isClosing(contact.object, grabbable)) callAfter(closingTime, [=, this] { updateTouch(contact, false); });
    else updateTouch(contact, false);
}

void LimbGrabbableCondition::updateTouch(const Contact& contact, bool touches) {
    if (!CouldBeingHeldByHand || !contact.object || contact.object->tag() != "Hand") return;
    // The side comes from the object's name, with matching case; a name without "right" counts as
    // left.
    bool isRight = contact.object->name().find("right") != std::string::npos;
    auto& fingers = isRight ? rightFingers : leftFingers;
    // Colliders destroyed while touching would otherwise keep the list from becoming empty.
    std::erase_if(fingers, [](auto& finger) { return !finger; });
    // Duplicates are intended to stay: if a finger touches again before its delayed end arrives,
    // it is listed twice, the end removes one entry, and the hand still counts as touching.
    if (touches) fingers.push_back(contact.collider);
    else if (auto gone = std::find(fingers.begin(), fingers.end(), contact.collider); gone != fingers.end())
        fingers.erase(gone);
    if (!touches && !fingers.empty()) return; // other fingers of this hand still touch the limb
    Vector3 normal{0}, point{0};
    if (touches) normal = -contact.points[0].normal, point = contact.points[0].position; // away from the limb
    if (isRight) RightHitPointNormal = normal, RightHitPointPosition = point, canRightGrabbed = touches;
    else LeftHitPointNormal = normal, LeftHitPointPosition = point, canLeftGrabbed = touches;
    canBeGrabbed = canRightGrabbed || canLeftGrabbed; // the other hand may still touch the limb
}

DESCRIBE(GrabbableCondition, Component) {
    FIELDS(grabbable, canBeGrabbed);
    METHODS(IsGrabbable);
}
DESCRIBE(LimbGrabbableCondition, GrabbableCondition) {
    FIELDS(CouldBeingHeldByHand, grabOffset, LeftHitPointNormal, LeftHitPointPosition, RightHitPointNormal,
           RightHitPointPosition, canRightGrabbed, canLeftGrabbed);
    PROPERTIES(GrabOffset);
    METHODS(CanThisHandGrabbed, GetHitPointNormal, GetHitPointPosition, EnableGrabbedForce);
}
