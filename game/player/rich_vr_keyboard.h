#pragma once

#include "engine/animation/clip_player.h"
#include "engine/scene/routine.h"
#include "engine/ui/input_field.h"
#include "game/player/pointed_key.h"

// What kind of text a field takes.
enum class RichInputFieldType { common = 1, account, password, code, num };
enum class RichVRKeyboardTips { InputMoreThanMaxNum = 1, OnlyInputNumber };

namespace Hestan {

class RichVRKeyboard;

class RichVRKeyboardKey : public PointedKey {
public:
    engine::Ref<engine::Label> thisButtonText;
    engine::Ref<RichVRKeyboard> vrKeyboard;
    std::string Keycode;     // what it types, or "del", "enter", "caps"
    std::string KeycodeCaps; // empty: the same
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

// The game's keyboard: it finds the key under the pointer by itself, lights it up, and types when that one presses.
class RichVRKeyboard : public engine::Component {
public:
    engine::Ref<engine::InputField> AttachedInputField;
    engine::Ref<engine::InputField> CodeInputField; // its child "stylelist" has a box for each character of a code
    int num = 0;                                    // most characters; 0 and below: as many as one likes
    bool UseShift = false;
    std::string KeyPressSound, KeyEnterSound;                // event paths
    std::vector<engine::Ref<RichVRKeyboardKey>> SpecialKeys; // they lie above the rows
    std::vector<engine::Ref<RichVRKeyboardRow>> KeyboardRows;
    std::vector<engine::Ref<RichVRKeyboardKey>> KeyboardKeys;
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<VRUISystem> vrUISystem;
    engine::Ref<RichVRKeyboardKey> hoveredKey, pressedKey;
    engine::Vector2 RayLocalPoint{0};
    bool inHover = false, caretAtEnd = false, iscompleted = false;
    int caretPosition = 0, textLength = 0, selectionStart = 0, selectionEnd = 0,
        selectedCharacterCount = 0; // at the last key
    RichInputFieldType inputFieldType{};
    engine::Event<> OnInputEvent, OnInputEventTip2;                       // refused: it is full; it takes digits only
    static inline engine::PerWorld<engine::Ref<RichVRKeyboard>> instance; // the one that started last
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
    // The panel's events tell whose pointer it is; scripts that leave it out mean the hand's.
    void OnEnterKeyBorder(engine::PointerEvent* by = nullptr);
    void OnExitKeyBorder();
    void OnPressDownKeyBorder(engine::PointerEvent* by = nullptr);
    void OnPressUpKeyBorder();
    void OnMoveKeyBorder();

    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    bool mayType(const std::string& key);
    void remove(std::string& text);
    void hover(RichVRKeyboardKey* key);
    void findBoxes();
    void showBoxes(const std::string& text);
    engine::Routine placeCaret(int place);
    engine::Routine moveCaret(int64_t by);
    engine::Keep<engine::PointerEvent> pointer;
    std::vector<engine::Ref<engine::Label>> codeBoxTexts;
    std::vector<engine::Ref<engine::ClipPlayer>> curAnim; // the carets of the boxes
};

}
