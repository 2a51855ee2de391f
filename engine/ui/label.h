#pragma once

#include "engine/ui/font.h"
#include "engine/ui/graphic.h"
#include "engine/ui/layout.h"

namespace engine {

// Shows text. With `richText` these tags apply: <color=#FF8800>, <color=red>, <size=24>, <size=50%>, <b>, <i>, <u>,
// <s>, <alpha=#80>, <sup>, <sub>, <align=center>, <br>, <nobr>, <noparse>. <a> and <link> are hidden, and unknown tags
// are shown as text.
class Label : public Graphic, public LayoutSource {
public:
    enum class Overflow { Overflow, Ellipsis, Truncate };
    enum class Style { Normal = 0, Bold = 1, Italic = 2, BoldItalic = 3 };

    const std::string& text() const { return theText; }
    void setText(std::string text);
    // Sets the function that translates the texts of all labels; null: no translation.
    static void translate(std::function<std::string(const std::string&)> words);
    // Only needed for patterns such as "{0} of {1}", because labels translate their whole text.
    static std::string translated(const std::string& text);
    bool isVerbatim() const { return verbatim; } // true for text that is never translated, such as names
    void setVerbatim(bool verbatim);
    Font* font() const { return theFont; } // null: the standard font
    void setFont(Font* font);
    float fontSize() const { return theSize; }
    void setFontSize(float size);
    Alignment alignment() const { return theAlignment; }
    void setAlignment(Alignment alignment);
    bool wraps() const { return wrapping; }
    void setWraps(bool wraps);
    Overflow overflow() const { return theOverflow; }
    void setOverflow(Overflow overflow);
    bool richText() const { return rich; }
    void setRichText(bool rich);
    bool rightToLeft() const { return fromRight; }
    void setRightToLeft(bool fromRight);
    Style style() const { return theStyle; }
    void setStyle(Style style);
    // If true, the label uses the largest font size that fits, between the minimum and the maximum.
    bool autoSize() const { return fitsSize; }
    void setAutoSize(bool fits);
    float minSize() const { return smallestSize; }
    void setMinSize(float size);
    float maxSize() const { return largestSize; }
    void setMaxSize(float size);
    float lineSpacing() const { return lineGap; } // 1 is the font's own spacing
    void setLineSpacing(float spacing);
    int maxVisibleCharacters() const { return visibleLimit; }
    void setMaxVisibleCharacters(int count);

    float preferredWidth();  // width of the text without wrapping
    float preferredHeight(); // height of the text at the label's current width
    Vector2 preferredSize(float width);

    // --- single letters, for example to animate them; tags don't count
    struct Character {
        char32_t letter = 0;
        bool isVisible = false; // false for spaces and letters that are cut off
        size_t textIndex = 0;   // index in the displayed text, in code points, with tags
        // `vertexIndex` is the first of four vertices: lower left, upper left, upper right, lower right.
        int line = 0, mesh = 0, vertexIndex = 0;
        float left = 0, right = 0, baseline = 0, top = 0, bottom = 0; // in the rectangle's space
    };
    struct Line {
        size_t first = 0, count = 0;
        float left = 0, right = 0, top = 0, bottom = 0, baseline = 0;
    };
    void ForceMeshUpdate(); // updates `characters` and the meshes immediately
    const std::vector<Character>& characters();
    const std::vector<Line>& lines();
    int characterCount() { return int(characters().size()); }
    int lineCount() { return int(lines().size()); }
    // Moves a letter by an offset from its place in the layout, until the next layout.
    void moveCharacter(int index, Vector3 by);
    // Index of the letter at a point in the rectangle's space, or -1.
    int characterAt(Vector2 point);
    int caretAt(Vector2 point); // the nearest caret position

    void build(std::vector<UiMesh>& meshes) override;
    LayoutSize layoutSize(int axis) override;
    void onSizeChange() override;

protected:
    virtual float shownSize() { return theSize; }

private:
    DESCRIBED;
    struct Layout;
    void changed();
    std::string shownText() const;
    const Layout& layout();
    Layout computeLayout(const std::string& text, Vector2 room, float size);
    Layout computeFittingLayout(const std::string& text, Vector2 room, float low, float high);
    bool hasPreferredSize();
    void drawLines(UiMesh& mesh, const Layout& layout) const;

    std::string theText;
    Keep<Font> theFont;
    float theSize = 36, smallestSize = 10, largestSize = 72, lineGap = 1;
    Alignment theAlignment = Alignment::UpperLeft;
    Overflow theOverflow = Overflow::Overflow;
    Style theStyle = Style::Normal;
    bool wrapping = true, rich = true, fromRight = false, fitsSize = false, verbatim = false;
    int visibleLimit = 99999;
    std::shared_ptr<Layout> currentLayout;
    std::vector<Vector3> characterOffsets; // offsets of single letters
};

// The simple kind of label. On a canvas in the world, the canvas scaler limits its font size.
class PlainLabel : public Label {
    float shownSize() override;
};

// Behaves like `Label`; content and scripts distinguish the two.
class BoardLabel : public Label {};

}
