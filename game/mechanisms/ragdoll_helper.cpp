/*
 * Once at start, pairs each collider of the object with the first one found under the object
 * tagged Player, so that these pairs no longer collide.
 */
#include "game/mechanisms/ragdoll_helper.h"

#include "engine/physics/collider.h"

using namespace engine;

namespace Hestan {

void RagdollHelper::onStart() {
    SceneObject* player = world().findByTag("Player");
    if (!player) return logWarning("No Player found in scene. RagdollHelper will not work without a Player object");
    auto* playerCol = player->inChildren<Collider>();
    if (!playerCol) return;
    for (Collider* own : object().allInChildren<Collider>()) own->ignore(*playerCol);
}

}

DESCRIBE(Hestan::RagdollHelper, Component) {}
