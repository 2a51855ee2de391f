#pragma once

#include "engine/content/loading.h"
#include "engine/platform/platform.h"
#include "game/base/mono_singleton.h"

// The current version, as reported by the server.
struct VersionInfo {
    std::string appversion, resversion, remoteurl;
    void useRoot() const; // sets the remote content root to this version's folder; throws if that is unknown or unsafe
};

void recordStartupStep(int step); // reports the step to the launcher

// The last step that the update has begun. `Version` and `Hash` are never set.
enum class HotState { None, Version, Hash, Json, Download, StopDownload };

// Updates the content to the version that `UncomporessResource` has found: downloads the catalogs and then the missing
// bundles, and records the new version. If the update is interrupted, downloaded bundles are kept.
class Updater : public Varnholt::Framework::MonoSingleton<Updater>, public Varnholt::Framework::IInitializable {
public:
    HotState hotState = HotState::None; // the step to resume when the network is back
    std::string VersionURL = "CDN地址"; // address of the version record, from the deployment's "versionUrl"
    engine::Event<std::string> FirstAddressError, VerionCheckError, UpdateError;
    engine::Event<std::string> VerionUpdateError; // only scripts raise it
    engine::Event<float> ResourceSize;            // megabytes
    engine::Event<float> DowonloadPercent;        // 0 to 1
    engine::Event<> DownloadComplete, DisconnectNet, ReconnectNet;
    bool isNeedRestart = true; // only scripts read and clear it; an update of the boot settings sets it again
    std::vector<std::string> updateKeys;
    engine::RoutineHandle downloadRoutine;
    engine::Reachability lastReachability = engine::Reachability::None;
    bool isNeedUpdate = false;
    std::vector<std::string> allKeys;
    VersionInfo versionInfo;

    void Init() override;
    void Dispose() override;
    void Startup() override { SetAddress(); }
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }

    void SetAddress();
    void checkCatalogs(); // starts `CheckForCatalogUpdates`, or restarts it if it is running
    engine::Routine CheckForCatalogUpdates();
    engine::Routine GetDownloadSize();
    void StartDownLoad();
    engine::Routine DownLoad();
    void StopDownLoad();
    void CheckNetworkStatus(); // call it regularly; pauses the update while there is no network
    void HandleNoNetwork();
    void HandleNetworkAvailable();
    void TryAgin();
    HotState GetHotState() const { return hotState; }
    void EnterGame();
    void CheckNeedRestart();
    void ClearCache();

private:
    engine::Reachability reachability() const;
    void endDownload();
    void finish(); // enters the game, or reports why that failed
    void fail(const std::string& why);
    void checkFailed(const std::string& what, const std::string& why);
    bool areKeysKnown = false; // true once a check has filled `updateKeys`
    engine::RoutineHandle check;
    engine::Keep<engine::Loading> download;
};
