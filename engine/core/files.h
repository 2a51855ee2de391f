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

// Writes a temporary file and renames it, so that readers see either the old or the new content, even after a power
// cut.
void write(const std::filesystem::path& path, std::string_view content);
void write(const std::filesystem::path& path, const Bytes& content);
void append(const std::filesystem::path& path, std::string_view content);

// Returns the path of `name` in `folder`, or nullopt if it leads out of the folder ("..", an absolute path, a link).
std::optional<std::filesystem::path> inside(const std::filesystem::path& folder, std::string_view name);
std::vector<std::filesystem::path> list(const std::filesystem::path& folder, std::string_view ending = {},
                                        bool recursive = true); // sorted
// Creates an empty folder among the system's temporary files.
std::filesystem::path temporaryFolder(std::string_view name);

}

}
