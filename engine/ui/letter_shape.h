#pragma once

#include "engine/core/files.h"

#include <optional>

struct FT_Outline_;

namespace engine {

// How far each pixel of a letter lies from its edge: 128 on it, 255 and 0 from `spread` pixels inside and outside on.
struct LetterShape {
    int left = 0, top = 0; // of its upper left corner, from the pen's place on the base line
    int width = 0, height = 0;
    Bytes pixels; // the upper row first
    // None where strokes lie over each other: their edges would show within the letter.
    static std::optional<LetterShape> of(const FT_Outline_& outline, int spread);
};

}
