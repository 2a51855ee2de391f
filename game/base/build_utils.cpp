/*
 * Decides whether one dotted version is newer than another by comparing their first three parts as
 * numbers.
 */
#include "game/base/build_utils.h"

#include "engine/core/text.h"
#include "game/base/logger.h"

#include <array>
#include <charconv>

using namespace engine;

static std::array<int, 3> numbers(const std::vector<std::string>& parts) {
    std::array<int, 3> result{};
    for (size_t i = 0; i < 3; ++i) {
        auto& part = parts[i];
        auto read = std::from_chars(part.data(), part.data() + part.size(), result[i]);
        // `from_chars` stops at the first character it can't use, so "3b" is caught by the end
        // position. Empty and overflowing parts are caught by the error code.
        if (read.ec != std::errc() || read.ptr != part.data() + part.size())
            throw Error("\"{0}\" is not a number", part);
    }
    return result;
}

bool BuildUtils::CheckIsNewVersion(const std::string& sourceVersion, const std::string& targetVersion) {
    auto source = split(sourceVersion, '.'), target = split(targetVersion, '.');
    // `numbers` reads three parts without checking how many there are.
    if (source.size() < 3 || target.size() < 3) return false;
    try {
        // Arrays compare from the first element on: 1.10.0 is newer than 1.9.9 because 10 exceeds
        // 9. Equal versions give false.
        return numbers(target) > numbers(source);
    } catch (const Error& failure) {
        Varnholt::Logger::LogError("parse version error. clientversion: {0} serverversion: {1}\n {2}\n{3}",
                                   sourceVersion, targetVersion, failure.what(), thrownFrom());
        return false;
    }
}
