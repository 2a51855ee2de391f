#pragma once

#include "game/patient/extensions_behaviour_tree.h"

// Returns the patient that the object belongs to: the parent of both figure and ragdoll. Returns the topmost object if
// there is none.
engine::SceneObject& patientRoot(engine::SceneObject& part);
// Returns the component that connects this patient to its scripts, or null if the object belongs to no patient.
ExtensionsBehaviourTree* behaviourTreeOf(engine::SceneObject& part);
