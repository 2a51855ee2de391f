#include "main/pack_texts.h"

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/reflect/json.h"
#include "game/ui/multi_lang_manager.h"
#include "main/pack_files.h"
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

static bool hasWords(std::string_view text) { // false for "A" or "100 %"
    int letters = 0;
    for (char c : text) {
        letters = std::isalpha(uint8_t(c)) ? letters + 1 : 0;
        if (letters == 2) return true;
    }
    return false;
}

// Collects the texts of labels, and those that components show later: the fields "text", "successText" and the like.
static void collectLabels(const Json& json, Texts& texts) {
    if (json.is_object() && !json.value("isVerbatim", false))
        for (auto& [key, text] : json.items())
            if ((key == "text" || key.ends_with("Text")) && text.is_string() && hasWords(text.get<std::string>()))
                texts.add(text);
    if (json.is_structured())
        for (auto& part : json) collectLabels(part, texts);
}

// Collects the line if the table lacks it. Of a line with placeholders such as "{0}", the texts between its tags are
// collected instead, because the game can only find those.
static void collectMissing(const MultiLangData& table, const std::string& line, Texts& missing) {
    if (!hasWords(line) || table.find(line)) return;
    Texts parts;
    for (auto& part : MultiLangData::partsOf(line))
        if (part[0] != '<' && hasWords(part) && !table.find(part)) parts.add(part);
    if (line.find("{") == line.npos && !parts.all.empty()) parts.all = {line};
    for (auto& text : parts.all) missing.add(text);
}

std::vector<std::string> missingTexts(const fs::path& source) {
    fs::path folder = source / "resources/multilang";
    if (!fs::exists(folder)) return {};
    Texts texts;
    std::map<std::string, MultiLangData> tables;
    std::vector<std::string> lines;
    for (auto& path : files::list(source)) {
        std::string name = path.filename().string();
        if (isForAuthors(path.lexically_relative(source))) continue;
        if (path.extension() == ".lua")
            for (auto& text : sentencesIn(files::readText(path))) texts.add(text);
        if (path.extension() != ".json") continue;
        if (path.parent_path() != folder) {
            collectLabels(parseJson(files::readText(path), name), texts);
            continue;
        }
        try {
            tables[name] = MultiLangData::read(files::readText(path), name);
        } catch (const std::exception& error) {
            lines.push_back(format("resources/multilang/{0} is left out by the game: {1}", name, error.what()));
        }
    }
    for (auto& path : files::list(folder)) {
        std::string name = path.filename().string();
        if (!tables.contains(name)) continue;
        std::vector<std::string> squeezed; // the game drops plain spaces when it reads a table
        for (auto& row : parseJson(files::readText(path), name)) {
            texts.add(row["id"]); // includes texts that `sentencesIn` doesn't recognise
            auto* value = tables[name].find(row["id"]);
            if (value && row["value"] != *value) squeezed.push_back(row["value"].dump());
        }
        if (!squeezed.empty())
            lines.push_back(format("resources/multilang/{0} loses the spaces of {1} values, such as {2}: write \\u0020",
                                   name, squeezed.size(), squeezed[0]));
    }

    for (auto& [name, table] : tables) {
        Texts missing;
        for (auto& text : texts.all) {
            if (table.find(text)) continue;
            for (auto& line : split(text, '\n')) // a table may translate each line separately
                collectMissing(table, line, missing);
        }
        std::string list, gap = missing.all.size() > 3 ? "\n  " : " "; // a long list has one text on each line
        for (auto& text : missing.all) list += (list.empty() ? "" : ",") + gap + Json(text).dump();
        if (!list.empty())
            lines.push_back(format("resources/multilang/{0} lacks {1} texts:{2}", name, missing.all.size(), list));
    }
    return lines;
}
