/*
 * Drives a toy car around a loop of points, deactivates an object when its particle effect stops,
 * and returns an object to its recorded pose without any leftover motion.
 */
#include "game/props/small_props.h"

using namespace engine;

void AutoCar::onFrame() {
    if (points.empty()) return;
    if (!std::exchange(isDriving, true))
        targetPoint = points[size_t(currentPointIndex) % points.size()]; // scripts may set the points late
    Vector3 offset = targetPoint - object().position();
    float step = speed * world().clock.frameTime, left = length(offset);
    // The last step ends exactly on the target instead of passing it. This also avoids a division
    // by zero when the car is already there.
    object().setPosition(left <= step ? targetPoint : object().position() + offset * (step / left));
    if (distance(object().position(), targetPoint) >= 0.1f) return;
    // Wraps around at the end: with 3 points, index 2 is followed by 3 % 3 = 0.
    currentPointIndex = int(size_t(currentPointIndex + 1) % points.size());
    targetPoint = points[size_t(currentPointIndex)];
    // With a single point the car may already be on its target, which gives no direction to look
    // in.
    if (Vector3 ahead = targetPoint - object().position(); !isZero(ahead))
        object().setRotation(lookRotation(ahead) * euler({0, 180, 0})); // the car's model faces backward
}

void ParticleStopped::onStart() {
    if (auto* effect = object().get<ParticleEffect>())
        effect->onStopped.add(*this, &ParticleStopped::OnParticleSystemStopped);
}

void RecordGrabbablepos::OnReset() {
    object().setPose(pos, rotion);
    auto* body = object().get<Body>();
    if (!body) return;
    body->setVelocity(Vector3(0)); // otherwise a thrown object would fly on from here
    body->setAngularVelocity(Vector3(0));
}

DESCRIBE(AutoCar, Component) {
    FIELDS(points, speed, currentPointIndex);
    field<&Self::targetPoint>("targetPoint").isStored = false;
}
DESCRIBE(ParticleStopped, Component) { method<&Self::OnParticleSystemStopped>("OnParticleSystemStopped"); }
DESCRIBE(RecordGrabbablepos, Component) {
    // `onCreate` records the pose anew, so it isn't stored.
    field<&Self::pos>("pos").isStored = false;
    field<&Self::rotion>("rotion").isStored = false;
    METHODS(OnReset);
}
DESCRIBE(RigidbodyHeavyCenter, Component) { FIELDS(gizmoColor, sphereSize, axisLength); }
