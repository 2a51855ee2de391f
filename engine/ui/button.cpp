#include "engine/ui/button.h"

namespace engine {

void Button::Press() {
    if (isActive() && IsInteractable()) onClick.raise();
}
void Button::OnPointerClick(PointerEvent& data) {
    if (data.button == PointerButton::Left) Press();
}

// Called when a key presses the button, which then looks pressed for a moment, even while the game is paused.
void Button::OnSubmit(UiEvent&) {
    if (!isActive() || !IsInteractable()) return;
    start(showPress());
    Press();
}

Routine Button::showPress() {
    show(State::Pressed, false);
    co_await realSeconds(colors.fadeDuration);
    refreshState(true);
}

}

DESCRIBE(engine::Button, engine::Selectable) {
    EVENTS(onClick);
    METHODS(Press);
}
