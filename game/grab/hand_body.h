#pragma once

#include "engine/physics/body.h"

namespace Hestan {

class Grabbable;

// What a grabber asks of the physical hand that it belongs to.
class HandBody : public engine::Component {
public:
    engine::Ref<engine::Body> rigid;
    virtual void IgnoreGrabbableCollisions(Grabbable* grab, bool ignorePhysics) = 0;
};

}
