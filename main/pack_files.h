#pragma once

#include <filesystem>

// True for files that players don't get: READMEs, hidden files and folders such as .git, and the backups of editors.
// `path` is relative to the game's folder.
bool isForAuthors(const std::filesystem::path& path);
