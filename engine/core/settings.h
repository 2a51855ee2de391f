#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <variant>

namespace engine {

// Small values that stay on this device: a chosen hand, a quality level. One file, written when `save` is called or
// the program ends in order.
class StoredSettings {
public:
    explicit StoredSettings(std::filesystem::path file = {}); // without a file they last as long as the object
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
    bool save(); // false, with a line in the log, where the disk takes nothing: the next one tries again

private:
    using Value = std::variant<int64_t, double, std::string>;
    std::filesystem::path file;
    std::map<std::string, Value> values;
    bool changed = false;
};

// What differs from one release to the next and is no part of the code: hosts, keys, credentials. Read from a JSON
// file beside the content; never written, never logged.
class Deployment {
public:
    void load(const std::filesystem::path& file); // a missing file leaves all as it was
    std::string text(const std::string& key, const std::string& otherwise = {}) const;
    void set(const std::string& key, std::string value) { values[key] = std::move(value); }

private:
    std::map<std::string, std::string> values;
};
Deployment& deployment();

}
