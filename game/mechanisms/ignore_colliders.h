/*
 * Lets an object's collider pass through the colliders listed for it.
 */
#pragma once

#include "engine/physics/collider.h"

namespace Hestan {

class IgnoreColliders : public engine::Component {
public:
    std::vector<engine::Ref<engine::Collider>> CollidersToIgnore;
    void onStart() override;
};

}
