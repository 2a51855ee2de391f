#pragma once

#include "engine/physics/physics.h"

namespace Hestan {

// Returns the position that an object reaches when it moves straight to `target` and stops at the first obstacle.
engine::Vector3 sweptPosition(const engine::SceneObject& object, const engine::Vector3& target);

}
