#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"

// The addresses of remote content: all catalogs and bundles of a version are in one folder.
struct ContentLocationExt {
    // The address of that folder, with "/" at its end. Empty: addresses in catalogs are used unchanged.
    static inline engine::PerWorld<std::string> CustomRemoteUrl;
    static inline engine::PerWorld<std::string> CachedBundleVersion{"0"}; // in catalogs' file names

    static void SetCustomAddress(const std::string& customRemoteUrl, const std::string& cacheBundleVersion);
    static std::string InternalIdTransformFunc(const engine::Location& location); // returns the download address
};
