#pragma once

#include "engine/content/content.h"
#include "game/base/mono_singleton.h"

struct MultiLangItem {
    std::string id, type, value;
};

// The texts of one language.
struct MultiLangData {
    enum class MultiLang { English, French, Spanish, German, Japanese, ChineseSimplified, ChineseTraditional };
    std::vector<MultiLangItem> multiLangItems;
    std::map<std::string, MultiLangItem> multiLangItemDict;
    void Init(); // throws if an id is missing or not unique
    static MultiLangData read(const std::string& text, const std::string& name); // parses the file of a string table
    const std::string* find(const std::string& text) const;                      // null if there is no translation
    // Translates a text as a whole, otherwise line by line, otherwise the parts between its tags.
    std::string translated(const std::string& text) const;
    static std::vector<std::string> partsOf(const std::string& line); // the tags and the texts between them
};

// Shows all labels in the player's language, with the string tables "multilang/NAME", one for each language. Labels
// contain English text. The id of a translation is its English text without white space. The language is that of the
// system until the player chooses another one. The tables are loaded when the first label needs them, and are
// independent of those that scripts load.
class MultiLangManager : public Varnholt::Framework::MonoSingleton<MultiLangManager>,
                         public Varnholt::Framework::IInitializable {
public:
    std::vector<std::string> multiLangJsonFileNames{"simplechinese"};
    std::vector<MultiLangData> multiLangDatas; // in the order of `multiLangJsonFileNames`

    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override;
    void LoadMultiLang(); // loads the tables and adds them to `multiLangDatas`
    std::string GetMultiLangValue(const std::string& id, int multiLang) const; // returns the id if there is no text

    // --- the player's language
    static std::string idOf(std::string text); // removes the white space
    std::vector<std::string> languages();      // "english", which needs no table, and the names of all tables
    std::string language() { return loadTables(), knownLanguages[currentLanguage].name; }
    void setLanguage(const std::string& name);       // also saved for the next start
    std::string nameOf(const std::string& language); // the name of a language in that language
    // Only needed for parts of a longer text, because labels translate their whole text.
    std::string translate(const std::string& text);

private:
    struct Language {
        std::string name;
        MultiLangData texts;
    };
    void loadTables();
    void selectLanguage(size_t language);
    size_t indexOf(const std::string& language);

    std::vector<Language> knownLanguages;
    std::vector<std::shared_ptr<engine::Catalog>> tablesOrigin; // the catalogs in use when the tables were loaded
    size_t currentLanguage = 0;                                 // index in `knownLanguages`; 0 is English
};
