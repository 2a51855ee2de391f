/*
 * Turns the travel of a jointed object into a value from -1 to 1, and that of a button into press
 * and release events. onStart records the rest position and the free axes, GetValue measures the
 * offset from there, and onStep compares it with the threshold. A press from the UI moves the
 * button itself and then calls Pressed directly.
 */
#include "game/ui/physics_gadget.h"

#include "engine/physics/contact.h"

using namespace engine;

void restartJoint(Joint& joint, const Vector3& pushed) {
    Vector3 present = joint.object().localPosition();
    joint.object().setLocalPosition(present - pushed);
    // Has to happen between the two moves, while the object stands where it was before the push.
    joint.reset();
    joint.object().setLocalPosition(present);
}

void PhysicsGadgetConfigurableLimitReader::onStart() {
    joint = object().get<ConfigurableJoint>();
    if (!joint) return;
    auto isFree = [](JointMotion motion) { return motion == JointMotion::Locked ? 0.0f : 1.0f; };
    // Locked axes become 0, so positions along them don't count in the measurement.
    limitAxis = {isFree(joint->xMotion), isFree(joint->yMotion), isFree(joint->zMotion)};
    axisPos = object().localPosition() * limitAxis;
}

float PhysicsGadgetConfigurableLimitReader::GetValue() {
    Vector3 now = object().localPosition() * limitAxis;
    float limit = joint ? joint->linearLimit.limit : 0;
    bool isInward = now.x <= axisPos.x && now.y <= axisPos.y && now.z <= axisPos.z;
    value = limit > 0 ? distance(axisPos, now) / limit : 0;
    // Without `invertValue`, moving towards smaller coordinates is positive: with a limit of 0.05,
    // 0.04 inward gives 0.8 and 0.04 outward gives -0.8.
    if (isInward == invertValue) value = -value;
    if (std::abs(value) < playRange) value = 0;
    return clamp(value, -1, 1);
}

void PhysicsGadgetButton::onStart() {
    if (joint || body) return; // already done, because the button was pressed before its first frame
    PhysicsGadgetConfigurableLimitReader::onStart();
    startPos = object().localPosition();
    body = object().get<Body>();
    if (buttonCollider) buttonCollider->setTrigger(true);
}

void PhysicsGadgetButton::onStep() {
    if (std::exchange(wasHidden, false) && joint) restartJoint(*joint, object().localPosition() * limitAxis - axisPos);
    float now = GetValue();
    // With a threshold of 0.1, the button is pressed from 0.9 and released at 0.1. Between them it
    // keeps its state, so it doesn't flicker.
    if (!pressed && now + threshold >= 1) Pressed();
    else if (pressed && !lockOnPressed && now - threshold <= 0) Released();
}

void PhysicsGadgetButton::Pressed() {
    logWarning("按钮按下");
    pressed = true;
    pressedValue = GetValue();
    pressedPos = object().localPosition();
    OnPressed(hand);
    // Checked after the event, because a handler may have destroyed the button or called Unlock.
    if (isAlive() && lockOnPressed && body) body->setKinematic(true);
}

void PhysicsGadgetButton::Released() {
    logWarning("按钮抬起");
    pressed = false;
    OnUnpressed();
}

void PhysicsGadgetButton::TriggerPressByUI(int handIdx) {
    // The UI can press before the first frame, when the joint and rest position aren't known yet.
    PhysicsGadgetButton::onStart();
    hand = handIdx;
    float limit = joint ? joint->linearLimit.limit : 0;
    if (limit > 0) object().setLocalPosition(startPos - limitAxis * (0.8f * limit));
    Pressed();
}

void PhysicsGadgetButton::Unlock() {
    // Pressed made the body kinematic. Both this flag and that state must be undone before the
    // button can move back and be released.
    lockOnPressed = false;
    if (!body) return;
    body->setKinematic(false);
    body->wake();
}

void PhysicsGadgetButton::onContactBegin(const Contact& contact) {
    hand = contact.object && contact.object->name().find("left") != std::string::npos ? 0 : 1;
}

DESCRIBE(PhysicsGadgetConfigurableLimitReader, Component) {
    FIELDS(invertValue, playRange);
    METHODS(GetValue, GetJoint);
}

DESCRIBE(PhysicsGadgetButton, PhysicsGadgetConfigurableLimitReader) {
    FIELDS(threshold, lockOnPressed, buttonCollider);
    EVENTS(OnPressed, OnUnpressed);
    METHODS(Pressed, TriggerPressByUI, Unlock);
}
