#pragma once

#include "engine/content/content.h"
#include "engine/scene/template.h"
#include "game/base/launcher.h"
#include "game/base/logger.h"
#include "game/base/mono_singleton.h"

namespace Varnholt {

// The launcher of the boot object: shows the logo and a notice, starts the services one after the other and then the
// app, and shuts the services down before the game quits.
class GameLaunch : public Launcher {
public:
    static inline engine::PerWorld<engine::Ref<GameLaunch>> Instance;

    bool haveHMD = true; // true: the logo waits until a headset is worn or emulated
    bool IsRecordEnabled = false;
    bool enableDebugConsole = true;
    bool IsNewGuide = false;
    // The services that still have to be started, in order. Scripts may add services.
    std::vector<engine::Ref<Framework::ServiceBase>> monosingletons;
    engine::Keep<engine::Template> startLogo, uiSafeMessage, uiQuitMessage;
    engine::Ref<engine::SceneObject> startLogoParent, quitParent;
    float startGameAnimTime = 5.5f; // seconds that the logo is shown
    engine::Vector3 startLogoPos{0};
    bool isHttps = false;
    std::string logUrl;    // address that `SendDeviceInfo` posts to
    bool startApp = false; // true once the app may start, after the notice

    // --- no effect; stored for scripts
    static inline engine::PerWorld<std::map<std::string, engine::Keep<engine::TextAsset>>> frameTextContents;
    bool UseNewLogin = true;
    int DefaultServerIndex = -1;
    int deubgTimeStamps = 2147483647;
    float gameStartTime = 0;
    engine::Callback<void()> InitScene;
    bool loadFromAssetBundle = false;

    void onCreate() override;
    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFocus(bool focused) override { OnApplicationFocus(focused); }

    void InitGameLauncher();
    void StartGame();
    void BeginEnterGame() override;
    void OnApplicationFocus(bool focus);
    bool HandleApplicationQuit(); // false on the first call, which shuts the services down and then quits
    void OnExitGame() override;
    void OnQuitGameUI();
    void SendDeviceInfo();
    void RecordStartupLog(int stepType) override; // does nothing unless a script's hot fix replaces it
    engine::SceneObject& InstantiateObject(engine::Template& source);

    // These do nothing unless a script's hot fix replaces them.
    engine::Routine InitAppVersion();
    engine::Routine InitChannel();
    engine::Routine InitNoticeTipPrefab();
    engine::Routine InitLaunchPrefab();

    void OnSetLoggerEnableState(bool on);
    bool OnGetLoggerEnableState();
    bool OnGetRecordEnableState();
    bool OnGetNewGuideState();
    void OnSeNewGuideState(bool on);
    bool OnGetIsHttps();

private:
    DESCRIBED;
    void BeforeApplicationQuit();
    engine::Routine EnterGame();
    engine::Routine startService(engine::Ref<Framework::ServiceBase> service);
    void enterApp();
    engine::Routine ShowLogo();
    engine::Routine enterSoon();
    engine::Routine quitSoon();

    engine::Ref<engine::SceneObject> shownLogo, shownNotice, shownQuitMessage;
    bool isQuitting = false, isInitialized = false, isStarted = false, retryRequested = false;
    int quitQuery = 0;
    engine::RoutineHandle entering;
};

}
