#pragma once

#include "engine/core/object.h"

#include <vector>

namespace engine {

class Collider;

// Lets the colliders of two groups pass through each other while it exists. Two colliders collide again once nothing
// ignores their collisions any more: no other owner, and no script.
class IgnoredCollisions {
public:
    using Colliders = std::vector<Ref<Collider>>;
    IgnoredCollisions() = default;
    IgnoredCollisions(Colliders some, Colliders others);
    IgnoredCollisions(IgnoredCollisions&&) noexcept = default;
    // Ignores the new pairs before the old ones collide again.
    IgnoredCollisions& operator=(IgnoredCollisions from) noexcept {
        some.swap(from.some);
        others.swap(from.others);
        return *this;
    }
    ~IgnoredCollisions() { count(-1); }

    void end() { *this = {}; }
    bool areApart() const; // true when the bounding boxes of the two groups don't overlap

private:
    void count(int change);
    Colliders some, others;
};

}
