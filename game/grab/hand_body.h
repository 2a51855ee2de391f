#pragma once

#include "engine/physics/body.h"
#include "engine/physics/collider.h"

namespace Hestan {

class Grabbable;

// Interface of the physical hand that a grabber belongs to.
class HandBody : public engine::Component {
public:
    engine::Ref<engine::Body> rigid;
    // The fingers' colliders; children of the held item while the hand model is attached to it.
    std::vector<engine::Ref<engine::Collider>> handColliders;
    virtual void IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics) = 0;
};

}
