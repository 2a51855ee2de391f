/*
 * Sorts the colliders inside the flame's cone into three results: wanted props, pieces of ice, and
 * whether a patient under treatment is hit. detect fills these and affect passes them to the
 * scripts, so detect has to run first. InitCallBack supplies the callbacks.
 */
#include "game/props/flamethrower_detector.h"

#include "game/base/layers.h"
#include "game/patient/whole_patient.h"

#include <algorithm>

using namespace engine;

void FlamethrowerDetector::onStart() {
    if (triggerTransform) pos = triggerTransform->localPosition();
    ConeTool::onStart();
}

void FlamethrowerDetector::InitCallBack(Callback<void()> onFireNpc, Callback<void(OwnList<Props>)> ondetectionItems,
                                        Callback<void(OwnList<Colliders>)> onFlameIceShellAction) {
    this->onFireNpc = std::move(onFireNpc);
    this->ondetectionItems = std::move(ondetectionItems);
    this->onFlameIceShellAction = std::move(onFlameIceShellAction);
}

void FlamethrowerDetector::UpdateDetectionArea() {
    // detect doesn't empty this list itself, so it is cleared here; without a vertex it stays
    // empty.
    detectionItems.clear();
    if (vertex) detect();
}

static bool isTreated(SceneObject& limb) {
    auto* bridge = behaviourTreeOf(limb);
    return bridge && bridge->GetBlackboardVariable<bool>("is_treatment");
}

void FlamethrowerDetector::detect() {
    iceShellItems.clear();
    firingNpc = false;
    // Half of the angle lies on each side of the axis: 60 degrees gives cos 30 = 0.87, and a
    // direction with a smaller dot product is outside.
    float minCosine = std::cos(fovAngle / 2 * toRadians);
    for (const auto& collider : near()) {
        SceneObject& found = collider->object();
        Vector3 direction = normalized(found.position() - vertex->position());
        // An object exactly at the vertex has no direction and counts as inside.
        if (direction != Vector3(0) && dot(direction, vertex->forward()) < minCosine) continue;
        if (auto* prop = propOf(*collider)) addWanted(*prop);
        if (found.get<PropItem>()) continue;
        if (!firingNpc && found.layer() == layers::ragdoll) firingNpc = isTreated(found);
        if (found.tag() == "IceShell" && found.name() != "ice_shell") iceShellItems.push_back(collider);
    }
}

void FlamethrowerDetector::affect() {
    if (!detectionItems.empty()) ondetectionItems({detectionItems, *this});
    // The callback before may have destroyed this component, hence the check.
    if (isAlive() && !iceShellItems.empty()) onFlameIceShellAction({iceShellItems, *this});
    if (isAlive() && firingNpc) onFireNpc();
}

void FlamethrowerDetector::moveTrigger(float value) {
    if (triggerTransform) triggerTransform->setLocalPosition(slerp(pos, maxPos, clamp01(value)));
}

DESCRIBE(FlamethrowerDetector, ConeTool) {
    FIELDS(maxPos, iceShellItems, firingNpc);
    EVENTS(onFireNpc, ondetectionItems, onFlameIceShellAction);
    METHODS(InitCallBack, RemoveCallBack, Fire, UpdateDetectionArea);
}
