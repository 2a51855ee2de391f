#pragma once

#include "engine/scene/component.h"

namespace Hestan {

class HandPhysics;

// The player's rig, as seen by the hands and held items. Each physical hand registers itself.
class PlayerRig : public engine::Component {
public:
    engine::Ref<HandPhysics> leftHandPhysics, rightHandPhysics;
};

}
