#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Checks the string tables of the content in `source`. Returns a line for each table that can't be read, and for each
// that lacks texts, with the missing ones.
std::vector<std::string> missingTexts(const std::filesystem::path& source);
