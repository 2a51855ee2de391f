/*
 * Translates label texts with string tables and keeps track of the player's language. Startup
 * gives Label a callback to translate, whose first use makes loadTables read the tables and choose
 * a language. Texts are looked up by their form without white space, so line breaks and
 * indentation in a label don't affect the match. LoadMultiLang and GetMultiLangValue work on a
 * second set of tables, which setLanguage doesn't touch.
 */
#include "game/ui/multi_lang_manager.h"

#include "engine/platform/platform.h"
#include "engine/reflect/json.h"
#include "engine/ui/label.h"
#include "engine/ui/prerender_letters.h"
#include "game/base/logger.h"

using namespace engine;

void MultiLangData::Init() {
    for (auto& item : multiLangItems) {
        if (item.id.empty()) throw Error("a text has no id");
        if (!multiLangItemDict.emplace(item.id, item).second) throw Error("the text id {0} comes twice", item.id);
    }
}

// Also applied to the whole file of a string table. Translations therefore contain their spaces as \u0020.
std::string MultiLangManager::idOf(std::string text) {
    // "Start Game" becomes "StartGame". Only these ASCII characters are removed, so the bytes of
    // other UTF-8 letters stay intact.
    std::erase_if(text, [](char c) { return c == '\n' || c == '\r' || c == '\t' || c == ' '; });
    return text;
}

static std::string textOf(const std::string& name) {
    Keep<TextAsset> file = content().resource<TextAsset>("multilang/" + name);
    if (!file) throw Error("there is no string table {0}", name);
    return file->text;
}

MultiLangData MultiLangData::read(const std::string& text, const std::string& name) {
    // White space is removed before parsing, so an escaped space is decoded only afterwards and
    // survives.
    Json rows = parseJson(MultiLangManager::idOf(text), name);
    if (!rows.is_array()) throw Error("the string table {0} is not a list", name);
    MultiLangData table;
    for (const Json& row : rows) {
        auto part = [&](const char* key) {
            // A missing part becomes an empty string. Init then rejects an empty id, while find
            // treats an empty value as untranslated.
            return row.contains(key) && row[key].is_string() ? row[key].get<std::string>() : std::string();
        };
        table.multiLangItems.push_back({part("id"), part("type"), part("value")});
    }
    table.Init();
    return table;
}

// The pointer leads into this table and is valid only as long as the table is.
const std::string* MultiLangData::find(const std::string& text) const {
    auto found = multiLangItemDict.find(MultiLangManager::idOf(text));
    return found == multiLangItemDict.end() || found->second.value.empty() ? nullptr : &found->second.value;
}

std::vector<std::string> MultiLangData::partsOf(const std::string& line) {
    std::vector<std::string> parts;
    for (size_t at = 0, end; at < line.size(); at = end) {
        // `end` is first the last index of the part, then one past it. "<b>Hi</b> you" gives
        // "<b>", "Hi", "</b>" and " you". A tag that isn't closed reaches to the end of the line.
        end = line[at] == '<' ? line.find('>', at) : line.find('<', at) - 1;
        end = std::min(end, line.size() - 1) + 1;
        parts.push_back(line.substr(at, end - at));
    }
    return parts;
}

std::string MultiLangData::translated(const std::string& text) const {
    if (auto* words = find(text)) return *words;
    std::string shown;
    if (text.find('\n') != text.npos) {
        // A line contains no further line break, so the inner call goes on to the whole line and
        // then its tags.
        for (auto& line : split(text, '\n')) shown += translated(line) + '\n';
        // The loop adds a line break after the last line too.
        shown.pop_back();
        return shown;
    }
    if (text.find('<') == text.npos) return text;
    for (auto& part : partsOf(text)) {
        auto* words = find(part);
        // The spaces around a part are kept: if "Start" is translated as "Los", " Start " becomes
        // " Los ". A part of spaces alone has an empty id, which Init doesn't admit, so it is
        // copied unchanged and these positions aren't used.
        size_t first = part.find_first_not_of(' '), last = part.find_last_not_of(' ') + 1;
        shown += words ? part.substr(0, first) + *words + part.substr(last) : part;
    }
    return shown;
}

// Doesn't load any tables yet. The first label to need them is "Loading" on the start panel.
void MultiLangManager::Startup() {
    // The Ref is tested at each call, so labels show their own text once the manager is gone.
    Label::translate(
        [self = Ref<MultiLangManager>(this)](const std::string& text) { return self ? self->translate(text) : text; });
    initState = Varnholt::Framework::InitState::Inited;
}

void MultiLangManager::LoadMultiLang() {
    for (auto& name : multiLangJsonFileNames) {
        std::string text = textOf(name);
        Varnholt::Logger::Log("json: " + idOf(text));
        multiLangDatas.push_back(MultiLangData::read(text, name));
    }
}

// `multiLang` is a position in `multiLangDatas`, not a value of the MultiLang enum. The id is
// looked up as given, with its white space.
std::string MultiLangManager::GetMultiLangValue(const std::string& id, int multiLang) const {
    if (multiLang < 0 || size_t(multiLang) >= multiLangDatas.size()) return id;
    auto& texts = multiLangDatas[size_t(multiLang)].multiLangItemDict;
    auto found = texts.find(id);
    return found == texts.end() ? id : found->second.value;
}

// --- the player's language

constexpr const char* setting = "settings.language";

void MultiLangManager::loadTables() {
    if (!knownLanguages.empty() && tablesOrigin == content().catalogs()) return; // an update can replace the tables
    // Must be set before indexOf is called below. That calls loadTables again, and the inner call
    // returns at once only because the origin and the list are already filled.
    tablesOrigin = content().catalogs();
    // English has to come first, because index 0 means that texts stay as they are.
    knownLanguages = {{"english", {}}};
    for (auto& address : content().list("resources/multilang"))
        guarded("a string table", [&] {
            std::string name = std::filesystem::path(address).stem().string();
            // The table is read before the entry is added, so a table that throws leaves no entry
            // behind.
            knownLanguages.push_back({name, MultiLangData::read(textOf(name), name)});
        });
    // Here and in `find`, an index equal to the size of the list means that nothing was found.
    size_t last = indexOf(world().settings->text(setting));
    auto find = [&](std::string_view systemLanguage) {
        // Each table translates "English" as the name of its own language. The type of this entry is the system's name
        // for the language.
        auto matches = [&](const Language& language) {
            auto own = language.texts.multiLangItemDict.find("English");
            // Compares only the beginning, so "Chinese" also matches a type such as
            // "ChineseTraditional". The second search below relies on this.
            return own != language.texts.multiLangItemDict.end() && own->second.type.starts_with(systemLanguage);
        };
        return size_t(std::ranges::find_if(knownLanguages, matches) - knownLanguages.begin());
    };
    // No language was chosen yet, or its table no longer exists.
    const std::string& system = world().part<Platform>().language;
    if (last == knownLanguages.size()) last = find(system);
    // Most readers of traditional Chinese can also read simplified Chinese, and the other way round.
    if (last == knownLanguages.size() && system.starts_with("Chinese")) last = find("Chinese");
    selectLanguage(last == knownLanguages.size() ? 0 : last);
}

size_t MultiLangManager::indexOf(const std::string& language) {
    loadTables();
    return size_t(std::ranges::find(knownLanguages, language, &Language::name) - knownLanguages.begin());
}

// `language` must be a valid index. Callers replace or reject the value for "not found" first.
void MultiLangManager::selectLanguage(size_t language) {
    currentLanguage = language;
    std::string letters; // rendered before they are needed
    for (auto& item : knownLanguages[currentLanguage].texts.multiLangItems) letters += item.value;
    prerenderLetters(*Font::standard(), letters);
}

std::vector<std::string> MultiLangManager::languages() {
    loadTables();
    std::vector<std::string> names;
    for (auto& language : knownLanguages) names.push_back(language.name);
    return names;
}

std::string MultiLangManager::nameOf(const std::string& language) {
    size_t index = indexOf(language);
    auto* own = index < knownLanguages.size() ? knownLanguages[index].texts.find("English") : nullptr;
    // English has no table to look in, so its name is given here. An unknown language, or one
    // whose table lacks the entry, is returned as it came.
    return own ? *own : index == 0 ? "English" : language;
}

void MultiLangManager::setLanguage(const std::string& name) {
    size_t index = indexOf(name);
    if (index == knownLanguages.size()) throw Error("there is no language {0}", name);
    // Saved by name, because an index could mean another language once the tables have changed.
    world().settings->set(setting, name);
    selectLanguage(index);
    Startup(); // updates all labels
}

std::string MultiLangManager::translate(const std::string& text) {
    loadTables();
    return currentLanguage == 0 ? text : knownLanguages[currentLanguage].texts.translated(text);
}

DESCRIBE_ENUM(MultiLangData::MultiLang, English, French, Spanish, German, Japanese, ChineseSimplified,
              ChineseTraditional);
DESCRIBE(MultiLangManager, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    FIELDS(multiLangJsonFileNames);
    METHODS(LoadMultiLang, GetMultiLangValue);
    property<&Self::language, &Self::setLanguage>("language");
    PROPERTIES(languages);
    METHODS(nameOf, translate);
}
