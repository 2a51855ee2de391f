/*
 * Finds what is in the spray's cloud, passes the props to a callback, reddens the eyes that are
 * hit, and moves the can's trigger. `affect` uses the objects that `detect` has gathered, so it
 * depends on `detect` having run before.
 */
#include "game/props/spray_detector.h"

#include "engine/scene/lists.h"
#include "game/patient/patient_eyes.h"

#include <algorithm>

using namespace engine;

void SprayDetector::onStart() {
    // `moveTrigger` measures from this pose, so it is recorded before the base class starts.
    if (triggerTransform) atRest = {triggerTransform->localPosition(), triggerTransform->localRotation()};
    ConeTool::onStart();
}

bool SprayDetector::isInside(const Vector3& point) const {
    Vector3 offset = point - vertex->position();
    float away = length(offset), ahead = dot(normalized(offset), vertex->forward());
    // `fovAngle` is the full opening: for 60 degrees, a point up to 30 degrees off the axis is
    // inside, as its cosine is at least 0.87. The last test matters only where `plantFovDist`
    // exceeds `tinyDist`.
    return ahead >= std::cos(fovAngle / 2 * toRadians) || away < tinyDist || (ahead > 0 && away < plantFovDist);
}

void SprayDetector::detect() {
    otherItems.clear();
    for (const auto& collider : near()) {
        SceneObject& found = collider->object();
        if (!isInside(found.position())) continue;
        if (auto* prop = propOf(*collider)) addWanted(*prop);
        if (!found.get<PropItem>()) addOnce(otherItems, &found);
    }
}

void SprayDetector::affect() {
    if (!detectionItems.empty()) ondetectionItems({detectionItems, *this});
    if (!isAlive()) return; // destroyed by a script
    // Iterates over a copy, so that the loop stays valid if a call changes `otherItems`.
    for (const auto& other : std::vector(otherItems)) {
        if (!other) continue;
        bool isLeft = other->name().find("yanqiu_l_root") != std::string::npos;
        if (!isLeft && other->name().find("yanqiu_r_root") == std::string::npos) continue;
        if (auto* eyes = other->inParents<EyeGazeController>()) eyes->RedEye(isLeft);
    }
}

void SprayDetector::moveTrigger(float value) {
    if (!triggerTransform) return;
    if (triggerTransformType == TriggerTransformType::Rotation)
        return triggerTransform->setLocalRotation(value > 0 ? slerp(atRest.rotation, euler(maxAngle), value)
                                                            : atRest.rotation);
    Vector3 place = atRest.position;
    // The order of the enum matters: `MoveYDirection` is 2, which gives index 1, the y axis.
    // Adding to the rest position keeps the movement from building up: with a range of 0.1, a
    // value of 0.5 is always 0.05 from rest.
    place[int(triggerTransformType) - 1] += maxMoveRange * std::max(value, 0.0f);
    triggerTransform->setLocalPosition(place);
}

DESCRIBE_ENUM(SprayDetector::TriggerTransformType, Rotation, MoveXDirection, MoveYDirection, MoveZDirection);
DESCRIBE(SprayDetector, ConeTool) {
    FIELDS(plantFovDist, tinyDist, maxAngle, triggerTransformType, maxMoveRange);
    EVENTS(ondetectionItems);
    METHODS(InitCallBack, RemoveCallBack, StartSpray, StopSpray);
}
