#pragma once

#include "engine/core/event.h"
#include "engine/input/input.h"
#include "game/controls/controller_bindings.h"

namespace Hestan {

// Notices when a controller disconnects, for example because its battery is empty or the headset is taken off, and when
// the game loses the focus: world.part<LostControllers>().
class LostControllers {
public:
    explicit LostControllers(engine::World& world);
    // Raised for each hand before its buttons, or the keys that replace them, read as released. The player hasn't
    // released them, so whatever a release would carry out has to be cancelled: a click, a shot, a teleport.
    engine::Event<ControllerHand> onLost;

private:
    void beginFrame(const engine::Input& input);
    struct Controller {
        ControllerHand side; // the hand that it controls
        uint32_t traits;
        engine::Ref<engine::InputDevice> device; // in the previous frame
        bool wasConnected = false;
    };
    Controller controllers[4] = {{ControllerHand::Left, engine::InputDevice::LeftHand, {}},
                                 {ControllerHand::Right, engine::InputDevice::RightHand, {}},
                                 {ControllerHand::Left, engine::InputDevice::GameController, {}},
                                 {ControllerHand::Right, engine::InputDevice::GameController, {}}};
    bool wasFocused = true;
};

}
