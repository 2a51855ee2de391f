#include "game/ui/multi_lang_manager.h"

#include "engine/content/content.h"
#include "engine/platform/platform.h"
#include "engine/reflect/json.h"
#include "engine/ui/label.h"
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
std::string MultiLangManager::idOf(std::string text) {
    std::erase_if(text, [](char c) { return c == '\n' || c == '\r' || c == '\t' || c == ' '; });
    return text;
}
static std::string textOf(const std::string& name) {
    Keep<TextAsset> file = content().resource<TextAsset>("multilang/" + name);
    if (!file) throw Error("there is no string table {0}", name);
    return MultiLangManager::idOf(file->text);
}
static MultiLangData readTable(const std::string& text, const std::string& name) {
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

// The tables wait until the first label wants them: the first panel says "One moment".
void MultiLangManager::Startup() {
    Label::translate([self = Ref<MultiLangManager>(this)](const std::string& text) { return self ? self->translate(text) : text; });
    initState = Varnholt::Framework::InitState::Inited;
}
void MultiLangManager::LoadMultiLang() {
    for (auto& name : multiLangJsonFileNames) {
        std::string text = textOf(name);
        Varnholt::Logger::Log("json: " + text);
        multiLangDatas.push_back(readTable(text, name));
    }
}
std::string MultiLangManager::GetMultiLangValue(const std::string& id, int multiLang) const {
    if (multiLang < 0 || size_t(multiLang) >= multiLangDatas.size()) return id;
    auto& texts = multiLangDatas[size_t(multiLang)].multiLangItemDict;
    auto found = texts.find(id);
    return found == texts.end() ? id : found->second.value;
}

// --- the player's language

constexpr const char* setting = "settings.language";

// Before any script can load a table: theirs come after these.
void MultiLangManager::begin() {
    if (!known.empty()) return;
    known = {"english"};
    multiLangJsonFileNames.clear();
    for (auto& address : content().list("resources/multilang"))
        guarded("a string table", [&] {
            std::string name = std::filesystem::path(address).stem().string();
            multiLangDatas.push_back(readTable(textOf(name), name));
            multiLangJsonFileNames.push_back(name);
        });
    known.insert(known.end(), multiLangJsonFileNames.begin(), multiLangJsonFileNames.end());
    std::string last = world().settings->text(setting);
    auto isWanted = [&](size_t table) {
        if (!last.empty()) return known[table + 1] == last;
        auto& texts = multiLangDatas[table].multiLangItemDict;
        auto own = texts.find("English"); // its name for itself; the type is the system's name for it
        return own != texts.end() && own->second.type == world().part<Platform>().language;
    };
    for (size_t i = 0; i + 1 < known.size(); ++i)
        if (isWanted(i)) return speak(int(i));
}
void MultiLangManager::speak(int multiLang) {
    spoken = multiLang;
    std::string letters; // are drawn before they are wanted
    if (spoken >= 0)
        for (auto& item : multiLangDatas[size_t(spoken)].multiLangItems) letters += item.value;
    drawLettersAhead(*Font::standard(), letters);
}
void MultiLangManager::setLanguage(const std::string& name) {
    begin();
    auto place = std::ranges::find(known, name);
    if (place == known.end()) throw Error("there is no language {0}", name);
    world().settings->set(setting, name);
    speak(int(place - known.begin()) - 1);
    Startup(); // all labels are laid out anew
}
std::string MultiLangManager::translate(const std::string& text) {
    begin();
    std::string id = idOf(text), value = GetMultiLangValue(id, spoken);
    if (value != id) return value;
    size_t end = text.find('\n'); // else line by line
    return end == text.npos || spoken < 0 ? text : translate(text.substr(0, end)) + '\n' + translate(text.substr(end + 1));
}

DESCRIBE_ENUM(MultiLangData::MultiLang, English, French, Spanish, German, Japanese, ChineseSimplified, ChineseTraditional);
DESCRIBE(MultiLangManager, Varnholt::Framework::ServiceBase) {
    property<&Self::Instance>("Instance");
    field<&Self::multiLangJsonFileNames>("multiLangJsonFileNames");
    method<&Self::LoadMultiLang>("LoadMultiLang");
    method<&Self::GetMultiLangValue>("GetMultiLangValue");
    property<&Self::language, &Self::setLanguage>("language");
    property<&Self::languages>("languages");
    method<&Self::translate>("translate");
}
