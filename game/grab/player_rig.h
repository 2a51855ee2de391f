#pragma once

#include "engine/scene/component.h"

namespace Hestan {

class HandPhysics;

// The player's rig, as his hands and the things in them know it. Each physical hand enters itself.
class PlayerRig : public engine::Component {
public:
    engine::Ref<HandPhysics> leftHandPhysics, rightHandPhysics;
};

}
