#pragma once

#include "engine/input/input.h"
#include "engine/ui/label.h"
#include "engine/ui/selectable.h"

namespace engine {

// A text field, for a physical keyboard or a keyboard in the world.
class InputField : public Selectable,
                   public PointerClickHandler,
                   public PotentialDragHandler,
                   public BeginDragHandler,
                   public DragHandler,
                   public EndDragHandler,
                   public UpdateSelectedHandler,
                   public SubmitHandler {
public:
    enum class ContentType {
        Standard,
        Autocorrected,
        IntegerNumber,
        DecimalNumber,
        Alphanumeric,
        Name,
        EmailAddress,
        Password,
        Pin,
        Custom
    };
    enum class LineType { SingleLine, MultiLineSubmit, MultiLineNewline };

    Event<std::string> onValueChanged, onEndEdit, onSubmit, onSelect, onDeselect;
    // Receives the text, the index and the letter. Returns the letter to insert, 0 for none.
    Callback<int(std::string, int, int)> onValidateInput;
    Ref<Label> textComponent;
    Ref<Graphic> placeholder;
    int characterLimit = 0; // 0: unlimited
    ContentType contentType = ContentType::Standard;
    LineType lineType = LineType::SingleLine;
    bool readOnly = false, onFocusSelectAll = true, restoreOriginalTextOnEscape = true;
    Color caretColor{0.2f, 0.2f, 0.2f, 1}, selectionColor{0.66f, 0.81f, 1, 0.75f};
    float caretBlinkRate = 0.85f, caretWidth = 1;
    std::string passwordCharacter = "*";

    const std::string& text() const { return theText; }
    void setText(std::string text) { set(std::move(text), true); }
    void SetTextWithoutNotify(std::string text) { set(std::move(text), false); }

    bool isFocused() const { return focused; }
    bool AcceptsInput() const { return isActive() && IsInteractable() && !readOnly; }
    void ActivateInputField();
    void DeactivateInputField();

    // Position in code points. The selection reaches from its anchor to the caret.
    int caretPosition() const { return caret; }
    void setCaretPosition(int position);
    int selectionAnchorPosition() const { return anchor; }
    void setSelectionAnchorPosition(int position);
    int selectionFocusPosition() const { return caret; }
    void setSelectionFocusPosition(int position);
    std::string selectedText() const;
    void SelectAll();
    void MoveTextEnd(bool select);
    void MoveTextStart(bool select);

    // Inserts text as if typed: it replaces the selection and is subject to the limit and the content type.
    void Insert(const std::string& typed);
    void Backspace();
    void DeleteForward();
    void ForceLabelUpdate();

    void OnPointerClick(PointerEvent& data) override;
    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent& data) override;
    void OnEndDrag(PointerEvent&) override {}
    void OnUpdateSelected(UiEvent& data) override;
    void OnSubmit(UiEvent& data) override;
    void OnSelect(UiEvent& data) override;
    void OnDeselect(UiEvent& data) override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    friend class Caret;
    using Letters = std::u32string;
    Letters letters() const;
    bool isMasked() const { return contentType == ContentType::Password || contentType == ContentType::Pin; }
    void set(std::string text, bool tell);
    void take(const Letters& text, bool tell);
    char32_t validated(const Letters& text, size_t at, char32_t letter) const; // 0 when the letter isn't allowed
    void erase(int from, int to);
    void moveCaret(int to, bool select);
    void moveByKey(Key key, bool select);
    bool isPressedOrRepeated(Key key); // pressed in this frame, or repeated after it was held for a while
    void refresh();
    void keepCaretInView();
    int caretUnder(PointerEvent& data) const;
    bool selectedObjectIsOther() const;
    Routine activateNextFrame();

    std::string theText, originalText;
    int caret = 0, anchor = 0;
    bool focused = false;
    double blinkStart = 0, nextRepeat = 0;
    Ref<Component> caretGraphic;
    Vector2 unscrolledPosition{0}; // position of the text when it isn't scrolled
};

// Behaves like `InputField`; content and scripts distinguish the two.
class PlainInputField : public InputField {};

}
