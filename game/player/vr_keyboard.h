#pragma once

#include "engine/audio/clip.h"
#include "engine/scene/routine.h"
#include "engine/ui/button.h"
#include "engine/ui/input_field.h"

namespace Hestan {

class VRKeyboardKey;

// A keyboard of UI buttons in the world that types into one input field.
class VRKeyboard : public engine::Component {
public:
    engine::Ref<engine::InputField> AttachedInputField;
    bool UseShift = false;
    engine::Keep<engine::AudioClip> KeyPressSound;
    std::vector<engine::Ref<VRKeyboardKey>> KeyboardKeys;

    void PressKey(const std::string& key);
    void UpdateInputField(const std::string& key);
    void AttachToInputField(engine::InputField* field) { AttachedInputField = field; }
    void ToggleShift();
    void MoveCaretUp() { start(moveCaret(1)); }
    void MoveCaretBack() { start(moveCaret(-1)); }
    virtual void PlayClickSound();
    void onCreate() override;

private:
    engine::Routine moveCaret(int by);
};

class VRKeyboardKey : public engine::Component {
public:
    std::string Keycode;      // text that the key types, or "space", "backspace", "enter", "shift"
    std::string KeycodeShift; // text with shift on; empty: the same as `Keycode`
    bool UseShiftKey = false;

    virtual void ToggleShift();
    virtual void OnKeyHit();
    virtual void OnKeyHit(const std::string& key);
    void onCreate() override;

private:
    engine::Ref<engine::Button> thisButton;
    engine::Ref<engine::Label> thisButtonText;
    engine::Ref<VRKeyboard> vrKeyboard;
};

// On an input field: shows the keyboard while the field has the focus.
class VRTextInput : public engine::Component {
public:
    bool ActivateKeyboardOnSelect = true, DeactivateKeyboardOnDeselect = false;
    engine::Ref<VRKeyboard> AttachedKeyboard;

    void OnInputSelect();
    void OnInputDeselect();
    void onCreate() override;
    void onFrame() override;
    void onDisable() override;

private:
    engine::Ref<engine::InputField> thisInputField;
    bool isFocused = false, wasFocused = false;
    double lastActivatedTime = 0;
};

}
