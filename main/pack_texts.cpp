#include "main/pack_texts.h"

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/reflect/json.h"
#include "game/ui/multi_lang_manager.h"
#include "main/pack_scripts.h"

#include <set>

using namespace engine;
namespace fs = std::filesystem;

namespace {
struct Texts {
    std::vector<std::string> all;
    std::set<std::string> ids;
    void add(const std::string& text) {
        if (ids.insert(MultiLangManager::idOf(text)).second) all.push_back(text);
    }
};
}

static bool hasWords(std::string_view text) { // and not only "A" or "100 %"
    int letters = 0;
    for (char c : text) {
        letters = std::isalpha(uint8_t(c)) ? letters + 1 : 0;
        if (letters == 2) return true;
    }
    return false;
}
static void collectLabels(const Json& json, Texts& texts) {
    if (json.is_object()) {
        auto text = json.find("text");
        if (text != json.end() && text->is_string() && !json.value("isVerbatim", false) && hasWords(text->get<std::string>())) texts.add(*text);
    }
    if (json.is_structured())
        for (auto& part : json) collectLabels(part, texts);
}

std::vector<std::string> missingTexts(const fs::path& source) {
    fs::path folder = source / "resources/multilang";
    if (!fs::exists(folder)) return {};
    Texts texts;
    std::map<std::string, std::set<std::string>> tables;
    for (auto& path : files::list(source)) {
        if (path.extension() == ".lua")
            for (auto& text : sentencesIn(files::readText(path))) texts.add(text);
        if (path.extension() != ".json") continue;
        Json json = parseJson(files::readText(path), path.filename().string());
        if (path.parent_path() != folder) collectLabels(json, texts);
        else
            for (auto& row : json) tables[path.filename().string()].insert(MultiLangManager::idOf(row.value("id", "")));
    }
    for (auto& path : files::list(folder)) // single words of scripts, too, once any table has them
        for (auto& row : parseJson(files::readText(path), path.filename().string())) texts.add(row.value("id", ""));

    std::vector<std::string> lines;
    for (auto& [name, ids] : tables) {
        Texts missing;
        for (auto& text : texts.all) {
            if (ids.contains(MultiLangManager::idOf(text))) continue;
            for (auto& line : split(text, '\n')) // which a table may have one by one
                if (hasWords(line) && !ids.contains(MultiLangManager::idOf(line))) missing.add(line);
        }
        std::string list;
        for (auto& text : missing.all) list += (list.empty() ? "" : ", ") + Json(text).dump();
        if (!list.empty()) lines.push_back(format("resources/multilang/{0} lacks {1} texts: {2}", name, missing.all.size(), list));
    }
    return lines;
}
