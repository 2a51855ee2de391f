#include "game/mechanisms/mall_avatar_animator.h"

#include <cmath>

using namespace engine;

void Hestan::Mall_Avatar_Animator::onFrame() {
    Vector3 place = object().localPosition();
    object().setLocalPosition({place.x, originalY + range * float(std::sin(world().clock.time * speed)), place.z});
}

using namespace Hestan;
DESCRIBE(Hestan::Mall_Avatar_Animator, Component) {
    field<&Self::speed>("speed");
    field<&Self::range>("range");
}
