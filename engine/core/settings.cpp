/*
 * Keeps typed key-value settings in memory and mirrors them to a JSON file, which is read once at
 * construction. Changes only mark the map as changed; saving turns it into text on the calling
 * thread and leaves the disk write to a worker. A second, read-only store holds deployment values
 * as plain strings.
 */
#include "engine/core/settings.h"

#include "engine/core/files.h"
#include "engine/core/log.h"

#include <nlohmann/json.hpp>

namespace engine {

StoredSettings::StoredSettings(std::filesystem::path path) : file(std::move(path)) {
    std::optional<std::string> content;
    try {
        if (!file.empty()) content = files::tryReadText(file);
    } catch (const std::exception&) {
        content = ""; // not readable: the game may have been played as root before
    }
    if (!content) return;
    // With exceptions off, a syntax error gives a discarded value, which fails the object check
    // below just as an array would.
    auto json = nlohmann::json::parse(*content, nullptr, false);
    if (!json.is_object()) {
        logWarning("the stored settings are damaged and have been reset; the old file is kept as {0}.damaged",
                   file.filename().string());
        // The error code overload keeps a failed rename from throwing out of the constructor.
        std::error_code none;
        std::filesystem::rename(file, file.string() + ".damaged", none);
        return;
    }
    for (auto& [key, value] : json.items()) {
        // Integers are tested first because is_number accepts them too. Booleans, nulls, arrays
        // and objects are skipped, so the next write drops them from the file.
        if (value.is_number_integer()) values[key] = value.get<int64_t>();
        else if (value.is_number()) values[key] = value.get<double>();
        else if (value.is_string()) values[key] = value.get<std::string>();
    }
}

StoredSettings::~StoredSettings() { save(); }

// A value of another type counts as missing: a stored 2.5 gives `otherwise`, not 2.
int64_t StoredSettings::whole(const std::string& key, int64_t otherwise) const {
    auto found = values.find(key);
    auto value = found == values.end() ? nullptr : std::get_if<int64_t>(&found->second);
    return value ? *value : otherwise;
}
double StoredSettings::number(const std::string& key, double otherwise) const {
    auto found = values.find(key);
    if (found == values.end()) return otherwise;
    if (auto value = std::get_if<double>(&found->second)) return *value;
    // Whole numbers widen, so a stored 3 is returned as 3.0.
    if (auto value = std::get_if<int64_t>(&found->second)) return double(*value);
    return otherwise;
}
std::string StoredSettings::text(const std::string& key, const std::string& otherwise) const {
    auto found = values.find(key);
    auto value = found == values.end() ? nullptr : std::get_if<std::string>(&found->second);
    return value ? *value : otherwise;
}
void StoredSettings::set(const std::string& key, int64_t value) { values[key] = value, changed = true; }
void StoredSettings::set(const std::string& key, double value) { values[key] = value, changed = true; }
void StoredSettings::set(const std::string& key, std::string value) { values[key] = std::move(value), changed = true; }
void StoredSettings::remove(const std::string& key) {
    if (values.erase(key)) changed = true;
}
void StoredSettings::removeAll() { values.clear(), changed = true; }

std::string StoredSettings::toText() const {
    nlohmann::json json = nlohmann::json::object();
    for (auto& [key, value] : values) std::visit([&](auto& v) { json[key] = v; }, value);
    // Invalid UTF-8 is replaced, where the default handler would throw.
    return json.dump(4, ' ', false, nlohmann::json::error_handler_t::replace);
}

bool StoredSettings::save() {
    saveSoon();
    finishSaving();
    // A failed write has set `changed` again by now, so this reads the result of the job just
    // awaited.
    return file.empty() || !changed;
}
void StoredSettings::saveSoon() {
    if (file.empty() || !changed) return;
    if (!writer) writer.emplace("settings");
    // Cleared before posting, so that a change made during the write marks the settings again.
    changed = false;
    // The job gets its own copy of the text and never reads `values`, which the caller may go on
    // changing.
    writer->post([this, text = toText()](std::stop_token) {
        if (!guarded("saving the stored settings", [&] { files::write(file, text); })) changed = true;
    });
}
void StoredSettings::finishSaving() {
    if (writer) writer->finish();
}

void Deployment::load(const std::filesystem::path& file) {
    auto content = files::tryReadText(file);
    if (!content) return;
    auto json = nlohmann::json::parse(*content, nullptr, false);
    if (!json.is_object()) throw Error("{0} is no JSON object", file.filename().string());
    // Values that aren't strings are kept as their JSON text: 8080 becomes "8080". A second file
    // overrides equal keys and keeps the others.
    for (auto& [key, value] : json.items()) values[key] = value.is_string() ? value.get<std::string>() : value.dump();
}
std::string Deployment::text(const std::string& key, const std::string& otherwise) const {
    auto found = values.find(key);
    return found == values.end() ? otherwise : found->second;
}
Deployment& deployment() {
    static Deployment settings;
    return settings;
}

}
