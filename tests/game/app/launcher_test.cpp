#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "game/app/game_launch.h"
#include "game/app/start_message.h"
#include "game/scripts/encryption_helper.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/test_world.h"

#include <httplib.h>

using namespace engine;
using namespace Varnholt;

// Ready after so many seconds.
class SlowService : public Framework::MonoSingleton<SlowService>, public Framework::IInitializable {
public:
    float takes = 0;
    void Startup() override {
        callAfter(takes, [this] { initState = Framework::InitState::Inited; });
    }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
};
DESCRIBE(SlowService, Varnholt::Framework::ServiceBase) { property<&Self::Instance>("Instance"); }

// Fails as often as it is told to.
class FailingService : public Framework::MonoSingleton<FailingService>, public Framework::IInitializable {
public:
    int failures = 1;
    void Startup() override {
        if (failures-- > 0) throw Error("no network");
        initState = Framework::InitState::Inited;
    }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
};
DESCRIBE(FailingService, Varnholt::Framework::ServiceBase) {}

// As the safety notice does: it stays 3 seconds and fades for one.
class ShortNotice : public Component {
public:
    void onStart() override {
        callAfter(4, [] { (*GameLaunch::Instance)->BeginEnterGame(); });
    }
};
DESCRIBE(ShortNotice, Component) {}

namespace {

struct LauncherTest : testing::Test {
    TestWorld world;
    Input& input = world.part<Input>();
    GameLaunch* launcher;

    LauncherTest() {
        content().clear();
        deployment().set("scriptKey", "test-key-of-the-sample-content-1");
        Logger::isEnabled = true;
        script("hotfix/hotfixmain", "HotfixMain = { start = function() end, stop = function() end }");
        script(
            "gameplay/app",
            "app = { init_app = function() print('the app starts') end, dispose = function() print('the app ends') end,"
            " observer = { cs_dispatch = function(_, id, values) print('event', id, values[1]) end } }");
        SceneObject& eye = world.create("MainCamera");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        SceneObject& boot = world.create("Boot");
        launcher = &boot.add<GameLaunch>();
        launcher->uiSafeMessage =
            Template::parse(R"({"name": "Notice", "components": [{"type": "ShortNotice"}]})", "notice");
        launcher->startLogo = Template::parse(R"({"name": "Logo"})", "logo");
        launcher->startLogoParent = boot;
    }
    ~LauncherTest() override { content().clear(); }
    static void script(const std::string& path, const std::string& text) {
        auto asset = make<TextAsset>();
        asset->text = EncryptionHelper::Encrypt(text);
        content().put(path, asset);
    }
    // In game time; -1 when it does not come.
    double whenLogged(std::string_view text, double most = 60) {
        return world.runUntil([&] { return world.logged(text) > 0; }, most) ? world.clock.time : -1;
    }
    std::vector<std::string> linesWith(std::string_view end) {
        std::vector<std::string> found;
        for (auto& line : world.lines)
            if (size_t at = line.text.find(end); at != std::string::npos) found.push_back(line.text.substr(0, at));
        return found;
    }
};

}

TEST_F(LauncherTest, AppStartsElevenSecondsAfterTheHeadsetIsOn) {
    input.emulatesHeadset = false;
    world.run(5);
    EXPECT_FALSE(world.find("Logo(Clone)"));
    EXPECT_EQ(Camera::main()->cullingMask, 32u);
    world.setFocus(false); // nobody to tell yet
    world.setFocus(true);
    input.emulatesHeadset = true;
    double worn = world.clock.time;
    world.run(0.6);
    EXPECT_TRUE(world.find("Boot/Logo(Clone)"));
    world.run(5.5);
    EXPECT_FALSE(world.find("Logo(Clone)"));
    EXPECT_TRUE(world.find("Boot/Notice(Clone)"));
    EXPECT_NEAR(whenLogged("the app starts") - worn, 11, 0.2);
    world.frames(2);
    EXPECT_TRUE(launcher->hasEnterGame);
    EXPECT_FALSE(world.find("Notice(Clone)"));
    world.setFocus(false);
    EXPECT_EQ(world.logged("event\t"), 1u);
    EXPECT_EQ(world.logged("event\t45002\tfalse"), 1u);
}

TEST_F(LauncherTest, ServicesStartInOrderAndALateOneHoldsTheAppBack) {
    launcher->InitGameLauncher();
    launcher->InitGameLauncher(); // the boot loader and the launcher's own first step both do
    auto& queue = launcher->monosingletons;
    SlowService::Instance().takes = 15;
    queue.insert(queue.begin() + 2, Ref<Framework::ServiceBase>(SlowService::Instance()));
    std::vector<std::string> names = {"LoggerHelper", "MultiLangManager", "SlowService",         "HotUpdateLua",
                                      "LuaManager",   "AudioManager",     "DebugConsoleManager", "GraphSetting"};
    EXPECT_GT(whenLogged("the app starts"), 15);
    EXPECT_EQ(world.logged("SlowService is still not ready after 10 s"), 1u);
    std::vector<std::string> started;
    for (auto& line : linesWith(" started in ")) started.push_back(line.substr(line.find("-- ") + 3));
    EXPECT_EQ(started, names);
}

TEST_F(LauncherTest, AServiceThatAHotFixQueuesStartsToo) {
    script("hotfix/hotfixmain",
           "HotfixMain = { stop = function() end, start = function() "
           "table.insert(Varnholt.GameLaunch.Instance.monosingletons, SlowService.Instance) end }");
    EXPECT_GT(whenLogged("the app starts"), 0);
    EXPECT_EQ(world.logged("SlowService started"), 1u);
}

TEST_F(LauncherTest, OneQuitRequestEndsTheGameInOrder) {
    whenLogged("the app starts");
    world.frames(2);
    launcher->uiQuitMessage = Template::parse(R"({"name": "Quit"})", "quit");
    launcher->OnQuitGameUI();
    size_t objects = world.objectCount();
    launcher->OnQuitGameUI();
    EXPECT_EQ(world.objectCount(), objects);
    world.clock.scale = 0; // as its panel does
    world.lines.clear();
    launcher->OnExitGame();
    EXPECT_FALSE(world.isOver());
    EXPECT_EQ(world.logged("the app ends"), 1u);
    std::vector<std::string> order = {"LuaManager",       "AudioManager",        "GraphSetting",
                                      "MultiLangManager", "DebugConsoleManager", "LoggerHelper"};
    for (auto& name : order) name = "Disposing " + name;
    auto ended = linesWith(" instance.");
    ended.resize(order.size()); // the advertisements follow
    EXPECT_EQ(ended, order);
    EXPECT_EQ(world.logged("there is no service"), 0u) << "one that this build does not have";
    world.run(0.05);
    EXPECT_FALSE(world.isOver());
    world.run(0.1);
    EXPECT_TRUE(world.isOver());
}

TEST_F(LauncherTest, NothingStartsOnceThePlayerHasQuit) {
    world.run(8);
    world.lines.clear();
    launcher->OnExitGame();
    launcher->startApp = true; // the notice has faded meanwhile
    world.run(0.2);
    EXPECT_TRUE(world.isOver());
    for (auto& line : world.lines) EXPECT_EQ(line.level, LogLevel::Info) << line.text;
}

TEST_F(LauncherTest, FailedServicesAreTriedAgainOrLeftOut) {
    launcher->InitGameLauncher();
    auto& failing = FailingService::Instance();
    failing.isRequired = true;
    launcher->monosingletons = {failing};
    launcher->StartGame();
    world.run(1);
    EXPECT_EQ(world.logged("FailingService could not start: no network"), 1u);
    auto* message = world.first<StartMessage>();
    ASSERT_TRUE(message);
    message->press();
    world.run(1);
    EXPECT_EQ(world.logged("FailingService started"), 1u);
}

TEST_F(LauncherTest, WithoutAnAppThePlayerCanQuit) {
    script("gameplay/app", "app = {}");
    EXPECT_GT(whenLogged("the table \"app\" has no function \"init_app\""), 0);
    world.frames(3);
    ASSERT_TRUE(world.first<StartMessage>());
    input.report(Key::Enter, true);
    world.run(0.3);
    EXPECT_TRUE(world.isOver());
}

TEST_F(LauncherTest, DeviceReportSaysWhichContentIsPlayed) {
    httplib::Server server;
    server.set_keep_alive_max_count(1);
    std::string body, type;
    server.Post("/clistatisticj", [&](auto& request, auto& response) {
        body = request.body, type = request.get_header_value("Content-Type");
        response.set_content("thanks", "text/plain");
    });
    launcher->logUrl = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1")) + "/clistatisticj";
    std::thread thread([&] { server.listen_after_bind(); });
    files::write(world.dataFolder / "version.bytes",
                 std::string_view("{ \"appversion\": \"1.0.0\", \"resversion\": \"7\" }"));
    launcher->SendDeviceInfo();
    for (int i = 0; i < 5000 && !world.logged("Request finished Successfully! thanks"); ++i) {
        world.frame(0);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    server.stop();
    thread.join();
    EXPECT_EQ(type, "application/json");
    EXPECT_EQ(
        body,
        R"({"protoId":20018,"buf":"{\"deviceName\":\"scripted\",\"platform\":\"PCVR\",\"ip\":\"\",\"system_lan\":\"English\",)"
        R"(\"device_id\":\"00000000-scripted\",\"client_version\":\"{\\\"appversion\\\":\\\"1.0.0\\\",\\\"resversion\\\":\\\"7\\\"}\"}"})");
}
