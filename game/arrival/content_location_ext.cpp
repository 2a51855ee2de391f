/*
 * Redirects the engine's requests for remote bundles and catalogs to one folder.
 * `SetCustomAddress` stores the folder's address and the version, then installs the transform that
 * reads both and the store that shares the address.
 */
#include "game/arrival/content_location_ext.h"

#include "engine/net/http.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"

using namespace engine;

void ContentLocationExt::SetCustomAddress(const std::string& customRemoteUrl, const std::string& cacheBundleVersion) {
    if (!Varnholt::URLSetting::isSafeForContent(customRemoteUrl))
        throw Error("content may not come from {0}: it is neither HTTPS nor the deployment's own host",
                    customRemoteUrl);
    CustomRemoteUrl = customRemoteUrl;
    CachedBundleVersion = cacheBundleVersion;
    content().transform = InternalIdTransformFunc;
    auto cache = AssetBundleCacheManager::Instance();
    cache->RemoteUrl = customRemoteUrl;
    content().store = cache;
}

std::string ContentLocationExt::InternalIdTransformFunc(const Location& location) {
    const std::string& id = location.address;
    const std::string& root = *CustomRemoteUrl;
    if (location.bundle && !root.empty() && location.isRemote()) return root + http::forUrl(location.key);
    if (id.find("/catalog") == std::string::npos) return id;
    Varnholt::Logger::Log("InternalId:" + id);
    if (!location.isRemote()) return id;
    // With a version of "42", a remote ".../catalog_1.hash" becomes the folder's address followed
    // by "catalog_42.hash". The name in the original address is dropped, and an ending other than
    // these two is left out.
    std::string ending = id.ends_with(".json") ? ".json" : id.ends_with(".hash") ? ".hash" : "";
    return root + "catalog_" + *CachedBundleVersion + ending;
}
