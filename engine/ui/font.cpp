#include "engine/ui/font.h"

#include "engine/content/content.h"
#include "engine/core/task.h"
#include "engine/graphics/texture.h"
#include "engine/ui/label.h"
#include "engine/ui/letter_shape.h"

#include <cstdlib>

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_MODULE_H

namespace engine {

namespace {
FT_Library library() {
    static FT_Library made = [] {
        FT_Library library;
        if (FT_Init_FreeType(&library)) throw Error("FreeType can't be initialised");
        FT_Int spread = Font::spread;
        FT_Property_Set(library, "bsdf", "spread", &spread);
        return library;
    }();
    return made;
}

// Eight times slower than `LetterShape::of`, but reliable for overlapping strokes.
std::optional<LetterShape> renderWithFreeType(FT_GlyphSlot slot) {
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) || !slot->bitmap.width ||
        FT_Render_Glyph(slot, FT_RENDER_MODE_SDF))
        return {};
    const FT_Bitmap& bitmap = slot->bitmap;
    LetterShape shape{slot->bitmap_left, slot->bitmap_top, int(bitmap.width), int(bitmap.rows), {}};
    for (int i = 0; i < shape.height; ++i)
        shape.pixels.insert(shape.pixels.end(), bitmap.buffer + i * bitmap.pitch,
                            bitmap.buffer + i * bitmap.pitch + shape.width);
    return shape;
}
}

struct Font::Face {
    explicit Face(Bytes bytes, const std::string& name) : file(std::move(bytes)) {
        if (FT_New_Memory_Face(library(), file.data(), FT_Long(file.size()), 0, &face))
            throw Error("{0} can't be read as a font", name);
        if (!FT_IS_SCALABLE(face)) {
            FT_Done_Face(face);
            throw Error("{0} is a bitmap font, which isn't supported", name);
        }
        // Calligraphic fonts have lines of up to 3.5 em. Letters of a faulty font would fill hundreds of megabytes.
        if (face->height >= 5 * face->units_per_EM) {
            FT_Done_Face(face);
            throw Error("the letters of {0} are much too large for its units per em", name);
        }
        FT_Set_Pixel_Sizes(face, 0, letterSize);
        units = 1.0f / float(face->units_per_EM);
        makeNextPage();
    }

    ~Face() { FT_Done_Face(face); }

    // Allocating a page takes as long as a whole frame, so a background thread prepares the next one.
    static Keep<Texture> newPage() {
        // No mipmaps, because they would lose thin stems.
        auto page = make<Texture>(pageSize, pageSize, PixelFormat::R8, false, true);
        page->name = "letters";
        page->setWrap(WrapMode::Clamp);
        return page;
    }

    void makeNextPage() {
        if (!nextPage) nextPage = inPool(newPage);
    }

    // Finds free space of this size, row by row, and starts a new page when the last one is full.
    void makeRoom(int width, int height) {
        if (x + width > pageSize) x = 0, y += row, row = 0;
        if (pages.empty() || y + height > pageSize) {
            pages.push_back(nextPage.isDone() ? nextPage.result() : newPage());
            nextPage = {};
            x = y = row = 0;
        }
        if (y > pageSize * 3 / 4) makeNextPage();
        row = std::max(row, height);
    }

    Glyph draw(char32_t letter) {
        Glyph glyph;
        FT_UInt index = FT_Get_Char_Index(face, letter);
        if (!index || FT_Load_Glyph(face, index, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP)) return glyph;
        FT_GlyphSlot slot = face->glyph;
        glyph.isKnown = true;
        glyph.advance = float(slot->linearHoriAdvance) / 65536 / letterSize;
        if (!slot->outline.n_points) return glyph;
        auto shape = LetterShape::of(slot->outline, spread);
        if (!shape) shape = renderWithFreeType(slot);
        if (!shape || shape->width >= pageSize || shape->height >= pageSize) return glyph;
        int width = shape->width, height = shape->height;
        makeRoom(width + 1, height + 1);
        glyph.page = int(pages.size()) - 1;
        Bytes& pixels = pages.back()->writeData();
        for (int i = 0; i < height; ++i) // textures start with the lowest row
            std::copy_n(shape->pixels.begin() + i * width, width, pixels.begin() + (y + height - 1 - i) * pageSize + x);
        constexpr float size = letterSize, side = pageSize;
        glyph.place = {float(shape->left) / size, float(shape->top - height) / size, float(width) / size,
                       float(height) / size};
        glyph.uv = {float(x) / side, float(y) / side, float(width) / side, float(height) / side};
        x += width + 1;
        return glyph;
    }

    Bytes file;
    FT_Face face = nullptr;
    float units = 0; // font size per font unit
    std::unordered_map<char32_t, Glyph> glyphs;
    std::vector<Keep<Texture>> pages;
    Task<Keep<Texture>> nextPage;
    int x = 0, y = 0, row = 0;
};

Font::Font() = default;
Font::~Font() = default;

Keep<Font> Font::read(Bytes file, std::string name) {
    auto font = make<Font>();
    font->face = std::make_unique<Face>(std::move(file), name);
    font->name = std::move(name);
    return font;
}

// --- standard fonts: those beside the program, otherwise the system's

static std::filesystem::path findFont(std::initializer_list<std::string_view> names) {
    std::error_code none;
    const char* set = std::getenv("XDG_DATA_DIRS");
    auto folders = split(set && *set ? std::string(set) + ":/usr/share" : "/usr/local/share:/usr/share", ':');
    folders.insert(folders.begin(), std::filesystem::read_symlink("/proc/self/exe", none).parent_path());
    for (auto& folder : folders) {
        std::filesystem::path fonts = std::filesystem::path(folder) / "fonts";
        if (!std::filesystem::is_directory(fonts, none)) continue;
        auto files = files::list(fonts);
        for (auto name : names)
            for (auto& file : files)
                if (file.filename() == name) return file;
    }
    return {};
}

static Keep<Font>& chosenFont() {
    static Keep<Font> font;
    return font;
}

Keep<Font> Font::standard() {
    if (chosenFont()) return chosenFont();
    static Keep<Font> own = [] {
        Keep<Font> first;
        for (auto names : {std::initializer_list<std::string_view>{"wqy-microhei.ttc", "NotoSansCJK-Regular.ttc",
                                                                   "DroidSansFallbackFull.ttf"},
                           {"DejaVuSans.ttf"}}) {
            std::filesystem::path file = findFont(names);
            if (file.empty()) continue;
            auto font = Font::read(files::readBytes(file), file.stem().string());
            if (first) first->fallbackFontAssetTable.push_back(font);
            else first = font;
        }
        if (!first) {
            theLog().write(LogLevel::Error, "no font package is installed: labels stay empty");
            first = make<Font>();
        }
        return first;
    }();
    return own;
}

static void redrawLabels() {
    if (!World::exists()) return;
    World::current().each<Label>([](Label& label) { label.ForceMeshUpdate(), label.relayout(); });
}

void Font::setStandard(Keep<Font> font) {
    chosenFont() = std::move(font);
    redrawLabels();
}

static AssetReader readsFonts(classOf<Font>, {".ttf", ".otf", ".ttc"}, [](const AssetFile& file) -> Keep<Asset> {
    return Font::read(file.bytes, file.address);
});

// --- letters

bool Font::has(char32_t letter) const { return face && FT_Get_Char_Index(face->face, letter); }

const Font::Glyph& Font::glyph(char32_t letter, Font*& from) {
    static const Glyph none;
    auto own = [&](Font& font) -> const Glyph* {
        if (!font.face) return nullptr;
        auto [found, fresh] = font.face->glyphs.try_emplace(letter);
        if (fresh) found->second = font.face->draw(letter);
        if (!found->second.isKnown) return nullptr;
        from = &font;
        return &found->second;
    };
    // Some fonts have letters without strokes, for example a "℃" that looks like a space. Fallbacks may draw them.
    auto isDrawn = [](const Glyph& glyph) { return glyph.place.width > 0; };
    const Glyph* blank = own(*this);
    if (blank && isDrawn(*blank)) return *blank;
    for (auto& font : fallbackFontAssetTable)
        if (auto* glyph = font && font != this ? own(*font) : nullptr; glyph && (!blank || isDrawn(*glyph)))
            return *glyph;
    if (blank) return from = this, *blank;
    Keep<Font> last = standard();
    if (last != this) return last->glyph(letter, from);
    // Plain signs that replace coloured check marks and crosses.
    static constexpr char32_t plain[][2] = {{U'\u2705', U'\u2714'}, {U'\u274C', U'\u2718'}};
    for (auto& [picture, sign] : plain)
        if (letter == picture) return glyph(sign, from);
    return letter == U'\u25A1' ? none : glyph(U'\u25A1', from); // an empty box when no font has the letter
}

float Font::kerning(char32_t left, char32_t right) {
    if (!face || !FT_HAS_KERNING(face->face)) return 0;
    FT_Vector by{};
    FT_Get_Kerning(face->face, FT_Get_Char_Index(face->face, left), FT_Get_Char_Index(face->face, right),
                   FT_KERNING_UNSCALED, &by);
    return float(by.x) * face->units;
}

float Font::ascent() const { return face ? float(face->face->ascender) * face->units : 0.8f; }
float Font::lineHeight() const { return face ? float(face->face->height) * face->units : 1.2f; }

Texture* Font::page(int number) const {
    return face && number >= 0 && size_t(number) < face->pages.size() ? face->pages[size_t(number)].get() : nullptr;
}

void Font::clear() {
    if (!face) return;
    face->glyphs.clear();
    if (face->pages.size() > 1) face->pages.resize(1);
    for (auto& page : face->pages) std::fill(page->writeData().begin(), page->writeData().end(), 0);
    face->x = face->y = face->row = 0;
    redrawLabels();
}

}

DESCRIBE(engine::Font, engine::Asset) {
    FIELDS(fallbackFontAssetTable);
    method<&Self::has>("HasCharacter");
    method<&Self::clear>("ClearFontAssetData");
    method<&Self::standard>("Standard");
    method<&Self::setStandard>("SetStandard");
}
