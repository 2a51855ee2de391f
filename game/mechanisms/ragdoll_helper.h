#pragma once

#include "engine/scene/component.h"

namespace Hestan {

// Lets the player walk through a ragdoll instead of kicking it along.
class RagdollHelper : public engine::Component {
public:
    void onStart() override;
};

}
