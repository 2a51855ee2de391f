#include "game/controls/controller_changes.h"

using namespace engine;

namespace Hestan {

ControllerChanges::ControllerChanges(World& world) {
    world.at(
        Stage::Input, [this, &input = world.part<Input>()] { beginFrame(input); }, 1);
}

void ControllerChanges::beginFrame(const Input& input) {
    for (Hand& hand : hands) {
        InputDevice* present = input.device(hand.traits);
        bool isSame = present ? hand.controller == present : !hand.wasConnected;
        hand.controller = present;
        hand.wasConnected = present;
        if (!isSame) onChange.raise(hand.side);
    }
}

}
