/*
 * Brings the game from its boot object to its running scripts, and shuts it down again. Two
 * routines run side by side: one starts the queued services in turn, the other shows logo and
 * notice, after which `startApp` is set; the app starts once both are through. `InitGameLauncher`
 * has to come before `StartGame`, because it fills the queue that `EnterGame` empties. The first
 * request to quit is held back while the services shut down, and is then repeated. Scripts can
 * replace the methods that begin with `HOTFIX`.
 */
#include "game/app/game_launch.h"

#include "engine/graphics/camera.h"
#include "engine/platform/platform.h"
#include "engine/reflect/json.h"
#include "engine/scene/scripted_routine.h"
#include "engine/ui/rectangle.h"
#include "game/ads/ads_manager2.h"
#include "game/app/boot_loader.h"
#include "game/app/start_message.h"
#include "game/arrival/http_client_wrapper.h"
#include "game/arrival/update_tip.h"
#include "game/arrival/updater.h"
#include "game/base/url_setting.h"
#include "game/base/version_extends.h"
#include "game/controls/input_bridge.h"
#include "game/debug/debug_console_manager.h"
#include "game/player/player_controller.h"
#include "game/render/graph_setting.h"
#include "game/render/screen_fader.h"
#include "game/scripts/hot_update_lua.h"
#include "game/scripts/lua_manager.h"
#include "game/scripts/observer.h"
#include "game/sound/audio_manager.h"
#include "game/ui/multi_lang_manager.h"
#include "game/ui/ui_controller.h"

using namespace engine;

namespace Varnholt {

using namespace Framework;

// Null if either the object or its component is absent, so callers can skip a step that the
// present scene doesn't support.
template <class T> static T* componentAt(World& world, const char* path) {
    SceneObject* object = world.find(path);
    return object ? object->get<T>() : nullptr;
}

void GameLaunch::onCreate() {
    // HTTPS by default, because the report contains data about the player's device.
    std::string scheme = deployment().text("statisticsScheme", "https");
    // An address that is already set takes precedence over the deployment's.
    if (logUrl.empty()) logUrl = URLSetting::address("statisticsHost", scheme + "://{0}:8030/clistatisticj");
}

void GameLaunch::onEnable() {
    quitQuery = world().addQuitQuery([this] { return HandleApplicationQuit(); });
}
// The query captures `this`, so it must not stay registered longer than the launcher is enabled.
void GameLaunch::onDisable() { world().removeQuitQuery(quitQuery); }

// The boot loader also calls `InitGameLauncher` and `StartGame`; only the first call of each has an effect.
void GameLaunch::onStart() {
    InitGameLauncher();
    StartGame();
}

void GameLaunch::InitGameLauncher() {
    HOTFIX(void, InitGameLauncher);
    // A second run would queue every service below again.
    if (std::exchange(isInitialized, true)) return;
    if (enableDebugConsole) DebugConsole::Instance().Init();
    world().runsInBackground = true;
    Instance = Ref<GameLaunch>(this);
    running = Ref<Launcher>(this);
    // The order matters, because `EnterGame` starts services from the front and waits for each
    // one. Entries that are already in the queue come before these.
    monosingletons.insert(monosingletons.end(),
                          {LoggerHelper::Instance(), MultiLangManager::Instance(), HotUpdateLua::Instance(),
                           LuaManager::Instance(), AudioManager::Instance(), DebugConsoleManager::Instance(),
                           GraphSetting::Instance()});
    gameStartTime = 0;
}

void GameLaunch::StartGame() {
    HOTFIX(void, StartGame);
    if (std::exchange(isStarted, true)) return;
    if (Camera* camera = Camera::main())
        camera->cullingMask = 1 << 5; // the UI's layer, for logo and notice; the app enables the others
    start(ShowLogo());
    // Kept so that quitting can stop the routine halfway through the services.
    entering = start(EnterGame());
    world().clock.step = 0.02f;
}

// --- the start of the services

Routine GameLaunch::EnterGame() {
    bool hasUpdate = false;
    for (size_t finished = 0; !monosingletons.empty();) { // scripts may add services during the loop
        Ref<ServiceBase> service = monosingletons.front();
        monosingletons.erase(monosingletons.begin());
        // Determined before the wait, because the service may no longer exist after it.
        bool isUpdater = dynamic_cast<Updater*>(service.get());
        co_await startService(service);
        ++finished;
        // Recomputed in each round, because the queue can grow. The progress can therefore fall: 3
        // finished and 1 waiting give 0.75, but if the fourth service adds 4 others, the next
        // value is 4 / 8 = 0.5.
        size_t total = finished + monosingletons.size();
        UpdateTip* overlay = *UpdateTip::Instance;
        if (overlay && hasUpdate) overlay->SetProgress(float(finished) / float(total), 0.15f);
        if (overlay && isUpdater) overlay->StartIniting();
        // Set after the two checks above, so the updater's own round calls `StartIniting`, and
        // `SetProgress` is called from the following round on.
        hasUpdate |= isUpdater;
        co_await seconds(0.1);
    }
    if (UpdateTip* overlay = *UpdateTip::Instance; overlay && hasUpdate) overlay->EndIniting();
    // Whichever routine is slower decides when the app starts. If `startApp` is never set, the
    // game stays here.
    co_await until([this] { return startApp; });
    enterApp();
    co_await seconds(10); // the first scene can still end the program
    // Removes the file that marks an unfinished start, unless `finishStart` finds a reason to keep
    // it. A crash before this point leaves the file, and the next start then tries to install
    // updates first.
    BootLoader::finishStart();
}

// Returns when the service is ready, has been destroyed, or is optional and has failed; a required
// service is retried until it succeeds. A service that isn't `IInitializable` needs no start and
// returns at once.
Routine GameLaunch::startService(Ref<ServiceBase> service) {
    constexpr double warningInterval = 10, optionalTimeout = 30; // real seconds
    auto* initializable = dynamic_cast<IInitializable*>(service.get());
    if (!initializable) co_return;
    // Copied now, because the last log line needs the name even if the service is gone by then.
    std::string name(classOf(*service).shortName());
    double startTime = world().realTime(), lastWarning = startTime;
    auto attempt = [service, initializable] {
        // Without this, a retry would at once be judged by the failure of the attempt before it.
        service->startupFailure.clear();
        try {
            initializable->Startup();
        } catch (const std::exception& failure) {
            logException("the start of a service");
            // Turns an exception into the same kind of failure as a timeout, so that the loop
            // below handles both in one place.
            service->startupFailure = failure.what();
        }
    };
    attempt();
    // `initializable` is a plain pointer into the service, so the reference has to be tested
    // first.
    while (service && !initializable->IsInitialized()) {
        double now = world().realTime();
        // The timeout is tested only together with a warning. At usual frame rates the warnings
        // come just after 10, 20 and 30 s, and the third one gives up an optional service. A
        // required service is only reported, and the wait goes on.
        if (now - lastWarning >= warningInterval) {
            lastWarning = now;
            Logger::LogError("{0} is still not ready after {1:F0} s", name, now - startTime);
            if (!service->isRequired && now - startTime >= optionalTimeout)
                service->startupFailure = "it took too long";
        }
        if (!service->startupFailure.empty()) {
            Logger::LogError("{0} could not start: {1}", name, service->startupFailure);
            if (!service->isRequired) co_return; // the game continues without this service
            // Has to be reset before the message appears, or the answer to an earlier message
            // would end the wait below immediately.
            retryRequested = false;
            StartMessage::show(world(), "The game could not load what it needs.\n游戏所需内容加载失败。",
                               "Try again 重试", [launcher = Ref<GameLaunch>(this)] {
                                   // The message may outlive the launcher, hence the reference and
                                   // its test.
                                   if (launcher) launcher->retryRequested = true;
                               });
            co_await until([this] { return retryRequested; });
            if (service) attempt();
        }
        co_await nextFrame();
    }
    // This time includes failed attempts and the wait for the player's answer.
    Logger::Log("{0} started in {1:F1} ms", name, (world().realTime() - startTime) * 1000);
}

// Called once all services have been dealt with. If the scripts fail to start, `hasEnterGame`
// stays false, and `OnApplicationFocus` keeps sending them nothing.
void GameLaunch::enterApp() {
    if (shownNotice) shownNotice->destroy();
    try {
        LuaManager::Instance().StartApp();
    } catch (const std::exception&) {
        logException("the start of the app");
        StartMessage::giveUp(world(), "The game's rules could not start.\n游戏规则启动失败。");
        return;
    }
    hasEnterGame = true;
}

// --- logo and notice

Routine GameLaunch::ShowLogo() {
    co_await nextFrame();
    // This wait has no time limit. Because `BeginEnterGame` comes later in this routine, the app
    // doesn't start either until the headset is active.
    if (haveHMD) co_await until([] { return Hestan::InputBridge::Instance().HMDActive; });
    if (auto* rig = componentAt<Hestan::HestanPlayerController>(world(), "Boot/MaleContrller/PlayerController")) {
        rig->object().setLocalPosition(Vector3(0));
        rig->OnSetCameraRigPos();
    }
    co_await seconds(0.5);
    if (startLogo && startLogoParent) {
        if (auto* panels = componentAt<UIController>(world(), "Boot/UIRoot")) panels->ForceFrontCenter();
        // A logo that can't be instantiated must not end this routine, because `EnterGame` would
        // then wait for `startApp` forever.
        guarded("showing the logo", [this] {
            shownLogo = startLogo->instantiate(world(), startLogoParent);
            shownLogo->setLocalPose(startLogoPos, noRotation);
            shownLogo->setLocalScale(Vector3(1));
        });
    }
    co_await seconds(startGameAnimTime);
    if (shownLogo) shownLogo->destroy();
    // False if there is no notice or if it can't be instantiated; in both cases nothing else would
    // call `BeginEnterGame`.
    bool isNoticeShown = uiSafeMessage && guarded("showing the notice", [this] {
                             shownNotice = uiSafeMessage->instantiate(world(), startLogoParent);
                         });
    if (!isNoticeShown) BeginEnterGame(); // otherwise the notice calls it
}

void GameLaunch::BeginEnterGame() {
    HOTFIX(void, BeginEnterGame);
    start(enterSoon());
}

Routine GameLaunch::enterSoon() {
    co_await seconds(1);
    startApp = true;
}

void GameLaunch::OnApplicationFocus(bool focus) {
    HOTFIX(void, OnApplicationFocus, focus);
    // Before the app has started, no script is ready to receive the event, so earlier changes of
    // focus are dropped.
    if (hasEnterGame) Observer::Instance().Dispatch(45002, {focus});
}

SceneObject& GameLaunch::InstantiateObject(Template& source) {
    double startTime = world().realTime();
    SceneObject& made = source.instantiate(world());
    // Covers the instantiation alone, in whole milliseconds: 0.0129 s is logged as 12.
    Logger::Log("Instantiate use {0}ms", int64_t((world().realTime() - startTime) * 1000));
    // The parent comes first, because the offsets, scale and position set below are relative to
    // it.
    made.setParent(world().find("UIRoot/RootOffset/LuanchLayer"), false);
    if (auto* rectangle = made.get<Rectangle>()) {
        rectangle->setOffsetMin({0, 0});
        rectangle->setOffsetMax({0, 0});
    }
    made.setLocalScale(Vector3(1));
    made.setLocalPosition(Vector3(0));
    return made;
}

// --- quitting

bool GameLaunch::HandleApplicationQuit() {
    HOTFIX(bool, HandleApplicationQuit);
    // The second request, which comes from `quitSoon`, ends here and lets the program quit. The
    // first one returns false below, which gives the cleanup and the last frames their time.
    if (isQuitting) return true;
    isQuitting = true;
    // Leaving during the start is no failed start. `EnterGame` can't note this itself any more,
    // because it is stopped next.
    BootLoader::finishStart();
    if (entering) entering->stop(); // otherwise services could start after their shutdown
    start(quitSoon());              // first, so that the game quits even when a service fails to shut down
    BeforeApplicationQuit();
    // The end of the scripts has removed the room, but the hands are still drawn until the game is over.
    if (auto* fader = world().first<Hestan::ScreenFader>()) fader->SetSceneAlpha(1, true);
    return false;
}

Routine GameLaunch::quitSoon() {
    // The world's clocks stand still while another window has the focus, so `realSeconds` would never end.
    std::function<bool()> isDue = [this, due = world().realTime() + 0.1] { return world().realTime() >= due; };
    co_await until(isDue);
    world().quit();
}

// Shuts the services down from left to right. Each has its own guard, so one that throws doesn't
// keep the others from being shut down.
template <class... Services> static void endAll() {
    (guarded(format("shutting down {0}", classOf<Services>().shortName()), [] { Services::Instance().Dispose(); }),
     ...);
}

void GameLaunch::BeforeApplicationQuit() {
    HOTFIX(void, BeforeApplicationQuit);
    Logger::Log("Game is quitting, do cleanup here!");
    // The scripts end first, while the services that they may still call exist.
    endAll<LuaManager, AudioManager, GraphSetting, MultiLangManager, DebugConsoleManager, LoggerHelper, AdsManager2>();
}

void GameLaunch::OnExitGame() {
    HOTFIX(void, OnExitGame);
    // No cleanup is needed here, because this request also passes through `HandleApplicationQuit`.
    world().quit();
}

void GameLaunch::OnQuitGameUI() {
    HOTFIX(void, OnQuitGameUI);
    // Repeated calls don't stack messages on top of each other.
    if (!shownQuitMessage && uiQuitMessage) shownQuitMessage = uiQuitMessage->instantiate(world(), quitParent);
}

// --- the device's report

static std::string deviceReport(const Platform& platform) {
    Json device, report;
    device["deviceName"] = platform.deviceName;
    device["platform"] = "PCVR";
    device["ip"] = ""; // the game doesn't know its external address
    device["system_lan"] = platform.language;
    device["device_id"] = platform.deviceId;
    device["client_version"] = Json::parse(VersionExtends::GetVersionInfo()).dump();
    report["protoId"] = 20018;
    // The device's data is sent as a text that contains JSON, not as a nested object, so a
    // receiver has to parse twice. `client_version` is such a text inside this one and needs a
    // third pass.
    report["buf"] = device.dump();
    return report.dump();
}

void GameLaunch::SendDeviceInfo() {
    HOTFIX(void, SendDeviceInfo);
    // The answer arrives later. Its handler uses nothing of the launcher, which may be gone by
    // then.
    HttpClientWrapper::Instance().PostRequest(logUrl, deviceReport(world().part<Platform>()),
                                              [](WebRequest*, WebResponse* response) {
                                                  if (response->isSuccess())
                                                      Logger::Log("Request finished Successfully! " + response->text());
                                                  else
                                                      Logger::LogError("Request finished failure! " + response->text());
                                              });
}

// --- flags, and steps that scripts may replace

void GameLaunch::OnSetLoggerEnableState(bool on) {
    HOTFIX(void, OnSetLoggerEnableState, on);
    Logger::isEnabled = on;
}

bool GameLaunch::OnGetLoggerEnableState() {
    HOTFIX(bool, OnGetLoggerEnableState);
    return *Logger::isEnabled;
}

bool GameLaunch::OnGetRecordEnableState() {
    HOTFIX(bool, OnGetRecordEnableState);
    return IsRecordEnabled;
}

bool GameLaunch::OnGetNewGuideState() {
    HOTFIX(bool, OnGetNewGuideState);
    return IsNewGuide;
}

void GameLaunch::OnSeNewGuideState(bool on) {
    HOTFIX(void, OnSeNewGuideState, on);
    IsNewGuide = on;
}

bool GameLaunch::OnGetIsHttps() {
    HOTFIX(bool, OnGetIsHttps);
    return isHttps;
}

// Does nothing unless a script supplies the step.
void GameLaunch::RecordStartupLog(int stepType) { HOTFIX(void, RecordStartupLog, stepType); }

// Without a script's version this returns an empty routine, so callers can wait for it in either
// case. The three methods below work alike.
Routine GameLaunch::InitAppVersion() {
    HOTFIX(ScriptedRoutine, InitAppVersion);
    return nothing();
}

Routine GameLaunch::InitChannel() {
    HOTFIX(ScriptedRoutine, InitChannel);
    return nothing();
}

Routine GameLaunch::InitNoticeTipPrefab() {
    HOTFIX(ScriptedRoutine, InitNoticeTipPrefab);
    return nothing();
}

Routine GameLaunch::InitLaunchPrefab() {
    HOTFIX(ScriptedRoutine, InitLaunchPrefab);
    return nothing();
}

}

using namespace Varnholt;
DESCRIBE(Varnholt::GameLaunch, Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(frameTextContents, haveHMD);
    // A property, because the value lives in `Logger` and not in a field of the launcher. Access
    // goes through the two methods, and so through their script replacements too.
    property<&Self::OnGetLoggerEnableState, &Self::OnSetLoggerEnableState>("IsLoggerEnable").isStored = true;
    FIELDS(IsRecordEnabled, enableDebugConsole, IsNewGuide, UseNewLogin, DefaultServerIndex, cacheDebugTimeStampsKey,
           deubgTimeStamps, monosingletons, startLogo, uiSafeMessage, uiQuitMessage, startLogoParent, quitParent,
           startGameAnimTime, gameStartTime, startLogoPos, InitScene, isHttps, logUrl, loadFromAssetBundle, startApp);
    METHODS(InitGameLauncher, StartGame, BeginEnterGame, RecordStartupLog, OnExitGame, OnQuitGameUI, SendDeviceInfo,
            OnSetLoggerEnableState, OnGetLoggerEnableState, OnGetRecordEnableState, OnGetNewGuideState,
            OnSeNewGuideState, OnGetIsHttps);
}
