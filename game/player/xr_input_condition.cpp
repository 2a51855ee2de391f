/*
 * Turns an input action into a trigger condition that reports either the press itself or the
 * release after it.
 */
#include "game/player/xr_input_condition.h"

using namespace engine;

namespace Hestan {

bool XRInputCondition::ExecuteAction() {
    bool isPressed = MetAction && MetAction->isPressed();
    if (triggerType == TriggerType::OnPressed) return isPressed;
    // Remembers the press: polls that find pressed, pressed, released, released return false,
    // false, true, true.
    triggered |= isPressed;
    return triggered && !isPressed;
}

void XRInputCondition::Validation() {
    if (MetAction) MetAction->enable();
    if (triggerType == TriggerType::OnReleased && !triggerBox) triggerBox = object().get<TriggerBox>();
}

}

DESCRIBE_ENUM(Hestan::XRInputCondition::TriggerType, OnPressed, OnReleased);
DESCRIBE(Hestan::XRInputCondition, TriggerCondition) { FIELDS(MetAction, triggerType, triggerBox); }
