#pragma once

#include "engine/core/event.h"
#include "engine/input/input.h"
#include "game/controls/controller_bindings.h"

namespace Hestan {

// Notices when a controller connects or disconnects, for example because its battery is empty or the headset is taken
// off, and when the game loses the focus: world.part<ControllerChanges>().
class ControllerChanges {
public:
    explicit ControllerChanges(engine::World& world);
    // Raised before the hand's buttons are read from the new device, or read as released without one. The player hasn't
    // released them, so whatever a release would carry out has to be cancelled: a click, a shot, a teleport.
    engine::Event<ControllerHand> onChange;
    bool isHeadsetTakenOff = false; // until the player puts it on again or plays on without it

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
    std::vector<engine::Ref<engine::InputDevice>> gamepads; // replace missing controllers, like the keyboard
    bool wasFocused = true;
};

}
