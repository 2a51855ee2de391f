#pragma once

#include "engine/content/loading.h"
#include "engine/platform/platform.h"
#include "game/base/mono_singleton.h"

// What the server says is current.
struct VersionInfo {
    std::string appversion, resversion, remoteurl;
};

void recordStartupStep(int step); // tells the launcher

enum class HotState { None, Version, Hash, Json, Download, StopDownload };

// Brings the content up to the version that `UncomporessResource` has found: catalogs, then what they name and this
// device lacks, then the record of the new version. What has arrived stays when it is broken off.
class Updater : public Varnholt::Framework::MonoSingleton<Updater>, public Varnholt::Framework::IInitializable {
public:
    HotState m_HotState = HotState::None; // the step that the network's return resumes
    std::string VersionURL = "CDN地址";   // the deployment's "versionUrl"
    engine::Event<std::string> FirstAddressError, VerionCheckError, VerionUpdateError, UpdateError;
    engine::Event<float> ResourceSize;     // megabytes
    engine::Event<float> DowonloadPercent; // 0 to 1
    engine::Event<> DownloadComplete, DisconnectNet, ReconnectNet;
    bool isNeedRestart = true;
    std::vector<std::string> _updateKeys;
    engine::RoutineHandle IDownLoad;
    engine::Reachability LastNet = engine::Reachability::None;
    bool isNeedUpdate = false;
    std::vector<std::string> _totalkeys;
    VersionInfo _versionInfo;

    void Init() override;
    void Dispose() override;
    void Startup() override { SetAddress(); }
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }

    void SetAddress();
    void checkCatalogs(); // starts `CheckForCatalogUpdates`, in place of one under way
    engine::Routine CheckForCatalogUpdates();
    engine::Routine GetDownloadSize();
    void StartDownLoad();
    engine::Routine DownLoad();
    void StopDownLoad();
    void CheckNetworkStatus(); // for its owner to call now and then
    void HandleNoNetwork();
    void HandleNetworkAvailable();
    void TryAgin();
    HotState GetHotState() const { return m_HotState; }
    void EnterGame();
    void CheckNeedRestart();
    void ClearCache();

private:
    engine::Reachability reachability() const;
    void endDownload();
    void finish(); // enters the game, or says why it can't
    void fail(const std::string& why);
    void checkFailed(const std::string& what, const std::string& why);
    bool knowsKeys = false; // a check went through: `_updateKeys` is what this version needs
    engine::RoutineHandle check;
    engine::Keep<engine::Loading> download;
};
