#pragma once

#include "engine/ui/input_field.h"

// Hides the placeholder of an input field when it is clicked, and shows it again when the field is left empty.
class HidePlaceholder : public engine::Component, public engine::PointerClickHandler, public engine::DeselectHandler {
public:
    engine::Ref<engine::SceneObject> placeholder;
    engine::Ref<engine::Label> placeholderText;
    std::string text; // text of the placeholder
    engine::Ref<engine::InputField> input;
    bool isshowkeyboard = false; // no effect; scripts and content may set it

    void OnPointerClick(engine::PointerEvent&) override;
    void OnDeselect(engine::UiEvent&) override;
    void onStart() override;
    void onDisable() override;

private:
    void show();
};

// Sets the text colour of an input field: at rest, under a pointer, and while the player types, also on a keyboard in
// the world.
class InputFieldSateControl : public engine::Component,
                              public engine::PointerEnterHandler,
                              public engine::PointerExitHandler {
public:
    std::string keyboardname = "Keyboard";
    engine::Ref<engine::InputField> inputField;
    bool isFocused = false;
    engine::Color normalTextColor{0.5f, 0.5f, 0.5f, 1}, highlightTextColor{1, 1, 1, 1}, selectedTextColor{1, 1, 1, 1};

    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void onFrame() override;
    void onDisable() override;

private:
    bool isHovered = false;
    void setTextColor(const engine::Color& color);
    bool isKey(const engine::SceneObject& selected) const;
    engine::Ref<engine::SceneObject> lastSelected;
};
