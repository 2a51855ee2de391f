/*
 * Logs a message and removes its object as soon as the component starts.
 */
#include "game/mechanisms/destroy_if_play_mode.h"

using namespace engine;

namespace Hestan {

void DestroyIfPlayMode::onStart() {
    logInfo("Should not exist while the game runs. Destroying object");
    object().destroy();
}

}

DESCRIBE(Hestan::DestroyIfPlayMode, Component) {}
