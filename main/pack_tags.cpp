/*
 * Looks up each tag of the game's JSON files in the scripts, in the other JSON strings and in
 * `known`, and warns if it is in none of them. One pass over the folder gathers everything first,
 * because a reference may stand in a later file than the tag. Files for which `isForAuthors` holds
 * count on neither side.
 */
#include "main/pack_tags.h"

#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/reflect/class.h"
#include "engine/reflect/json.h"
#include "main/pack_files.h"

#include <algorithm>
#include <map>
#include <set>

using namespace engine;

// Tags that the game's classes look for.
static const std::vector<std::string> known = {"BankCard", "Ear",        "Hammer",          "Hand",
                                               "IceShell", "MainCamera", "Nostril",         "Player",
                                               "SignArea", "Untagged",   "VirtualJoystick", "World"};

namespace {
struct Tags {
    std::map<std::string, std::string> files; // the first file with each tag
    std::set<std::string> texts;              // all other texts, such as the tags that a component looks for

    void collect(const Json& json, const std::string& file) {
        if (json.is_string()) texts.insert(json);
        if (!json.is_structured()) return;
        // A tag stays out of `texts`, or it would vouch for itself: {"tag": "Door"} needs the
        // string "Door" somewhere else.
        for (auto& [name, value] : json.items())
            name == "tag" && value.is_string() ? void(files.emplace(value, file)) : collect(value, file);
    }
};
}

void checkTags(const std::filesystem::path& source) {
    Tags tags;
    std::string scripts;
    for (auto& path : files::list(source)) {
        auto name = path.lexically_relative(source);
        if (isForAuthors(name)) continue;
        if (path.extension() == ".lua") scripts += files::readText(path);
        // A file that can't be parsed yields a discarded value, from which `collect` takes
        // nothing.
        if (path.extension() == ".json")
            tags.collect(Json::parse(files::readText(path), nullptr, false, true), name.generic_string());
    }
    for (auto& [tag, file] : tags.files) {
        // With its quotes, the tag "Door" isn't found in "Doorbell".
        bool isInScript =
            scripts.find('"' + tag + '"') != scripts.npos || scripts.find("'" + tag + "'") != scripts.npos;
        if (isInScript || tags.texts.contains(tag) || std::ranges::find(known, tag) != known.end()) continue;
        std::string near = nearestNames(tag, known);
        logWarning("{0}: nothing looks for the tag {1}{2}", file, tag, near.empty() ? "" : ", only for " + near);
    }
}
