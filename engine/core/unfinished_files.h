#pragma once

#include <filesystem>

namespace engine::files {

// Deletes the temporary files that `files::write` left behind when a program was killed. Call it before this program
// writes files.
void removeUnfinished(const std::filesystem::path& folder);

}
