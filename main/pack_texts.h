#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A line for each string table of the content in `source` that lacks some of its texts, and which, or that can't be
// read.
std::vector<std::string> missingTexts(const std::filesystem::path& source);
