#pragma once

#include "engine/physics/body.h"
#include "engine/scene/object.h"

namespace Hestan {

// Helpers for a part with its own body that slides in a tool while a hand moves it, such as a pistol's slide.
//
// Between two physics steps a tool is displayed at an interpolated pose. A part that was moved relative to that pose
// would lag a step behind the tool and tremble in the hand. So frames only display the part at its local pose, and the
// next physics step moves it there.
void showOnTool(engine::SceneObject& part, const engine::Pose& local);
// Moves the part; only call it within a physics step. The part can still move along `axis`, in the tool's space; zero
// fixes it.
void putOnTool(engine::Body& part, engine::Body* tool, const engine::Pose& local,
               const engine::Vector3& axis = engine::Vector3(0));

}
