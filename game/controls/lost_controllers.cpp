#include "game/controls/lost_controllers.h"

using namespace engine;

namespace Hestan {

LostControllers::LostControllers(World& world) {
    world.at(
        Stage::Input, [this, &input = world.part<Input>()] { beginFrame(input); }, 1);
}

void LostControllers::beginFrame(const Input& input) {
    for (Hand& hand : hands) {
        bool isLost = hand.wasConnected && !hand.controller;
        hand.controller = input.device(hand.traits);
        hand.wasConnected = bool(hand.controller);
        if (isLost) onLost.raise(hand.side);
    }
}

}
