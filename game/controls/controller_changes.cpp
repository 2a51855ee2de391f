/*
 * Compares each hand's device with that of the previous frame, and raises `onChange` for a hand
 * where it differs. A vanished gamepad or the loss of focus raises it for both hands.
 */
#include "game/controls/controller_changes.h"

using namespace engine;

namespace Hestan {

ControllerChanges::ControllerChanges(World& world) {
    world.at(
        Stage::Input, [this, &input = world.part<Input>()] { beginFrame(input); }, 1);
}

void ControllerChanges::beginFrame(const Input& input) {
    bool isUnplugged = std::any_of(gamepads.begin(), gamepads.end(), [](auto& gamepad) { return !gamepad; });
    bool isInterrupted = isUnplugged || (wasFocused && !input.world.isFocused);
    gamepads.clear();
    for (auto& device : input.devices())
        if (device->traits & InputDevice::GameController) gamepads.emplace_back(device);
    wasFocused = input.world.isFocused;
    for (Hand& hand : hands) {
        InputDevice* current = input.device(hand.traits);
        // Having no device is only unchanged if there was none before; a null reference alone
        // couldn't tell.
        bool isSame = current ? hand.controller == current : !hand.wasConnected;
        hand.controller = current;
        hand.wasConnected = current;
        if (!isSame || isInterrupted) onChange.raise(hand.side);
    }
}

}
