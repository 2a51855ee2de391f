/*
 * Decides by a path's text alone, so even .git/config counts as hidden, through its folder's name.
 */
#include "main/pack_files.h"

#include <algorithm>

bool isForAuthors(const std::filesystem::path& path) {
    auto isHidden = [](const std::filesystem::path& part) { return part.string().starts_with('.'); };
    return std::any_of(path.begin(), path.end(), isHidden) || path.filename() == "README.md" ||
           path.string().ends_with('~');
}
