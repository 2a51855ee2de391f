#pragma once

#include "engine/ui/font.h"
#include "game/base/mono_singleton.h"

// The two fonts of all panels, and the fallback fonts for letters that they lack.
class LanguageFontSetting : public Varnholt::Framework::MonoSingleton<LanguageFontSetting>,
                            public Varnholt::Framework::IInitializable {
public:
    engine::Keep<engine::Font> regular, bold;
    std::string regularFont; // address of the fallback font for `regular`
    std::string blodFont;    // address of the fallback font for `bold`

    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override { initState = Varnholt::Framework::InitState::Inited; }
    void InitFontAsset(const std::string& regularFont, const std::string& boldFont);
    void SetFont() { InitFontAsset(regularFont, blodFont); }
    void SetFont(engine::Font* font, const std::string& fontpath);
    void SetRichText(); // sets the bold font on all labels except `PlainLabel`s
    void RefrashRichText();
    engine::Font* GetFont(bool isbold) const { return isbold ? bold : regular; }
};
