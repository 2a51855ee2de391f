#pragma once

#include <string>

struct BuildUtils {
    // Returns whether the target is newer. Compares the first three numbers; malformed versions are never newer.
    static bool CheckIsNewVersion(const std::string& sourceVersion, const std::string& targetVersion);
};
