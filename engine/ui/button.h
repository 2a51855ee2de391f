#pragma once

#include "engine/ui/selectable.h"

namespace engine {

// A control that reports clicks.
class Button : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    Event<> onClick;
    void Press(); // like a click; ignored unless active and interactable
    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;

private:
    Routine showPress();
};

}
