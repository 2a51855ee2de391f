#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"

// Downloaded bundles, as plain files in the persistent folder "ab", and those that came with the program. A record
// beside each names every file's hash. Enciphered bundles stay so on disk.
//
// What a newer version changes lies beside the file that it replaces until the game is played with it: whoever breaks
// off an update plays the former version, also without a network. Several copies of the game may play from one folder:
// only who is alone replaces and removes files.
class AssetBundleCacheManager : public engine::ContentStore {
public:
    using CacheInfo = std::map<std::string, std::string>; // bundle's file name -> hash
    using Path = std::filesystem::path;
    struct CatalogInfo { // waits to be written
        Path localCachePath;
        std::string catalogExt, remoteHashValue, catalogValue;
    };

    ~AssetBundleCacheManager() override;
    static std::shared_ptr<AssetBundleCacheManager> Instance();
    std::string RemoteUrl;                    // the content root, with "/" at its end
    CacheInfo cacheInfo, stramAssetCacheInfo; // the persistent record, and the packaged one
    std::vector<CatalogInfo> catalogInfos;
    std::map<std::string, std::vector<std::string>> diffCatalogKeys; // by catalog
    static Path folder();                                            // persistent
    static Path CacheInfoPath() { return folder() / "AssetCacheInfo.json"; }
    static Path StreamingAssetCacheInfoPath();

    void InitManager();
    void LoadFromJson(const Path& path);
    void LoadFromJsonInStreamingAssetsPath(const Path& path);
    bool IsAssetBundleCached(const std::string& url, const std::string& hash) const {
        return !GetCachePath(url, hash).empty();
    }
    Path GetCachePath(const std::string& url, const std::string& hash) const; // empty when neither folder has it
    void SaveAssetBundle(const std::string& url, const std::string& hash, const Path& arrived);
    void UpdateCacheInfo(const std::string& url, const std::string& hash);
    void SaveToJson(const Path& path);
    static void SaveToJson(const Path& path, const CacheInfo& map);
    void replaceWith(const Path& folder); // in place of all files, with its own record

    void AddCatalogInfo(const Path& localCachePath, const std::string& catalogExt, const std::string& remoteHashValue,
                        const std::string& catalogValue);
    // `version`, when there is one, becomes the version file in the same moment, wherever the program is killed.
    void SaveCataLogInfoToLocal(bool clear, const std::string& version = "");
    static void finishSaving(); // what a killed program had begun; before anything reads the version
    // The newest content counts once all of it is here: at once, or from the next start on when the game is played
    // already. False when some of it is missing.
    bool takeNewer(const std::string& version = "");
    void takeNewFiles(); // of the catalogs that the game is played with
    void ClearCacheInfos() { catalogInfos.clear(); }
    // Keys of these catalogs that need remote bundles which are not here.
    std::vector<std::string> GetUpdateCatalogKeys(const std::vector<std::string>& catalogIds) const;
    void CleanCacheByContentKeys(const std::vector<std::string>& keys); // deletes bundles that no key names
    void AddDiffCatalogKeys(const std::string& id, std::vector<std::string> keys) {
        diffCatalogKeys.emplace(id, std::move(keys));
    }
    std::vector<std::string> GetDiffCatalogKeys(const std::string& id,
                                                std::vector<std::string> keys) const; // those that were not added
    void
    CleanCacheInfoByFileName(); // the packaged record, but for bundles that lie beside it, becomes the persistent one

    // --- for the content service
    void start() override;
    void check(const std::string& key, const engine::BundleOptions& options) override;
    bool has(const std::string& key, const engine::BundleOptions& options) override;
    Path place(const std::string& key, const engine::BundleOptions& options) override {
        return GetCachePath(RemoteUrl + key, options.hash);
    }
    void drop(const std::string& key, const engine::BundleOptions& options) override;
    Path arrival(const std::string& key, const engine::BundleOptions& options) override;
    void keep(const std::string& key, const engine::BundleOptions& options) override;
    void keepCatalog(const Path& path, const engine::Catalog& catalog) override {
        AddCatalogInfo(path, ".json", catalog.hash, catalog.text);
    }

private:
    bool isAlone();
    // Large games have gigabytes: a file's digest is taken once, and again when the file has changed.
    bool isSound(const Path& file, const std::string& hash);
    static Path soundFiles() { return engine::World::current().dataFolder / "sound_bundles"; }
    std::string sound; // a line for each
    int lock = -1;     // each copy has its share of it
    std::string mark; // of what arrives for this one; empty for the first copy: it goes on where the last run broke off
    std::optional<Path> below(const Path& folder, const std::string& url) const; // none for what lies outside the root
    engine::Worker writer{"bundle record"}; // the disk may take a while when much has arrived
};
