#pragma once

#include "game/patient/extensions_behaviour_tree.h"

// The patient that this is part of, wherever it stands: what holds both figure and body. Else the top object.
engine::SceneObject& wholePatient(engine::SceneObject& part);
// What joins that patient to its scripts, if this is part of one.
ExtensionsBehaviourTree* bridgeOfPatient(engine::SceneObject& part);
