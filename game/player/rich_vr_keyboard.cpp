/*
 * Turns pointer movement and presses over a panel of keys into edits of an attached input field.
 * Starting gathers the keys of the rows and the special keys into one list. While the pointer is
 * inside, each frame checks whether it moved and, if so, updates the states of the key it left and
 * the key it reached. A press goes from the hovered key through PressKey to UpdateInputField,
 * which first records the field's length, caret and selection, then edits the text. Routines place
 * the caret at the end of the frame. Code entry also mirrors the text into separate boxes.
 */
#include "game/player/rich_vr_keyboard.h"

#include "game/sound/audio_manager.h"

using namespace engine;

namespace Hestan {

// --- a key

void RichVRKeyboardKey::onCreate() {
    PointedKey::onCreate();
    if (!thisButtonText) thisButtonText = object().inChildren<Label>();
}
void RichVRKeyboardKey::begin(RichVRKeyboard& keyboard) {
    vrKeyboard = keyboard;
    PointedKey::begin();
}
void RichVRKeyboardKey::PlayClickSound() {
    if (vrKeyboard) play(vrKeyboard->KeyEnterSound);
}

// The flag flips even on a key without caps, so that it stays in step with the keyboard's shift.
// Such a key keeps its label and still sends Keycode.
void RichVRKeyboardKey::ToggleShift() {
    UseCapsKey = !UseCapsKey;
    if (thisButtonText && !KeycodeCaps.empty())
        thisButtonText->setText(UseCapsKey ? KeycodeCaps : Keycode); // keys without caps may show a symbol
}

void RichVRKeyboardKey::OnKeyHit() { OnKeyHit(UseCapsKey && !KeycodeCaps.empty() ? KeycodeCaps : Keycode); }
void RichVRKeyboardKey::OnKeyHit(const std::string& key) {
    if (vrKeyboard) vrKeyboard->PressKey(key);
    else logInfo("Pressed key, but no keyboard was found");
}

// --- a row

void RichVRKeyboardRow::onCreate() {
    rectTransform = object().get<Rectangle>();
    for (RichVRKeyboardKey* key : object().allInChildren<RichVRKeyboardKey>()) KeyboardKeys.push_back(key);
}
bool RichVRKeyboardRow::IsInRect(const PointerEvent& data) const { return isOver(rectTransform, data); }
RichVRKeyboardKey* RichVRKeyboardRow::GetKey(const PointerEvent& data) const { return keyUnder(KeyboardKeys, data); }

// A special key may also lie inside a row. Left there, onStart would add it twice, and one shift
// would toggle it twice and so change nothing. Needs vrKeyboard, which onStart sets just before
// the call.
void RichVRKeyboardRow::RemoveSpecialKey() {
    if (!vrKeyboard) return;
    auto& special = vrKeyboard->SpecialKeys;
    std::erase_if(KeyboardKeys,
                  [&](auto& key) { return std::find(special.begin(), special.end(), key) != special.end(); });
}

// --- the keyboard

void RichVRKeyboard::onStart() {
    if (!vrUISystem) vrUISystem = world().first<VRUISystem>();
    rectTransform = object().get<Rectangle>();
    auto add = [this](RichVRKeyboardKey* key) {
        if (!key) return;
        KeyboardKeys.push_back(key);
        key->begin(*this);
    };
    for (RichVRKeyboardRow* row : object().allInChildren<RichVRKeyboardRow>()) {
        KeyboardRows.push_back(row);
        row->vrKeyboard = this;
        row->RemoveSpecialKey();
        for (auto& key : row->KeyboardKeys) add(key);
    }
    for (auto& key : SpecialKeys) add(key);
    instance = Ref<RichVRKeyboard>(this);
}

void RichVRKeyboard::onFrame() {
    if (inHover) OnMoveKeyBorder();
}

void RichVRKeyboard::onDisable() { // forgets a key that is still pressed when the keyboard closes
    inHover = false;
    pressedKey = nullptr;
    // This also resets a pressed key: it is either still the hovered one, or went back to "Normal"
    // when the pointer left it.
    hover(nullptr);
    RayLocalPoint = Vector2(0);
}

void RichVRKeyboard::OnEnterKeyBorder(PointerEvent* by) {
    HOTFIX(void, OnEnterKeyBorder, by);
    inHover = true;
    pointer = by;
}

void RichVRKeyboard::OnExitKeyBorder() {
    HOTFIX(void, OnExitKeyBorder);
    inHover = false;
}

void RichVRKeyboard::OnMoveKeyBorder() {
    HOTFIX(void, OnMoveKeyBorder);
    // Entering or pressing may pass no event; the UI system's own event then serves. With neither,
    // movedTo returns empty and the hovered key stays as it is.
    PointerEvent* data = pointer ? pointer.get() : vrUISystem ? vrUISystem->EventData() : nullptr;
    auto point = movedTo(RayLocalPoint, rectTransform, data);
    if (!point) return;
    RayLocalPoint = *point;
    // Special keys need their own search because the rows no longer list them. The event can't be
    // null here, since movedTo found a point with it.
    if (RichVRKeyboardKey* key = keyUnder(SpecialKeys, *data)) return hover(key);
    // The row's rectangle is tested before its keys, so a part of a key that reaches beyond its
    // row doesn't respond.
    for (auto& row : KeyboardRows)
        if (RichVRKeyboardKey* key = row && row->IsInRect(*data) ? row->GetKey(*data) : nullptr) return hover(key);
    hover(nullptr);
}

void RichVRKeyboard::hover(RichVRKeyboardKey* key) {
    if (hoveredKey == key) return;
    if (hoveredKey) hoveredKey->EnterState("Normal");
    hoveredKey = key;
    // A key that is still held isn't highlighted when the pointer returns to it;
    // OnPressUpKeyBorder does that on release.
    if (key && key != pressedKey) key->EnterState("Highlighted");
}

void RichVRKeyboard::OnPressDownKeyBorder(PointerEvent* by) {
    HOTFIX(void, OnPressDownKeyBorder, by);
    pointer = by;
    OnMoveKeyBorder(); // the pointer may have moved to another key since the last frame
    // A second press without a release in between types nothing if it is on the same key.
    if (!hoveredKey || hoveredKey == pressedKey) return;
    pressedKey = hoveredKey;
    pressedKey->EnterState("Pressed");
    pressedKey->OnKeyHit();
}

void RichVRKeyboard::OnPressUpKeyBorder() {
    HOTFIX(void, OnPressUpKeyBorder);
    Ref<RichVRKeyboardKey> released = std::exchange(pressedKey, nullptr);
    // Going back to "Highlighted" also repeats the vibration and sound of hovering.
    if (released) released->EnterState(released == hoveredKey ? "Highlighted" : "Normal");
}

// --- typing

void RichVRKeyboard::AttachToInputField(InputField* field) {
    HOTFIX(void, AttachToInputField, field);
    AttachedInputField = field;
}

// This field only supplies the boxes that show the code. The text itself still goes to
// AttachedInputField, so a code needs both to be attached.
void RichVRKeyboard::AttachToCodeInputField(InputField* field) {
    HOTFIX(void, AttachToCodeInputField, field);
    logError("CodeInputField");
    CodeInputField = field;
}

void RichVRKeyboard::ToggleShift() {
    HOTFIX(void, ToggleShift);
    UseShift = !UseShift;
    for (auto& key : KeyboardKeys)
        if (key) key->ToggleShift();
}

void RichVRKeyboard::PlayClickSound() {
    HOTFIX(void, PlayClickSound);
    if (!KeyPressSound.empty()) AudioManager::Instance().Play(KeyPressSound, &object(), AudioManager::PlayMode::Single);
}

void RichVRKeyboard::PressKey(const std::string& key) {
    HOTFIX(void, PressKey, key);
    // The boxes are looked up again for each key, so they follow a list that has changed. A direct
    // call of UpdateInputField uses the ones found last.
    if (inputFieldType == RichInputFieldType::code && CodeInputField) findBoxes();
    if (AttachedInputField) UpdateInputField(key);
}

// True if the field accepts the key; otherwise raises the event for the reason.
bool RichVRKeyboard::acceptsKey(const std::string& key) {
    // Only the first character counts: "7" passes, while "a" and an empty key don't.
    bool isWrongKind = inputFieldType == RichInputFieldType::num && !(!key.empty() && key[0] >= '0' && key[0] <= '9');
    // A num below 1 means no limit. With num 6, a key is accepted at length 5 and refused at
    // length 6.
    bool isFull = num >= 1 && textLength >= num;
    if (isWrongKind) OnInputEventTip2.raise();
    else if (isFull) OnInputEvent.raise();
    return !isWrongKind && !isFull;
}

// Removes the selection, or else the character before the caret, and returns the new caret. In
// "abcd", caret 3 without a selection gives from 2 and count 1, leaving "abd"; a selection from 1
// to 3 gives from 1 and count 2, leaving "ad". The caller must rule out caret 0 without a
// selection, which would make from -1.
int RichVRKeyboard::remove(std::string& text) {
    int from = selectedCharacterCount > 0 ? std::min(selectionStart, selectionEnd) : caretPosition - 1;
    int count = std::max(selectedCharacterCount, 1);
    text = textPart(text, 0, size_t(from)) + textPart(text, size_t(from + count));
    return from;
}

void RichVRKeyboard::UpdateInputField(const std::string& key) {
    HOTFIX(void, UpdateInputField, key);
    if (!AttachedInputField) return;
    Ref<InputField> field = AttachedInputField;
    // Commands match in any case, so "Del" and "DEL" both delete; other keys are typed as they
    // stand.
    std::string text = field->text(), command = lowered(key);
    bool isCode = inputFieldType == RichInputFieldType::code;
    // acceptsKey and remove work on these recorded values, so they must be read from the field
    // before either is called.
    textLength = int(engine::textLength(text));
    // A code is edited only at its end, wherever the field's caret is. Elsewhere the caret is
    // limited to the text length.
    caretPosition = isCode ? textLength : std::min(field->caretPosition(), textLength);
    caretAtEnd = caretPosition == textLength;
    selectionStart = field->selectionAnchorPosition();
    selectionEnd = field->selectionFocusPosition();
    selectedCharacterCount = std::abs(selectionEnd - selectionStart);
    std::optional<int> newCaret;
    if (command == "del") {
        // Nothing lies before the caret, so the key only clicks.
        if (caretPosition == 0 && selectedCharacterCount == 0) return PlayClickSound();
        newCaret = remove(text);
    } else if (command == "caps") {
        if (inputFieldType == RichInputFieldType::num) return OnInputEventTip2.raise();
        ToggleShift();
    } else if (command != "enter") {
        if (!acceptsKey(key)) return;
        text = textPart(text, 0, size_t(caretPosition)) + key + textPart(text, size_t(caretPosition));
        // A key may hold several characters: ".com" typed at caret 3 moves it to 7.
        newCaret = caretPosition + int(engine::textLength(key));
    }
    if (newCaret) SetCaretPosition(*newCaret);
    field->setText(text);
    if (newCaret && field) field->setCaretPosition(*newCaret); // scripts can press another key in the same frame
    PlayClickSound();
    if (field && !field->isFocused()) {
        // Otherwise taking the focus could select the whole text, and the next "del" would remove
        // all of it.
        field->onFocusSelectAll = false;
        field->Select();
    }
    // Reads the text back, so the boxes match the field even if a handler changed it during
    // setText.
    if (isCode && field) showBoxes(field->text());
}

void RichVRKeyboard::SetCaretPosition(int n) {
    HOTFIX(void, SetCaretPosition, n);
    start(placeCaret(n));
}
void RichVRKeyboard::MoveCaretUp(int n) {
    HOTFIX(void, MoveCaretUp, n);
    start(moveCaret(n));
}
void RichVRKeyboard::MoveCaretBack(int n) {
    HOTFIX(void, MoveCaretBack, n);
    start(moveCaret(-int64_t(n)));
}

// Moving the anchor along with the caret leaves nothing selected. The field is tested after the
// wait because it may be detached or gone by then.
Routine RichVRKeyboard::placeCaret(int place) {
    co_await frameEnd(); // the field gets the focus later in this frame
    if (!AttachedInputField) co_return;
    AttachedInputField->setCaretPosition(place);
    AttachedInputField->setSelectionAnchorPosition(place);
    AttachedInputField->ForceLabelUpdate();
}

// The distance is 64 bits wide so that neither negating it in MoveCaretBack nor adding it to the
// caret can overflow. The result is held at 0 or above, but not to the text length.
Routine RichVRKeyboard::moveCaret(int64_t by) {
    co_await frameEnd();
    if (!AttachedInputField) co_return;
    AttachedInputField->setCaretPosition(
        int(std::clamp<int64_t>(AttachedInputField->caretPosition() + by, 0, INT32_MAX)));
    AttachedInputField->ForceLabelUpdate();
}

// --- the boxes of a code

void RichVRKeyboard::findBoxes() {
    // Cleared before the search, so that without a "stylelist" child showBoxes has nothing to
    // update.
    codeBoxTexts.clear();
    boxCarets.clear();
    SceneObject* list = CodeInputField->object().child("stylelist");
    if (!list) return;
    for (Label* box : list->allInChildren<Label>()) codeBoxTexts.push_back(box);
    for (ClipPlayer* caret : list->allInChildren<ClipPlayer>(true)) boxCarets.push_back(caret);
    if (!boxCarets.empty()) boxCarets[0]->play("gb");
}

// Puts one character in each box and shows the caret of the next free one. For "12" and four
// boxes, the first two are filled, the others emptied, and the caret at index 2 is active. Once
// the text is as long as the list of carets, none is shown.
void RichVRKeyboard::showBoxes(const std::string& text) {
    size_t length = engine::textLength(text);
    for (size_t i = 0; i < codeBoxTexts.size(); ++i)
        if (codeBoxTexts[i]) codeBoxTexts[i]->setText(i < length ? textPart(text, i, 1) : "");
    for (size_t i = 0; i < boxCarets.size(); ++i) {
        if (!boxCarets[i]) continue;
        boxCarets[i]->object().setActive(i == length);
        if (i == length) boxCarets[i]->play("gb");
    }
}

}

using namespace Hestan;
DESCRIBE_ENUM(RichInputFieldType, common, account, password, code, num);
DESCRIBE_ENUM(RichVRKeyboardTips, InputMoreThanMaxNum, OnlyInputNumber);
DESCRIBE(Hestan::RichVRKeyboardKey, Hestan::PointedKey) { FIELDS(thisButtonText, Keycode, KeycodeCaps); }
DESCRIBE(Hestan::RichVRKeyboardRow, Component) {}
DESCRIBE(Hestan::RichVRKeyboard, Component) {
    FIELDS(AttachedInputField, CodeInputField, num);
    // Values that follow from the pointer, the shift or the last key are described but not stored,
    // as they are set anew while the keyboard runs.
    field<&Self::UseShift>("UseShift").isStored = false;
    FIELDS(KeyPressSound, KeyEnterSound, SpecialKeys, rectTransform, vrUISystem);
    field<&Self::hoveredKey>("hoveredKey").isStored = false;
    field<&Self::pressedKey>("pressedKey").isStored = false;
    field<&Self::RayLocalPoint>("RayLocalPoint").isStored = false;
    field<&Self::inHover>("inHover").isStored = false;
    field<&Self::caretAtEnd>("caretAtEnd").isStored = false;
    field<&Self::caretPosition>("caretPosition").isStored = false;
    field<&Self::textLength>("textLength").isStored = false;
    FIELDS(inputFieldType);
    field<&Self::iscompleted>("iscompleted").isStored = false;
    field<&Self::selectionStart>("selectionStart").isStored = false;
    field<&Self::selectionEnd>("selectionEnd").isStored = false;
    field<&Self::selectedCharacterCount>("selectedCharacterCount").isStored = false;
    FIELDS(instance, debugInfo, textLengthText, caretPositionText, selectionStartText, selectionEndText, textTypeText,
           inputKeyText);
    EVENTS(OnInputEvent, OnInputEventTip2);
    METHODS(PressKey, UpdateInputField, PlayClickSound, MoveCaretUp, MoveCaretBack, SetCaretPosition, ToggleShift);
    // The default lets a caller leave out the event; OnMoveKeyBorder then takes the UI system's.
    method<&Self::OnPressDownKeyBorder>("OnPressDownKeyBorder").defaults(nullptr);
    METHODS(OnPressUpKeyBorder);
    method<&Self::OnEnterKeyBorder>("OnEnterKeyBorder").defaults(nullptr);
    METHODS(OnExitKeyBorder, OnMoveKeyBorder, AttachToInputField, AttachToCodeInputField);
}
