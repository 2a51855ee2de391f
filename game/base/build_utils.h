#pragma once

#include <string>

struct BuildUtils {
    // Whether the target is newer, by its first three numbers. Malformed versions are not.
    static bool CheckIsNewVersion(const std::string& sourceVersion, const std::string& targetVersion);
};
