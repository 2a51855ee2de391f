#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"

// Where remote content is fetched from: catalogs and bundles of one version lie side by side under one root.
struct ContentLocationExt {
    static inline engine::PerWorld<std::string>
        CustomRemoteUrl; // ends in "/"; empty: every address is taken as it stands
    static inline engine::PerWorld<std::string> CachedBundleVersion{"0"};

    static void SetCustomAddress(const std::string& customRemoteUrl, const std::string& cacheBundleVersion);
    static std::string InternalIdTransformFunc(const engine::Location& location); // the address to fetch
};
