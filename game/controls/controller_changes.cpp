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
        InputDevice* current = input.device(hand.traits);
        bool isSame = current ? hand.controller == current : !hand.wasConnected;
        hand.controller = current;
        hand.wasConnected = current;
        if (!isSame || isInterrupted) onChange.raise(hand.side);
    }
}

}
