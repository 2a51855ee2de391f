#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/on_screen.h"
#include "game/app/game_launch.h"
#include "game/app/start_message.h"
#include "game/scripts/encryption_helper.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/test_world.h"

#include <httplib.h>

using namespace engine;
using namespace Varnholt;

// Becomes ready a given time after its start.
class SlowService : public Framework::MonoSingleton<SlowService>, public Framework::IInitializable {
public:
    float startSeconds = 0;
    void Startup() override {
        // Until this timer fires IsInitialized stays false, and the launcher has to hold back the
        // services queued behind this one.
        callAfter(startSeconds, [this] { initState = Framework::InitState::Inited; });
    }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
};
// Describing Instance makes SlowService.Instance available to Lua, which the hotfix in
// StartsServicesThatAHotfixQueues needs.
DESCRIBE(SlowService, Varnholt::Framework::ServiceBase) { property<&Self::Instance>("Instance"); }

// Fails to start a given number of times.
class FailingService : public Framework::MonoSingleton<FailingService>, public Framework::IInitializable {
public:
    int failures = 1;
    void Startup() override {
        // The counter falls even when the call throws. With failures = 1 the first Startup sees 1
        // and throws, the second sees 0 and becomes ready after 1 second.
        if (failures-- > 0) throw Error("no network");
        callAfter(1, [this] { initState = Framework::InitState::Inited; });
    }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
};
DESCRIBE(FailingService, Varnholt::Framework::ServiceBase) {}

// Ends after 4 seconds, like the safety notice, which is shown for 3 seconds and fades out for 1 second.
class ShortNotice : public Component {
public:
    void onStart() override {
        callAfter(4, [] { (*GameLaunch::Instance)->BeginEnterGame(); });
    }
};
DESCRIBE(ShortNotice, Component) {}

namespace {

struct LauncherTest : testing::Test {
    // Has to stay the first member: input is taken from it during construction, and the object
    // behind launcher belongs to it.
    TestWorld world;
    Input& input = world.part<Input>();
    GameLaunch* launcher;

    LauncherTest() {
        // The content outlives a single test, so it is emptied here and in the destructor to keep
        // one test's scripts out of the next.
        content().clear();
        deployment().set("scriptKey", "test-key-of-the-sample-content-1");
        Logger::isEnabled = true;
        script("hotfix/hotfixmain", "HotfixMain = { start = function() end, stop = function() end }");
        // print separates its values with tabs, so event 45002 with the value false is logged as
        // "event", tab, "45002", tab, "false". AppStartsElevenSecondsAfterTheHeadsetIsOn searches
        // for this form.
        script(
            "gameplay/app",
            "app = { init_app = function() print('the app starts') end, dispose = function() print('the app ends') end,"
            " observer = { cs_dispatch = function(_, id, values) print('event', id, values[1]) end } }");
        SceneObject& eye = world.create("MainCamera");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        SceneObject& boot = world.create("Boot");
        // The launcher does not run before the world's first frame, so a test can still change its
        // fields, its list and the scripts.
        launcher = &boot.add<GameLaunch>();
        launcher->uiSafeMessage =
            Template::parse(R"({"name": "Notice", "components": [{"type": "ShortNotice"}]})", "notice");
        launcher->startLogo = Template::parse(R"({"name": "Logo"})", "logo");
        launcher->startLogoParent = boot;
    }
    ~LauncherTest() override { content().clear(); }
    // A later call with the same path takes the place of the earlier script. Tests use this to
    // swap the fixture's hotfix or app before the launch.
    static void script(const std::string& path, const std::string& text) {
        auto asset = make<TextAsset>();
        asset->text = EncryptionHelper::Encrypt(text);
        content().put(path, asset);
    }
    // Returns the game time at which the text is logged, -1 if it isn't.
    double whenLogged(std::string_view text, double timeout = 60) {
        // The result is the clock when the wait ends, so for a line that was logged earlier it is
        // the present time. After a timeout, -1 makes comparisons such as "greater than 0" fail.
        return world.runUntil([&] { return world.logged(text) > 0; }, timeout) ? world.clock.time : -1;
    }
    // Keeps the log's order, which lets callers compare sequences. The text is cut at the first
    // occurrence of the mark, and lines without it are left out.
    std::vector<std::string> textsBefore(std::string_view end) {
        std::vector<std::string> found;
        for (auto& line : world.lines)
            if (size_t at = line.text.find(end); at != std::string::npos) found.push_back(line.text.substr(0, at));
        return found;
    }
};

}

TEST_F(LauncherTest, AppStartsElevenSecondsAfterTheHeadsetIsOn) {
    input.emulatesHeadset = false;
    // Five seconds without a headset show that the launcher waits for it and doesn't go on after a
    // while.
    world.run(5);
    EXPECT_FALSE(world.find("Logo(Clone)"));
    // 32 is 1 << 5, so the camera draws a single layer while the launcher waits.
    EXPECT_EQ(Camera::main()->cullingMask, 32u);
    world.setFocus(false); // no app receives this event yet
    world.setFocus(true);
    input.emulatesHeadset = true;
    // About 5 here, so the app is expected near 16 on the world's clock. The logo is gone 6.1
    // seconds after this moment and the notice takes 4 more.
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
    // Counts events of any kind since the beginning. One in total proves that the two focus
    // changes before the launch weren't delivered late.
    EXPECT_EQ(world.logged("event\t"), 1u);
    EXPECT_EQ(world.logged("event\t45002\tfalse"), 1u);
}

TEST_F(LauncherTest, StartsTheAppEvenIfLogoAndNoticeAreDamaged) {
    // The child refers to a template that the content lacks. Without a working notice ShortNotice
    // never calls BeginEnterGame, so the launcher has to go on by itself.
    launcher->startLogo = launcher->uiSafeMessage =
        Template::parse(R"({"children": [{"template": "models/gone"}]})", "damaged");
    EXPECT_GT(whenLogged("the app starts"), 0);
}

TEST_F(LauncherTest, StartsServicesInOrderAndWaitsForASlowOne) {
    launcher->InitGameLauncher();
    launcher->InitGameLauncher(); // called by the boot loader and again by the launcher itself
    auto& queue = launcher->monosingletons;
    SlowService::Instance().startSeconds = 15;
    // Index 2 puts the service behind LoggerHelper and MultiLangManager, hence its third place in
    // names. Its 15 seconds exceed the 10 after which the launcher logs a warning.
    queue.insert(queue.begin() + 2, Ref<Framework::ServiceBase>(SlowService::Instance()));
    std::vector<std::string> names = {"LoggerHelper", "MultiLangManager", "SlowService",         "HotUpdateLua",
                                      "LuaManager",   "AudioManager",     "DebugConsoleManager", "GraphSetting"};
    launcher->StartGame(); // also called by both
    EXPECT_GT(whenLogged("the app starts"), 15);
    // Five more seconds would reveal a second launch caused by the repeated calls above.
    world.run(5);
    EXPECT_EQ(world.logged("the app starts"), 1u);
    EXPECT_EQ(world.logged("SlowService is still not ready after 10 s"), 1u);
    std::vector<std::string> started;
    // The name stands between "-- " and " started in ". Adding 3 skips the mark itself.
    for (auto& line : textsBefore(" started in ")) started.push_back(line.substr(line.find("-- ") + 3));
    EXPECT_EQ(started, names);
}

TEST_F(LauncherTest, WaitsForARequiredServiceHoweverSlowItIs) {
    launcher->InitGameLauncher();
    auto& slow = SlowService::Instance();
    slow.startSeconds = 45;
    slow.isRequired = true;
    // The launcher calls InitGameLauncher again later. That call must keep the filled list, or
    // this service would be lost.
    launcher->monosingletons.insert(launcher->monosingletons.begin(), Ref<Framework::ServiceBase>(slow));
    // The wait needs more than the default 60 seconds, because the 45 of the service come on top
    // of the logo and the notice.
    EXPECT_GT(whenLogged("the app starts", 90), 45);
    EXPECT_EQ(world.logged("SlowService could not start"), 0u);
}

TEST_F(LauncherTest, StartsServicesThatAHotfixQueues) {
    // The script appends to the list while the launch is under way, so the launcher must notice
    // entries that weren't there when it began.
    script("hotfix/hotfixmain",
           "HotfixMain = { stop = function() end, start = function() "
           "table.insert(Varnholt.GameLaunch.Instance.monosingletons, SlowService.Instance) end }");
    EXPECT_GT(whenLogged("the app starts"), 0);
    EXPECT_EQ(world.logged("SlowService started"), 1u);
}

TEST_F(LauncherTest, OpensOneQuitPanelAndDisposesServicesInOrder) {
    whenLogged("the app starts");
    world.frames(2);
    launcher->uiQuitMessage = Template::parse(R"({"name": "Quit"})", "quit");
    launcher->OnQuitGameUI();
    // Counted after the first call, so that a second panel would show as a higher number.
    size_t objects = world.objectCount();
    launcher->OnQuitGameUI();
    EXPECT_EQ(world.objectCount(), objects);
    world.clock.scale = 0; // as the quit panel does
    world.lines.clear();
    launcher->OnExitGame();
    EXPECT_FALSE(world.isOver());
    EXPECT_EQ(world.logged("the app ends"), 1u);
    // This is not the reverse of the start: LuaManager, fourth of the launcher's own services to
    // start, is disposed first, and LoggerHelper, the first to start, goes last.
    std::vector<std::string> order = {"LuaManager",       "AudioManager",        "GraphSetting",
                                      "MultiLangManager", "DebugConsoleManager", "LoggerHelper"};
    for (auto& name : order) name = "Disposing " + name;
    auto ended = textsBefore(" instance.");
    // A list that is too short is padded with empty strings and still fails the comparison.
    ended.resize(order.size()); // the ad services end later
    EXPECT_EQ(ended, order);
    // Game time stands still at scale 0, so the delay before the end must run on unscaled time. It
    // lies between 0.05 and 0.15 seconds.
    world.run(0.05);
    EXPECT_FALSE(world.isOver());
    world.run(0.1);
    EXPECT_TRUE(world.isOver());
}

TEST_F(LauncherTest, QuitsWhileAnotherWindowHasTheFocus) {
    whenLogged("the app starts");
    double now = 0;
    world.realTime = [&now] { return now; };
    launcher->OnExitGame();
    // frame(0) adds no game time. Just the replaced real time moves, by 0.02 per frame, and must
    // be enough to end the game.
    for (; now < 0.2; now += 0.02) world.frame(0); // time stops behind another window
    EXPECT_TRUE(world.isOver());
}

TEST_F(LauncherTest, StartsNothingAfterThePlayerHasQuit) {
    // After 8 seconds the notice is still showing, since the app would start at about 11.
    world.run(8);
    world.lines.clear();
    launcher->OnExitGame();
    launcher->startApp = true; // the safety notice ends after the player has quit
    world.run(0.2);
    EXPECT_TRUE(world.isOver());
    // A service or script started after the disposal would leave a warning or an error here.
    for (auto& line : world.lines) EXPECT_EQ(line.level, LogLevel::Info) << line.text;
}

TEST_F(LauncherTest, RetriesARequiredServiceThatFailedToStart) {
    launcher->InitGameLauncher();
    auto& failing = FailingService::Instance();
    failing.isRequired = true;
    // Replaces the whole list, so nothing but the failing service decides how the launch goes on.
    launcher->monosingletons = {failing};
    launcher->StartGame();
    world.run(1);
    EXPECT_EQ(world.logged("FailingService could not start: no network"), 1u);
    auto* message = world.first<StartMessage>();
    ASSERT_TRUE(message);
    message->press();
    // The second Startup takes 1 second. After 0.5 the message must be gone although the service
    // isn't ready, and after 1.5 in all it has started.
    world.run(0.5);
    EXPECT_FALSE(world.first<StartMessage>()) << "the service is still starting";
    world.run(1);
    EXPECT_EQ(world.logged("FailingService started"), 1u);
}

TEST_F(LauncherTest, LetsThePlayerQuitWhenThereIsNoApp) {
    script("gameplay/app", "app = {}");
    // Imitates a previous start that did not get to its end. A launch that fails again must leave
    // this file in place.
    files::write(world.dataFolder / "starting", std::string_view());
    EXPECT_GT(whenLogged("the table \"app\" has no function \"init_app\""), 0);
    world.frames(3);
    ASSERT_TRUE(world.first<StartMessage>());
    input.report(Key::Enter, true);
    world.run(0.3);
    EXPECT_TRUE(world.isOver());
    EXPECT_TRUE(std::filesystem::exists(world.dataFolder / "starting")) << "the next start looks for a correction";
}

TEST(StartMessage, CanBeReadAndTappedOnAPhone) {
    TestWorld world;
    setScreenSize(1080, 2340); // 165 pixels per centimetre
    bool isPressed = false;
    StartMessage::show(world, "There is no connection.", "Retry", [&] { isPressed = true; });
    world.frames(2);
    const std::vector<OnScreen::Item>& items = world.part<OnScreen>().items();
    // The items are copied, as later frames may rebuild the list. The test relies on their order:
    // the box first, then the button's edge and its label last.
    OnScreen::Item box = items.front(), edge = items.end()[-2], button = items.back();
    EXPECT_EQ(button.text, "Retry");
    EXPECT_GT(edge.background.g, box.background.g + 0.4f) << "it doesn't look like a button";
    EXPECT_GT(button.size, 25);
    // At 165 pixels per centimetre, 80 pixels are about half a centimetre, enough for a fingertip.
    EXPECT_GT(button.rect.height, 80);
    // Rectangles count y from the top and touches from the bottom. A button at y = 1200 with a
    // height of 100 has its centre at 2340 - 1200 - 50 = 1090.
    Vector2 finger(button.rect.x + button.rect.width / 2, 2340 - button.rect.y - button.rect.height / 2);
    world.part<Input>().report(1, TouchPhase::Began, finger);
    // Beginning and end of the touch need frames between them to be seen as two steps of a tap.
    world.frames(2);
    world.part<Input>().report(1, TouchPhase::Ended, finger);
    world.frames(2);
    EXPECT_TRUE(isPressed);
}

TEST_F(LauncherTest, DeviceReportContainsTheContentVersion) {
    httplib::Server server;
    // The connection closes after one request, so stopping the server needn't wait for an idle
    // client.
    server.set_keep_alive_max_count(1);
    std::string body, type;
    server.Post("/clistatisticj", [&](auto& request, auto& response) {
        body = request.body, type = request.get_header_value("Content-Type");
        response.set_content("thanks", "text/plain");
    });
    // Binding comes before the thread starts, so the port is known when the address is built.
    launcher->logUrl = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1")) + "/clistatisticj";
    std::thread thread([&] { server.listen_after_bind(); });
    files::write(world.dataFolder / "version.bytes",
                 std::string_view("{ \"appversion\": \"1.0.0\", \"resversion\": \"7\" }"));
    launcher->SendDeviceInfo();
    // Waits at least 5 seconds in real time before giving up, because the reply comes from another
    // thread. frame(0) lets the world handle it while game time stands still.
    for (int i = 0; i < 5000 && !world.logged("Request finished Successfully! thanks"); ++i) {
        world.frame(0);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    server.stop();
    // The server's threads write body and type. They may be read without a lock once the thread
    // has ended.
    thread.join();
    EXPECT_EQ(type, "application/json");
    // The version file is JSON inside a JSON string inside another one, hence three backslashes
    // before its quotes. Its spaces are gone because it is parsed and written anew.
    EXPECT_EQ(
        body,
        R"({"protoId":20018,"buf":"{\"deviceName\":\"scripted\",\"platform\":\"PCVR\",\"ip\":\"\",\"system_lan\":\"English\",)"
        R"(\"device_id\":\"00000000-scripted\",\"client_version\":\"{\\\"appversion\\\":\\\"1.0.0\\\",\\\"resversion\\\":\\\"7\\\"}\"}"})");
}
