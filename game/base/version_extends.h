#pragma once

#include "engine/scene/world.h"

// The version file: which application this is, and which content it plays.
struct VersionExtends {
    static inline engine::PerWorld<std::string> versionInfo; // the last text read

    // The persistent copy; the packaged one where there is none, it cannot be read, or the application itself is newer.
    static std::string GetVersionInfo();
    static std::string text(const std::string& appversion, const std::string& resversion);
    static void SaveVersionInfo(const std::string& appversion, const std::string& resversion, bool isSaveToLocal);
    static bool isUpdated();       // another application than at the last start: what came with it counts again
    static void noteApplication(); // from here on it is the one of the last start
    static std::string member(const std::string& info, const std::string& name); // empty when it is missing
};
