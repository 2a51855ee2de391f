#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Loads the files as the game would, and returns all mistakes in them, each with its file and place. Logs warnings
// about what is probably a mistake. `names` are the files' paths in `source`; `content()` must contain this folder.
std::vector<std::string> mistakesIn(const std::filesystem::path& source, const std::vector<std::string>& names);

// Warns about unknown settings in deployment.json, because a misspelt one would go unnoticed: without its "catalogKey",
// for example, the game accepts content from anybody.
void checkSettings(const std::filesystem::path& file);
