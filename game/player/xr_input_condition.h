#pragma once

#include "engine/input/action.h"
#include "engine/physics/trigger_box.h"

namespace Hestan {

// Condition on an input action. `OnPressed`: true while the action is pressed. `OnReleased`: true from its release
// until the trigger box has responded.
class XRInputCondition : public engine::TriggerCondition {
public:
    enum class TriggerType { OnPressed, OnReleased };
    engine::Keep<engine::InputAction> MetAction;
    TriggerType triggerType = TriggerType::OnPressed;
    bool triggered = false; // true if the action was pressed since the trigger box last responded
    engine::Ref<engine::TriggerBox> triggerBox;
    void ResetComponent() override { triggered = false; }
    bool ExecuteAction() override;
    void Validation() override;
};

}
