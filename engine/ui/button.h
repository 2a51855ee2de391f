#pragma once

#include "engine/ui/selectable.h"

namespace engine {

class Button : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    Event<> onClick;
    void Press(); // as a click: only when it is active and interactable
    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;
};

}
