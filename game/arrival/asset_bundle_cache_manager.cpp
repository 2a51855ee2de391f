#include "game/arrival/asset_bundle_cache_manager.h"

#include "engine/core/files.h"
#include "engine/reflect/json.h"
#include "game/base/launcher.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/scripts/hot_update_lua.h"
#include "game/sound/audio_manager.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace engine;
using Varnholt::Logger;
namespace fs = std::filesystem;

static PerWorld<std::shared_ptr<AssetBundleCacheManager>> instance;
static std::error_code none;

std::shared_ptr<AssetBundleCacheManager> AssetBundleCacheManager::Instance() {
    if (!*instance) {
        instance = std::make_shared<AssetBundleCacheManager>();
        (*instance)->RemoteUrl = Varnholt::URLSetting::address("contentHost", "https://{0}/cdn/");
    }
    return *instance;
}

fs::path AssetBundleCacheManager::folder() { return World::current().dataFolder / "ab"; }
fs::path AssetBundleCacheManager::StreamingAssetCacheInfoPath() {
    return World::current().packagedFolder / "ab/AssetCacheInfo.json";
}

static fs::path formerFolder() { return AssetBundleCacheManager::folder().string() + ".old"; }

AssetBundleCacheManager::~AssetBundleCacheManager() {
    writer.finish();
    if (lock >= 0) ::close(lock);
}

bool AssetBundleCacheManager::isOnlyCopy() {
    if (lock < 0) return true; // without the lock file, assume that no other copy runs
    bool isOnlyCopy = ::flock(lock, LOCK_EX | LOCK_NB) == 0;
    ::flock(lock, LOCK_SH); // also after a failed attempt, because that releases the shared lock
    return isOnlyCopy;
}

// --- the records

void AssetBundleCacheManager::InitManager() {
    writer.finish();
    if (lock < 0) {
        lock = ::open((World::current().dataFolder / "playing").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (!isOnlyCopy()) partialSuffix = "-" + std::to_string(::getpid());
        else if (fs::exists(folder(), none)) fs::remove_all(formerFolder(), none);
        else fs::rename(formerFolder(), folder(), none); // the program ended during `replaceWith`
    }
    LoadFromJson(CacheInfoPath());
    LoadFromJsonInStreamingAssetsPath(StreamingAssetCacheInfoPath());
    Logger::Log("AssetBundleCacheManager initialized");
}

// Reads a record. Its names and hashes are parallel lists, because other tools use this format.
static void read(const fs::path& path, AssetBundleCacheManager::CacheInfo& into) {
    if (!fs::exists(path, none)) return;
    into.clear(); // an unreadable record counts as empty: its bundles are downloaded again
    try {
        AssetBundleCacheManager::CacheInfo map;
        Json json = parseJson(files::readText(path), path.string());
        auto keys = json.at("keys").get<std::vector<std::string>>(),
             values = json.at("values").get<std::vector<std::string>>();
        for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i)
            if (!map.emplace(keys[i], values[i]).second) throw Error("{0} is listed twice", keys[i]);
        into = std::move(map);
    } catch (const std::exception& failure) {
        Logger::LogError("The record {0} cannot be read: {1}", path.string(), failure.what());
    }
}

void AssetBundleCacheManager::LoadFromJson(const Path& path) { read(path, cacheInfo); }
void AssetBundleCacheManager::LoadFromJsonInStreamingAssetsPath(const Path& path) { read(path, packagedCacheInfo); }

void AssetBundleCacheManager::SaveToJson(const Path& path) {
    writer.finish();
    SaveToJson(path, cacheInfo);
}

void AssetBundleCacheManager::SaveToJson(const Path& path, const CacheInfo& map) {
    Json keys = Json::array(), values = Json::array();
    for (auto& [name, hash] : map) {
        keys.push_back(name);
        values.push_back(hash);
    }
    files::write(path, Json{{"keys", keys}, {"values", values}}.dump(4));
}

// --- the files

static std::string fileNameIn(const std::string& url) { return url.substr(url.find_last_of('/') + 1); }
static fs::path newerPath(const fs::path& file, const std::string& hash) { return file.string() + "." + hash; }
static std::string hashOf(const fs::path& file) { return file.extension().string().substr(file.has_extension()); }

std::optional<fs::path> AssetBundleCacheManager::pathIn(const Path& folder, const std::string& url) const {
    if (!url.starts_with(RemoteUrl)) return {};
    std::string name = url.substr(RemoteUrl.size());
    if (size_t scheme = name.find("://"); RemoteUrl.empty() && scheme != name.npos) name.erase(0, scheme + 3);
    if (name.starts_with('/') || name.starts_with('\\')) name.erase(0, 1);
    return files::inside(folder, name);
}

fs::path AssetBundleCacheManager::GetCachePath(const std::string& url, const std::string& hash) const {
    auto isListedIn = [&](const CacheInfo& record) {
        auto found = record.find(fileNameIn(url));
        return found != record.end() && found->second == hash;
    };
    if (auto own = pathIn(folder(), url)) {
        if (fs::exists(newerPath(*own, hash), none)) return newerPath(*own, hash);
        if (isListedIn(cacheInfo) && fs::exists(*own, none)) return *own;
    }
    auto packaged = pathIn(World::current().packagedFolder / "ab", url);
    return packaged && isListedIn(packagedCacheInfo) && fs::exists(*packaged, none) ? *packaged : fs::path();
}

// A file of the wrong size doesn't count, even if the records list it: a power failure may have truncated it.
bool AssetBundleCacheManager::has(const std::string& key, const BundleOptions& options) {
    Path file = place(key, options);
    return !file.empty() && (!options.size || fs::file_size(file, none) == options.size);
}

void AssetBundleCacheManager::start() {
    InitManager();
    verified = files::tryReadText(verifiedListPath()).value_or("");
}

// Returns a file's line in the list of verified files. The line changes when the file is written or replaced, but not
// when it is renamed.
static std::string lineFor(const fs::path& file, const std::string& hash) {
    struct stat status = {};
    ::stat(file.c_str(), &status);
    return format("{0} {1} {2} {3}.{4}\n", hash, status.st_ino, status.st_size, status.st_mtim.tv_sec,
                  status.st_mtim.tv_nsec);
}

bool AssetBundleCacheManager::isIntact(const Path& file, const std::string& hash) {
    if (hash.empty()) return true; // there is no hash to compare
    std::string line = lineFor(file, hash);
    if (verified.find(line) != verified.npos) return true;
    try {
        if (bundleHash(files::readBytes(file)) != hash) return false;
    } catch (const std::exception&) { // unreadable
        return false;
    }
    verified += line;
    guarded("recording a verified bundle", [&] { files::append(verifiedListPath(), line); });
    return true;
}

// True if the current catalogs load this bundle from the server.
static bool isLoadedFromServer(const std::string& key) {
    for (auto& catalog : content().catalogs())
        for (auto& location : catalog->find(key))
            if (location->bundle && location->isRemote()) return true;
    return false;
}

// Drops a bundle with a wrong hash: a power failure can damage a file without changing its size. A packaged bundle is
// only checked if the catalogs load it from the server, because the packaged file may then be of an earlier version.
void AssetBundleCacheManager::check(const std::string& key, const BundleOptions& options) {
    Path file = place(key, options);
    bool isPackaged = file == pathIn(World::current().packagedFolder / "ab", RemoteUrl + key);
    if (file.empty() || (isPackaged && !isLoadedFromServer(key)) || isIntact(file, options.hash)) return;
    logWarning("{0} is damaged, or of another version", file.string());
    drop(key, options);
    if (place(key, options) != file) check(key, options); // a packaged bundle may now be used instead
}

void AssetBundleCacheManager::SaveAssetBundle(const std::string& url, const std::string& hash, const Path& downloaded) {
    auto own = pathIn(folder(), url);
    if (!own) throw Error("{0} does not lie below the content root", url);
    fs::create_directories(own->parent_path());
    auto present = cacheInfo.find(fileNameIn(url));
    if (isOnlyCopy() && (present == cacheInfo.end() || present->second == hash || !fs::exists(*own, none))) {
        fs::rename(downloaded, *own);
        return UpdateCacheInfo(url, hash);
    }
    // Remove newer versions of this bundle that an unfinished update has left.
    for (auto& file : isOnlyCopy() ? files::list(own->parent_path(), {}, false) : std::vector<Path>())
        if (file.string().starts_with(own->string() + ".") && !content().knowsBundle(hashOf(file)))
            fs::remove(file, none);
    fs::rename(downloaded, newerPath(*own, hash));
}

void AssetBundleCacheManager::UpdateCacheInfo(const std::string& url, const std::string& hash) {
    cacheInfo[fileNameIn(url)] = hash;
    writer.post([path = CacheInfoPath(), map = cacheInfo](std::stop_token) {
        guarded("writing the bundles' record", [&] { SaveToJson(path, map); });
    });
}

void AssetBundleCacheManager::replaceWith(const Path& other) {
    writer.finish();
    fs::create_directories(other);
    Path former = formerFolder();
    fs::remove_all(former);
    if (fs::exists(folder())) fs::rename(folder(), former);
    fs::rename(other, folder());
    fs::remove_all(former, none);
    cacheInfo.clear();
    LoadFromJson(CacheInfoPath());
}

void AssetBundleCacheManager::drop(const std::string& key, const BundleOptions& options) {
    std::string address = RemoteUrl + key;
    Path file = GetCachePath(address, options.hash);
    auto own = pathIn(folder(), address);
    if (own && file == *own) {
        cacheInfo.erase(fileNameIn(address));
        if (!isOnlyCopy()) return; // another copy of the game may have replaced the file
        SaveToJson(CacheInfoPath());
    } else if (own && file != newerPath(*own, options.hash)) {
        packagedCacheInfo.erase(fileNameIn(address)); // the next start reads the packaged record again
        return;
    }
    fs::remove(file, none);
}

static fs::path partialFolder() { return AssetBundleCacheManager::folder() / "arriving"; }
fs::path AssetBundleCacheManager::arrival(const std::string& key, const BundleOptions& options) {
    return pathIn(folder(), RemoteUrl + key) ? partialFolder() / (options.hash + partialSuffix) : fs::path();
}

// Waits until the file is on the disk, where a power failure can't damage it any more.
static bool flushToDisk(const fs::path& path) {
    int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    bool isFlushed = file >= 0 && ::fsync(file) == 0;
    if (file >= 0) ::close(file);
    return isFlushed;
}

void AssetBundleCacheManager::keep(const std::string& key, const BundleOptions& options) {
    SaveAssetBundle(RemoteUrl + key, options.hash, arrival(key, options));
    writer.post([file = place(key, options), hash = options.hash, into = verifiedListPath()](std::stop_token) {
        guarded("recording a verified bundle", [&] {
            if (flushToDisk(file)) files::append(into, lineFor(file, hash));
        });
    });
}

// --- catalogs

void AssetBundleCacheManager::AddCatalogInfo(const Path& localCachePath, const std::string& catalogExt,
                                             const std::string& remoteHashValue, const std::string& catalogValue) {
    catalogInfos.push_back({localCachePath, catalogExt, remoteHashValue, catalogValue});
}

// All changes are written to this file before the files themselves, so that an interrupted save can be completed.
static fs::path pendingChangesPath() { return World::current().dataFolder / "arrived.json"; }

void AssetBundleCacheManager::SaveCataLogInfoToLocal(bool clear, const std::string& version) {
    const Path& data = World::current().dataFolder;
    Json changes = Json::object();
    for (auto& catalog : catalogInfos) {
        std::string name = catalog.localCachePath.lexically_relative(data).generic_string();
        changes[name] = catalog.catalogValue;
        changes[replaceAll(name, catalog.catalogExt, ".hash")] = catalog.remoteHashValue;
    }
    if (!version.empty()) changes["version.bytes"] = version;
    if (changes.empty()) return;
    writer.finish(); // the new catalogs' bundles must be recorded and on the disk first
    files::write(pendingChangesPath(), changes.dump());
    finishSaving();
    if (clear) catalogInfos.clear();
}

void AssetBundleCacheManager::finishSaving() {
    auto written = files::tryReadText(pendingChangesPath());
    if (!written) return;
    Json changes = Json::parse(*written, nullptr, false);
    for (auto& [name, text] : changes.items()) {
        auto file = files::inside(World::current().dataFolder, name);
        if (file && text.is_string()) files::write(*file, text.get<std::string>());
    }
    fs::remove(pendingChangesPath(), none);
}

bool AssetBundleCacheManager::switchToNewest(const std::string& version) {
    auto& launcher = *Varnholt::Launcher::running;
    bool isAppRunning = launcher && launcher->hasEnterGame;
    auto former = content().catalogs();
    if (!content().switchToNewest(!isAppRunning)) return false;
    if (content().catalogs() != former) {
        Varnholt::HotUpdateLua::GetKeyValuePairs().clear(); // the previous version's scripts
        if (AudioManager::Exists()) AudioManager::Instance().reloadBanks();
        if (Varnholt::LuaManager::LuaEnv()) Varnholt::LuaManager::Instance().StartHotfix(true);
    }
    SaveCataLogInfoToLocal(true, version);
    takeNewFiles();
    return true;
}

void AssetBundleCacheManager::takeNewFiles() {
    // Another copy of the game may be using the current files. The newer ones can also be loaded under their own names.
    if (!isOnlyCopy()) return;
    std::set<std::string> currentHashes;
    for (auto& catalog : content().catalogs())
        for (auto& key : catalog->keys)
            for (auto& location : catalog->find(key))
                if (location->bundle) currentHashes.insert(location->bundle->hash);
    std::vector<std::pair<Path, Path>> moves;
    for (auto& file : files::list(folder())) {
        Path own = Path(file).replace_extension();
        if (own.extension() == ".bundle" && currentHashes.contains(hashOf(file)))
            moves.emplace_back(file, own), cacheInfo[own.filename().string()] = hashOf(file);
    }
    if (moves.empty()) return;
    SaveToJson(CacheInfoPath()); // if the program ends before the renaming, the files are found under their old names
    for (auto& [from, to] : moves) fs::rename(from, to);
    // Delete the bundles that only the previous catalogs used.
    std::vector<std::string> keys;
    for (auto& catalogs : {content().catalogs(), content().newest()})
        for (auto& catalog : catalogs) keys.insert(keys.end(), catalog->keys.begin(), catalog->keys.end());
    CleanCacheByContentKeys(keys);
}

std::vector<std::string>
AssetBundleCacheManager::GetUpdateCatalogKeys(const std::vector<std::string>& catalogIds) const {
    std::vector<std::string> result;
    for (auto& id : catalogIds)
        for (auto& catalog : content().newest()) {
            if (catalog->id != id) continue;
            std::set<Location*> missing;
            for (auto& bundle : content().missing(catalog->keys)) missing.insert(bundle.get());
            for (auto& key : catalog->keys)
                for (auto& location : catalog->find(key)) {
                    bool isMissing = missing.contains(location.get());
                    for (auto& bundle : location->dependencies) isMissing |= missing.contains(bundle.get());
                    if (isMissing) result.push_back(key);
                }
        }
    return result;
}

void AssetBundleCacheManager::CleanCacheByContentKeys(const std::vector<std::string>& keys) {
    if (!fs::exists(folder(), none) || !isOnlyCopy()) return;
    for (auto& file : files::list(folder())) { // left by unfinished downloads
        bool isPart = file.parent_path() == partialFolder(), isNewer = file.stem().extension() == ".bundle";
        if ((isPart || isNewer) && !content().knowsBundle(isPart ? file.stem().string() : hashOf(file)))
            fs::remove(file, none);
    }
    for (auto& file : files::list(folder(), ".bundle")) {
        std::string name = file.filename().string();
        if (std::any_of(keys.begin(), keys.end(), [&](auto& key) { return key.find(name) != std::string::npos; }))
            continue;
        Logger::Log("CleanCacheByContentKeys: {0}", name);
        fs::remove(file, none);
        cacheInfo.erase(name);
    }
    SaveToJson(CacheInfoPath());
}

std::vector<std::string> AssetBundleCacheManager::GetDiffCatalogKeys(const std::string& id,
                                                                     std::vector<std::string> keys) const {
    auto known = diffCatalogKeys.find(id);
    if (known == diffCatalogKeys.end()) return {};
    std::erase_if(keys, [&](auto& key) {
        return std::find(known->second.begin(), known->second.end(), key) != known->second.end();
    });
    return keys;
}

void AssetBundleCacheManager::CleanCacheInfoByFileName() {
    LoadFromJson(StreamingAssetCacheInfoPath());
    for (auto& file : files::list(StreamingAssetCacheInfoPath().parent_path(), ".bundle"))
        cacheInfo.erase(file.filename().string());
    SaveToJson(CacheInfoPath());
}
