#pragma once

namespace engine {

class SceneObject;

// What was written last for this object put it there: neither it nor anything below it moved on the way, so nothing is
// pushed and all bodies are at rest. Without it a kinematic body's new place counts as its motion.
void jumped(SceneObject& object);

}
