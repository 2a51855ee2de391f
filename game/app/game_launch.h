#pragma once

#include "engine/content/content.h"
#include "engine/scene/template.h"
#include "game/base/launcher.h"
#include "game/base/logger.h"
#include "game/base/mono_singleton.h"

namespace Varnholt {

// The launcher of the boot object: starts the services one after the other, shows logo and notice, enters the app, and
// ends the game in order.
class GameLaunch : public Launcher {
public:
    static inline engine::PerWorld<engine::Ref<GameLaunch>> Instance;
    static inline engine::PerWorld<std::map<std::string, engine::Keep<engine::TextAsset>>>
        frameTextContents; // for scripts

    bool haveHMD = true; // the logo waits for a worn headset; the emulated one counts
    bool IsRecordEnabled = false;
    bool enableDebugConsole = true;
    bool IsNewGuide = false;
    bool UseNewLogin = true;
    int DefaultServerIndex = -1;
    int deubgTimeStamps = 2147483647;
    std::vector<engine::Ref<Framework::ServiceBase>> monosingletons; // the queue; scripts may add to it
    engine::Keep<engine::Template> startLogo, uiSafeMessage, uiQuitMessage;
    engine::Ref<engine::SceneObject> startLogoParent, quitParent;
    float startGameAnimTime = 5.5f; // seconds that the logo stays
    float gameStartTime = 0;
    engine::Vector3 startLogoPos{0};
    engine::Callback<void()> InitScene;
    bool isHttps = false;
    std::string logUrl; // where `SendDeviceInfo` reports to
    bool loadFromAssetBundle = false;
    bool startApp = false;

    void onCreate() override;
    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFocus(bool focused) override { OnApplicationFocus(focused); }

    void InitGameLauncher();
    void StartGame();
    void BeginEnterGame() override;
    void OnApplicationFocus(bool focus);
    bool HandleApplicationQuit(); // whether the application may quit now
    void OnExitGame() override;
    void OnQuitGameUI();
    void SendDeviceInfo();
    void RecordStartupLog(int stepType) override; // does nothing; the scripts' hot-fix layer may
    engine::SceneObject& InstantiateObject(engine::Template& source);
    engine::Routine InitAppVersion(); // these four end at once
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

    engine::Ref<engine::SceneObject> _startLogo, _uiSafeMessage, _uiQuitMessage;
    std::string externalIpAffress;
    bool isQuitting = false, isFilled = false, isStarted = false, triesAgain = false;
    int quitQuery = 0;
    engine::RoutineHandle entering;
};

}
