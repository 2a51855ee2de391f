#include "engine/core/unfinished_files.h"

#include "engine/core/files.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <regex>

namespace engine::files {

void removeUnfinished(const std::filesystem::path& folder) {
    static const std::regex temporary(R"(.*\.new(\d{1,9})-\d+)"); // with the number of the process that wrote it
    for (const auto& file : list(folder)) {
        std::string name = file.filename().string();
        std::smatch parts;
        if (!std::regex_match(name, parts, temporary)) continue;
        int writer = std::stoi(parts[1]); // in a container, the game can have the same number at each start
        std::error_code none;
        if (writer == ::getpid() || (::kill(writer, 0) != 0 && errno == ESRCH)) std::filesystem::remove(file, none);
    }
}

}
