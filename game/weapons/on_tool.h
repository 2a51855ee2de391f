#pragma once

#include "engine/physics/body.h"
#include "engine/scene/object.h"

namespace Hestan {

// A body that slides in a tool, below it, while a hand moves it. At rest it is switched off, and a part of the tool.
//
// Between two steps a tool is shown where it no longer is, and what is written there would put the part a step behind
// its tool: the hand would feel it tremble. So a frame only shows the part in its place, and the next step puts it
// there.
void showOnTool(engine::SceneObject& part, const engine::Pose& local);
// Within a step's callback. `axis`, of the tool, is the way that it keeps free; zero: none.
void putOnTool(engine::Body& part, engine::Body* tool, const engine::Pose& local,
               const engine::Vector3& axis = engine::Vector3(0));

}
