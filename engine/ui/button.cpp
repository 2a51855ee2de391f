#include "engine/ui/button.h"

namespace engine {

void Button::Press() {
    if (isActive() && IsInteractable()) onClick.raise();
}
void Button::OnPointerClick(PointerEvent& data) {
    if (data.button == PointerButton::Left) Press();
}

// Called when a key presses the button, which then looks pressed for a moment.
void Button::OnSubmit(UiEvent&) {
    if (!isActive() || !IsInteractable()) return;
    show(State::Pressed, false);
    callAfter(colors.fadeDuration, [this] { refreshState(true); });
    Press();
}

}

DESCRIBE(engine::Button, engine::Selectable) {
    EVENTS(onClick);
    METHODS(Press);
}
