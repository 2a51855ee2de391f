/*
 * Fills one option container with ad actions and game settings and shows it in the debug console.
 * `begin` runs as a routine after the start, makes sure that the console records the log, and
 * calls `addOptions`. That goes through `DebugConsoleManager` if it has started, and straight to
 * the console otherwise. The option callbacks capture this component, so `onDestroy` takes the
 * container out of the console.
 */
#include "game/debug/gm_custom_options.h"

#include "engine/content/content.h"
#include "engine/graphics/pipeline.h"
#include "engine/scene/template.h"
#include "engine/scene/time_stop.h"
#include "engine/scene/wanted_scene.h"
#include "game/ads/ads_manager.h"
#include "game/scripts/lua_manager.h"

#include <malloc.h>

using namespace engine;
using Manager = DebugConsoleManager;

Routine GMCustomOptions::begin() {
    // Gives other components a frame to start, so that the console and its manager may already be
    // initialized.
    co_await nextFrame();
    if (!DebugConsole::Instance().IsInitialized()) {
        logWarning("调试控制台未初始化，尝试手动初始化");
        DebugConsole::Instance().Init();
        co_await seconds(0.1);
    }
    logInfo("开始初始化GMCustomOptions");
    // An exception ends the setup but not the game. Options added before it stay in the container.
    try {
        addOptions();
    } catch (const std::exception& failure) {
        logError("初始化GMCustomOptions失败: {0}", failure.what());
    }
}

void GMCustomOptions::addOptions() {
    // Read once, so that the container is registered by exactly one of the two ways.
    bool isManaged = Manager::Instance().IsInitialized();
    logInfo("{0}", isManaged ? "通过DebugConsoleManager创建动态选项容器" : "直接创建动态选项容器");
    container = isManaged ? Manager::Instance().CreateContainer() : make<DebugOptionContainer>();
    addAdOptions();
    logInfo("广告选项已初始化");
    addGameOptions();
    if (!isManaged) DebugConsole::Instance().AddOptionContainer(*container);
    // Needed for the managed way: that container was registered while still empty, so an open
    // panel doesn't show its options yet.
    DebugConsole::Instance().refresh();
    logInfo("{0}", isManaged ? "选项已通过DebugConsoleManager注册" : "选项已注册到调试控制台");
}

void GMCustomOptions::onDestroy() {
    // Empty if the component is destroyed before the routine gets to `addOptions`.
    if (!container) return;
    DebugConsole::Instance().RemoveOptionContainer(*container);
    logInfo("动态选项容器已从调试控制台移除");
}

void GMCustomOptions::TestDebugConsole() {
    if (!DebugConsole::Instance().IsInitialized()) return logError("调试控制台实例不存在");
    logInfo("调试控制台实例存在");
    // Opens the log tab, the default of `ShowPanel`.
    DebugConsole::Instance().ShowPanel();
}

// The older ad layer only exists in scenes with ads.
void GMCustomOptions::addAdOptions() {
    using AdsPlugin::AdsManager;
    int priority = 0;
    // The priority counts up, so the buttons appear in the order of the calls below. The ads
    // manager is looked up at each press, because the scene may have changed since the option was
    // made.
    auto add = [&](const char* label, void (*ask)(AdsManager & ads)) {
        container->AddOption(*Manager::CreateOptionFromMethod(label, "广告工具", ++priority, [=] {
            if (auto& ads = *AdsManager::Instance) ask(*ads);
            else logWarning("this scene has no ads: {0}", label);
        }));
    };
    add("加载Banner广告", [](AdsManager& ads) { ads.LoadBanner(); });
    add("展示Banner广告", [](AdsManager& ads) { ads.ShowBanner(); });
    add("加载插屏广告", [](AdsManager& ads) { ads.LoadInterstitial(); });
    add("展示插屏广告", [](AdsManager& ads) { ads.ShowInterstitial({}, {}, {}); });
    add("加载激励广告", [](AdsManager& ads) { ads.LoadRewardedVideo(); });
    add("展示激励广告", [](AdsManager& ads) { ads.ShowRewardedVideo({}, {}, {}, {}); });
}

static void reloadScene() {
    World& world = World::current();
    // The name is copied, since removing the scene may change `activeScene`. A scene called
    // "Lobby" has the address "scenes/Lobby".
    std::string name = world.activeScene, address = "scenes/" + name;
    Keep<Template> scene = content().load<Template>(address);
    if (scene->isScene()) {
        world.removeScene(name);
        scene->load(world, name);
        return;
    }
    // A room is managed by the scripts. Restart them in this room, so that changes in the scripts take effect too.
    std::string& wanted = world.part<WantedScene>().address;
    // The address is replaced just for the restart and put back afterwards, so a later start isn't
    // sent to this room.
    std::string before = std::exchange(wanted, address);
    guarded("the restart of the scripts", [] { Varnholt::LuaManager::Instance().Restart(); });
    wanted = before;
}

void GMCustomOptions::addGameOptions() {
    const char* category = "GM工具";
    auto action = [&](const char* label, int priority, std::function<void()> run) {
        container->AddOption(*Manager::CreateOptionFromMethod(label, category, priority, std::move(run)));
    };
    // The member pointer selects the flag, so that one helper serves the three bool fields.
    auto flag = [&](const char* label, int priority, bool GMCustomOptions::*own) {
        container->AddOption(*Manager::CreateOptionBool(
            label, category, priority, [this, own] { return this->*own; },
            [=, this](bool on) {
                this->*own = on;
                logInfo("{0}: {1}", label, on);
            }));
    };

    action("重载场景", 1, reloadScene);
    logInfo("添加重载场景选项");
    action("清除本地设置", 2, [this] {
        world().settings->removeAll();
        // Reports success only if the emptied settings were also saved.
        if (world().settings->save()) logInfo("本地设置已清除");
    });
    flag("测试模式", 3, &GMCustomOptions::testMode);
    // Reads the clock but writes through `TimeStops`. The lower limit keeps the game from being
    // frozen here: an input of 0 becomes 0.1.
    container->AddOption(*Manager::CreateOptionFloat(
        "游戏速度", category, 4, [this] { return world().clock.scale; },
        [this](float speed) { world().part<TimeStops>().setScale(clamp(speed, 0.1f, 3)); }));
    flag("显示FPS", 5, &GMCustomOptions::showFps);
    flag("无敌模式", 6, &GMCustomOptions::godMode);
    container->AddOption(*Manager::CreateOptionInt(
        "金币数量", category, 7, [this] { return coinCount; },
        [this](int count) {
            coinCount = std::clamp(count, 0, 999999);
            logInfo("金币数量设置为: {0}", coinCount);
        }));
    action("打印调试信息", 100, [this] { reportState(); });
    action("强制垃圾回收", 101, [] {
        // The scripts are collected first, so that the memory they free can go back to the system
        // in the next step.
        if (Vm* scripts = Varnholt::LuaManager::LuaEnv()) scripts->collect();
        malloc_trim(0); // returns freed memory to the system
        logInfo("已执行垃圾回收");
    });
    // Priority 8 places this before the actions with 100 and 101, although it is added last.
    container->AddOption(*Manager::CreateOptionFloat(
        "渲染分辨率缩放", category, 8, [this] { return resolutionScale; },
        [this](float scale) { setResolutionScale(scale); }));
}

void GMCustomOptions::setResolutionScale(float scale) {
    // The stored value is the limited one, so the console's field shows it after an edit: 2
    // becomes 1.5.
    resolutionScale = clamp(scale, 0.1f, 1.5f);
    Quality::current().pipeline().renderScale = resolutionScale;
    logError("渲染管线缩放设置为: {0}", resolutionScale);
    Vector2 screen = screenSize();
    // Rounds halves to the even number: at a scale of 0.5, a side of 1080 gives 540, and 1081 also
    // gives 540.
    auto scaled = [&](float side) { return int(roundEven(double(side * resolutionScale))); };
    logError("渲染分辨率缩放设置为: {0:F2}x (渲染尺寸: {1}x{2}, 显示尺寸: {3}x{4})", resolutionScale, scaled(screen.x),
             scaled(screen.y), int(screen.x), int(screen.y));
}

void GMCustomOptions::reportState() {
    float passed = world().clock.unscaledFrameTime; // also advances while the game is paused
    logInfo("=== 调试信息 ===");
    logInfo("当前场景: {0}", world().activeScene);
    // Avoids a division by zero in a frame without elapsed time. A frame of 0.02 s gives 50.
    logInfo("FPS: {0:F1}", passed > 0 ? 1 / passed : 0);
    // Adds the heap blocks in use and the blocks that malloc mapped separately; the integer
    // division rounds down to whole megabytes.
    logInfo("内存使用: {0} MB", (mallinfo2().uordblks + mallinfo2().hblkhd) / 1048576);
    logInfo("游戏速度: {0}", world().clock.scale);
    logInfo("测试模式: {0}", testMode);
    logInfo("无敌模式: {0}", godMode);
    logInfo("金币数量: {0}", coinCount);
    logInfo("================");
}

DESCRIBE(GMCustomOptions, Component) { method<&Self::TestDebugConsole>("TestDebugConsole"); }
