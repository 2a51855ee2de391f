#pragma once

#include "engine/ui/input_field.h"

// A click into a field takes its hint away; a field that is left empty shows it again.
class HidePlaceholder : public engine::Component, public engine::PointerClickHandler, public engine::DeselectHandler {
public:
    engine::Ref<engine::SceneObject> placeholder;
    engine::Ref<engine::Label> placeholderText;
    std::string text; // the hint
    engine::Ref<engine::InputField> input;
    bool isshowkeyboard = false;

    void OnPointerClick(engine::PointerEvent&) override;
    void OnDeselect(engine::UiEvent&) override;
    void onStart() override;
};

// The colour of a field's text: at rest, under a pointer, and while somebody types into it, also on a keyboard in the
// world.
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
    bool isLit = false;
    void paint(const engine::Color& color);
    bool isKey(const engine::SceneObject& selected) const;
    engine::Ref<engine::SceneObject> last; // that was selected
};
