#include "game/grab/in_hands.h"

#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"

namespace Hestan {

bool isInHands(const engine::Collider& collider) {
    auto* item = collider.object().inParents<Grabbable>();
    return (item && item->BeingHeld) || collider.object().inParents<HandBody>();
}

}
