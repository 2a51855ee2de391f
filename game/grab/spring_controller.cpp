/*
 * Turns the movement of a hand into a soft pull on a limb's grab point. TakeControl records the
 * hand's pose as the reference; onFrame then measures how far the hand has moved from it,
 * integrates the forces and writes the new pose to the object. IsConnected judges the grab by the
 * position and force that this leaves behind. Settings can be changed during a grab, because
 * onCreate keeps the initial ones for ResetSpring.
 */
#include "game/grab/spring_controller.h"

#include <algorithm>
#include <cmath>

using namespace engine;

// Searches below the limb first, then below each ancestor in turn, so the closest hierarchy with a
// LimbBody wins. Returns null if even the root has none.
LimbBody* LimbBody::of(const SceneObject& limb) {
    for (const SceneObject* above = &limb; above; above = above->parent())
        if (auto* body = above->inChildren<LimbBody>(true)) return body;
    return nullptr;
}

void VisualTransform::Init(const SceneObject& from) {
    position = from.position();
    rotation = from.rotation();
    scale = from.localScale();
}

void VisualTransform::Apply(SceneObject& to) const {
    to.setPose(position, rotation);
    to.setLocalScale(scale);
}

SceneObject* SpringController::limbTarget() const {
    return body && muscle != LimbBody::noMuscle ? body->animatedTarget(muscle) : nullptr;
}

void SpringController::onCreate() {
    // Copies only the SpringSettingsOfGrab part, so isRigid needs a copy of its own.
    defaults = *this;
    defaultIsRigid = isRigid;
}

void SpringController::onStart() {
    if (SceneObject* target = limbTarget()) OriginTarget = target->position();
    else if (attachedPoint) OriginTarget = attachedPoint->position();
    if (!oldParent) oldParent = object().parent();
    if (!controlPointC) controlPointC = oldParent;
}

void SpringController::SetEnableControl(bool enable) {
    controls = enable;
    // Restarts the measurement, otherwise the distance the hand covered while control was off
    // would pull at the limb.
    if (controlPointC) controlVisualTransform.Init(*controlPointC);
}

void SpringController::TakeControl() {
    isControlled = controls = true;
    velocity = Vector3(0); // otherwise the point's earlier motion with the hand would push the limb
    if (attachedPoint) OriginTarget = attachedPoint->position();
    else if (SceneObject* target = limbTarget()) OriginTarget = target->position();
    if (!controlPointC) return;
    controlVisualTransform.Init(*controlPointC);
    // Rotation and offset are stored in the hand's space, so multiplying by the hand's later
    // rotation makes them turn with it.
    referenceRotation = inverse(controlPointC->rotation()) * object().rotation();
    offsetFromHand = inverse(controlPointC->rotation()) * (object().position() - controlPointC->position());
}

void SpringController::setGrabPosition(const Vector3& position) {
    // Afterwards, onFrame sees the gap between `position` and the place where the hand would hold
    // the point now. A gap of 0.1 m counts as 0.1 m of hand movement.
    if (controlPointC) controlVisualTransform.position = position - controlPointC->rotation() * offsetFromHand;
}
void SpringController::moveAlong(const Pose& displacement) {
    controlVisualTransform.position = (displacement * Pose{controlVisualTransform.position}).position;
    object().setPosition((displacement * Pose{object().position()}).position);
}

void SpringController::ResetSpring() {
    static_cast<SpringSettingsOfGrab&>(*this) = defaults;
    isRigid = defaultIsRigid;
    velocity = Vector3(0);
}

bool SpringController::IsConnected() const {
    return distance(object().position(), OriginTarget) < breakDistance && forceManual < breakForce;
}

void SpringController::onFrame() {
    if (!isControlled || !controlPointC) return;
    float time = world().clock.frameTime;
    Vector3 handOffset = controlPointC->position() - controlVisualTransform.position;
    if (isRigid || springStiffness <= 0)
        return object().setPose(OriginTarget + handOffset, controlPointC->rotation() * referenceRotation);

    SceneObject* target = limbTarget();
    SceneObject* anchor = target ? target : attachedPoint.get();
    if (autoUpdateAnchor && anchor) OriginTarget = anchor->position();
    springForce = (OriginTarget - object().position()) * springStiffness;
    if (!controls) {
        if (anchor) object().setPose(anchor->pose());
        return;
    }
    float handDistance = length(handOffset);
    if (freeDistance > 0 && handDistance > freeDistance)
        handOffset = normalized(handOffset) * (handDistance - freeDistance);
    // A stiff spring is unstable with a long time step, so a long frame is split into several steps.
    int rounds = std::clamp(int(std::ceil(time * std::max(std::sqrt(springStiffness), damping))), 1, 50);
    Vector3 position = object().position();
    for (int i = 0; i < rounds; ++i) {
        springForce = (OriginTarget - position) * springStiffness;
        // The mass is 1, so the force is also the acceleration. At rest the forces cancel out:
        // with the default stiffnesses 10 and 15, a hand offset of 0.1 m holds the point 0.15 m
        // from OriginTarget.
        curForce = springForce + handOffset * controlStiffness - velocity * damping;
        velocity += curForce * (time / float(rounds));
        position += velocity * (time / float(rounds));
    }
    object().setPosition(position);
    // Leaves the hand's pull minus the damping, as of the last round.
    controlForce = curForce - springForce;
    forceManual = length(controlForce);
    turnTowardsHand(time);
}

void SpringController::turnTowardsHand(float time) {
    object().setRotation(
        rotateTowards(object().rotation(), controlPointC->rotation() * referenceRotation, rotateSpeed * time));
}

DESCRIBE(LimbBody, Component) {}
DESCRIBE(SpringController, Component) {
    FIELDS(OriginTarget, attachedPoint, controlPointC, isRigid, isControlled, autoUpdateAnchor, rotateSpeed, curForce,
           forceManual, springStiffness, controlStiffness, damping, breakForce, breakDistance, freeDistance, oldParent,
           velocity);
    property<&Self::EnableControl, &Self::SetEnableControl>("EnableControl");
    METHODS(TakeControl, ReleaseControl, ResetSpring, IsConnected);
}
DESCRIBE(SpringControllerOverride, Component) {
    FIELDS(springStiffness, controlStiffness, damping, breakForce, breakDistance, freeDistance);
}
