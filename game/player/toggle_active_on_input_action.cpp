/*
 * Switches an object on or off each time an input action is performed, while the component is
 * enabled.
 */
#include "game/player/toggle_active_on_input_action.h"

using namespace engine;

namespace Hestan {

void ToggleActiveOnInputAction::onEnable() {
    if (!InputAction) return;
    InputAction->enable();
    InputAction->performed.add(*this, &ToggleActiveOnInputAction::toggle);
}

void ToggleActiveOnInputAction::onDisable() {
    // Only the subscription ends; the action itself stays enabled.
    if (InputAction) InputAction->performed.remove(*this, &ToggleActiveOnInputAction::toggle);
}
void ToggleActiveOnInputAction::toggle(engine::InputAction*) {
    if (ToggleObject) ToggleObject->setActive(!ToggleObject->isActiveSelf());
}

}

DESCRIBE(Hestan::ToggleActiveOnInputAction, Component) { FIELDS(InputAction, ToggleObject); }
