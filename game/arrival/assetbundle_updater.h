#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"

// Asks the start-up service for the game's servers and the current versions, and can fetch a whole new application. Its
// scripts' hot-fix layer fills the steps that do nothing here.
class AssetbundleUpdater : public engine::Component {
public:
    using Routine = engine::Routine;
    static inline int MAX_DOWNLOAD_NUM = 5;
    static inline int UPDATE_SIZE_LIMIT = 5242880;                       // bytes: the player is asked from here on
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

    // --- for the hot-fix layer to fill
    Routine InternalGetUrlList();
    Routine CheckIfNeededUpdate(bool isInternal);
    Routine StartUpdate();
    Routine DownloadLocalServerAppVersion();
    Routine DownloadLocalServerResVersion();
    Routine DownloadHostManifest(const std::string& downloadManifestUrl, bool isInternal);
    Routine GetDownloadAssetBundlesSize();
    void Update(); // each frame
    void DownloadGameSuccess();
    void DownloadGameFail();

private:
    DESCRIBED;
    Routine timed(const char* step, Routine routine); // logs how long it took
    Routine checkAll();
    Routine askChannel();
    Routine compareVersions(bool isInternalVersion);
    Routine askForServers();
    Routine update(bool isInternal);
    void takeServers(const std::string& answer); // throws for what is no list of them
    void say(const std::string& status);
    void showProgress(float progress);
};
