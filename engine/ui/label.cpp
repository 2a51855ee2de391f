#include "engine/ui/label.h"

#include "engine/ui/panels.h"

#include <algorithm>
#include <cmath>

namespace engine {

namespace {

constexpr float slant = 0.2f;     // horizontal shift of italic letters per unit of height
constexpr float boldness = 0.07f; // distance by which the edge of bold letters moves outwards, in the shader's unit
constexpr float wideBoldness = 0.035f; // for Chinese letters, whose many strokes would otherwise run together
constexpr float boldSpacing = 0.02f;
constexpr float smallestTranslation = 0.6f; // smallest size of a translated text, relative to its font size
constexpr size_t maxBytes = 200000;         // bytes that a label shows; a longer text would block the game

struct Look { // the formatting at a letter, as set by tags
    float size = 0, rise = 0;
    Color color;
    bool isBold = false, isItalic = false, underlined = false, struck = false, isUnbroken = false;
    std::optional<float> align;
};
struct Letter {
    char32_t letter;
    size_t index; // in the text
    Look look;
    Font* font = nullptr;
    Font::Glyph glyph;
    float x = 0; // from the line's start
    float advance() const { return glyph.advance * look.size + (look.isBold ? boldSpacing * look.size : 0); }
};

bool isWide(char32_t c) {
    return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xAC00 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) ||
           (c >= 0xFF00 && c <= 0xFFEF) || c >= 0x20000;
}

bool mayNotBeginLine(char32_t c) {
    static constexpr std::u32string_view marks = U"，。、！？；：）》」』】〉’”…%!?,.;:)]}";
    return marks.find(c) != marks.npos;
}

bool mayNotEndLine(char32_t c) {
    static constexpr std::u32string_view marks = U"（《「『【〈‘“([{";
    return marks.find(c) != marks.npos;
}

bool isSpace(char32_t c) { return c == ' ' || c == '\t' || c == 0x3000; }

// Splits a text into letters and applies its tags.
class TagReader {
public:
    TagReader(std::vector<Letter>& letters, Look look, float size) : letters(letters), look(look), fontSize(size) {}

    void read(const std::vector<char32_t>& text, bool rich) {
        for (size_t i = 0; i < text.size(); ++i) {
            if (rich && text[i] == '<') {
                size_t end = i + 1;
                while (end < text.size() && text[end] != '>' && text[end] != '<' && end - i < 128) ++end;
                if (end < text.size() && text[end] == '>') {
                    std::string tag = fromCodePoints(&text[i + 1], end - i - 1);
                    if (apply(tag, i)) {
                        i = end;
                        continue;
                    }
                }
            }
            if (text[i] != '\r') letters.push_back({text[i], i, look});
        }
    }

private:
    bool apply(const std::string& tag, size_t at) {
        if (isLiteral) return tag == "/noparse" ? (isLiteral = false, true) : false;
        size_t equals = tag.find('=');
        std::string name = lowered(tag.substr(0, equals)), value = equals == tag.npos ? "" : tag.substr(equals + 1);
        if (value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
            value = value.substr(1, value.size() - 2);
        if (!name.empty() && name[0] == '/') return close(name.substr(1));
        if (name[0] == '#') value = name, name = "color";
        if (name == "br") return letters.push_back({'\n', at, look}), true;
        if (name == "noparse") return isLiteral = true;

        Look next = look;
        if (name == "b") next.isBold = true;
        else if (name == "i") next.isItalic = true;
        else if (name == "u") next.underlined = true;
        else if (name == "s") next.struck = true;
        else if (name == "nobr") next.isUnbroken = true;
        else if (name == "sup") next.rise += look.size * 0.35f, next.size *= 0.6f;
        else if (name == "sub") next.rise -= look.size * 0.15f, next.size *= 0.6f;
        else if (name == "color") {
            Color color;
            if (!parseColor(value, color)) return false;
            next.color = {color.r, color.g, color.b, color.a * look.color.a};
        } else if (name == "alpha") {
            Color color;
            if (!value.starts_with('#') || !parseColor("#000000" + value.substr(1), color)) return false;
            next.color.a = color.a;
        } else if (name == "size") {
            double number;
            bool isPart = value.ends_with('%'), isChange = value.starts_with('+') || value.starts_with('-');
            if (isPart) value.pop_back();
            if (!parseNumber(value.starts_with('+') ? value.substr(1) : value, number)) return false;
            next.size = std::max(0.0f, isPart     ? fontSize * float(number) / 100
                                       : isChange ? fontSize + float(number)
                                                  : float(number));
        } else if (name == "align") {
            if (value != "left" && value != "center" && value != "right") return false;
            next.align = value == "left" ? 0 : value == "center" ? 0.5f : 1;
        } else if (name != "link" && name != "a") {
            return false;
        }
        open.emplace_back(name, std::exchange(look, next));
        return true;
    }

    // Restores what the tag has changed, but not the changes of other tags inside it.
    bool close(const std::string& name) {
        static constexpr std::string_view known[] = {"b",     "i",     "u",    "s",     "nobr", "sup", "sub",
                                                     "color", "alpha", "size", "align", "link", "a"};
        if (std::find(std::begin(known), std::end(known), name) == std::end(known)) return false;
        for (size_t i = open.size(); i-- > 0;) {
            if (open[i].first != name) continue;
            Look before = open[i].second;
            open.erase(open.begin() + ptrdiff_t(i));
            if (name == "b") look.isBold = before.isBold;
            else if (name == "i") look.isItalic = before.isItalic;
            else if (name == "u") look.underlined = before.underlined;
            else if (name == "s") look.struck = before.struck;
            else if (name == "nobr") look.isUnbroken = before.isUnbroken;
            else if (name == "color" || name == "alpha") look.color = before.color;
            else if (name == "align") look.align = before.align;
            else if (name != "link" && name != "a") look.size = before.size, look.rise = before.rise;
            break;
        }
        return true; // closing tags without an opening one are hidden, too
    }

    std::vector<Letter>& letters;
    Look look;
    float fontSize;
    std::vector<std::pair<std::string, Look>> open;
    bool isLiteral = false;
};

}

struct Label::Layout {
    std::vector<Letter> letters;
    std::vector<Character> characters;
    std::vector<Line> lines;
    std::vector<Keep<Font>> fonts; // keeps the letters' fonts alive, because a fallback may be removed from its list
    std::optional<Letter> dots;    // the ellipsis after the last visible letter
    size_t lineOfDots = 0;
    Vector2 size{0}; // of all lines
    float fontSize = 0;
    Color color; // of letters without a colour tag
    bool fits = true, keepsWords = true, wraps = false;

    size_t cutOff(Vector2 room, Font* ellipsis);
    void keepFonts();
    void place(const Rect& area, Vector2 alignment, bool fromRight, size_t visible);
};

// --- settings

void Label::changed() {
    currentLayout.reset();
    redraw();
    Panels::remeasure(*this);
}

// Returns false if the value is the same as before.
template <class T> static bool update(T& value, T now) { return value == now ? false : (value = std::move(now), true); }
void Label::setText(std::string text) {
    if (update(theText, std::move(text))) changed();
}
void Label::setFont(Font* font) {
    if (update(theFont, Keep<Font>(font))) changed();
}
void Label::setFontSize(float size) {
    if (update(theSize, size)) changed();
}
void Label::setAlignment(Alignment alignment) {
    if (update(theAlignment, alignment)) changed();
}
void Label::setWraps(bool wraps) {
    if (update(wrapping, wraps)) changed();
}
void Label::setOverflow(Overflow overflow) {
    if (update(theOverflow, overflow)) changed();
}
void Label::setRichText(bool isRich) {
    if (update(rich, isRich)) changed();
}
void Label::setRightToLeft(bool from) {
    if (update(fromRight, from)) changed();
}
void Label::setStyle(Style style) {
    if (update(theStyle, style)) changed();
}
void Label::setAutoSize(bool fits) {
    if (update(fitsSize, fits)) changed();
}
void Label::setMinSize(float size) {
    if (update(smallestSize, size)) changed();
}
void Label::setMaxSize(float size) {
    if (update(largestSize, size)) changed();
}
void Label::setLineSpacing(float spacing) {
    if (update(lineGap, spacing)) changed();
}
void Label::setMaxVisibleCharacters(int count) {
    if (update(visibleLimit, count)) changed();
}
void Label::setVerbatim(bool isVerbatim) {
    if (update(verbatim, isVerbatim)) changed();
}

void Label::onSizeChange() {
    currentLayout.reset();
    Graphic::onSizeChange();
}

void Label::ForceMeshUpdate() {
    currentLayout.reset();
    redraw();
    meshes();
}

static PerWorld<std::function<std::string(const std::string&)>> translation;
void Label::translate(std::function<std::string(const std::string&)> words) {
    *translation = std::move(words);
    World::current().each<Label>([](Label& label) { label.changed(); });
}

std::string Label::translated(const std::string& text) {
    return text.empty() || !*translation ? text : (*translation)(text);
}
std::string Label::shownText() const { return verbatim ? theText : translated(theText); }

float PlainLabel::shownSize() {
    Canvas* canvas = this->canvas();
    auto* scaler =
        canvas && canvas->mode() == CanvasMode::World ? canvas->root().object().get<CanvasScaler>() : nullptr;
    return scaler && scaler->isActive() && scaler->dynamicPixelsPerUnit > 0
               ? std::min(fontSize(), 500 / scaler->dynamicPixelsPerUnit)
               : fontSize();
}

// --- layout

Label::Layout Label::computeLayout(const std::string& text, Vector2 room, float size) {
    Layout result;
    result.fontSize = size;
    Keep<Font> main = theFont ? theFont : Font::standard();
    Look look;
    look.size = size;
    look.color = result.color = theColor;
    look.isBold = int(theStyle) & 1;
    look.isItalic = int(theStyle) & 2;
    size_t end = std::min(text.size(), maxBytes);
    while (end < text.size() && (text[end] & 0xC0) == 0x80) --end; // don't cut a letter in its middle
    TagReader(result.letters, look, size).read(codePoints(std::string_view(text).substr(0, end)), rich);

    auto& letters = result.letters;
    for (Letter& l : letters) {
        if (l.letter == '\n') continue;
        l.glyph = main->glyph(l.letter == '\t' ? U' ' : l.letter, l.font);
        if (l.letter == '\t') l.glyph.advance *= 4;
    }

    // Fill each line with as many letters as fit, and break it at the last allowed position.
    float height = main->lineHeight(), ascent = main->ascent(), y = 0;
    size_t first = 0;
    auto endLine = [&](size_t end, size_t next, float width) {
        Line line;
        line.first = first;
        line.count = next - first;
        float tallest =
            first == end ? letters.empty() ? size : letters[std::min(first, letters.size() - 1)].look.size : 0;
        for (size_t i = first; i < end; ++i) tallest = std::max(tallest, letters[i].look.size);
        line.top = y;
        line.baseline = y - ascent * tallest;
        line.bottom = y - height * tallest;
        line.right = width;
        y -= height * tallest * lineGap;
        result.lines.push_back(line);
        result.size.x = std::max(result.size.x, width);
        first = next;
    };
    float x = 0, widthAtBreak = 0, width = 0;
    size_t breakAt = 0; // the first letter after the last position where the line may break; 0: none
    for (size_t i = 0; i < letters.size(); ++i) {
        Letter& l = letters[i];
        if (l.letter == '\n') {
            endLine(i, i + 1, width);
            x = width = 0, breakAt = 0;
            continue;
        }
        Letter* before = i > first ? &letters[i - 1] : nullptr;
        if (before && l.font && before->font == l.font) x += l.font->kerning(before->letter, l.letter) * l.look.size;
        if (before && !(l.look.isUnbroken && before->look.isUnbroken) && !isSpace(l.letter)) {
            bool atSpace = isSpace(before->letter) || before->letter == '-';
            bool atWide = (isWide(l.letter) || isWide(before->letter)) && !mayNotBeginLine(l.letter) &&
                          !mayNotEndLine(before->letter);
            if (atSpace || atWide) breakAt = i, widthAtBreak = width;
        }
        l.x = x;
        x += l.advance();
        if (wrapping && room.x > 0 && x > room.x + 1e-3f && !isSpace(l.letter) && i > first) {
            size_t next = breakAt > first ? breakAt : i;
            result.wraps = true;
            result.keepsWords &= breakAt > first;
            endLine(next, next, breakAt > first ? widthAtBreak : width);
            i = next - 1;
            x = width = 0, breakAt = 0;
            continue;
        }
        if (!isSpace(l.letter)) width = x;
    }
    endLine(letters.size(), letters.size(), width);
    result.size.y = -result.lines.back().bottom;
    result.fits = result.size.x <= room.x + 1e-3f && result.size.y <= room.y + 1e-3f;
    return result;
}

// Uses the largest font size between `low` and `high` that fits.
Label::Layout Label::computeFittingLayout(const std::string& text, Vector2 room, float low, float high) {
    Layout made = computeLayout(text, room, high);
    if (made.fits && made.keepsWords) return made;
    float step = std::max(0.01f * high, 1e-4f);
    made = computeLayout(text, room, low);
    bool keepsWords = made.keepsWords; // prefer a smaller size to a broken word
    while (high - low > step) {
        float middle = (low + high) / 2;
        Layout tried = computeLayout(text, room, middle);
        if (tried.fits && (tried.keepsWords || !keepsWords)) low = middle, made = std::move(tried);
        else high = middle;
    }
    return made;
}

// Cuts off the letters that don't fit; an ellipsis from the given font replaces them. Returns the number of letters
// that remain.
size_t Label::Layout::cutOff(Vector2 room, Font* ellipsis) {
    size_t count = lines.size();
    while (count > 1 && -lines[count - 1].bottom > room.y + 1e-3f) --count;
    Line& last = lines[count - 1];
    size_t remaining = last.first + last.count;
    float width = 0; // of the ellipsis
    if (ellipsis && !letters.empty()) {
        dots = letters[std::min(last.first, letters.size() - 1)];
        dots->letter = U'\u2026';
        dots->glyph = ellipsis->glyph(U'\u2026', dots->font);
        width = dots->advance();
    }
    auto endOf = [this](size_t letter) { return letters[letter].x + letters[letter].advance(); };
    if (count < lines.size() || last.right > room.x + 1e-3f) {
        while (remaining > last.first &&
               (isSpace(letters[remaining - 1].letter) || letters[remaining - 1].letter == '\n' ||
                endOf(remaining - 1) + width > room.x + 1e-3f))
            --remaining;
        last.right = remaining > last.first ? endOf(remaining - 1) : 0;
        if (dots) dots->x = last.right;
        last.right += width;
    } else {
        dots.reset();
    }
    lineOfDots = count - 1;
    size.y = -last.bottom;
    return remaining;
}

void Label::Layout::keepFonts() {
    auto keep = [this](Font* font) {
        if (font && (fonts.empty() || fonts.back() != font)) fonts.emplace_back(font);
    };
    for (const Letter& letter : letters) keep(letter.font);
    if (dots) keep(dots->font);
}

// Aligns the lines in the label's rectangle, and computes `characters`. Only the first `visible` letters are shown.
void Label::Layout::place(const Rect& area, Vector2 alignment, bool fromRight, size_t visible) {
    float upper = area.y + area.height - (area.height - size.y) * (1 - alignment.y);
    characters.resize(letters.size());
    for (size_t n = 0; n < lines.size(); ++n) {
        Line& line = lines[n];
        std::optional<float> own = line.first < letters.size() ? letters[line.first].look.align : std::nullopt;
        float width = line.right;
        line.left = area.x + (area.width - width) * own.value_or(alignment.x);
        line.right = line.left + width;
        line.top += upper, line.baseline += upper, line.bottom += upper;
        for (size_t i = line.first; i < line.first + line.count; ++i) {
            Letter& letter = letters[i];
            Character& c = characters[i];
            float advance = letter.letter == '\n' ? 0 : letter.advance();
            if (letter.letter == '\n') letter.x = width;
            if (fromRight) letter.x = width - letter.x - advance;
            c.letter = letter.letter;
            c.textIndex = letter.index;
            c.line = int(n);
            c.left = line.left + letter.x;
            c.right = c.left + advance;
            c.baseline = line.baseline + letter.look.rise;
            c.top = line.top, c.bottom = line.bottom;
            c.isVisible = i < visible && letter.glyph.place.width > 0;
        }
    }
}

const Label::Layout& Label::layout() {
    if (currentLayout) return *currentLayout;
    Rect r = rectangle().rect();
    Vector2 room{r.width, r.height};
    std::string text = shownText();
    float size = shownSize();
    Layout made =
        fitsSize ? computeFittingLayout(text, room, smallestSize, largestSize) : computeLayout(text, room, size);
    // A translation that needs more space than both the label and the original text gets a smaller font.
    if (!fitsSize && text != theText && !(made.fits && made.keepsWords) && room.x > 0 && room.y > 0) {
        Vector2 own = theOverflow == Overflow::Overflow ? computeLayout(theText, room, size).size : room;
        made = computeFittingLayout(text, {std::max(room.x, own.x), std::max(room.y, own.y)},
                                    size * smallestTranslation, size);
    }

    size_t visible = made.letters.size();
    if (theOverflow != Overflow::Overflow && !made.fits) {
        Keep<Font> font = theFont ? theFont : Font::standard();
        visible = made.cutOff(room, theOverflow == Overflow::Ellipsis ? font.get() : nullptr);
    }
    made.keepFonts();
    made.place(r, fractions(theAlignment), fromRight, std::min(visible, size_t(std::max(visibleLimit, 0))));
    currentLayout = std::make_shared<Layout>(std::move(made));
    return *currentLayout;
}

// --- meshes

void Label::build(std::vector<UiMesh>& meshes) {
    if (currentLayout && currentLayout->color != theColor) currentLayout.reset();
    Layout& layout = const_cast<Layout&>(this->layout());
    characterOffsets.clear();
    auto meshOf = [&](const Letter& letter) {
        Texture* page = letter.font ? letter.font->page(letter.glyph.page) : nullptr;
        for (size_t i = 0; i < meshes.size(); ++i)
            if (meshes[i].texture == page) return int(i);
        meshes.emplace_back().texture = page;
        meshes.back().isText = true;
        return int(meshes.size()) - 1;
    };
    auto draw = [&](const Letter& letter, float left, float baseline, UiMesh& mesh) {
        const Rect& place = letter.glyph.place;
        float size = letter.look.size;
        auto first = int(mesh.vertices.size());
        mesh.addQuad({left + place.x * size, baseline + place.y * size, place.width * size, place.height * size},
                     letter.glyph.uv, letter.look.color);
        for (size_t v = size_t(first); v < mesh.vertices.size(); ++v) {
            if (letter.look.isItalic) mesh.vertices[v].position.x += (mesh.vertices[v].position.y - baseline) * slant;
            if (letter.look.isBold) mesh.vertices[v].weight = isWide(letter.letter) ? wideBoldness : boldness;
        }
        return first;
    };
    for (size_t i = 0; i < layout.characters.size(); ++i) {
        Character& c = layout.characters[i];
        if (!c.isVisible) continue;
        c.mesh = meshOf(layout.letters[i]);
        c.vertexIndex = draw(layout.letters[i], c.left, c.baseline, meshes[size_t(c.mesh)]);
    }
    if (layout.dots && visibleLimit >= int(layout.letters.size())) {
        const Line& line = layout.lines[layout.lineOfDots];
        draw(*layout.dots, line.left + layout.dots->x, line.baseline, meshes[size_t(meshOf(*layout.dots))]);
    }
    UiMesh lines;
    drawLines(lines, layout);
    if (!lines.indices.empty()) meshes.push_back(std::move(lines));
}

// Adds underlines and strikethroughs, each from its first to its last letter in a line.
void Label::drawLines(UiMesh& mesh, const Layout& layout) const {
    for (bool Look::*kind : {&Look::underlined, &Look::struck})
        for (size_t i = 0; i < layout.characters.size(); ++i) {
            const Look& look = layout.letters[i].look;
            if (!(look.*kind) || int(i) >= visibleLimit) continue;
            const Character& from = layout.characters[i];
            float left = from.left, right = from.right;
            while (i + 1 < layout.characters.size() && layout.letters[i + 1].look.*kind &&
                   layout.characters[i + 1].line == from.line && int(i + 1) < visibleLimit) {
                ++i;
                left = std::min(left, layout.characters[i].left), right = std::max(right, layout.characters[i].right);
            }
            float y = from.baseline + look.size * (kind == &Look::struck ? 0.28f : -0.12f), thick = look.size * 0.06f;
            mesh.addQuad({left, y - thick / 2, right - left, thick}, {0, 0, 1, 1}, look.color);
        }
}

// --- sizes and hit tests

// True if the current layout already has the preferred size, so that no second layout is needed to measure it. A panel
// measures all its labels whenever one of them grows.
bool Label::hasPreferredSize() {
    return !fitsSize && theOverflow == Overflow::Overflow && layout().fontSize == shownSize();
}
float Label::preferredWidth() { return hasPreferredSize() && !layout().wraps ? layout().size.x : preferredSize(0).x; }
float Label::preferredHeight() { return hasPreferredSize() ? layout().size.y : preferredSize(rectangle().size().x).y; }
Vector2 Label::preferredSize(float width) {
    return computeLayout(shownText(), {width, 0}, fitsSize ? largestSize : shownSize()).size;
}
LayoutSize Label::layoutSize(int axis) { return {0, axis == 0 ? preferredWidth() : preferredHeight(), -1}; }

const std::vector<Label::Character>& Label::characters() { return layout().characters; }
const std::vector<Label::Line>& Label::lines() { return layout().lines; }

void Label::moveCharacter(int index, Vector3 by) {
    meshes();
    const auto& all = characters();
    if (index < 0 || size_t(index) >= all.size() || !all[size_t(index)].isVisible) return;
    const Character& c = all[size_t(index)];
    if (characterOffsets.size() < all.size()) characterOffsets.resize(all.size(), Vector3(0));
    Vector3 further = by - std::exchange(characterOffsets[size_t(index)], by);
    for (int i = 0; i < 4; ++i) built[size_t(c.mesh)].vertices[size_t(c.vertexIndex + i)].position += further;
    Panels::redrawn(*this);
}

int Label::characterAt(Vector2 point) {
    const auto& all = characters();
    for (size_t i = 0; i < all.size(); ++i)
        if (point.x >= all[i].left && point.x < all[i].right && point.y >= all[i].bottom && point.y < all[i].top)
            return int(i);
    return -1;
}

int Label::caretAt(Vector2 point) {
    const auto& all = characters();
    const auto& rows = lines();
    size_t row = 0;
    while (row + 1 < rows.size() && point.y < rows[row].bottom) ++row;
    size_t end = rows[row].first + rows[row].count;
    for (size_t i = rows[row].first; i < end; ++i)
        if (all[i].letter == '\n' || point.x < (all[i].left + all[i].right) / 2) return int(i);
    return int(end);
}

}

DESCRIBE_ENUM(engine::Label::Overflow, Overflow, Ellipsis, Truncate);
DESCRIBE_ENUM(engine::Label::Style, Normal, Bold, Italic, BoldItalic);
DESCRIBE(engine::Label, engine::Graphic) {
    property<&Self::text, &Self::setText>("text").isStored = true;
    property<&Self::font, &Self::setFont>("font").isStored = true;
    property<&Self::fontSize, &Self::setFontSize>("fontSize").isStored = true;
    property<&Self::alignment, &Self::setAlignment>("alignment").isStored = true;
    property<&Self::wraps, &Self::setWraps>("enableWordWrapping").isStored = true;
    property<&Self::overflow, &Self::setOverflow>("overflowMode").isStored = true;
    property<&Self::richText, &Self::setRichText>("richText").isStored = true;
    property<&Self::rightToLeft, &Self::setRightToLeft>("isRightToLeftText").isStored = true;
    property<&Self::style, &Self::setStyle>("fontStyle").isStored = true;
    property<&Self::autoSize, &Self::setAutoSize>("enableAutoSizing").isStored = true;
    property<&Self::minSize, &Self::setMinSize>("fontSizeMin").isStored = true;
    property<&Self::maxSize, &Self::setMaxSize>("fontSizeMax").isStored = true;
    property<&Self::lineSpacing, &Self::setLineSpacing>("lineSpacing").isStored = true;
    property<&Self::maxVisibleCharacters, &Self::setMaxVisibleCharacters>("maxVisibleCharacters").isStored = true;
    property<&Self::isVerbatim, &Self::setVerbatim>("isVerbatim").isStored = true;
    PROPERTIES(characterCount, lineCount, preferredWidth, preferredHeight);
    method<&Self::preferredSize>("GetPreferredValues");
    METHODS(ForceMeshUpdate);
    method<&Self::moveCharacter>("MoveCharacter");
    method<&Self::characterAt>("CharacterAt");
}

DESCRIBE(engine::PlainLabel, engine::Label) {}
DESCRIBE(engine::BoardLabel, engine::Label) {}
