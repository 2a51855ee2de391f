#include "game/props/small_props.h"

using namespace engine;

void AutoCar::onStart() {
    if (currentPointIndex >= 0 && size_t(currentPointIndex) < points.size()) targetPoint = points[size_t(currentPointIndex)];
}
void AutoCar::onFrame() {
    if (points.empty()) return;
    Vector3 way = targetPoint - object().position();
    float step = speed * world().clock.frameTime, left = length(way);
    object().setPosition(left <= step ? targetPoint : object().position() + way * (step / left));
    if (distance(object().position(), targetPoint) >= 0.1f) return;
    currentPointIndex = int(size_t(currentPointIndex + 1) % points.size());
    targetPoint = points[size_t(currentPointIndex)];
    object().lookAt(targetPoint);
    object().turn({0, 180, 0}); // its model faces backward
}

void ParticleStopped::onStart() {
    if (auto* effect = object().get<ParticleEffect>()) effect->onStopped.add(*this, &ParticleStopped::OnParticleSystemStopped);
}

DESCRIBE(AutoCar, Component) {
    field<&Self::points>("points");
    field<&Self::speed>("speed");
    field<&Self::currentPointIndex>("currentPointIndex");
    field<&Self::targetPoint>("targetPoint").isStored = false;
}
DESCRIBE(ParticleStopped, Component) { method<&Self::OnParticleSystemStopped>("OnParticleSystemStopped"); }
DESCRIBE(RecordGrabbablepos, Component) {
    field<&Self::pos>("pos").isStored = false;
    field<&Self::rotion>("rotion").isStored = false;
    method<&Self::OnReset>("OnReset");
}
DESCRIBE(RigidbodyHeavyCenter, Component) {
    field<&Self::gizmoColor>("gizmoColor");
    field<&Self::sphereSize>("sphereSize");
    field<&Self::axisLength>("axisLength");
}
