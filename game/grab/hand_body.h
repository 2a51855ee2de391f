#pragma once

#include "engine/physics/body.h"
#include "engine/physics/collider.h"

namespace Hestan {

class Grabbable;

// What a grabber asks of the physical hand that it belongs to.
class HandBody : public engine::Component {
public:
    engine::Ref<engine::Body> rigid;
    std::vector<engine::Ref<engine::Collider>> handColliders; // its fingers: with the glove they hang on what it holds
    virtual void IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics) = 0;
};

}
