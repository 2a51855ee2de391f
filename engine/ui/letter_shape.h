#pragma once

#include "engine/core/files.h"

#include <optional>

struct FT_Outline_;

namespace engine {

// The distance field of a letter. Pixels are 128 on its edge, rising to 255 at `spread` pixels inside and falling to 0
// at `spread` pixels outside.
struct LetterShape {
    int left = 0, top = 0; // upper left corner, relative to the pen position on the baseline
    int width = 0, height = 0;
    Bytes pixels; // rows from top to bottom
    // Returns nullopt when strokes overlap, because their edges would show inside the letter.
    static std::optional<LetterShape> of(const FT_Outline_& outline, int spread);
};

}
