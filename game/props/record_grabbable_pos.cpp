/*
 * Puts an object back in the pose recorded at its creation and stops its body, if it has one.
 */
#include "game/props/record_grabbable_pos.h"

#include "engine/physics/body.h"

using namespace engine;

void RecordGrabbablepos::OnReset() {
    object().setPose(pos, rotion);
    auto* body = object().get<Body>();
    if (!body) return;
    body->setVelocity(Vector3(0)); // otherwise a thrown object would fly on from here
    body->setAngularVelocity(Vector3(0));
}
DESCRIBE(RecordGrabbablepos, Component) {
    // Not stored, since `onCreate` records both again.
    field<&Self::pos>("pos").isStored = false;
    field<&Self::rotion>("rotion").isStored = false;
    METHODS(OnReset);
}
