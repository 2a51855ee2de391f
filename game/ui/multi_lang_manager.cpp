#include "game/ui/multi_lang_manager.h"

#include "engine/content/content.h"
#include "engine/reflect/json.h"
#include "engine/ui/letters_ahead.h"
#include "game/base/logger.h"

using namespace engine;

void MultiLangData::Init() {
    for (auto& item : multiLangItems) {
        if (item.id.empty()) throw Error("a text has no id");
        if (!multiLangItemDict.emplace(item.id, item).second) throw Error("the text id {0} comes twice", item.id);
    }
}

// White space counts only where it is escaped: a table may be laid out for those who edit it.
static MultiLangData readTable(const std::string& name) {
    Keep<TextAsset> file = content().resource<TextAsset>("multilang/" + name);
    if (!file) throw Error("there is no string table {0}", name);
    std::string text = file->text;
    std::erase_if(text, [](char c) { return c == '\n' || c == '\r' || c == '\t' || c == ' '; });
    Varnholt::Logger::Log("json: " + text);

    Json rows = parseJson(text, name);
    if (!rows.is_array()) throw Error("the string table {0} is no list", name);
    MultiLangData table;
    for (const Json& row : rows) {
        auto part = [&](const char* key) { return row.contains(key) && row[key].is_string() ? row[key].get<std::string>() : std::string(); };
        table.multiLangItems.push_back({part("id"), part("type"), part("value")});
    }
    table.Init();
    return table;
}

// The tables wait until somebody wants them; their letters are drawn while the player sees the waiting screen.
void MultiLangManager::Startup() {
    guarded("the letters of the string tables", [this] {
        for (auto& name : multiLangJsonFileNames)
            if (auto file = content().resource<TextAsset>("multilang/" + name)) drawLettersAhead(*Font::standard(), file->text);
    });
    initState = Varnholt::Framework::InitState::Inited;
}
void MultiLangManager::LoadMultiLang() {
    for (auto& name : multiLangJsonFileNames) multiLangDatas.push_back(readTable(name));
}
std::string MultiLangManager::GetMultiLangValue(const std::string& id, int multiLang) const {
    if (multiLang < 0 || size_t(multiLang) >= multiLangDatas.size()) return id;
    auto& texts = multiLangDatas[size_t(multiLang)].multiLangItemDict;
    auto found = texts.find(id);
    return found == texts.end() ? id : found->second.value;
}

DESCRIBE_ENUM(MultiLangData::MultiLang, English, French, Spanish, German, Japanese, ChineseSimplified, ChineseTraditional);
DESCRIBE(MultiLangManager, Varnholt::Framework::ServiceBase) {
    property<&Self::Instance>("Instance");
    field<&Self::multiLangJsonFileNames>("multiLangJsonFileNames");
    method<&Self::LoadMultiLang>("LoadMultiLang");
    method<&Self::GetMultiLangValue>("GetMultiLangValue");
}
