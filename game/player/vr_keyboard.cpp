/*
 * Types text from keys in the world into an input field, and shows or hides the keyboard as fields
 * gain and lose the focus. A key passes its text to the keyboard, which rebuilds the attached
 * field's whole text and shifts the caret in a routine at the end of the frame. Each field
 * component compares its focus with the previous frame's and attaches its field when the focus
 * arrives, so fields that share a keyboard take turns through `AttachedInputField`.
 */
#include "game/player/vr_keyboard.h"

#include "game/base/vr_utils.h"

using namespace engine;

namespace Hestan {

void VRKeyboard::onCreate() {
    for (VRKeyboardKey* key : object().allInChildren<VRKeyboardKey>()) KeyboardKeys.push_back(key);
}
void VRKeyboard::PressKey(const std::string& key) {
    if (AttachedInputField) return UpdateInputField(key);
    logInfo("Pressed Key : without a field"); // the key isn't logged, because it may be part of a password
}

void VRKeyboard::ToggleShift() {
    UseShift = !UseShift;
    // Each key flips its own flag instead of copying `UseShift`, so keys and keyboard must start
    // in the same state.
    for (auto& key : KeyboardKeys)
        if (key) key->ToggleShift();
}

void VRKeyboard::PlayClickSound() {
    if (KeyPressSound) VRUtils::Instance().PlaySpatialClipAt(KeyPressSound, object().position(), 1, 0.5f);
}

void VRKeyboard::UpdateInputField(const std::string& key) {
    InputField& field = *AttachedInputField;
    std::string text = field.text(), command = lowered(key);
    size_t length = textLength(text), caret = size_t(std::max(field.caretPosition(), 0));
    bool atCaret = field.isFocused() && caret < length;
    if (command == "backspace") {
        if (caret == 0) return PlayClickSound();
        // With "abc" and the caret at 2, this keeps "a" and "c" and drops the "b".
        size_t at = std::min(caret, length);
        text = textPart(text, 0, at - 1) + textPart(text, at);
        if (atCaret) MoveCaretBack();
    } else if (command == "shift") {
        ToggleShift();
    } else if (command != "enter") {
        // Without the focus, the caret is ignored and text is appended: "x" typed into "abc" with
        // the caret at 1 gives "axbc" in a focused field, "abcx" otherwise.
        size_t at = atCaret ? caret : length;
        std::string typed = command == "space" ? " " : key;
        text = textPart(text, 0, at) + typed + textPart(text, at);
        start(moveCaret(int(textLength(typed))));
    }
    field.setText(text);
    PlayClickSound();
    if (!field.isFocused()) field.Select();
}

Routine VRKeyboard::moveCaret(int by) {
    // The shift is applied to the caret position found after this frame's `setText` and `Select`.
    // The field may be gone by then, hence the second check.
    co_await frameEnd();
    if (!AttachedInputField) co_return;
    AttachedInputField->setCaretPosition(AttachedInputField->caretPosition() + by);
    AttachedInputField->ForceLabelUpdate();
}

// --- keys

void VRKeyboardKey::onCreate() {
    thisButton = object().get<Button>();
    thisButtonText = object().inChildren<Label>();
    vrKeyboard = object().inParents<VRKeyboard>();
    // The cast picks the `OnKeyHit` overload without parameters, which chooses between the two key
    // codes.
    if (thisButton) thisButton->onClick.add(*this, static_cast<void (VRKeyboardKey::*)()>(&VRKeyboardKey::OnKeyHit));
}

void VRKeyboardKey::ToggleShift() {
    UseShiftKey = !UseShiftKey;
    if (thisButtonText && !KeycodeShift.empty()) // other keys keep their label, which may be a symbol
        thisButtonText->setText(UseShiftKey ? KeycodeShift : Keycode);
}

void VRKeyboardKey::OnKeyHit() { OnKeyHit(UseShiftKey && !KeycodeShift.empty() ? KeycodeShift : Keycode); }
void VRKeyboardKey::OnKeyHit(const std::string& key) {
    if (vrKeyboard) vrKeyboard->PressKey(key);
    else logInfo("Pressed key, but no keyboard was found");
}

// --- fields

void VRTextInput::onCreate() {
    thisInputField = object().get<InputField>();
    // If several fields share a keyboard, the last one created stays attached until one of them
    // gets the focus.
    if (thisInputField && AttachedKeyboard) AttachedKeyboard->AttachToInputField(thisInputField);
}

void VRTextInput::onFrame() {
    isFocused = thisInputField && thisInputField->isFocused();
    if (isFocused && !wasFocused) OnInputSelect();
    if (!isFocused && wasFocused) OnInputDeselect();
    wasFocused = isFocused;
}

void VRTextInput::onDisable() { // a panel may close while its field has the focus
    // Clearing the flag makes a field that is still focused when enabled again count as newly
    // selected.
    if (std::exchange(wasFocused, false)) OnInputDeselect();
}

void VRTextInput::OnInputSelect() {
    if (!AttachedKeyboard) return;
    SceneObject& keyboard = AttachedKeyboard->object();
    // The keyboard may be attached to another field.
    if (keyboard.isActive()) return AttachedKeyboard->AttachToInputField(thisInputField);
    if (!ActivateKeyboardOnSelect) return;
    keyboard.setActive(true);
    AttachedKeyboard->AttachToInputField(thisInputField);
    lastActivatedTime = world().clock.unscaledTime; // the game may be paused
}

void VRTextInput::OnInputDeselect() {
    if (!DeactivateKeyboardOnDeselect || !AttachedKeyboard) return;
    InputField* attached = AttachedKeyboard->AttachedInputField;
    // This holds if the other field's `onFrame` ran first. If it runs later, the keyboard may
    // close here, and that field's `OnInputSelect` can open it again.
    if (attached && attached != thisInputField && attached->isFocused()) return; // the focus has moved to another field
    // A focus loss right after opening is ignored: opened at 10.00 s, the keyboard stays for a
    // loss at 10.05 s and closes for one at 10.20 s.
    if (world().clock.unscaledTime - lastActivatedTime >= 0.1) AttachedKeyboard->object().setActive(false);
}

}

using namespace Hestan;
DESCRIBE(Hestan::VRKeyboard, Component) { FIELDS(AttachedInputField, KeyPressSound); }
DESCRIBE(Hestan::VRKeyboardKey, Component) { FIELDS(Keycode, KeycodeShift); }
DESCRIBE(Hestan::VRTextInput, Component) {
    FIELDS(ActivateKeyboardOnSelect, DeactivateKeyboardOnDeselect, AttachedKeyboard);
}
