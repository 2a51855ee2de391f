#pragma once

namespace engine {

class SceneObject;

// Marks the last written transform of this object as a teleport: it and everything below it arrive at rest and push
// nothing. Otherwise the new pose of a kinematic body counts as motion.
void markTeleported(SceneObject& object);

}
