/*
 * Switches a tooth between fixed and falling. `onCreate` makes it kinematic, not solid and not
 * grabbable. The callbacks of the `TweezerPullableController` set `IsPullOut`, and from then on a
 * release detaches the tooth and hands it to physics.
 */
#include "game/props/tooth.h"

using namespace engine;

void ToothController::onCreate() {
    body = object().get<Body>();
    item = object().get<Hestan::Grabbable>();
    pullable = object().get<TweezerPullableController>();
    condition = object().get<GrabbableCondition>();
    setSolid(false);
    if (condition) condition->canBeGrabbed = false;
}

void ToothController::onStart() {
    if (pullable) {
        pullable->OnPullOutCallback.add(*this, &ToothController::OnPullOut);
        pullable->OnFroceDropCallback.add(*this, &ToothController::OnForceDrop);
    }
    if (item) item->OnReleaseEvent.add(*this, &ToothController::OnRelease);
}

void ToothController::setSolid(bool solid) {
    for (Collider* collider : object().allInChildren<Collider>())
        if (!collider->isTrigger()) collider->setEnabled(solid);
    if (!body) return;
    body->setKinematic(!solid);
    body->setUsesGravity(solid);
}

void ToothController::OnPullOut() {
    IsPullOut = true;
    if (condition) condition->canBeGrabbed = true;
}

void ToothController::OnForceDrop() {
    // `canBeGrabbed` needs no change here: `ForceDrop` goes on to raise `OnPullOutCallback`, which
    // leads to `OnPullOut`.
    IsPullOut = true;
    OnRelease();
}

void ToothController::OnRelease() {
    if (IsPullOut) {
        // The tooth must leave its parent, or it would still be part of the patient's hierarchy
        // while it falls.
        object().setParent(nullptr);
        setSolid(true);
    } else if (body) { // the release has made the body movable
        body->setKinematic(true);
        body->setUsesGravity(false);
    }
}

// Stops the tooth when it reaches the floor: becoming kinematic for a moment clears its speed.
void ToothController::onTriggerEnter(Collider& collider) {
    if (collider.object().name() != "Ground" || !body) return;
    body->setKinematic(true);
    body->setKinematic(false);
}

DESCRIBE(ToothController, Component) { field<&Self::IsPullOut>("IsPullOut"); }
