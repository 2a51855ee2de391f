/*
 * Sets the local height in each frame from the clock and the height at the start, so errors don't
 * add up.
 */
#include "game/mechanisms/mall_avatar_animator.h"

#include <cmath>

using namespace engine;

void Hestan::Mall_Avatar_Animator::onFrame() {
    Vector3 position = object().localPosition();
    object().setLocalPosition(
        {position.x, originalY + range * float(std::sin(world().clock.time * speed)), position.z});
}

using namespace Hestan;
DESCRIBE(Hestan::Mall_Avatar_Animator, Component) { FIELDS(speed, range); }
