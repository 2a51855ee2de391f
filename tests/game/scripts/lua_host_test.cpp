/*
 * Checks the Lua host from start to end: the format of encrypted scripts, starts and restarts of
 * the app, updates, failures, debug mode and events. The fixture encrypts short Lua texts into the
 * shared content, LuaManager loads them, and the world plays frames in which the host calls the
 * app. Results come back through Lua globals such as "seen", through the log or through objects in
 * the world. A VM must be running before a test evaluates Lua, and a restart makes a new one, so
 * the counts in "seen" begin again.
 */
#include "engine/content/content.h"
#include "engine/script/machine.h"
#include "game/app/game_launch.h"
#include "game/scripts/asset_load_extension.h"
#include "game/scripts/encryption_helper.h"
#include "game/scripts/lua_manager.h"
#include "game/scripts/observer.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Varnholt;

namespace {

// An app that counts the calls of the host in its global table "seen".
constexpr const char* countingApp = R"(
    local rules = require "gameplay.rules"
    app = { observer = { heard = {} } }
    seen = { init = 0, update = 0, late = 0, tick = 0, time = 0, greeting = rules.greeting }
    function app:init_app() seen.init = seen.init + 1; seen.self = self == app end
    function app:update(passed) seen.update = seen.update + 1; if seen.update == 3 then error("third update") end end
    function app:late_update(passed) seen.late = seen.late + 1 end
    function app:on_timer_tick(passed) seen.tick, seen.time = seen.tick + 1, seen.time + passed; if seen.onTick then seen.onTick() end end
    function app:dispose() print("disposed") end
    function app.observer:add_listener(id, call) self.heard[#self.heard + 1] = { id = id, call = call }; return #self.heard end
    function app.observer:remove_listener(handle) self.heard[handle].call = nil end
    function app.observer:cs_dispatch(id, values) seen.id, seen.values = id, values end
    function raise(id, ...)
        for _, l in ipairs(app.observer.heard) do if l.id == id and l.call then l.call(...) end end
    end)";

// Content, deployment settings and the host outlive a single test, so content is cleared both
// before and after it. The key is set before the first script() because that call encrypts.
struct LuaHostTest : testing::Test {
    TestWorld world;
    LuaHostTest() {
        content().clear();
        deployment().set("scriptKey", "test-key-of-the-sample-content-1");
        Logger::isEnabled = true;
        script("hotfix/hotfixmain",
               "HotfixMain = { start = function() print('fixed') end, stop = function() print('unfixed') end }");
        script("gameplay/rules", "return { greeting = '早上好' }");
        script("gameplay/app", countingApp);
    }
    ~LuaHostTest() override { content().clear(); }

    // Paths have slashes and no extension where Lua's require has dots: "gameplay/rules" is loaded
    // as "gameplay.rules". Storing a path again replaces its text, which is how tests override the
    // fixture's scripts.
    static void script(const std::string& path, const std::string& text) {
        auto asset = make<TextAsset>();
        asset->text = EncryptionHelper::Encrypt(text);
        content().put(path, asset);
    }
    static LuaManager& host() { return LuaManager::Instance(); }
    static void startApp() {
        host().Startup();
        host().StartApp();
    }
    // The text must be an expression because "return " is put before it; statements need a
    // function that is called on the spot.
    static Value run(const std::string& text) { return host().luaEnv->run("return " + text); }
    static int64_t seen(const std::string& what) { return run("seen." + what).whole(); }
};

}

TEST(ScriptTexts, HaveTheSameFormatAsThoseOfOtherTools) {
    deployment().set("scriptKey", "test-key-of-the-sample-content-1");
    // The second text has exactly 16 bytes, and its 44 Base64 characters stand for 32: a full
    // block is followed by a whole block of padding.
    for (auto [plain, secret] : {std::pair{"return \"早上好\"", "fFny2Bxy6q5plDzBJqu+oN47kt1wOasq5hhqieTF9JQ="},
                                 {"0123456789abcdef", "AJ/qFtbjy1UfN1er4L6K/R7u4WEOAtuwL2X3DaT9tIc="},
                                 {"", ""}}) {
        EXPECT_EQ(EncryptionHelper::Encrypt(plain), secret);
        if (!*secret) continue;
        EXPECT_EQ(EncryptionHelper::DecryptToString(secret), plain);
    }
    EXPECT_THROW(EncryptionHelper::Decrypt("no Base64!"), Error);
    EXPECT_THROW(EncryptionHelper::Decrypt("AJ/qFtbjy1UfN1er4L6K/Q=="), Error); // the padding is missing
}

TEST_F(LuaHostTest, TheAppIsCalledAlsoAfterAFailureAndARestart) {
    startApp();
    EXPECT_EQ(world.logged("fixed"), 1u);
    EXPECT_EQ(run("seen.greeting").text(), "早上好");
    EXPECT_TRUE(run("seen.self").flag());
    world.run(1);
    EXPECT_EQ(world.logged("third update"), 1u);
    // The counter rises before the error is raised, so 50 includes the failed third call. The 47
    // calls after it show that one error doesn't end the updates.
    EXPECT_EQ(seen("update"), 50);
    EXPECT_EQ(seen("late"), 50);
    EXPECT_NEAR(double(seen("tick")), 10, 1);
    EXPECT_NEAR(run("seen.time").number(), 1, 0.11);
    host().StartApp(); // a script may start the app again
    world.run(1);
    // About 10 ticks come from the first second and 10 from this one. A second timer next to the
    // first would bring the sum to about 30.
    EXPECT_NEAR(double(seen("tick")), 20, 2) << "there are two timers";

    Keep<Table> formerApp = host().App;
    host().Restart();
    EXPECT_EQ(world.logged("unfixed"), 1u);
    // The search also finds "fixed" inside "unfixed", so 3 means two starts and one stop.
    EXPECT_EQ(world.logged("fixed"), 3u); // the hotfixes have restarted, too
    EXPECT_FALSE(formerApp);              // the table has ended with its VM
    world.run(1);
    EXPECT_EQ(seen("init"), 1);
    EXPECT_NEAR(double(seen("tick")), 10, 1);

    host().Dispose();
    host().Dispose();
    // Only the restart and the first Dispose had an app to end. The host's own line is also
    // written by the second Dispose, hence 3 below.
    EXPECT_EQ(world.logged("disposed"), 2u);
    EXPECT_EQ(world.logged("Disposing LuaManager instance."), 3u);
    world.run(0.3);
}

// When an update arrives before the app starts, no module of the previous version stays loaded.
TEST_F(LuaHostTest, AllModulesAreOfTheSameVersionAfterAnUpdate) {
    script("hotfix/hotfixmain", files::readText(SOURCE_FOLDER "/content/scripts/hotfix/hotfixmain.lua"));
    for (std::string version : {"former", "newer"}) {
        script("gameplay/rules", "return { greeting = '" + version + "' }");
        // The "or" keeps a loader that is already there, so a leftover of the former version would
        // make StartApp print "former app". The update therefore has to clear package.preload as
        // well as the loaded modules.
        script(
            "gameplay/prepare",
            "package.preload['gameplay.app'] = package.preload['gameplay.app'] or function() app = { init_app = function() print('" +
                version + " app') end } end return { start = function() print('" + version +
                " start', require('gameplay.rules').greeting) end }");
        version == "former" ? host().Startup() : host().StartHotfix(true);
        EXPECT_EQ(world.logged(version + " start\t" + version), 1u);
    }
    host().StartApp();
    EXPECT_EQ(world.logged("newer app"), 1u);
}

// Otherwise, players who have a release with such an error could never get the next one.
TEST_F(LuaHostTest, UpdatesStartDespiteAnErrorInTheRules) {
    script("hotfix/hotfixmain", files::readText(SOURCE_FOLDER "/content/scripts/hotfix/hotfixmain.lua"));
    script("gameplay/prepare", "return { start = function() end }");
    script("gameplay/rules", "error('a typing error')");
    content().put("ui/update", Template::parse(R"({"name": "Update"})", "ui/update"));
    deployment().set("versionUrl", "https://127.0.0.1/version");
    host().Startup();
    // The fixture doesn't reset deployment settings, so the address would otherwise stay set for
    // later tests.
    deployment().set("versionUrl", "");
    EXPECT_TRUE(world.find("Update(Clone)"));
}

TEST_F(LuaHostTest, ScriptsCanRestartWhileTheyEnterARoom) {
    content().put("scenes/ward", Template::parse(R"({"name": "Ward"})", "scenes/ward"));
    script("gameplay/app", R"(app = { init_app = function(self) self.scene = engine.Create("Hall") end }
        function app:enter() Varnholt.LuaManager.Instance:Restart() end)");
    startApp();
    std::string entered;
    world.onSceneLoaded.add([&](SceneObject& room) { entered = room.name(); });
    EXPECT_TRUE(AssetLoadExtension::LoadSceneSync("scenes/ward", 0));
    // The restart inside enter runs init_app in a new VM, so listeners must hear of the app's Hall
    // and not of the ward that was being loaded.
    EXPECT_EQ(entered, "Hall");
    EXPECT_FALSE(world.find("Ward"));
    world.run(0.1);
}

// "Restart" and "quit" in the settings panel are scripts, so their VM must not be destroyed before they have returned.
TEST_F(LuaHostTest, ScriptsCanEndTheirOwnVm) {
    startApp();
    Value machine = run("Varnholt.LuaManager.LuaEnv"); // as scripts pass it around
    EXPECT_TRUE(machine.as<ScriptMachine>());
    for (const char* end : {"Restart()", "Startup() Varnholt.LuaManager.Instance:StartApp()", "Dispose()"}) {
        // The timer calls onTick, so the VM is ended from inside one of its own calls. A new VM
        // has a new "seen" without onTick, so each ending runs only once.
        run(std::string("(function() seen.onTick = function() Varnholt.LuaManager.Instance:") + end +
            " print('returned') end end)()");
        world.run(0.2);
    }
    EXPECT_EQ(world.logged("returned"), 3u);
    EXPECT_FALSE(LuaManager::LuaEnv());
    EXPECT_FALSE(machine);
    EXPECT_EQ(classOf<LuaManager>().field("LuaEnv")->read(nullptr, nullptr), Value(false));
}

TEST_F(LuaHostTest, HotfixesEndWithTheirVm) {
    auto& launcher = world.create("Launcher").add<GameLaunch>();
    host().Startup();
    host().SafeDoString("hotfix(Varnholt.GameLaunch, 'OnGetIsHttps', function(launcher) return true end)");
    EXPECT_TRUE(launcher.OnGetIsHttps());
    host().Dispose();
    // Ending the VM must bring back the C++ method, since the Lua function that replaced it has
    // gone.
    EXPECT_FALSE(launcher.OnGetIsHttps());
}

TEST_F(LuaHostTest, FailuresOfScriptsAreLogged) {
    script("gameplay/broken", "local x = nil; x.y = 1");
    host().Startup();
    host().LoadScript("gameplay.broken");
    host().LoadScript("gameplay.missing");
    EXPECT_EQ(world.logged("Lua exception : "), 2u);
    host().CallLuaFunction(nullptr, "f", {});
    EXPECT_EQ(world.logged("table is invalid."), 1u);
    // A null table has its own message, while a function missing from an existing table is logged
    // as a Lua exception.
    host().CallLuaFunction(host().luaEnv->newTable().get(), "f", {});
    EXPECT_EQ(world.logged("Lua exception : "), 3u);
}

TEST_F(LuaHostTest, DebugModeReadsPlainFilesForADay) {
    auto& launcher = world.create("Launcher").add<GameLaunch>();
    EXPECT_FALSE(LuaManager::IsDebugMode()); // there is no running launcher
    Launcher::running = Ref<Launcher>(launcher);
    EXPECT_FALSE(LuaManager::IsDebugMode());
    int64_t now = LuaManager::GetCurrentTimestamp();
    // A time in the future (-5) doesn't count, nor does one that is a full day old (86400). 86390
    // leaves 10 seconds in case the test runs slowly.
    for (auto [ago, isOn] : {std::pair{-5, false}, {2, true}, {86390, true}, {86400, false}}) {
        world.settings->set("HarrowVinelyDebugTimeStamps", now - ago);
        EXPECT_EQ(LuaManager::IsDebugMode(), isOn) << ago;
    }
    world.settings->set("HarrowVinelyDebugTimeStamps", now - 60);
    files::write(world.dataFolder / "Lua/gameplay/rules.lua", std::string_view("return { greeting = 'from a file' }"));
    host().Startup();
    // In debug mode the plain file wins over the encrypted text that the fixture stored for the
    // same module.
    EXPECT_EQ(run("require('gameplay.rules').greeting").text(), "from a file");
    EXPECT_TRUE(run("IsDebug").flag());
}

TEST_F(LuaHostTest, EventsAreSentBothWaysWhileTheAppRuns) {
    Observer& bus = Observer::Instance();
    Value none = bus.AddListener(7, std::function<void()>([] {}));
    bus.Dispatch(7, {1});
    bus.RemoveListener(none);
    EXPECT_TRUE(none.isNone());

    startApp();
    ASSERT_TRUE(bus.IsValid());
    SceneObject& prop = world.create("Prop");
    // The id is above 2147483647, so it would turn negative if it passed through a signed 32-bit
    // integer on its way to Lua.
    bus.Dispatch(4000000000, {1.5, true, "药", prop});
    EXPECT_TRUE(
        run("seen.id == 4000000000 and #seen.values == 4 and seen.values[1] == 1.5 and seen.values[2] == true and "
            "seen.values[3] == '药' and seen.values[4] == engine.Find('Prop')")
            .flag());
    // Without values, scripts must get an empty table and not nil, for which next would raise an
    // error.
    bus.Dispatch(8);
    EXPECT_TRUE(run("seen.id == 8 and next(seen.values) == nil").flag());

    int heard = 0;
    bool mirror = false;
    Value handle = bus.AddListener(7, std::function<void()>([&] { ++heard; }));
    bus.AddListener(5001, std::function<void(bool)>([&](bool on) { mirror = on; }));
    run("raise(7), raise(5001, true)");
    EXPECT_EQ(heard, 1);
    EXPECT_TRUE(mirror);
    bus.RemoveListener(handle);
    run("raise(7)");
    EXPECT_EQ(heard, 1);

    host().Dispose();
    EXPECT_FALSE(bus.IsValid());
    bus.Dispatch(7);
    // The handle comes from a VM that has ended, and removing it must still be possible.
    bus.RemoveListener(handle);
    EXPECT_TRUE(bus.AddListener(7, std::function<void()>([] {})).isNone());
}
