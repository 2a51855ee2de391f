#pragma once

#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <memory>

namespace engine {

class Texture;

// A font that renders its letters as distance fields, so that text stays sharp at any distance. Letters are rendered
// when first needed.
class Font : public Asset {
public:
    Font();
    ~Font() override;
    static Keep<Font> read(Bytes file, std::string name); // TrueType or OpenType; throws for other files
    // The font for labels that have none. By default, it has Latin and Chinese letters, from fonts beside the program
    // or from those of the system.
    static Keep<Font> standard();
    static void setStandard(Keep<Font> font); // null: the default again

    // Fonts for letters that this one lacks, in order of preference. The standard font comes last.
    std::vector<Keep<Font>> fallbackFontAssetTable;

    struct Glyph { // in units of the font size, relative to the pen position on the baseline
        int page = 0;
        Rect place, uv; // place: the quad including its soft edge; empty for a space
        float advance = 0;
        bool isKnown = false;
    };
    const Glyph& glyph(char32_t letter, Font*& from); // `from` receives the font that has it: this one or a fallback
    float kerning(char32_t left, char32_t right);
    bool has(char32_t letter) const;
    float ascent() const, lineHeight() const; // in units of the font size

    Texture* page(int number) const;
    void clear(); // discards all rendered letters and redraws all labels; textures keep their size

    // In pixels: the font size for rendering, the width of the soft edge, and the side length of a texture.
    static constexpr int letterSize = 48, spread = 6, pageSize = 2048;

private:
    struct Face;
    std::unique_ptr<Face> face;
};

}
