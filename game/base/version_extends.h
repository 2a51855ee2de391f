#pragma once

#include "engine/scene/world.h"

// The version file, with the versions of application and content.
struct VersionExtends {
    // Reads the persistent file, or the packaged one if the former is missing, invalid or older than the application.
    static std::string GetVersionInfo();
    static std::string text(const std::string& appversion, const std::string& resversion);
    static void SaveVersionInfo(const std::string& appversion, const std::string& resversion, bool isSaveToLocal);
    static bool isUpdated(); // true if the application was updated since its last start
    // Remembers this application as the last started one. After an update, also deletes the persistent version file.
    static void noteApplication();
    static std::string member(const std::string& info, const std::string& name); // empty if the member is missing
};
