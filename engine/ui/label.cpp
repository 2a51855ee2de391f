#include "engine/ui/label.h"

#include "engine/ui/panels.h"

#include <algorithm>
#include <cmath>

namespace engine {

namespace {

constexpr float slant = 0.2f;     // of italic letters
constexpr float boldness = 0.07f; // how far the edge of bold letters moves out; the shader's measure
constexpr float boldSpacing = 0.02f;
constexpr float leastTranslated = 0.6f; // of its size
constexpr size_t longest = 200000; // bytes that a label shows: more would stop the game, and nobody could read them

struct Look { // what the tags have set
    float size = 0, rise = 0;
    Color color;
    bool isBold = false, isItalic = false, underlined = false, struck = false, isWhole = false;
    int link = -1;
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
bool mayNotBegin(char32_t c) { // a line
    static constexpr std::u32string_view marks = U"，。、！？；：）》」』】〉’”…%!?,.;:)]}";
    return marks.find(c) != marks.npos;
}
bool mayNotEnd(char32_t c) {
    static constexpr std::u32string_view marks = U"（《「『【〈‘“([{";
    return marks.find(c) != marks.npos;
}
bool isSpace(char32_t c) { return c == ' ' || c == '\t' || c == 0x3000; }

// Reads the text with its tags into letters.
class TagReader {
public:
    TagReader(std::vector<Letter>& letters, std::vector<Label::Link>& links, Look look, float size)
        : letters(letters), links(links), look(look), fontSize(size) {}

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
        closeLink();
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
        else if (name == "nobr") next.isWhole = true;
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
        } else if (name == "link" || name == "a") {
            closeLink();
            next.link = int(links.size());
            links.push_back({value, {}, letters.size(), 0});
        } else {
            return false;
        }
        open.emplace_back(name, std::exchange(look, next));
        return true;
    }
    // Gives back what the tag has changed, and nothing that others changed inside it.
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
            else if (name == "nobr") look.isWhole = before.isWhole;
            else if (name == "color" || name == "alpha") look.color = before.color;
            else if (name == "align") look.align = before.align;
            else if (name == "link" || name == "a") closeLink(), look.link = before.link;
            else look.size = before.size, look.rise = before.rise;
            break;
        }
        return true; // one that closes nothing is not shown either
    }
    void closeLink() {
        if (links.empty() || links.back().count) return;
        Label::Link& link = links.back();
        link.count = letters.size() - link.first;
        for (size_t i = link.first; i < letters.size(); ++i) link.text += fromCodePoints(&letters[i].letter, 1);
    }

    std::vector<Letter>& letters;
    std::vector<Label::Link>& links;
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
    std::vector<Link> links;
    std::vector<Keep<Font>> fonts; // of the letters: a fallback may be taken from its list meanwhile
    std::optional<Letter> dots;    // after the last letter that is shown
    size_t lineOfDots = 0;
    Vector2 size{0}; // of all lines
    float fontSize = 0;
    Color color; // of letters without one of their own
    bool fits = true, keepsWords = true, wraps = false;
};

// --- settings

void Label::changed() {
    present.reset();
    redraw();
    Panels::remeasure(*this);
}
template <class T> static bool differs(T& value, T now) {
    return value == now ? false : (value = std::move(now), true);
}
void Label::setText(std::string text) {
    if (differs(theText, std::move(text))) changed();
}
void Label::setFont(Font* font) {
    if (differs(theFont, Keep<Font>(font))) changed();
}
void Label::setFontSize(float size) {
    if (differs(theSize, size)) changed();
}
void Label::setAlignment(Alignment alignment) {
    if (differs(theAlignment, alignment)) changed();
}
void Label::setWraps(bool wraps) {
    if (differs(wrapping, wraps)) changed();
}
void Label::setOverflow(Overflow overflow) {
    if (differs(theOverflow, overflow)) changed();
}
void Label::setRichText(bool isRich) {
    if (differs(rich, isRich)) changed();
}
void Label::setRightToLeft(bool from) {
    if (differs(fromRight, from)) changed();
}
void Label::setStyle(Style style) {
    if (differs(theStyle, style)) changed();
}
void Label::setAutoSize(bool fits) {
    if (differs(fitsSize, fits)) changed();
}
void Label::setMinSize(float size) {
    if (differs(least, size)) changed();
}
void Label::setMaxSize(float size) {
    if (differs(most, size)) changed();
}
void Label::setLineSpacing(float spacing) {
    if (differs(lineGap, spacing)) changed();
}
void Label::setMaxVisibleCharacters(int count) {
    if (differs(mostShown, count)) changed();
}
void Label::setVerbatim(bool isVerbatim) {
    if (differs(verbatim, isVerbatim)) changed();
}
void Label::onSizeChange() {
    present.reset();
    Graphic::onSizeChange();
}
void Label::ForceMeshUpdate() {
    present.reset();
    redraw();
    meshes();
}

static PerWorld<std::function<std::string(const std::string&)>> translation;
void Label::translate(std::function<std::string(const std::string&)> words) {
    *translation = std::move(words);
    World::current().each<Label>([](Label& label) { label.changed(); });
}
std::string Label::shownText() const {
    return verbatim || theText.empty() || !*translation ? theText : (*translation)(theText);
}

float PlainLabel::shownSize() {
    Canvas* canvas = this->canvas();
    auto* scaler =
        canvas && canvas->mode() == CanvasMode::World ? canvas->root().object().get<CanvasScaler>() : nullptr;
    return scaler && scaler->isActive() && scaler->dynamicPixelsPerUnit > 0
               ? std::min(fontSize(), 500 / scaler->dynamicPixelsPerUnit)
               : fontSize();
}

// --- layout

Label::Layout Label::laidOut(const std::string& text, Vector2 room, float size) {
    Layout result;
    result.fontSize = size;
    Keep<Font> main = theFont ? theFont : Font::standard();
    Look look;
    look.size = size;
    look.color = result.color = theColor;
    look.isBold = int(theStyle) & 1;
    look.isItalic = int(theStyle) & 2;
    size_t end = std::min(text.size(), longest);
    while (end < text.size() && (text[end] & 0xC0) == 0x80) --end; // whole letters
    TagReader(result.letters, result.links, look, size).read(codePoints(std::string_view(text).substr(0, end)), rich);

    auto& letters = result.letters;
    for (Letter& l : letters) {
        if (l.letter == '\n') continue;
        l.glyph = main->glyph(l.letter == '\t' ? U' ' : l.letter, l.font);
        if (l.letter == '\t') l.glyph.advance *= 4;
    }

    // Lines: as many letters as fit, cut at the last place where a line may end.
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
    size_t breakAt = 0; // the first letter of the next line, if the line were cut here; 0: nowhere
    for (size_t i = 0; i < letters.size(); ++i) {
        Letter& l = letters[i];
        if (l.letter == '\n') {
            endLine(i, i + 1, width);
            x = width = 0, breakAt = 0;
            continue;
        }
        Letter* before = i > first ? &letters[i - 1] : nullptr;
        if (before && l.font && before->font == l.font) x += l.font->kerning(before->letter, l.letter) * l.look.size;
        if (before && !l.look.isWhole && !isSpace(l.letter)) {
            bool atSpace = isSpace(before->letter) || before->letter == '-';
            bool atWide =
                (isWide(l.letter) || isWide(before->letter)) && !mayNotBegin(l.letter) && !mayNotEnd(before->letter);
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

// The largest size that fits.
Label::Layout Label::fitted(const std::string& text, Vector2 room, float low, float high) {
    Layout made = laidOut(text, room, high);
    if (made.fits && made.keepsWords) return made;
    float step = std::max(0.01f * high, 1e-4f);
    made = laidOut(text, room, low);
    bool keepsWords = made.keepsWords; // a smaller size is better than a broken word
    while (high - low > step) {
        float middle = (low + high) / 2;
        Layout tried = laidOut(text, room, middle);
        if (tried.fits && (tried.keepsWords || !keepsWords)) low = middle, made = std::move(tried);
        else high = middle;
    }
    return made;
}

const Label::Layout& Label::layout() {
    if (present) return *present;
    Rect r = rectangle().rect();
    Vector2 room{r.width, r.height};
    std::string text = shownText();
    float size = shownSize();
    Layout made = fitsSize ? fitted(text, room, least, most) : laidOut(text, room, size);
    // Another language has longer words. They shrink before they take more room than the label or its own text has.
    if (!fitsSize && text != theText && !(made.fits && made.keepsWords) && room.x > 0 && room.y > 0) {
        Vector2 own = theOverflow == Overflow::Overflow ? laidOut(theText, room, size).size : room;
        made = fitted(text, {std::max(room.x, own.x), std::max(room.y, own.y)}, size * leastTranslated, size);
    }

    // What does not fit is left out, or ends in dots.
    size_t shown = made.letters.size();
    if (theOverflow != Overflow::Overflow && !made.fits) {
        size_t lines = made.lines.size();
        while (lines > 1 && -made.lines[lines - 1].bottom > room.y + 1e-3f) --lines;
        bool cut = lines < made.lines.size();
        Line& last = made.lines[lines - 1];
        shown = last.first + last.count;
        float dots = 0;
        if (theOverflow == Overflow::Ellipsis && !made.letters.empty()) {
            made.dots = made.letters[std::min(last.first, made.letters.size() - 1)];
            made.dots->letter = U'\u2026';
            made.dots->glyph = (theFont ? theFont : Font::standard())->glyph(U'\u2026', made.dots->font);
            dots = made.dots->advance();
        }
        if (cut || last.right > room.x + 1e-3f) {
            while (shown > last.first &&
                   (isSpace(made.letters[shown - 1].letter) || made.letters[shown - 1].letter == '\n' ||
                    made.letters[shown - 1].x + made.letters[shown - 1].advance() + dots > room.x + 1e-3f))
                --shown;
            last.right = shown > last.first ? made.letters[shown - 1].x + made.letters[shown - 1].advance() : 0;
            if (made.dots) made.dots->x = last.right;
            last.right += dots;
        } else {
            made.dots.reset();
        }
        made.lineOfDots = lines - 1;
        made.size.y = -last.bottom;
    }

    auto keep = [&](Font* font) {
        if (font && (made.fonts.empty() || made.fonts.back() != font)) made.fonts.emplace_back(font);
    };
    for (const Letter& letter : made.letters) keep(letter.font);
    if (made.dots) keep(made.dots->font);

    // Where the lines lie in the rectangle.
    Vector2 align = fractions(theAlignment);
    float upper = r.y + r.height - (r.height - made.size.y) * (1 - align.y);
    made.characters.resize(made.letters.size());
    for (size_t n = 0; n < made.lines.size(); ++n) {
        Line& line = made.lines[n];
        std::optional<float> own =
            line.first < made.letters.size() ? made.letters[line.first].look.align : std::nullopt;
        float width = line.right;
        line.left = r.x + (r.width - width) * own.value_or(align.x);
        line.right = line.left + width;
        line.top += upper, line.baseline += upper, line.bottom += upper;
        for (size_t i = line.first; i < line.first + line.count; ++i) {
            Letter& letter = made.letters[i];
            Character& c = made.characters[i];
            float advance = letter.letter == '\n' ? 0 : letter.advance();
            if (letter.letter == '\n') letter.x = width;
            if (fromRight) letter.x = width - letter.x - advance;
            c.letter = letter.letter;
            c.textIndex = letter.index;
            c.line = int(n);
            c.link = letter.look.link;
            c.left = line.left + letter.x;
            c.right = c.left + advance;
            c.baseline = line.baseline + letter.look.rise;
            c.top = line.top, c.bottom = line.bottom;
            c.isVisible = i < shown && int(i) < mostShown && letter.glyph.place.width > 0;
        }
    }
    present = std::make_shared<Layout>(std::move(made));
    return *present;
}

// --- the picture

void Label::build(std::vector<UiMesh>& meshes) {
    if (present && present->color != theColor) present.reset();
    Layout& layout = const_cast<Layout&>(this->layout());
    movedBy.clear();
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
            if (letter.look.isBold) mesh.vertices[v].weight = boldness;
        }
        return first;
    };
    for (size_t i = 0; i < layout.characters.size(); ++i) {
        Character& c = layout.characters[i];
        if (!c.isVisible) continue;
        c.mesh = meshOf(layout.letters[i]);
        c.vertexIndex = draw(layout.letters[i], c.left, c.baseline, meshes[size_t(c.mesh)]);
    }
    if (layout.dots && mostShown >= int(layout.letters.size())) {
        const Line& line = layout.lines[layout.lineOfDots];
        draw(*layout.dots, line.left + layout.dots->x, line.baseline, meshes[size_t(meshOf(*layout.dots))]);
    }
    UiMesh lines;
    drawLines(lines, layout);
    if (!lines.indices.empty()) meshes.push_back(std::move(lines));
}

// Underlines and strikes, each from its first letter to its last one in a line.
void Label::drawLines(UiMesh& mesh, const Layout& layout) const {
    for (bool Look::*kind : {&Look::underlined, &Look::struck})
        for (size_t i = 0; i < layout.characters.size(); ++i) {
            const Look& look = layout.letters[i].look;
            if (!(look.*kind) || int(i) >= mostShown) continue;
            const Character& from = layout.characters[i];
            float left = from.left, right = from.right;
            while (i + 1 < layout.characters.size() && layout.letters[i + 1].look.*kind &&
                   layout.characters[i + 1].line == from.line && int(i + 1) < mostShown) {
                ++i;
                left = std::min(left, layout.characters[i].left), right = std::max(right, layout.characters[i].right);
            }
            float y = from.baseline + look.size * (kind == &Look::struck ? 0.28f : -0.12f), thick = look.size * 0.06f;
            mesh.addQuad({left, y - thick / 2, right - left, thick}, {0, 0, 1, 1}, look.color);
        }
}

// --- questions

// As it lies there now, where that says it: a panel asks all its labels whenever one of them grows.
bool Label::hasItsSize() { return !fitsSize && theOverflow == Overflow::Overflow && layout().fontSize == shownSize(); }
float Label::preferredWidth() { return hasItsSize() && !layout().wraps ? layout().size.x : preferredSize(0).x; }
float Label::preferredHeight() { return hasItsSize() ? layout().size.y : preferredSize(rectangle().size().x).y; }
Vector2 Label::preferredSize(float width) {
    return laidOut(shownText(), {width, 0}, fitsSize ? most : shownSize()).size;
}
LayoutSize Label::layoutSize(int axis) { return {0, axis == 0 ? preferredWidth() : preferredHeight(), -1}; }

const std::vector<Label::Character>& Label::characters() { return layout().characters; }
const std::vector<Label::Line>& Label::lines() { return layout().lines; }
const std::vector<Label::Link>& Label::links() { return layout().links; }

void Label::moveCharacter(int index, Vector3 by) {
    meshes();
    const auto& all = characters();
    if (index < 0 || size_t(index) >= all.size() || !all[size_t(index)].isVisible) return;
    const Character& c = all[size_t(index)];
    if (movedBy.size() < all.size()) movedBy.resize(all.size(), Vector3(0));
    Vector3 further = by - std::exchange(movedBy[size_t(index)], by);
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
const Label::Link* Label::linkAt(Vector2 point) {
    int index = characterAt(point);
    int link = index < 0 ? -1 : characters()[size_t(index)].link;
    return link < 0 ? nullptr : &links()[size_t(link)];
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
    property<&Self::characterCount>("characterCount");
    property<&Self::lineCount>("lineCount");
    property<&Self::preferredWidth>("preferredWidth");
    property<&Self::preferredHeight>("preferredHeight");
    method<&Self::preferredSize>("GetPreferredValues");
    method<&Self::ForceMeshUpdate>("ForceMeshUpdate");
    method<&Self::moveCharacter>("MoveCharacter");
    method<&Self::characterAt>("CharacterAt");
}
DESCRIBE(engine::PlainLabel, engine::Label) {}
DESCRIBE(engine::BoardLabel, engine::Label) {}
