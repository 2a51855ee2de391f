/*
 * Brings the content to the version that `UncomporessResource` has found. `SetAddress` sets the
 * content root and either finishes at once or starts the catalog check. The check fills
 * `updateKeys`, `GetDownloadSize` measures what they need, `DownLoad` fetches it, and `finish`
 * switches to the new content. A step that fails raises an event and stops there. `hotState` and
 * `areKeysKnown` then decide where a retry or a returning network takes up the work.
 */
#include "game/arrival/updater.h"

#include "engine/reflect/names.h"
#include "engine/ui/label.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/arrival/content_location_ext.h"
#include "game/arrival/uncomporess_resource.h"
#include "game/base/launcher.h"
#include "game/base/logger.h"
#include "game/base/version_extends.h"

using namespace engine;
using Varnholt::Logger;

void recordStartupStep(int step) {
    if (auto& launcher = *Varnholt::Launcher::running) launcher->RecordStartupLog(step);
}
static std::string sinceStart() { return numberText(World::current().realTime(), 3); }
static void append(std::vector<std::string>& keys, const std::vector<std::shared_ptr<Catalog>>& catalogs) {
    for (auto& catalog : catalogs) keys.insert(keys.end(), catalog->keys.begin(), catalog->keys.end());
}

void Updater::Init() {
    isNeedUpdate = false;
    VersionURL = deployment().text("versionUrl", VersionURL);
    // Starting from the present state means that `CheckNetworkStatus` reacts only to a later
    // change.
    lastReachability = reachability();
}

void Updater::Dispose() {
    endDownload();
    ServiceBase::Dispose();
}

Reachability Updater::reachability() const { return world().part<Platform>().reachability(); }

void VersionInfo::useRoot() const {
    // Trailing slashes are removed so that joining adds exactly one: "cdn//" and "1.2.3" give
    // "cdn/1.2.3/". A root made only of slashes becomes empty and is refused.
    std::string root = remoteurl;
    while (root.ends_with('/')) root.pop_back();
    if (root.empty() || resversion.empty()) throw Error("no version is known");
    ContentLocationExt::SetCustomAddress(root + "/" + resversion + "/", resversion);
}

void Updater::SetAddress() {
    recordStartupStep(13);
    versionInfo = UncomporessResource::Instance().GetVersionInfo();
    auto& [appversion, resversion, remoteurl] = versionInfo;
    Logger::Log("version info :" + appversion + " " + resversion + " " + remoteurl);
    std::string local;
    // Setting the root and reading the recorded version share one handler, so a failure of either
    // ends the step with `FirstAddressError`. The panel's retry then calls this method again.
    try {
        versionInfo.useRoot();
        local = VersionExtends::member(VersionExtends::GetVersionInfo(), "resversion");
    } catch (const std::exception& failure) {
        Logger::LogError("Check for updates failed: " + std::string(failure.what()));
        return FirstAddressError.raise(failure.what());
    }
    // With an error code, `exists` doesn't throw, and a path that can't be examined counts as
    // absent.
    std::error_code none;
    bool isUsed = std::filesystem::exists(world().packagedFolder / "ab", none) ||
                  std::filesystem::exists(world().dataFolder / "version.bytes", none);
    // False if the game's start has found newer catalogs but some of their bundles are still missing.
    bool isNewest = content().newest() == content().catalogs();
    // Equal version numbers are not enough. If local and server both say "1.4.2" but newer
    // catalogs still lack bundles, the update has to go on.
    if (local == resversion && isUsed && isNewest) {
        finish();
    } else {
        Logger::LogError(local != resversion ? "需要更新" : "Android需要更新");
        // Makes `EnterGame` insist on complete content and remove the former content afterwards.
        isNeedUpdate = true;
        checkCatalogs();
    }
    // The catalog check runs as a routine and may still be under way when this is logged.
    Logger::Log("初始化结束：" + sinceStart());
}

// --- catalogs

void Updater::checkFailed(const std::string& what, const std::string& why) {
    Logger::LogError(what + ": " + why);
    VerionCheckError.raise(what + ": " + why + ", check network or contact customer support.");
}

void Updater::checkCatalogs() {
    // Until the new check succeeds, the old keys don't count and no download can start from them.
    areKeysKnown = false;
    // Two checks at once would both write `updateKeys`.
    if (check) check->stop();
    check = start(CheckForCatalogUpdates());
}

Routine Updater::CheckForCatalogUpdates() {
    const char* failing = "Check for updates failed";
    std::string failure;
    try {
        Logger::LogError("开始检查更新：" + sinceStart());
        Task<std::vector<std::string>> looking = content().findUpdates();
        std::vector<std::string> newer = co_await looking;
        Logger::LogError("检查更新结束：" + sinceStart());
        if (newer.empty()) {
            Logger::Log("No updates found");
            // An earlier run may have stored newer catalogs without all their bundles. Their keys
            // are used here, and the download size then shows whether anything is missing.
            append(updateKeys, content().newest());
        } else {
            Logger::Log("Updates detected：" + sinceStart());
            // Set before the catalogs are fetched, so that `TryAgin` restarts the check if the
            // network returns during this step.
            hotState = HotState::Json;
            failing = "Update failed";
            Logger::LogError("开始获取更新内容：" + sinceStart());
            Task<void> updating = content().update(newer);
            co_await updating;
            Logger::LogError("获取更新内容结束：" + sinceStart());
            updateKeys = AssetBundleCacheManager::Instance()->GetUpdateCatalogKeys(newer);
            // Examines `updateKeys`, so it has to follow their assignment.
            CheckNeedRestart();
        }
    } catch (const std::exception& error) {
        failure = error.what();
    }
    // The failure is reported after the handler has ended, so listeners don't run inside the
    // `catch` block.
    if (!failure.empty()) {
        checkFailed(failing, failure);
        co_return;
    }
    // Has to precede `GetDownloadSize`, which calls `StartDownLoad`; that would go back to the
    // check without this flag.
    areKeysKnown = true;
    start(GetDownloadSize());
}

void Updater::CheckNeedRestart() {
    // The flag is only ever set here: a key without the boot path leaves an earlier true value
    // standing.
    for (auto& key : updateKeys) isNeedRestart |= key.find("Res/settings/boot") != std::string::npos;
}

// --- bundles

Routine Updater::GetDownloadSize() {
    Logger::Log("获取下载大小");
    uint64_t size = 0;
    try {
        size = content().downloadSize(updateKeys);
    } catch (const std::exception& failure) {
        checkFailed("Check for updates failed", failure.what());
        co_return;
    }
    Logger::Log("热更资源总大小:" + std::to_string(size));
    if (size > 0) {
        // Converts bytes to megabytes: 52428800 bytes become 50. Listeners need the total before
        // the first `DowonloadPercent`, so this event precedes the download.
        ResourceSize.raise(float(size) / 1048576);
        StartDownLoad();
    } else {
        // Nothing is missing, for instance because an interrupted run had already fetched all
        // bundles. The switch to the new content is still due.
        Logger::Log("没有检测到更新 - 无需下载");
        finish();
    }
}

void Updater::endDownload() {
    // The routine is stopped first because it reads `download` in each frame. With nothing
    // running, the method has no effect.
    if (downloadRoutine) downloadRoutine->stop();
    downloadRoutine = nullptr;
    if (download) download->release();
    download = nullptr;
}

void Updater::StartDownLoad() {
    if (!areKeysKnown) return checkCatalogs(); // a download without keys would seem to complete the update
    // Leaves at most one routine working on `download`.
    endDownload();
    downloadRoutine = start(DownLoad());
}

void Updater::StopDownLoad() {
    // `updateKeys` stay valid, so `TryAgin` can start the download again without a new check.
    hotState = HotState::StopDownload;
    endDownload();
}

Routine Updater::DownLoad() {
    // Set before the network is tested, so that a start without network is also resumed by
    // `TryAgin`.
    hotState = HotState::Download;
    if (reachability() == Reachability::None) {
        DisconnectNet.raise();
        co_return;
    }
    download = content().download(updateKeys);
    while (!download->isDone()) {
        DowonloadPercent.raise(download->progress());
        co_await nextFrame();
    }
    co_await nextFrame();
    // The message is copied because the object that holds it is released next.
    std::string failure = download->failure;
    download->release();
    download = nullptr;
    if (failure.empty()) finish();
    else fail(failure);
}

void Updater::fail(const std::string& why) {
    // The next `StartDownLoad` therefore begins with a catalog check.
    areKeysKnown = false; // the server's content may have changed during the download
    Logger::LogError("资源下载失败: " + why);
    UpdateError.raise(
        format(Label::translated("Download failed: {0}, check network or contact customer support."), why));
}

void Updater::finish() {
    std::string failure;
    try {
        EnterGame();
    } catch (const std::exception& error) { // for example on a full disk
        failure = error.what();
    }
    if (!failure.empty()) fail(failure);
}

void Updater::EnterGame() {
    auto& [appversion, resversion, remoteurl] = versionInfo;
    // The version text is handed over with the switch, so it is saved separately only if nothing
    // was switched. During an update, a refused switch is an error, which `finish` passes to
    // `fail`.
    if (!AssetBundleCacheManager::Instance()->switchToNewest(VersionExtends::text(appversion, resversion))) {
        if (isNeedUpdate) throw Error("some of the new content is missing");
        VersionExtends::SaveVersionInfo(appversion, resversion, false);
    }
    Logger::Log("游戏加载完成！");
    recordStartupStep(14);
    DownloadComplete.raise();
    // Former content is removed only after the switch has succeeded; until then it is still in
    // use.
    if (isNeedUpdate) guarded("removing former content", [this] { ClearCache(); });
    // From here on, `CheckNetworkStatus` and `TryAgin` no longer resume anything.
    initState = Varnholt::Framework::InitState::Inited;
}

void Updater::ClearCache() {
    // Both the catalogs in use and the newest ones contribute keys, which may repeat. Without any
    // keys, nothing is cleaned.
    append(allKeys, content().catalogs());
    append(allKeys, content().newest());
    if (!allKeys.empty()) AssetBundleCacheManager::Instance()->CleanCacheByContentKeys(allKeys);
}

// --- changes of the network

void Updater::CheckNetworkStatus() {
    Reachability now = reachability();
    if (now == lastReachability) return;
    // Stored even when the update is complete, so that one change is handled once.
    lastReachability = now;
    if (IsInitialized()) return; // the update is complete
    if (now == Reachability::None) HandleNoNetwork();
    else HandleNetworkAvailable();
}

void Updater::HandleNoNetwork() {
    // Only a download is stopped. In other states `hotState` stays, and with it the step to
    // resume.
    if (hotState == HotState::Download) StopDownLoad();
    DisconnectNet.raise();
    Logger::LogError("网络链接未打开");
}

void Updater::HandleNetworkAvailable() {
    // Raised before the step resumes: listeners clear the old error first, and a new error from
    // the resumed step then stays visible.
    ReconnectNet.raise();
    TryAgin();
    Logger::Log("流量 OR  WIFI");
}

void Updater::TryAgin() {
    Logger::Log(nameOf(hotState));
    if (IsInitialized()) return; // the update is complete
    switch (hotState) {
    // Covers the time before newer catalogs are found. A check that failed there waits for the
    // retry button.
    case HotState::None: break;
    case HotState::Version: return SetAddress();
    case HotState::Hash:
    // The catalogs have to be complete before any keys are known, so this state goes back to the
    // check.
    case HotState::Json: return checkCatalogs();
    case HotState::Download:
    case HotState::StopDownload: return StartDownLoad();
    }
}

DESCRIBE_ENUM(HotState, None, Version, Hash, Json, Download, StopDownload);
DESCRIBE(VersionInfo, Record) { FIELDS(appversion, resversion, remoteurl); }

DESCRIBE(Updater, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    property<&Self::GetHotState>("HotState");
    FIELDS(VersionURL);
    EVENTS(FirstAddressError, VerionCheckError, VerionUpdateError, UpdateError, ResourceSize, DowonloadPercent,
           DownloadComplete, DisconnectNet, ReconnectNet);
    FIELDS(isNeedRestart);
    METHODS(Startup, SetAddress, StartDownLoad, StopDownLoad, CheckNetworkStatus);
}
