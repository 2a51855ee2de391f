#include "game/patient/whole_patient.h"

using namespace engine;

SceneObject& wholePatient(SceneObject& part) {
    for (SceneObject* above = &part; above; above = above->parent())
        if (above->child("b_00001_1")) return *above;
    return part.root();
}

ExtensionsBehaviourTree* bridgeOfPatient(SceneObject& part) {
    SceneObject* figure = wholePatient(part).child("b_00001_1");
    return figure ? figure->get<ExtensionsBehaviourTree>() : nullptr;
}
