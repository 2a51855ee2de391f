#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"

// Stores bundles as plain files: downloaded ones in the data folder's "ab", packaged ones in the program folder's. Each
// "ab" has a record with the hashes of its files. Encrypted bundles stay encrypted on disk.
//
// A newer version of a bundle is stored beside the current file until the game uses it. After an interrupted update,
// the current version can therefore still be played, also without a network. Several running copies of the game may
// share the folder; they replace and remove files only while no other copy runs.
class AssetBundleCacheManager : public engine::ContentStore {
public:
    using CacheInfo = std::map<std::string, std::string>; // bundle's file name -> hash
    using Path = std::filesystem::path;
    struct CatalogInfo { // a new catalog that has yet to be saved
        Path localCachePath;
        std::string catalogExt, remoteHashValue, catalogValue;
    };

    ~AssetBundleCacheManager() override;
    static std::shared_ptr<AssetBundleCacheManager> Instance();
    std::string RemoteUrl;                  // the content root; ends with "/"
    CacheInfo cacheInfo, packagedCacheInfo; // records of the downloaded and of the packaged bundles
    std::vector<CatalogInfo> catalogInfos;
    std::map<std::string, std::vector<std::string>> diffCatalogKeys; // by catalog id
    static Path folder();                                            // of the downloaded bundles
    static Path CacheInfoPath() { return folder() / "AssetCacheInfo.json"; }
    static Path StreamingAssetCacheInfoPath();

    void InitManager();
    void LoadFromJson(const Path& path);
    void LoadFromJsonInStreamingAssetsPath(const Path& path);
    bool IsAssetBundleCached(const std::string& url, const std::string& hash) const {
        return !GetCachePath(url, hash).empty();
    }
    Path GetCachePath(const std::string& url, const std::string& hash) const; // empty if the bundle isn't stored
    void SaveAssetBundle(const std::string& url, const std::string& hash, const Path& downloaded);
    void UpdateCacheInfo(const std::string& url, const std::string& hash);
    void SaveToJson(const Path& path);
    static void SaveToJson(const Path& path, const CacheInfo& map);
    void replaceWith(const Path& folder); // replaces all downloaded bundles and their record with this folder

    void AddCatalogInfo(const Path& localCachePath, const std::string& catalogExt, const std::string& remoteHashValue,
                        const std::string& catalogValue);
    // Saves the new catalogs, and the version file unless `version` is empty. Either all of these files change or none,
    // even if the program is killed while it saves.
    void SaveCataLogInfoToLocal(bool clear, const std::string& version = "");
    static void finishSaving(); // completes an interrupted save; call it before the version is read
    // Switches to the newest content: at once, or from the next start on if the app is already running. Returns false
    // if some of that content is missing.
    bool switchToNewest(const std::string& version = "");
    void takeNewFiles(); // replaces bundles with the newer versions that the current catalogs use
    void ClearCacheInfos() { catalogInfos.clear(); }
    // Returns the catalogs' keys whose bundles aren't all downloaded yet.
    std::vector<std::string> GetUpdateCatalogKeys(const std::vector<std::string>& catalogIds) const;
    // Deletes the bundles whose names aren't part of any key.
    void CleanCacheByContentKeys(const std::vector<std::string>& keys);
    void AddDiffCatalogKeys(const std::string& id, std::vector<std::string> keys) {
        diffCatalogKeys.emplace(id, std::move(keys));
    }
    // Returns the keys that weren't added with `AddDiffCatalogKeys`; none if nothing was added for this catalog.
    std::vector<std::string> GetDiffCatalogKeys(const std::string& id, std::vector<std::string> keys) const;
    // Replaces the downloaded bundles' record with the packaged one, without the bundles in the packaged folder.
    void CleanCacheInfoByFileName();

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
    bool isOnlyCopy(); // true while no other copy of the game is running
    // Verifies the file's hash. The result is stored until the file changes, because hashing gigabytes takes long.
    bool isIntact(const Path& file, const std::string& hash);
    // The list of verified files. "Sound" means intact here; it has nothing to do with audio.
    static Path verifiedListPath() { return engine::World::current().dataFolder / "sound_bundles"; }
    std::string verified; // a line for each verified file
    int lock = -1;        // file descriptor; each running copy of the game holds a shared lock
    // Suffix of this copy's unfinished downloads. Empty for the first copy, which resumes those of the last run.
    std::string partialSuffix;
    // Returns the path for a bundle's URL, or null if the URL is outside the content root.
    std::optional<Path> pathIn(const Path& folder, const std::string& url) const;
    engine::Worker writer{"bundle record"}; // writes the record and the list of verified files in the background
};
