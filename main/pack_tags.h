#pragma once

#include <filesystem>

// Warns about objects' tags that neither the game nor its content looks for. They are no mistakes, but probably
// misspelt.
void checkTags(const std::filesystem::path& source);
