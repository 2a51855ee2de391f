/*
 * Sweeps each enabled, solid collider of an object towards the target; the one with the shortest
 * free path decides how far the whole object moves.
 */
#include "game/grab/sweep.h"

#include "engine/physics/free_path.h"

using namespace engine;

namespace Hestan {

Vector3 sweptPosition(const SceneObject& object, const Vector3& target) {
    Vector3 start = object.position(), offset = target - start;
    if (length(offset) < 1e-5f) return target;
    float free = 1;
    for (Collider* collider : object.allInChildren<Collider>())
        if (collider->isEnabled() && !collider->isTrigger()) free = std::min(free, freePathFraction(*collider, offset));
    return start + offset * free;
}

}
