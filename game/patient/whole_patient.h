#pragma once

#include "engine/scene/object.h"

// The patient that this is part of, wherever it stands: what holds both figure and body. Else the top object.
engine::SceneObject& wholePatient(engine::SceneObject& part);
