/*
 * Registers the two trigger callbacks under the names `onTriggerEnter` and `onTriggerExit`.
 */
#include "game/props/trigger_event.h"

using namespace engine;
DESCRIBE(TriggerEvent, Component) {
    event<&Self::onTriggerEnterCallback>("onTriggerEnter");
    event<&Self::onTriggerExitCallback>("onTriggerExit");
}
