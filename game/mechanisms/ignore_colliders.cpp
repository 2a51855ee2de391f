/*
 * Turns off collisions between the object's own collider and each listed one at start, skipping
 * empty or disabled entries.
 */
#include "game/mechanisms/ignore_colliders.h"

using namespace engine;

namespace Hestan {

void IgnoreColliders::onStart() {
    auto* own = object().get<Collider>();
    for (auto& other : CollidersToIgnore)
        if (own && other && other->isEnabled()) own->ignore(*other);
}

}

DESCRIBE(Hestan::IgnoreColliders, Component) { field<&Self::CollidersToIgnore>("CollidersToIgnore"); }
