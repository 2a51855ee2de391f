/*
 * Declares a component that flips the active state of `ToggleObject` whenever `InputAction` is
 * performed.
 */
#pragma once

#include "engine/input/action.h"

namespace Hestan {

class ToggleActiveOnInputAction : public engine::Component {
public:
    engine::Keep<engine::InputAction> InputAction;
    engine::Ref<engine::SceneObject> ToggleObject;
    void onEnable() override;
    void onDisable() override;

private:
    void toggle(engine::InputAction*);
};

}
