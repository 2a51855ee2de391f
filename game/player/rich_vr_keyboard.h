#pragma once

#include "engine/animation/clip_player.h"
#include "engine/scene/routine.h"
#include "engine/ui/input_field.h"
#include "game/player/pointed_key.h"

// Kind of text that an input field accepts.
enum class RichInputFieldType { common = 1, account, password, code, num };
enum class RichVRKeyboardTips { InputMoreThanMaxNum = 1, OnlyInputNumber };

namespace Hestan {

class RichVRKeyboard;

class RichVRKeyboardKey : public PointedKey {
public:
    engine::Ref<engine::Label> thisButtonText;
    engine::Ref<RichVRKeyboard> vrKeyboard;
    std::string Keycode;     // text that the key types, or "del", "enter", "caps"
    std::string KeycodeCaps; // text with caps on; empty: the same as `Keycode`
    bool UseCapsKey = false;

    void begin(RichVRKeyboard& keyboard);
    void PlayClickSound() override;
    virtual void ToggleShift();
    virtual void OnKeyHit();
    virtual void OnKeyHit(const std::string& key);
    void onCreate() override;
};

class RichVRKeyboardRow : public engine::Component {
public:
    std::vector<engine::Ref<RichVRKeyboardKey>> KeyboardKeys;
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<RichVRKeyboard> vrKeyboard;

    bool IsInRect(const engine::PointerEvent& data) const;
    RichVRKeyboardKey* GetKey(const engine::PointerEvent& data) const;
    void RemoveSpecialKey();
    void onCreate() override;
};

// The game's on-screen keyboard. Finds the key under the pointer, highlights that key, and types its text on a press.
class RichVRKeyboard : public engine::Component {
public:
    engine::Ref<engine::InputField> AttachedInputField;
    // Input field for codes. Its child "stylelist" has a box for each character.
    engine::Ref<engine::InputField> CodeInputField;
    int num = 0; // maximum number of characters; 0 or less: no limit
    bool UseShift = false;
    std::string KeyPressSound, KeyEnterSound;                // event paths
    std::vector<engine::Ref<RichVRKeyboardKey>> SpecialKeys; // keys that overlap the rows and take precedence
    std::vector<engine::Ref<RichVRKeyboardRow>> KeyboardRows;
    std::vector<engine::Ref<RichVRKeyboardKey>> KeyboardKeys;
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<VRUISystem> vrUISystem;
    engine::Ref<RichVRKeyboardKey> hoveredKey, pressedKey;
    engine::Vector2 RayLocalPoint{0};
    bool inHover = false, caretAtEnd = false, iscompleted = false;
    // State of the text at the last key press.
    int caretPosition = 0, textLength = 0, selectionStart = 0, selectionEnd = 0, selectedCharacterCount = 0;
    RichInputFieldType inputFieldType{};
    engine::Event<> OnInputEvent;     // raised when a key is refused because the text is full
    engine::Event<> OnInputEventTip2; // raised when a key is refused because only digits are allowed
    static inline engine::PerWorld<engine::Ref<RichVRKeyboard>> instance; // the keyboard that was started last
    // Labels for scripts that debug the keyboard, which doesn't write them itself.
    engine::Ref<engine::SceneObject> debugInfo;
    engine::Ref<engine::Label> textLengthText, caretPositionText, selectionStartText, selectionEndText, textTypeText,
        inputKeyText;

    void PressKey(const std::string& key);
    void UpdateInputField(const std::string& key);
    void AttachToInputField(engine::InputField* field);
    void AttachToCodeInputField(engine::InputField* field);
    void ToggleShift();
    void SetCaretPosition(int n);
    void MoveCaretUp(int n);
    void MoveCaretBack(int n);
    virtual void PlayClickSound();
    // `by` is the pointer that raised the panel's event; without it, the hand's pointer is used.
    void OnEnterKeyBorder(engine::PointerEvent* by = nullptr);
    void OnExitKeyBorder();
    void OnPressDownKeyBorder(engine::PointerEvent* by = nullptr);
    void OnPressUpKeyBorder();
    void OnMoveKeyBorder();

    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    bool acceptsKey(const std::string& key);
    int remove(std::string& text); // returns the new caret position
    void hover(RichVRKeyboardKey* key);
    void findBoxes();
    void showBoxes(const std::string& text);
    engine::Routine placeCaret(int place);
    engine::Routine moveCaret(int64_t by);
    engine::Keep<engine::PointerEvent> pointer;
    std::vector<engine::Ref<engine::Label>> codeBoxTexts;
    std::vector<engine::Ref<engine::ClipPlayer>> boxCarets;
};

}
