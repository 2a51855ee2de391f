#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class HandPhysics;

// A hand that holds something has no colliders of its own, nor for a while after: it would sink into the table on which
// it puts the thing. One that has them would fall over, pressed into the table. How far it has to stay above `goal` for
// its fingers to lie on the table instead, in metres.
float riseOf(const HandPhysics& hand, const engine::Pose& goal);

}
