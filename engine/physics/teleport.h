#pragma once

#include "engine/core/maths.h"

namespace engine {

class SceneObject;

// Marks the last written transform of this object as a teleport: it and everything below it arrive at rest and push
// nothing. Otherwise the new pose of a kinematic body counts as motion.
void markTeleported(SceneObject& object);

// Moves an object along with something else that has moved by `offset`. Its body keeps the rest of its last physics
// step; `setPosition` would take that back, because a body is shown between its last two steps.
void moveAlong(SceneObject& object, const Vector3& offset);

}
