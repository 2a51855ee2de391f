#pragma once

#include "game/base/mono_singleton.h"

struct MultiLangItem {
    std::string id, type, value;
};

// One language's texts.
struct MultiLangData {
    enum class MultiLang { English, French, Spanish, German, Japanese, ChineseSimplified, ChineseTraditional };
    std::vector<MultiLangItem> multiLangItems;
    std::map<std::string, MultiLangItem> multiLangItemDict;
    void Init(); // throws where an id is missing or comes twice
    static MultiLangData read(const std::string& text, const std::string& name); // a table's file
    const std::string* find(const std::string& text) const;                      // none where it lacks that text
    std::string
    translated(const std::string& text) const; // as a whole, else line by line, else what stands between tags
    static std::vector<std::string> partsOf(const std::string& line); // its tags, and what stands between them
};

// The string tables "multilang/NAME": a language each. Texts are written in English where they stand, and that is their
// id, but for white space, which ids lose. All labels show the player's language: the system's, until he chooses
// another one. Its tables are read when the first label wants them, not at the start, and are apart from those that
// scripts load.
class MultiLangManager : public Varnholt::Framework::MonoSingleton<MultiLangManager>,
                         public Varnholt::Framework::IInitializable {
public:
    std::vector<std::string> multiLangJsonFileNames{"simplechinese"};
    std::vector<MultiLangData> multiLangDatas; // in the order of the names

    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override;
    void LoadMultiLang();                                                      // adds to those that are there
    std::string GetMultiLangValue(const std::string& id, int multiLang) const; // the id where there is no text

    // --- the player's language
    static std::string idOf(std::string text); // without white space
    std::vector<std::string> languages();      // "english", which wants no table, and the tables' names
    std::string language() { return begin(), known[spoken].name; }
    void setLanguage(const std::string& name);       // also for the next start
    std::string nameOf(const std::string& language); // as those call it who speak it
    std::string translate(const std::string& text);  // labels do it by themselves: for parts of a longer text

private:
    struct Language {
        std::string name;
        MultiLangData texts;
    };
    void begin();
    void speak(size_t language);
    size_t placeOf(const std::string& language);

    std::vector<Language> known;
    size_t spoken = 0; // English
};
