#pragma once

#include "engine/physics/physics.h"

namespace Hestan {

// Where an object comes to when it moves to `target` in one go: it stops at the first solid thing on its way.
engine::Vector3 sweptPlace(const engine::SceneObject& object, const engine::Vector3& target);

}
