#pragma once

#include "engine/scene/world.h"
#include "game/controls/controller_bindings.h"

namespace Hestan {

// The hands' offsets from controllers whose name begins with `ControllerName`.
struct ControllerOffset {
    std::string ControllerName;
    engine::Vector3 LeftControllerPositionOffset{0}, RightControllerPositionOffset{0}; // metres
    engine::Vector3 LeftControllerRotationOffset{0}, RightControlleRotationOffset{0};  // degrees
};

// Offsets a hand to match the model of its controller, as soon as the controller's name is known.
class ControllerOffsetHelper : public engine::Component {
public:
    Hestan::ControllerHand ControllerHand = Hestan::ControllerHand::Right;
    engine::Vector3 OffsetPosition{0}, OffsetRotation{0};
    std::vector<ControllerOffset> ControllerOffsets;

    virtual void OnControllerFound();
    // Returns the first entry for the detected controller. `controllerName` only decides whether the general OpenXR
    // offset applies when there is none.
    virtual std::optional<ControllerOffset> GetControllerOffset(const std::string& controllerName);
    virtual void DefineControllerOffsets();
    virtual ControllerOffset GetOpenXROffset();
    void onStart() override;
    void onEnable() override;

private:
    DESCRIBED;
    engine::Routine waitForController();
    engine::RoutineHandle waiting;
    std::string controllerModelName;
};

}
