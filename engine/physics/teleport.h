#pragma once

#include "engine/core/maths.h"

namespace engine {

class SceneObject;

// Marks the last written transform of this object as a teleport: it and everything below it arrive at rest and push
// nothing. Otherwise the new pose of a kinematic body counts as motion.
void markTeleported(SceneObject& object);

// Moves an object and its simulated body by `offset`. `setPosition` would also move the body back to the displayed
// pose, which is up to one physics step behind.
void moveAlong(SceneObject& object, const Vector3& offset);

}
