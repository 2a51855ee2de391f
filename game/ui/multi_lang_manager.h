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
};

// The string tables "multilang/NAME". They are loaded when somebody asks for it, not at the start.
class MultiLangManager : public Varnholt::Framework::MonoSingleton<MultiLangManager>, public Varnholt::Framework::IInitializable {
public:
    std::vector<std::string> multiLangJsonFileNames{"simplechinese"};
    std::vector<MultiLangData> multiLangDatas; // in the order of the names

    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override;
    void LoadMultiLang(); // adds to those that are there
    std::string GetMultiLangValue(const std::string& id, int multiLang) const; // the id where there is no text
};
