#include "engine/ui/input_field.h"

#include "engine/input/clipboard.h"
#include "engine/input/typing.h"
#include "engine/ui/panels.h"

#include <algorithm>

namespace engine {

// Draws the caret and the background of the selection.
class Caret : public Graphic {
public:
    Ref<InputField> field;
    void build(std::vector<UiMesh>& meshes) override;
    void onFrame() override {
        bool on = field && field->focused && isLit();
        if (std::exchange(wasLit, on) != on) redraw();
    }
    void onBeforeRender() override; // covers the text, which a layout may have moved

private:
    bool isLit() const {
        float rate = field->caretBlinkRate;
        return rate <= 0 || repeat(float(world().clock.unscaledTime - field->blinkStart) * rate, 1) < 0.5f;
    }

    bool wasLit = false;
};

void Caret::build(std::vector<UiMesh>& meshes) {
    Label* label = field ? field->textComponent.get() : nullptr;
    if (!label || !field->focused) return;
    UiMesh& mesh = meshes.emplace_back();
    const auto& all = label->characters();
    auto place = [&](int index) -> Rect { // rectangle of a caret at `index`, without width
        if (all.empty() || index >= int(all.size())) {
            const Label::Line& last = label->lines().back();
            return {last.right, last.bottom, 0, last.top - last.bottom};
        }
        const Label::Character& c = all[size_t(index)];
        return {c.left, c.bottom, 0, c.top - c.bottom};
    };
    int from = std::min(field->caret, field->anchor),
        to = std::min(std::max(field->caret, field->anchor), int(all.size()));
    for (int i = from; i < to;) {
        int end = i + 1;
        while (end < to && all[size_t(end)].line == all[size_t(i)].line) ++end;
        const Label::Character &first = all[size_t(i)], &last = all[size_t(end - 1)];
        mesh.addQuad({first.left, first.bottom, last.right - first.left, first.top - first.bottom}, {0, 0, 1, 1},
                     field->selectionColor);
        i = end;
    }
    Rect bar = place(field->caret);
    bar.width = field->caretWidth;
    if (isLit()) mesh.addQuad(bar, {0, 0, 1, 1}, field->caretColor);
}

void Caret::onBeforeRender() {
    if (!field || !field->textComponent) return;
    Rectangle &text = field->textComponent->rectangle(), &own = rectangle();
    own.setAnchors(text.anchorMin(), text.anchorMax());
    own.setPivot(text.pivot());
    own.setSizeDelta(text.sizeDelta());
    own.setAnchoredPosition(text.anchoredPosition());
}

// --- text

InputField::Letters InputField::letters() const {
    auto points = codePoints(theText);
    return {points.begin(), points.end()};
}

void InputField::set(std::string text, bool tell) {
    if (text == theText) return;
    auto points = codePoints(text);
    Letters taken;
    for (char32_t letter : points) {
        if (characterLimit > 0 && int(taken.size()) >= characterLimit) break;
        if (char32_t valid = validated(taken, taken.size(), letter)) taken += valid;
    }
    take(taken, tell);
}

void InputField::take(const Letters& text, bool tell) {
    std::string now = fromCodePoints(text.data(), text.size());
    caret = std::clamp(caret, 0, int(text.size()));
    anchor = std::clamp(anchor, 0, int(text.size()));
    bool isNew = now != theText;
    theText = std::move(now);
    refresh();
    if (isNew && tell && reportsChanges()) onValueChanged.raise(theText);
}

char32_t InputField::validated(const Letters& text, size_t at, char32_t letter) const {
    if (letter == '\r') return 0;
    if ((letter == '\n' || letter == '\t') && lineType == LineType::SingleLine) return 0;
    if (letter < ' ' && letter != '\n' && letter != '\t') return 0;
    if (!onValidateInput.empty())
        return char32_t(std::max(0, onValidateInput(fromCodePoints(text.data(), text.size()), int(at), int(letter))));
    bool isDigit = letter >= '0' && letter <= '9';
    bool isLetter = (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
    auto has = [&](char32_t c) { return text.find(c) != text.npos; };
    switch (contentType) {
    case ContentType::Pin: return isDigit ? letter : 0;
    case ContentType::IntegerNumber:
    case ContentType::DecimalNumber:
        if (at == 0 && !text.empty() && text[0] == '-') return 0; // nothing may precede the sign
        if (letter == '-') return at == 0 ? letter : 0;
        if (letter == '.') return contentType == ContentType::DecimalNumber && !has('.') ? letter : 0;
        return isDigit ? letter : 0;
    case ContentType::Alphanumeric: return isDigit || isLetter ? letter : 0;
    case ContentType::Name:
        if (letter == ' ' || letter == '\'') return at > 0 && text[at - 1] != ' ' && text[at - 1] != '\'' ? letter : 0;
        if (isDigit || (letter < 128 && !isLetter && letter != '-')) return 0;
        return letter >= 'a' && letter <= 'z' && (at == 0 || text[at - 1] == ' ') ? letter - 'a' + 'A' : letter;
    case ContentType::EmailAddress:
        if (letter == '@') return has('@') ? 0 : letter;
        if (letter == '.') return at > 0 && text[at - 1] != '.' ? letter : 0;
        return isDigit || isLetter ||
                       std::u32string_view(U"!#$%&'*+-/=?^_`{|}~").find(letter) != std::u32string_view::npos
                   ? letter
                   : 0;
    default: return letter;
    }
}

void InputField::Insert(const std::string& typed) {
    if (readOnly) return;
    Letters text = letters();
    int from = std::min(caret, anchor), to = std::max(caret, anchor);
    text.erase(size_t(from), size_t(to - from));
    for (char32_t letter : codePoints(typed)) {
        if (characterLimit > 0 && int(text.size()) >= characterLimit) break;
        if (char32_t valid = validated(text, size_t(from), letter)) text.insert(size_t(from++), 1, valid);
    }
    caret = anchor = from;
    take(text, true);
}

void InputField::erase(int from, int to) {
    if (readOnly) return;
    Letters text = letters();
    from = std::clamp(from, 0, int(text.size()));
    to = std::clamp(to, from, int(text.size()));
    text.erase(size_t(from), size_t(to - from));
    caret = anchor = from;
    take(text, true);
}

void InputField::Backspace() {
    if (caret == anchor) erase(caret - 1, caret);
    else erase(std::min(caret, anchor), std::max(caret, anchor));
}

void InputField::DeleteForward() {
    if (caret == anchor) erase(caret, caret + 1);
    else Backspace();
}

// --- caret and selection

void InputField::moveCaret(int to, bool select) {
    caret = std::clamp(to, 0, int(textLength(theText)));
    if (!select) anchor = caret;
    blinkStart = world().clock.unscaledTime;
    keepCaretInView();
}

void InputField::setCaretPosition(int position) { moveCaret(position, false); }
void InputField::setSelectionFocusPosition(int position) { moveCaret(position, true); }

void InputField::setSelectionAnchorPosition(int position) {
    anchor = std::clamp(position, 0, int(textLength(theText)));
    keepCaretInView();
}

std::string InputField::selectedText() const {
    return textPart(theText, size_t(std::min(caret, anchor)), size_t(std::abs(caret - anchor)));
}

void InputField::SelectAll() {
    anchor = 0;
    moveCaret(int(textLength(theText)), true);
}

void InputField::MoveTextEnd(bool select) { moveCaret(int(textLength(theText)), select); }
void InputField::MoveTextStart(bool select) { moveCaret(0, select); }

// --- label and scrolling

void InputField::ForceLabelUpdate() {
    refresh();
    if (textComponent) textComponent->ForceMeshUpdate();
}

void InputField::refresh() {
    std::string shown = theText;
    if (isMasked()) {
        shown.clear();
        for (size_t i = textLength(theText); i > 0; --i) shown += passwordCharacter;
    }
    if (textComponent) textComponent->setText(std::move(shown));
    if (placeholder) placeholder->setEnabled(theText.empty());
    keepCaretInView();
}

// Scrolls a text larger than its field to keep the caret visible: a single line horizontally, several lines vertically.
void InputField::keepCaretInView() {
    if (caretGraphic) static_cast<Caret&>(*caretGraphic).redraw();
    if (!textComponent) return;
    Rectangle& place = textComponent->rectangle();
    if (!place.parent() || place.driven & Rectangle::Position) return; // a layout places the text
    const auto& all = textComponent->characters();
    const auto& lines = textComponent->lines();
    Rect room = place.rect();
    Vector2 shift = place.anchoredPosition() - unscrolledPosition;
    auto follow = [](float& shift, float from, float to, float low, float high) {
        if (from + shift < low) shift = low - from;
        if (to + shift > high) shift = high - to;
    };
    if (lineType == LineType::SingleLine) {
        float inText = caret < int(all.size()) ? all[size_t(caret)].left : lines[0].right;
        if (!focused || lines[0].right - lines[0].left <= room.width) shift.x = 0;
        else follow(shift.x, inText, inText + caretWidth, room.x, room.x + room.width);
    } else {
        const Label::Line& line = caret < int(all.size()) ? lines[size_t(all[size_t(caret)].line)] : lines.back();
        if (!focused || lines[0].top - lines.back().bottom <= room.height) shift.y = 0;
        else follow(shift.y, line.bottom, line.top, room.y, room.y + room.height);
    }
    if (place.anchoredPosition() != unscrolledPosition + shift) place.setAnchoredPosition(unscrolledPosition + shift);
}

// --- focus

void InputField::ActivateInputField() {
    if (!isActive() || !IsInteractable()) return;
    // Called by a listener of `onSubmit`, for example of a chat that continues after sending its text.
    if (focused && world().part<Input>().typist != this) return void(start(activateNextFrame()));
    if (selectedObjectIsOther()) {
        // Called by a listener of a field that is losing the focus, which may be this one.
        if ((*EventSystem::current)->isSelecting()) return void(start(activateNextFrame()));
        Select();
    }
    if (focused) return;
    focused = true;
    captureKeys(world(), *this);
    originalText = theText;
    blinkStart = world().clock.unscaledTime;
    if (!caretGraphic && textComponent && textComponent->object().parent()) {
        SceneObject& text = textComponent->object();
        auto& made = world().create("Caret", text.parent()).add<Caret>();
        made.object().setLayer(text.layer());
        made.object().setSiblingIndex(text.siblingIndex()); // behind the letters
        made.raycastTarget = false;
        made.object().add<LayoutElement>().ignoreLayout = true;
        made.field = this;
        caretGraphic = made;
    }
    if (onFocusSelectAll) SelectAll();
    refresh();
    onSelect.raise(theText);
}

Routine InputField::activateNextFrame() {
    co_await nextFrame();
    if (focused) captureKeys(world(), *this);
    ActivateInputField();
}

void InputField::DeactivateInputField() {
    if (!focused) return;
    focused = false;
    releaseKeys(world(), *this);
    anchor = caret;
    refresh();
    onEndEdit.raise(theText);
    onDeselect.raise(theText);
}

bool InputField::selectedObjectIsOther() const {
    EventSystem* system = *EventSystem::current;
    return system && (!isSelected || system->currentSelectedGameObject() != &object());
}

void InputField::OnSelect(UiEvent& data) {
    Selectable::OnSelect(data);
    ActivateInputField();
}

void InputField::OnDeselect(UiEvent& data) {
    Selectable::OnDeselect(data);
    DeactivateInputField();
}

void InputField::OnSubmit(UiEvent&) { ActivateInputField(); }

void InputField::onEnable() {
    Selectable::onEnable();
    if (textComponent) {
        textComponent->setRichText(false); // typed tags are shown as text
        textComponent->setVerbatim(true);
        if (lineType == LineType::SingleLine) textComponent->setWraps(false);
        unscrolledPosition = textComponent->rectangle().anchoredPosition();
        if (theText.empty() && !textComponent->text().empty()) theText = textComponent->text();
    }
    refresh();
}

void InputField::onDisable() {
    DeactivateInputField();
    Selectable::onDisable();
}

// --- pointers

int InputField::caretUnder(PointerEvent& data) const {
    auto point =
        textComponent ? pointOn(textComponent->rectangle(), data.position, data.pressEventCamera()) : std::nullopt;
    return point ? textComponent->caretAt(*point) : caret;
}

void InputField::OnPointerDown(PointerEvent& data) {
    if (!mayBePressed(data)) return;
    bool hadFocus = focused;
    Selectable::OnPointerDown(data);
    ActivateInputField();
    if (hadFocus || !onFocusSelectAll) moveCaret(caretUnder(data), false);
}

void InputField::OnPointerClick(PointerEvent& data) {
    if (!mayBePressed(data)) return;
    ActivateInputField();
    if (data.clickCount == 2) SelectAll();
}

void InputField::OnBeginDrag(PointerEvent& data) {
    if (mayBePressed(data)) moveCaret(caretUnder(data), false);
}
void InputField::OnDrag(PointerEvent& data) {
    if (mayBePressed(data)) moveCaret(caretUnder(data), true);
}

// --- keys

bool InputField::isPressedOrRepeated(Key key) {
    const auto& keys = world().part<Input>().keys;
    double now = world().clock.unscaledTime;
    if (keys.wentDown(key)) return nextRepeat = now + 0.4, true;
    if (!keys.isHeld(key) || now < nextRepeat) return false;
    nextRepeat = now + 0.04;
    return true;
}

void InputField::moveByKey(Key key, bool select) {
    bool hasSelection = caret != anchor && !select;
    if (key == Key::Home) return MoveTextStart(select);
    if (key == Key::End) return MoveTextEnd(select);
    if (key == Key::LeftArrow) return moveCaret(hasSelection ? std::min(caret, anchor) : caret - 1, select);
    if (key == Key::RightArrow) return moveCaret(hasSelection ? std::max(caret, anchor) : caret + 1, select);
    if (!textComponent || lineType == LineType::SingleLine)
        return moveCaret(key == Key::UpArrow ? 0 : int(textLength(theText)), select);
    const auto& all = textComponent->characters();
    const auto& lines = textComponent->lines();
    int line = caret < int(all.size()) ? all[size_t(caret)].line : int(lines.size()) - 1;
    float x = caret < int(all.size()) ? all[size_t(caret)].left : lines.back().right;
    int next = line + (key == Key::UpArrow ? -1 : 1);
    if (next < 0 || next >= int(lines.size())) return;
    moveCaret(textComponent->caretAt({x, (lines[size_t(next)].top + lines[size_t(next)].bottom) / 2}), select);
}

void InputField::OnUpdateSelected(UiEvent& data) {
    if (!focused) return;
    data.Use(); // arrows and Enter edit the text instead of moving the selection
    Input& input = world().part<Input>();
    const auto& keys = input.keys;
    // A whole key combination may be pressed and released within one frame.
    auto has = [&](Key key) { return keys.isHeld(key) || keys.wentDown(key); };
    bool shift = has(Key::LeftShift) || has(Key::RightShift);
    if (has(Key::LeftCtrl) || has(Key::RightCtrl)) {
        if (keys.wentDown(Key::A)) SelectAll();
        if ((keys.wentDown(Key::C) || keys.wentDown(Key::X)) && caret != anchor && !isMasked()) {
            world().part<Clipboard>().write(selectedText());
            if (keys.wentDown(Key::X)) Backspace();
        }
        if (keys.wentDown(Key::V)) Insert(world().part<Clipboard>().read());
        return;
    }
    if (!input.typedText.empty()) Insert(input.typedText);
    if (isPressedOrRepeated(Key::Backspace)) Backspace();
    if (isPressedOrRepeated(Key::Delete)) DeleteForward();
    for (Key key : {Key::LeftArrow, Key::RightArrow, Key::UpArrow, Key::DownArrow, Key::Home, Key::End})
        if (isPressedOrRepeated(key)) moveByKey(key, shift);
    if (keys.wentDown(Key::Escape)) {
        if (restoreOriginalTextOnEscape) setText(originalText);
        DeactivateInputField();
    } else if (keys.wentDown(Key::Enter)) {
        if (lineType == LineType::MultiLineNewline) return Insert("\n");
        releaseKeys(world(), *this); // the field loses the focus even if a listener activates it again
        onSubmit.raise(theText);
        DeactivateInputField();
    }
}

}

using engine::InputField;
DESCRIBE(engine::Caret, engine::Graphic) {}
DESCRIBE_ENUM(engine::InputField::ContentType, Standard, Autocorrected, IntegerNumber, DecimalNumber, Alphanumeric,
              Name, EmailAddress, Password, Pin, Custom);
DESCRIBE_ENUM(engine::InputField::LineType, SingleLine, MultiLineSubmit, MultiLineNewline);
DESCRIBE(engine::InputField, engine::Selectable) {
    EVENTS(onValueChanged, onEndEdit, onSubmit, onSelect, onDeselect, onValidateInput);
    FIELDS(textComponent, placeholder, characterLimit, contentType, lineType, readOnly, onFocusSelectAll,
           restoreOriginalTextOnEscape, caretColor, selectionColor, caretBlinkRate, caretWidth, passwordCharacter);
    property<&Self::text, &Self::setText>("text").isStored = true;
    PROPERTIES(isFocused);
    property<&Self::caretPosition, &Self::setCaretPosition>("caretPosition");
    property<&Self::selectionAnchorPosition, &Self::setSelectionAnchorPosition>("selectionAnchorPosition");
    property<&Self::selectionFocusPosition, &Self::setSelectionFocusPosition>("selectionFocusPosition");
    PROPERTIES(selectedText);
    METHODS(SetTextWithoutNotify, AcceptsInput, ActivateInputField, DeactivateInputField, SelectAll, MoveTextEnd,
            MoveTextStart, Insert, Backspace);
    method<&Self::DeleteForward>("Delete");
    METHODS(ForceLabelUpdate);
}

DESCRIBE(engine::PlainInputField, engine::InputField) {}
