#pragma once

#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "engine/physics/ignored_collisions.h"

namespace Hestan {

// Interface of the physical hand that a grabber belongs to.
class HandBody : public engine::Component {
public:
    engine::Ref<engine::Body> rigid;
    // The fingers' colliders; children of the held item while the hand model is attached to it.
    std::vector<engine::Ref<engine::Collider>> handColliders;
    // Lets the fingers, but not what they hold, pass through an object while the result exists.
    engine::IgnoredCollisions passFingersThrough(const engine::SceneObject& other) const {
        auto parts = other.allInChildren<engine::Collider>();
        return {handColliders, {parts.begin(), parts.end()}};
    }
};

}
