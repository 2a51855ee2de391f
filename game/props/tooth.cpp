#include "game/props/tooth.h"

using namespace engine;

void ToothController::onCreate() {
    _rigidbody = object().get<Body>();
    _grabbable = object().get<Hestan::Grabbable>();
    _pullable = object().get<TweezerPullableController>();
    _grabbableCondition = object().get<GrabbableCondition>();
    setSolid(false);
    if (_grabbableCondition) _grabbableCondition->canBeGrabbed = false;
}
void ToothController::onStart() {
    if (_pullable) {
        _pullable->OnPullOutCallback.add(*this, &ToothController::OnPullOut);
        _pullable->OnFroceDropCallback.add(*this, &ToothController::OnForceDrop);
    }
    if (_grabbable) _grabbable->OnReleaseEvent.add(*this, &ToothController::OnRelease);
}
void ToothController::setSolid(bool solid) {
    for (Collider* collider : object().allInChildren<Collider>())
        if (!collider->isTrigger()) collider->setEnabled(solid);
    if (!_rigidbody) return;
    _rigidbody->setKinematic(!solid);
    _rigidbody->setUsesGravity(solid);
}
void ToothController::OnForceDrop() {
    IsPullOut = true;
    OnRelease();
}
void ToothController::OnRelease() {
    if (IsPullOut) {
        object().setParent(nullptr);
        setSolid(true);
    } else if (_rigidbody) { // letting go has loosened it
        _rigidbody->setKinematic(true);
        _rigidbody->setUsesGravity(false);
    }
}
// It starts to lie on the floor anew, whatever it was doing.
void ToothController::onTriggerEnter(Collider& collider) {
    if (collider.object().name() != "Ground" || !_rigidbody) return;
    _rigidbody->setKinematic(true);
    _rigidbody->setKinematic(false);
}

DESCRIBE(ToothController, Component) { field<&Self::IsPullOut>("IsPullOut"); }
