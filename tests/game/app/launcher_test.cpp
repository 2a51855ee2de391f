#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "game/app/encryption_helper.h"
#include "game/app/game_launch.h"
#include "game/app/lua_manager.h"
#include "game/app/start_message.h"
#include "tests/support/test_world.h"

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
        script("gameplay/app", "app = { init_app = function() print('the app starts') end, dispose = function() print('the app ends') end }");
        SceneObject& eye = world.create("MainCamera");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        SceneObject& boot = world.create("Boot");
        launcher = &boot.add<GameLaunch>();
        launcher->uiSafeMessage = Template::parse(R"({"name": "Notice", "components": [{"type": "ShortNotice"}]})", "notice");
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
}

TEST_F(LauncherTest, ServicesStartInOrderAndALateOneHoldsTheAppBack) {
    launcher->InitGameLauncher();
    launcher->InitGameLauncher(); // the boot loader and the launcher's own first step both do
    auto& queue = launcher->monosingletons;
    SlowService::Instance().takes = 15;
    queue.insert(queue.begin() + 2, Ref<Framework::ServiceBase>(SlowService::Instance()));
    std::vector<std::string> names;
    for (auto& service : queue) names.emplace_back(classOf(*service).shortName());
    EXPECT_EQ(names.front(), "LoggerHelper");
    EXPECT_GT(whenLogged("the app starts"), 15);
    EXPECT_EQ(world.logged("SlowService is still not ready after 10 s"), 1u);
    std::vector<std::string> started;
    for (auto& line : linesWith(" started in ")) started.push_back(line.substr(line.find("-- ") + 3));
    EXPECT_EQ(started, names);
}

TEST_F(LauncherTest, OneQuitRequestEndsTheGameInOrder) {
    whenLogged("the app starts");
    world.frames(2);
    world.clock.scale = 0; // a quit panel stops the game
    world.lines.clear();
    launcher->OnExitGame();
    EXPECT_FALSE(world.isOver());
    EXPECT_EQ(world.logged("the app ends"), 1u);
    auto ended = linesWith(" instance.");
    std::erase_if(ended, [](auto& name) { return name == "Disposing Observer"; });
    ASSERT_GE(ended.size(), 3u);
    EXPECT_EQ(ended.front(), "Disposing LuaManager");
    EXPECT_LT(std::find(ended.begin(), ended.end(), "Disposing GraphSetting"), std::find(ended.begin(), ended.end(), "Disposing LoggerHelper"));
    world.run(0.05);
    EXPECT_FALSE(world.isOver());
    world.run(0.1);
    EXPECT_TRUE(world.isOver());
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
