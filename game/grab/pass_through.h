#pragma once

#include "engine/physics/ignored_collisions.h"
#include "engine/scene/object.h"

// Lets two objects pass through each other while the result exists, such as a worn tool and the body, or a hand and a
// rope.
engine::IgnoredCollisions passThrough(const engine::Ref<engine::SceneObject>& one,
                                      const engine::Ref<engine::SceneObject>& other);
