/*
 * Finds the patient by climbing from a part, itself included, to the nearest object with a child
 * named `b_00001_1`.
 */
#include "game/patient/whole_patient.h"

using namespace engine;

SceneObject& patientRoot(SceneObject& part) {
    for (SceneObject* above = &part; above; above = above->parent())
        if (above->child("b_00001_1")) return *above;
    return part.root();
}

ExtensionsBehaviourTree* behaviourTreeOf(SceneObject& part) {
    SceneObject* figure = patientRoot(part).child("b_00001_1");
    return figure ? figure->get<ExtensionsBehaviourTree>() : nullptr;
}
