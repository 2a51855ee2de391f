#pragma once

#include "engine/ui/font.h"
#include "engine/ui/graphic.h"
#include "engine/ui/layout.h"

namespace engine {

// Text, with tags where `richText` is on: <color=#FF8800>, <color=red>, <size=24>, <size=50%>, <b>, <i>, <u>, <s>,
// <alpha=#80>, <sup>, <sub>, <align=center>, <link="id">, <br>, <nobr>, <noparse>. Unknown tags stay as text.
class Label : public Graphic, public LayoutSource {
public:
    enum class Overflow { Overflow, Ellipsis, Truncate };
    enum class Style { Normal = 0, Bold = 1, Italic = 2, BoldItalic = 3 };

    const std::string& text() const { return theText; }
    void setText(std::string text);
    // What all labels show in place of their texts: the player's language. None: the texts themselves.
    static void translate(std::function<std::string(const std::string&)> words);
    bool isVerbatim() const { return verbatim; } // what somebody typed or is called is the same in all languages
    void setVerbatim(bool verbatim);
    Font* font() const { return theFont; } // none: the standard one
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
    bool autoSize() const { return fitsSize; } // the largest size between the two that fits
    void setAutoSize(bool fits);
    float minSize() const { return least; }
    void setMinSize(float size);
    float maxSize() const { return most; }
    void setMaxSize(float size);
    float lineSpacing() const { return lineGap; } // 1 is the font's own
    void setLineSpacing(float spacing);
    int maxVisibleCharacters() const { return mostShown; }
    void setMaxVisibleCharacters(int count);

    float preferredWidth();  // of the text in one line per paragraph
    float preferredHeight(); // at its present width
    Vector2 preferredSize(float width);

    // --- single letters, for those that let them jump; the text without its tags
    struct Character {
        char32_t letter = 0;
        bool isVisible = false;                  // has a picture and is shown
        size_t textIndex = 0;                    // code point in the text that is shown
        int line = 0, mesh = 0, vertexIndex = 0; // its four vertices: lower left, upper left, upper right, lower right
        float left = 0, right = 0, baseline = 0, top = 0, bottom = 0; // in the rectangle's space
        int link = -1;
    };
    struct Line {
        size_t first = 0, count = 0;
        float left = 0, right = 0, top = 0, bottom = 0, baseline = 0;
    };
    struct Link {
        std::string id, text;
        size_t first = 0, count = 0;
    };
    void ForceMeshUpdate(); // now, as `characters` and its meshes are needed
    const std::vector<Character>& characters();
    const std::vector<Line>& lines();
    const std::vector<Link>& links();
    int characterCount() { return int(characters().size()); }
    int lineCount() { return int(lines().size()); }
    void moveCharacter(int index, Vector3 by); // from where the layout put it, until the text is laid out anew
    // The letter under a point in the rectangle's space, or -1; and the caret's place nearest to it.
    int characterAt(Vector2 point);
    int caretAt(Vector2 point);
    const Link* linkAt(Vector2 point);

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
    Layout laidOut(const std::string& text, Vector2 room, float size);
    Layout fitted(const std::string& text, Vector2 room, float low, float high);
    bool hasItsSize();
    void drawLines(UiMesh& mesh, const Layout& layout) const;

    std::string theText;
    Keep<Font> theFont;
    float theSize = 36, least = 10, most = 72, lineGap = 1;
    Alignment theAlignment = Alignment::UpperLeft;
    Overflow theOverflow = Overflow::Overflow;
    Style theStyle = Style::Normal;
    bool wrapping = true, rich = true, fromRight = false, fitsSize = false, verbatim = false;
    int mostShown = 99999;
    std::shared_ptr<Layout> present;
    std::vector<Vector3> movedBy; // single letters
};

// The simple kind: on a canvas in the world it follows the scaler's pixels per unit.
class PlainLabel : public Label {
    float shownSize() override;
};

// As boards of the second kind have it.
class BoardLabel : public Label {};

}
