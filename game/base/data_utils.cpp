/*
 * Copies ranges between byte buffers after checking their bounds, and splits query texts into
 * names and values.
 */
#include "game/base/data_utils.h"

#include "engine/core/error.h"

#include <algorithm>

using namespace engine;

void DataUtils::CopyBytes(Bytes& copyTo, size_t offsetTo, const Bytes& copyFrom, size_t offsetFrom, size_t count) {
    // The count is compared with the remaining space, since offset plus count could wrap around.
    // Testing each offset first keeps the subtraction from going below zero.
    if (offsetTo > copyTo.size() || count > copyTo.size() - offsetTo || offsetFrom > copyFrom.size() ||
        count > copyFrom.size() - offsetFrom)
        throw Error("{0} bytes do not fit", count);
    std::copy_n(copyFrom.begin() + ptrdiff_t(offsetFrom), count, copyTo.begin() + ptrdiff_t(offsetTo));
}

std::optional<std::map<std::string, std::string>> DataUtils::HttpGetInfo(const std::string& info) {
    if (info.empty()) return {};
    std::map<std::string, std::string> found;
    for (auto& piece : split(info, '&')) {
        auto parts = split(piece, '=');
        // A piece without "=" is left out, and "a=1=2" yields "1".
        if (parts.size() >= 2) found.emplace(parts[0], parts[1]);
    }
    return found;
}
