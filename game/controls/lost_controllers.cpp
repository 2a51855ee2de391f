/*
 * At the start of input, compares each controller and the focus with the previous frame, and
 * raises an event when one is gone.
 */
#include "game/controls/lost_controllers.h"

using namespace engine;

namespace Hestan {

LostControllers::LostControllers(World& world) {
    world.at(
        Stage::Input, [this, &input = world.part<Input>()] { beginFrame(input); }, 1);
}

void LostControllers::beginFrame(const Input& input) {
    // `exchange` returns the previous focus, so this holds only in the frame in which it is lost.
    bool isFocusLost = std::exchange(wasFocused, input.world.isFocused) && !wasFocused;
    for (Controller& controller : controllers) {
        bool isLost = isFocusLost || (controller.wasConnected && !controller.device);
        controller.device = input.device(controller.traits);
        controller.wasConnected = bool(controller.device);
        if (isLost) onLost.raise(controller.side);
    }
}

}
