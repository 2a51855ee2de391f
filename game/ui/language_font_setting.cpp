#include "game/ui/language_font_setting.h"

#include "engine/content/content.h"
#include "engine/ui/label.h"

using namespace engine;

void LanguageFontSetting::InitFontAsset(const std::string& regularPath, const std::string& boldPath) {
    SetFont(regular, regularPath);
    SetFont(bold, boldPath);
}

static void standIn(Font& font, Font& other) {
    font.fallbackFontAssetTable = {Keep<Font>(&other)};
    for (auto& next : other.fallbackFontAssetTable) font.fallbackFontAssetTable.push_back(next);
    font.clear();
}
void LanguageFontSetting::SetFont(Font* font, const std::string& fontpath) {
    if (!font || fontpath.empty()) return;
    auto take = [font = Keep<Font>(font)](Loading* loading) {
        if (auto* other = dynamic_cast<Font*>(loading->result()); other && other != font) standIn(*font, *other);
    };
    Keep<Loading> loading = content().begin<Font>(fontpath);
    if (loading->isDone()) take(loading);
    else loading->onDone.add(take);
}

void LanguageFontSetting::SetRichText() {
    for (Label* label : world().all<Label>()) label->setFont(bold);
}
void LanguageFontSetting::RefrashRichText() {
    for (Label* label : world().all<Label>()) label->ForceMeshUpdate();
}

DESCRIBE(LanguageFontSetting, Varnholt::Framework::ServiceBase) {
    property<&Self::Instance>("Instance");
    field<&Self::regular>("regular");
    field<&Self::bold>("bold");
    field<&Self::regularFont>("regularFont");
    field<&Self::blodFont>("blodFont");
}
