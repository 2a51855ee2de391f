#include "engine/ui/letters_ahead.h"

#include "engine/core/text.h"

#include <algorithm>
#include <deque>

namespace engine {

static PerWorld<std::deque<std::pair<Ref<Font>, char32_t>>> awaited;

void drawLettersAhead(Font& font, std::string_view text) {
    std::vector<char32_t> letters = codePoints(text);
    std::sort(letters.begin(), letters.end());
    letters.erase(std::unique(letters.begin(), letters.end()), letters.end());
    for (char32_t letter : letters) awaited->emplace_back(font, letter);
}
void drawAwaitedLetters() {
    constexpr int each = 4; // less than a millisecond
    for (int i = 0; i < each && !awaited->empty(); ++i) {
        auto [font, letter] = awaited->front();
        awaited->pop_front();
        Font* from = nullptr;
        if (font) font->glyph(letter, from);
    }
}

}
