#pragma once

#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "engine/physics/ignored_collisions.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace Hestan {

// How much faster the player's real hands move than the game: above 1 in slow motion. Hands and held items then follow
// the controllers at a speed higher by this factor. It is limited when a script slows time without shortening the
// physics steps, because such long steps can't follow faster.
inline float handPace(const engine::Clock& clock) {
    constexpr float usualStep = 0.02f; // seconds
    return std::max(1.0f, std::min(1 / clock.scale, usualStep / clock.step));
}

// Interface of the physical hand that a grabber belongs to.
class HandBody : public engine::Component {
public:
    engine::Ref<engine::Body> rigid;
    // True while the hand stays at a lever, a limb or a rung that it held when the game was paused, until its
    // controller is back there. Players point at the menu meanwhile, so the hand would otherwise slip off.
    bool isWaiting = false;
    // The fingers' colliders; children of the held item while the hand model is attached to it.
    std::vector<engine::Ref<engine::Collider>> handColliders;
    // The pose in which the hand closes. Usually this is the controller's, because the hand is a little behind it at
    // the end of a reach, and open fingers rest on the table.
    virtual engine::Pose closingPose() const = 0;
    // Lets the fingers, but not what they hold, pass through an object while the result exists.
    engine::IgnoredCollisions passFingersThrough(const engine::SceneObject& other) const {
        auto parts = other.allInChildren<engine::Collider>();
        return {handColliders, {parts.begin(), parts.end()}};
    }
};

}
