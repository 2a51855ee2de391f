/*
 * Swaps the placeholder text of an input field and recolours its text as pointer and focus change.
 * The first component empties the placeholder label on a click and writes the saved text back if
 * the field is still empty on deselect or disable. The second takes hovering from pointer events
 * but polls the event system for focus, and while the field has focus, hovering doesn't change the
 * colour.
 */
#include "game/ui/input_field_states.h"

using namespace engine;

void HidePlaceholder::onStart() {
    if (!input) input = object().get<InputField>();
    if (!placeholder) placeholder = object().child("Text Area/Placeholder");
    if (!placeholderText && placeholder) placeholderText = placeholder->get<Label>();
    // Must be read before a click empties the label, because show() writes this copy back.
    if (placeholderText) text = placeholderText->text();
}

void HidePlaceholder::OnPointerClick(PointerEvent&) {
    if (placeholderText) placeholderText->setText("");
}
void HidePlaceholder::OnDeselect(UiEvent&) { show(); }
void HidePlaceholder::onDisable() { // a closed panel isn't notified when the field loses the selection
    if (placeholderText && placeholderText->text().empty()) show();
}
void HidePlaceholder::show() {
    if (placeholderText && input && input->text().empty()) placeholderText->setText(text);
}

void InputFieldSateControl::setTextColor(const Color& color) {
    if (!inputField) return;
    if (inputField->textComponent) inputField->textComponent->setColor(color);
    if (inputField->placeholder) inputField->placeholder->setColor(color);
}

void InputFieldSateControl::OnPointerEnter(PointerEvent&) {
    isHovered = true;
    if (!isFocused) setTextColor(highlightTextColor);
}

void InputFieldSateControl::OnPointerExit(PointerEvent&) {
    isHovered = false;
    if (!isFocused) setTextColor(normalTextColor);
}

// A closed panel isn't notified when the pointer leaves or the field loses the focus.
void InputFieldSateControl::onDisable() {
    if (isHovered || isFocused) setTextColor(normalTextColor);
    isHovered = isFocused = false;
    // Without this, onFrame would ignore the same selection after the panel reopens, and the field
    // would keep its resting colour.
    lastSelected = nullptr;
}

// Looks at up to three ancestors, not at the object itself. With "Keyboard/Row/Key", the second
// ancestor of the key matches.
bool InputFieldSateControl::isKey(const SceneObject& selected) const {
    const SceneObject* above = selected.parent();
    for (int i = 0; above && i < 3; ++i, above = above->parent())
        if (above->name().find(keyboardname) != std::string::npos) return true;
    return false;
}

void InputFieldSateControl::onFrame() {
    EventSystem* system = *EventSystem::current;
    SceneObject* selected = system ? system->currentSelectedGameObject() : nullptr;
    // Having no selection doesn't end the focus; only selecting another object does.
    if (!inputField || !selected || selected == lastSelected) return;
    lastSelected = selected;
    bool isOwn = selected == &inputField->object();
    // Selecting a key of the keyboard matches neither branch, so the field keeps its focus and
    // colour while the player types there.
    if (inputField->AcceptsInput() && isOwn && !isFocused) {
        isFocused = true;
        setTextColor(selectedTextColor);
    } else if (!isOwn && isFocused && !isKey(*selected)) {
        isFocused = false;
        setTextColor(normalTextColor);
    }
}

DESCRIBE(HidePlaceholder, engine::Component) {
    FIELDS(placeholder, placeholderText);
    field<&Self::text>("text").isStored = false;
    FIELDS(input, isshowkeyboard);
}

DESCRIBE(InputFieldSateControl, engine::Component) {
    FIELDS(keyboardname, inputField);
    field<&Self::isFocused>("isFocused").isStored = false;
    FIELDS(normalTextColor, highlightTextColor, selectedTextColor);
}
