/*
 * Links fallback fonts to the two shared fonts and applies changes to the rich labels of the
 * world. InitFontAsset hands each font and its address to SetFont, which links the fallback as
 * soon as it is loaded. SetRichText and RefrashRichText are separate steps that a caller starts.
 */
#include "game/ui/language_font_setting.h"

#include "engine/content/content.h"
#include "engine/ui/label.h"

using namespace engine;

void LanguageFontSetting::InitFontAsset(const std::string& regularPath, const std::string& boldPath) {
    SetFont(regular, regularPath);
    SetFont(bold, boldPath);
}

// Replaces the table, so repeated calls don't pile up entries. If `other` itself falls back to X,
// the table becomes `other`, X.
static void setFallback(Font& font, Font& other) {
    font.fallbackFontAssetTable = {Keep<Font>(&other)};
    for (auto& next : other.fallbackFontAssetTable) font.fallbackFontAssetTable.push_back(next);
    font.clear();
}

void LanguageFontSetting::SetFont(Font* font, const std::string& fontpath) {
    if (!font || fontpath.empty()) return;
    // The callback holds its own Keep of the font, because loading can end after SetFont has
    // returned. A result that isn't a font, or is the same font, changes nothing.
    auto take = [font = Keep<Font>(font)](Loading* loading) {
        if (auto* other = dynamic_cast<Font*>(loading->result()); other && other != font) setFallback(*font, *other);
    };
    Keep<Loading> loading = content().begin<Font>(fontpath);
    if (loading->isDone()) take(loading);
    else loading->onDone.add(take);
}

static void eachRichLabel(World& world, const std::function<void(Label&)>& call) {
    for (Label* label : world.all<Label>())
        if (!dynamic_cast<PlainLabel*>(label)) call(*label);
}

void LanguageFontSetting::SetRichText() {
    eachRichLabel(world(), [this](Label& label) { label.setFont(bold); });
}
void LanguageFontSetting::RefrashRichText() {
    eachRichLabel(world(), [](Label& label) { label.ForceMeshUpdate(); });
}

DESCRIBE(LanguageFontSetting, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    FIELDS(regular, bold, regularFont, blodFont);
    METHODS(InitFontAsset);
    method<Args<>::of(&Self::SetFont)>("SetFont");
    method<Args<Font*, const std::string&>::of(&Self::SetFont)>("SetFont");
    METHODS(SetRichText, RefrashRichText, GetFont);
}
