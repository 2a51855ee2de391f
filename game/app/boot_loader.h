#pragma once

#include "engine/content/loading.h"
#include "engine/scene/world.h"

// Starts the game in the boot scene: selects the content to play, downloads what is missing, instantiates the boot
// prefab as the object "Boot", and starts its launcher.
class BootLoader : public engine::Component {
public:
    std::string bootPrefabAddress = "Assets/Res/settings/boot.prefab";
    // Address of the remote content, by default that of the deployment; empty: all content is packaged. The start
    // appends the folder of the content's version.
    std::string remoteurl;
    std::string scene; // scene to enter after the download; set when the boot scene itself was missing

    // Selects the newest content that is complete on this device, and begins to look for newer content on the server.
    // Call it before anything is loaded.
    static void chooseContent();
    static void enter(const std::string& scene); // loads the first scene, after downloading missing content
    // Notes that the game runs, if its scripts have also looked for updates. After a start that didn't get this far,
    // the next one installs updates before it uses any content, because the current release may be the cause.
    static void finishStart();
    static bool hasUpdateServer(); // the deployment names a server with updates
    // True while content is loading. A world that runs faster than real time has to stop its clock during this time.
    static bool isLoadingContent(const engine::World& world);

    void onCreate() override;
    void onStart() override { start(Boot()); }

private:
    engine::Routine Boot();
    engine::Routine InitAddressable();
    engine::Routine InstallUpdates();
    engine::Routine DownloadMissing();
    engine::Routine DownloadNewer(std::string version, bool isShown);
    engine::Routine ShowDownload(engine::Keep<engine::Loading> loading, double bytes);
    void OnBootPrefabLoaded(engine::Loading& handle);
    void giveUp(const std::string& why);
    bool isLoading = false, retryRequested = false;
};
