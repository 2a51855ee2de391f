#pragma once

#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <memory>

namespace engine {

class Texture;

// Letters as distances to their edge, so that text stays sharp however near it is. They are drawn when first needed.
class Font : public Asset {
public:
    Font();
    ~Font() override;
    static Keep<Font> read(Bytes file, std::string name); // TrueType or OpenType; throws when it is neither
    // Latin and Chinese, from the system's font packages.
    static Keep<Font> standard();
    static void setStandard(Keep<Font> font); // what labels without a font use; none: the system's again

    // For letters that this one lacks, in this order; then the standard one's.
    std::vector<Keep<Font>> fallbackFontAssetTable;

    struct Glyph { // in parts of the font's size, from the pen's place on the base line
        int page = 0;
        Rect place, uv; // place: the quad with its soft edge; empty for a space
        float advance = 0;
        bool isKnown = false;
    };
    const Glyph& glyph(char32_t letter, Font*& from); // `from`: this one or the fallback that has it
    float kerning(char32_t left, char32_t right);
    bool has(char32_t letter) const;
    float ascent() const, lineHeight() const; // in parts of its size

    Texture* page(int number) const;
    void clear(); // forgets all letters and shows all labels anew; its textures keep their size

    // Pixels: of a letter's square, of the soft edge around it, of a texture's side.
    static constexpr int letterSize = 48, spread = 6, pageSize = 2048;

private:
    struct Face;
    std::unique_ptr<Face> face;
};

}
