#pragma once

#include "engine/core/event.h"
#include "engine/input/input.h"
#include "game/controls/controller_bindings.h"

namespace Hestan {

// Notices when a controller disconnects, for example because its battery is empty or the headset is taken off:
// world.part<LostControllers>().
class LostControllers {
public:
    explicit LostControllers(engine::World& world);
    // Raised before the controller's buttons read as released. The player hasn't released them, so whatever a release
    // would carry out has to be cancelled: a click, a shot, a teleport.
    engine::Event<ControllerHand> onLost;

private:
    void beginFrame(const engine::Input& input);
    struct Hand {
        ControllerHand side;
        uint32_t traits;
        engine::Ref<engine::InputDevice> controller; // in the previous frame
        bool wasConnected = false;
    };
    Hand hands[2] = {{ControllerHand::Left, engine::InputDevice::LeftHand, {}},
                     {ControllerHand::Right, engine::InputDevice::RightHand, {}}};
};

}
