#pragma once

#include "engine/core/thread.h"

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <variant>

namespace engine {

// Small settings that are stored on this device, such as the preferred hand or the quality level. The file is written
// by `save` and when the program ends normally.
class StoredSettings {
public:
    explicit StoredSettings(std::filesystem::path file = {}); // without a file, nothing is stored
    ~StoredSettings();

    int64_t whole(const std::string& key, int64_t otherwise = 0) const;
    double number(const std::string& key, double otherwise = 0) const;
    std::string text(const std::string& key, const std::string& otherwise = {}) const;
    bool has(const std::string& key) const { return values.contains(key); }
    void set(const std::string& key, int64_t value);
    void set(const std::string& key, double value);
    void set(const std::string& key, std::string value);
    void remove(const std::string& key);
    void removeAll();
    bool save(); // if writing fails, logs it and returns false; the next call tries again
    // Saves in the background, because a slow disk would delay the frame. If writing fails, logs it; the next call
    // tries again.
    void saveSoon();
    void finishSaving(); // waits for `saveSoon`

private:
    using Value = std::variant<int64_t, double, std::string>;
    std::string toText() const;
    std::filesystem::path file;
    std::map<std::string, Value> values;
    std::atomic<bool> changed = false;
    std::optional<Worker> writer; // created at its first use
};

// Settings that differ between releases and aren't part of the code: hosts, keys, credentials. They are read from a
// JSON file beside the content, and never written or logged.
class Deployment {
public:
    void load(const std::filesystem::path& file); // does nothing if the file is missing
    std::string text(const std::string& key, const std::string& otherwise = {}) const;
    void set(const std::string& key, std::string value) { values[key] = std::move(value); }

private:
    std::map<std::string, std::string> values;
};
Deployment& deployment();

}
