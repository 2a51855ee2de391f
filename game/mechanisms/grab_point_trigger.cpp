/*
 * Lets a hand that enters the trigger pose on an item without grabbing it. onTriggerEnter()
 * records the hand, attach() makes it hold a disabled dummy grabbable, and UpdateGrabPoint() moves
 * its model under the chosen grab point. onFrame() then follows the hand until it leaves, the
 * attach condition ends or the grab button passes it on to GrabObject. ReleaseGrabber() undoes
 * what attach() wrote to the dummy and the hand, and HandGuest calls it when the grab point is
 * disabled first.
 */
#include "game/mechanisms/grab_point_trigger.h"

using namespace engine;

namespace Hestan {

void GrabPointTrigger::onStart() {
    if (dummyGrabbable) return;
    SceneObject& standIn = world().create("Dummy Grabbable", &object());
    standIn.setLocalPose(Vector3(0), noRotation);
    dummyGrabbable = standIn.add<Grabbable>();
    Grabbable& dummy = *dummyGrabbable;
    // The dummy must be assigned by now, because updateGrabPoints() dereferences it unchecked.
    updateGrabPoints();
    dummy.GrabMechanic = GrabType::Snap;
    dummy.ParentHandModel = dummy.CanBeDropped = dummy.autoCombineColliders = false;
    dummy.updateGrabbable = false; // the dummy is a child of the item and must not move it
    dummy.setEnabled(false);       // it would drop itself, and thereby lose its pose, because no grab has set it up
    if (!GrabObject) return;
    dummy.GrabButton = GrabObject->GrabButton;
    dummy.Grabtype = GrabObject->Grabtype;
}

// The list is rebuilt before each search, so that points switched on or off in the meantime count.
void GrabPointTrigger::updateGrabPoints() { // skips inactive ones, where a hand's model would be hidden
    dummyGrabbable->GrabPoints.clear();
    for (auto& point : GrabPoints)
        if (point && point->object().isActive()) dummyGrabbable->GrabPoints.push_back(point->object());
}

// Null if no listed point is found or the found object has no GrabPoint.
GrabPoint* GrabPointTrigger::nearestPoint(Grabber& grabber) {
    updateGrabPoints();
    SceneObject* point = dummyGrabbable->GetClosestGrabPoint(&grabber);
    return point ? point->get<GrabPoint>() : nullptr;
}

void GrabPointTrigger::onTriggerEnter(Collider& collider) {
    auto* grabber = collider.object().get<Grabber>();
    if (!grabber || !canAttach() || !isActive() || !dummyGrabbable) return;
    // The first hand keeps the trigger until it leaves; a second one is ignored meanwhile.
    if (grabberInTrigger && grabberInTrigger != grabber) return;
    grabberInTrigger = grabber; // if the hand holds an item, its model is attached once it is empty
    if (!grabber->HoldingItem() && !currentGrabber) attach(*grabber);
}

void GrabPointTrigger::onTriggerExit(Collider& collider) {
    auto* grabber = collider.object().get<Grabber>();
    if (!grabber) return;
    // Must be cleared too, or onFrame() would attach the hand again although it has left.
    if (grabberInTrigger == grabber) grabberInTrigger = nullptr;
    if (currentGrabber == grabber) ReleaseGrabber();
}

void GrabPointTrigger::attach(Grabber& grabber) {
    GrabPoint* point = nearestPoint(grabber);
    if (!point) return;
    // Set before UpdateGrabPoint(), which takes the model from the current hand.
    currentGrabber = grabber;
    dummyGrabbable->ActiveGrabPoint = point;
    dummyGrabbable->CanBeDropped = false;
    dummyGrabbable->BeingHeld = true;
    grabber.HeldGrabbable = dummyGrabbable;
    UpdateGrabPoint(point);
}

void GrabPointTrigger::UpdateGrabPoint(GrabPoint* newPoint) {
    closestPoint = newPoint;
    if (!newPoint || !dummyGrabbable) return;
    // The pose is copied before the check of MoveInStyle, so it changes even if the model stays
    // where it is.
    dummyGrabbable->SelectedHandPose = newPoint->SelectedHandPose;
    dummyGrabbable->handPoseType = newPoint->handPoseType;
    SceneObject* model = currentGrabber ? currentGrabber->HandsGraphics.get() : nullptr;
    if (!model || MoveInStyle == HandMovement::None) return;
    HandGuest* guest = nullptr; // several triggers may share a grab point, each with another hand
    for (auto* one : newPoint->object().all<HandGuest>())
        if (!one->host || one->host == this) guest = one;
    if (!guest) guest = &newPoint->object().add<HandGuest>();
    // A guest without a host is reused. If trigger A has already marked this point, trigger B
    // finds no free guest and adds a second one, so each model can be returned to its own hand.
    guest->host = this;
    guest->hand = currentGrabber;
    model->setParent(&newPoint->object());
    if (MoveInStyle == HandMovement::Instant)
        model->setLocalPose(currentGrabber->handsGraphicsGrabberOffset, noRotation);
}

void GrabPointTrigger::ReleaseGrabber() {
    // Taken out first, so that a repeated call finds no hand and returns early.
    Ref<Grabber> grabber = std::exchange(currentGrabber, nullptr);
    if (dummyGrabbable) {
        dummyGrabbable->BeingHeld = false;
        dummyGrabbable->CanBeDropped = true;
    }
    if (!grabber) return;
    // The hand may hold something else by now, which must not be cleared.
    if (grabber->HeldGrabbable == dummyGrabbable) grabber->HeldGrabbable = nullptr;
    if (MoveOutStyle != HandMovement::None) grabber->ResetHandGraphics();
}

void GrabPointTrigger::onDisable() {
    grabberInTrigger = nullptr;
    Ref<Grabber> grabber = currentGrabber;
    ReleaseGrabber();
    // Resets the model even if MoveOutStyle is None, since it would otherwise stay under the grab
    // point. The copy is needed because ReleaseGrabber() clears currentGrabber.
    if (grabber) grabber->ResetHandGraphics();
}

void HandGuest::onDisable() {
    // Nothing to do if the model is already somewhere else.
    if (!hand || !hand->HandsGraphics || hand->HandsGraphics->parent() != &object()) return;
    Ref<Grabber> guest = hand;
    // The host may have gone on to another hand; then its state stays and only this model goes
    // back.
    if (host && host->currentGrabber == guest) host->ReleaseGrabber();
    if (guest) guest->ResetHandGraphics();
}

void GrabPointTrigger::onFrame() {
    if (dummyGrabbable && currentGrabber) followHand();
    // Also attaches a hand again that stayed inside while OtherGrabbableMustBeHeld was put down
    // and picked up.
    if (dummyGrabbable && grabberInTrigger && !currentGrabber && canAttach() && !grabberInTrigger->HoldingItem())
        attach(*grabberInTrigger);
}

void GrabPointTrigger::followHand() {
    if (!canAttach()) return ReleaseGrabber();
    Grabber& grabber = *currentGrabber;
    if (LiveUpdateNearestGrabPoint)
        if (GrabPoint* nearest = nearestPoint(grabber); nearest && nearest != closestPoint) UpdateGrabPoint(nearest);
    if (SceneObject* model = grabber.HandsGraphics; model && MoveInStyle == HandMovement::Lerp) {
        // A share of the remaining gap: at HandSpeed 20, a frame of 0.02 s covers 0.4 of it.
        float amount = world().clock.frameTime * HandSpeed;
        model->setLocalPose(lerp(model->localPosition(), grabber.handsGraphicsGrabberOffset, amount),
                            slerp(model->localRotation(), noRotation, amount));
    }
    if (!GrabObject || !grabber.GetInputDownForGrabbable(dummyGrabbable)) return;
    // The hand must let go of the dummy before it can take the real item.
    ReleaseGrabber();
    grabber.GrabGrabbable(GrabObject, false, nullptr);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::GrabPointTrigger::HandMovement, Instant, Lerp, None);
DESCRIBE(Hestan::HandGuest, Component) {}
DESCRIBE(Hestan::GrabPointTrigger, Component) {
    FIELDS(MoveInStyle, MoveOutStyle, HandSpeed, LiveUpdateNearestGrabPoint, GrabObject, OtherGrabbableMustBeHeld,
           GrabPoints);
}
