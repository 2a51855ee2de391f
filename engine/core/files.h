#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

using Bytes = std::vector<uint8_t>;

namespace files {

std::string readText(const std::filesystem::path& path); // throws an Error that names the file
Bytes readBytes(const std::filesystem::path& path);
std::optional<std::string> tryReadText(const std::filesystem::path& path);

// Written beside and renamed: a reader sees the old file or the new one, also after a power cut.
void write(const std::filesystem::path& path, std::string_view content);
void write(const std::filesystem::path& path, const Bytes& content);
void append(const std::filesystem::path& path, std::string_view content);

// `name` below `folder`, or none when it would lead out of it ("..", an absolute path, a link).
std::optional<std::filesystem::path> inside(const std::filesystem::path& folder, std::string_view name);
std::vector<std::filesystem::path> list(const std::filesystem::path& folder, std::string_view ending = {},
                                        bool recursive = true); // sorted
// A fresh folder for a test or a work in progress.
std::filesystem::path temporaryFolder(std::string_view name);

}

}
