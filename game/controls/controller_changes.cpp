#include "game/controls/controller_changes.h"

using namespace engine;

namespace Hestan {

ControllerChanges::ControllerChanges(World& world) {
    world.at(
        Stage::Input, [this, &input = world.part<Input>()] { beginFrame(input); }, 1);
}

void ControllerChanges::beginFrame(const Input& input) {
    bool isInterrupted = (hadGamepad && !gamepad) || (wasFocused && !input.world.isFocused);
    gamepad = input.device(InputDevice::GameController);
    hadGamepad = bool(gamepad);
    wasFocused = input.world.isFocused;
    for (Hand& hand : hands) {
        InputDevice* present = input.device(hand.traits);
        bool isSame = present ? hand.controller == present : !hand.wasConnected;
        hand.controller = present;
        hand.wasConnected = present;
        if (!isSame || isInterrupted) onChange.raise(hand.side);
    }
}

}
