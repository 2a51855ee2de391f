#include "game/grab/spring_controller.h"

#include <algorithm>
#include <cmath>

using namespace engine;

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
    if (controlPointC) controlVisualTransform.Init(*controlPointC);
}

void SpringController::TakeControl() {
    isControlled = controls = true;
    velocity = Vector3(0); // in the hand it has swung along, and would push the limb with that
    if (attachedPoint) OriginTarget = attachedPoint->position();
    else if (SceneObject* target = limbTarget()) OriginTarget = target->position();
    if (!controlPointC) return;
    controlVisualTransform.Init(*controlPointC);
    referenceRotation = inverse(controlPointC->rotation()) * object().rotation();
    reach = inverse(controlPointC->rotation()) * (object().position() - controlPointC->position());
}
void SpringController::pullFrom(const Vector3& place) {
    if (controlPointC) controlVisualTransform.position = place - controlPointC->rotation() * reach;
}
void SpringController::carry(const Pose& way) {
    controlVisualTransform.position = (way * Pose{controlVisualTransform.position}).position;
    object().setPosition((way * Pose{object().position()}).position);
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
    Vector3 handWay = controlPointC->position() - controlVisualTransform.position;
    if (isRigid || springStiffness <= 0)
        return object().setPose(OriginTarget + handWay, controlPointC->rotation() * referenceRotation);

    SceneObject* target = limbTarget();
    SceneObject* anchor = target ? target : attachedPoint.get();
    if (autoUpdateAnchor && anchor) OriginTarget = anchor->position();
    springForce = (OriginTarget - object().position()) * springStiffness;
    if (!controls) {
        if (anchor) object().setPose(anchor->pose());
        return;
    }
    float way = length(handWay);
    if (freeDistance > 0 && way > freeDistance) handWay = normalized(handWay) * (way - freeDistance);
    // A stiff spring would throw the point ever further in a long frame, so it gets several short ones.
    int rounds = std::clamp(int(std::ceil(time * std::max(std::sqrt(springStiffness), damping))), 1, 50);
    Vector3 position = object().position();
    for (int i = 0; i < rounds; ++i) {
        springForce = (OriginTarget - position) * springStiffness;
        curForce = springForce + handWay * controlStiffness - velocity * damping;
        velocity += curForce * (time / float(rounds));
        position += velocity * (time / float(rounds));
    }
    object().setPosition(position);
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
    field<&Self::OriginTarget>("OriginTarget");
    field<&Self::attachedPoint>("attachedPoint");
    field<&Self::controlPointC>("controlPointC");
    field<&Self::isRigid>("isRigid");
    field<&Self::isControlled>("isControlled");
    field<&Self::autoUpdateAnchor>("autoUpdateAnchor");
    field<&Self::rotateSpeed>("rotateSpeed");
    field<&Self::curForce>("curForce");
    field<&Self::forceManual>("forceManual");
    field<&Self::springStiffness>("springStiffness");
    field<&Self::controlStiffness>("controlStiffness");
    field<&Self::damping>("damping");
    field<&Self::breakForce>("breakForce");
    field<&Self::breakDistance>("breakDistance");
    field<&Self::freeDistance>("freeDistance");
    field<&Self::oldParent>("oldParent");
    field<&Self::velocity>("velocity");
    property<&Self::EnableControl, &Self::SetEnableControl>("EnableControl");
    method<&Self::TakeControl>("TakeControl");
    method<&Self::ReleaseControl>("ReleaseControl");
    method<&Self::ResetSpring>("ResetSpring");
    method<&Self::IsConnected>("IsConnected");
}
DESCRIBE(SpringControllerOverride, Component) {
    field<&Self::springStiffness>("springStiffness");
    field<&Self::controlStiffness>("controlStiffness");
    field<&Self::damping>("damping");
    field<&Self::breakForce>("breakForce");
    field<&Self::breakDistance>("breakDistance");
    field<&Self::freeDistance>("freeDistance");
}
