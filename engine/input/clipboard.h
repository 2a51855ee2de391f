#pragma once

#include <functional>
#include <string>

namespace engine {

// The text that was copied last. A window replaces `read` and `write` to share it with other programs.
struct Clipboard {
    Clipboard() = default;
    Clipboard(const Clipboard&) = delete;
    std::function<std::string()> read = [this] { return own; };
    std::function<void(const std::string&)> write = [this](const std::string& text) { own = text; };

private:
    std::string own;
};

}
