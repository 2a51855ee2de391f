#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"

// Requests the addresses of the game's servers and the current versions from the start-up service, and can download a
// new application. Some steps do nothing unless a script's hot fix replaces them.
class AssetbundleUpdater : public engine::Component {
public:
    using Routine = engine::Routine;
    static inline int MAX_DOWNLOAD_NUM = 5;        // has no effect
    static inline int UPDATE_SIZE_LIMIT = 5242880; // bytes; the player is asked before downloads of at least this size
    static inline std::string APK_FILE_PATH = "/gameclient_{0}_{1}.apk"; // channel, version

    std::string resVersionPath, noticeVersionPath;
    std::string clientAppVersion, serverAppVersion, clientResVersion, serverResVersion;
    bool needDownloadGame = false, needUpdateGame = false;
    engine::Ref<engine::Label> statusText;
    engine::Ref<engine::Slider> slider;

    void onCreate() override;
    void onStart() override;
    void onFrame() override { Update(); }

    void StartCheckUpdate();
    void TestHotfix();
    Routine CheckUpdateOrDownloadGame();
    Routine InitLocalVersion();
    Routine InitSDK();
    Routine GetUrlListAndCheckUpdate(bool isInternalVersion);
    Routine OutnetGetUrlList();
    Routine CheckGameUpdate(bool isInternal);
    Routine UpdateFinish();
    Routine StartGame();
    Routine DownloadGame();
    void DownloadGameForAndroid();
    bool ShowUpdatePrompt(int downloadSize);
    std::string KBSizeToString(int kbSize);

    // --- these do nothing unless a script's hot fix replaces them
    Routine InternalGetUrlList();
    Routine CheckIfNeededUpdate(bool isInternal);
    Routine StartUpdate();
    Routine DownloadLocalServerAppVersion();
    Routine DownloadLocalServerResVersion();
    Routine DownloadHostManifest(const std::string& downloadManifestUrl, bool isInternal);
    Routine GetDownloadAssetBundlesSize();
    void Update(); // called each frame
    void DownloadGameSuccess();
    void DownloadGameFail();

private:
    DESCRIBED;
    Routine timed(const char* step, Routine routine); // logs the step's duration
    Routine checkAll();
    Routine askChannel();
    Routine compareVersions(bool isInternalVersion);
    Routine askForServers();
    Routine update(bool isInternal);
    void takeServers(const std::string& answer); // throws if the answer is invalid
    void showStatus(const std::string& status);
    void showProgress(float progress);
};
