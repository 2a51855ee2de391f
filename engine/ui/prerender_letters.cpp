#include "engine/ui/prerender_letters.h"

#include "engine/content/preload.h"
#include "engine/core/text.h"
#include "engine/core/thread.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <deque>
#include <set>

namespace engine {

static PerWorld<std::deque<std::pair<Ref<Font>, char32_t>>> pending;

void prerenderLetters(Font& font, std::string_view text) {
    std::vector<char32_t> letters = codePoints(text);
    std::sort(letters.begin(), letters.end());
    letters.erase(std::unique(letters.begin(), letters.end()), letters.end());
    for (char32_t letter : letters) pending->emplace_back(font, letter);
}

// Letters in text files. Most labels show such texts, so their letters are rendered as soon as a file is loaded.
static PerWorld<std::set<char32_t>> foundInFiles;
static TextPreloadListener findsLetters([](std::string_view text) {
    auto all = codePoints(text);
    std::set<char32_t> letters(all.begin(), all.end());
    mainThread().post([letters = std::move(letters)] {
        if (!World::exists()) return;
        for (char32_t letter : letters)
            if (letter > U' ' && foundInFiles->insert(letter).second) pending->emplace_back(Font::standard(), letter);
    });
});

void prerenderNextLetters() {
    constexpr int lettersPerFrame = 4; // less than a millisecond
    for (int i = 0; i < lettersPerFrame && !pending->empty(); ++i) {
        auto [font, letter] = pending->front();
        pending->pop_front();
        Font* from = nullptr;
        if (font) font->glyph(letter, from);
    }
}

}
