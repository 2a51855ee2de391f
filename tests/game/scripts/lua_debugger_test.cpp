#include "engine/graphics/camera.h"
#include "game/app/game_launch.h"
#include "game/scripts/lua_debugger.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/test_world.h"

using namespace engine;
using Varnholt::Framework::LuaDebugger;

namespace {
// The scripts of a ward, with one function that runs each frame.
struct Ward : TestWorld {
    Vm vm;
    std::optional<LuaDebugger> debugger;
    Ward() {
        deployment().set("scriptDebuggerPort", "0");
        vm.loader = [](std::string& module) -> std::optional<std::string> {
            module = replaceAll(module, ".", "/");
            if (module == "gameplay/ward") return script;
            return files::tryReadText(std::filesystem::path(SOURCE_FOLDER) / "content/scripts" / (module + ".lua"));
        };
        debugger.emplace(vm);
        vm.run("require 'gameplay.ward'");
    }
    ~Ward() { deployment().set("scriptDebuggerPort", "10240"); }
    void play(const std::atomic<bool>& until) {
        for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
             !until && std::chrono::steady_clock::now() < end;) {
            vm.run("ward.update(36)");
            frames(1);
            debugger->Tick();
        }
        EXPECT_TRUE(until);
    }
    static constexpr const char* script = R"(ward = {frames = 0}
local function fever(degrees)
    local limit = 38
    return degrees > limit
end
function ward.update(degrees)
    ward.frames = ward.frames + 1
    ward.ill = fever(degrees + 3)
    ward.done = true
end)";
};

std::string wordOf(const TestWorld& world) { return files::readText(world.dataFolder / "debugger.txt"); }

// The developer's program, on its own thread: the game stands still while it thinks.
struct Developer {
    explicit Developer(int port, const std::string& word = {}) : socket(TcpSocket::connect("127.0.0.1", port)) {
        if (!word.empty()) send(word);
    }
    TcpSocket socket;
    void send(const std::string& text) {
        std::string message{char(text.size()), char(text.size() >> 8), 0, 0};
        socket.send(viewOf(message + text));
    }
    Bytes read(size_t count) {
        Bytes bytes(count);
        for (size_t have = 0; have < count;) {
            if (!socket.waitToReceive(10)) throw Error("the game is silent");
            auto got = socket.receive(std::span(bytes).subspan(have));
            if (got.state == Socket::State::Ended) throw Error("the game has hung up");
            have += got.count;
        }
        return bytes;
    }
    std::string hear() {
        Bytes length = read(4);
        return std::string(textOf(read(size_t(length[0] | length[1] << 8 | length[2] << 16))));
    }
    std::string hearUntil(const std::string& wanted) { // all that was said
        std::string all, one;
        do all += (one = hear()) + "\n";
        while (one.find(wanted) == one.npos);
        return all;
    }
    std::string ask(const std::string& command) {
        send(command);
        return hearUntil("ret ");
    }
};
template <class Work> std::jthread inBackground(std::atomic<bool>& done, std::string& failure, Work work) {
    return std::jthread([&done, &failure, work] {
        try {
            work();
        } catch (const std::exception& error) {
            failure = error.what();
        }
        done = true;
    });
}
}

TEST(LuaDebugger, ADeveloperStopsTheScriptsLooksAroundAndStepsOn) {
    Ward world;
    std::atomic<bool> done = false;
    std::string failure, source, variable, deep, back, trace, help;
    int port = world.debugger->port();
    auto client = inBackground(done, failure, [&, word = wordOf(world)] {
        Developer developer(port, word);
        EXPECT_NE(developer.hearUntil("ret ok").find("new debug session connected!"), std::string::npos);
        source = developer.ask("b gameplay/ward.lua:8");
        developer.hearUntil("break at gameplay/ward:8");
        variable = developer.ask("p degrees + ward.frames * 0");
        developer.ask("s");
        developer.hearUntil("break at gameplay/ward:3");
        developer.ask("n");
        developer.hearUntil("break at gameplay/ward:4");
        deep = developer.ask("watch");
        trace = developer.ask("bt");
        developer.ask("n");
        developer.hearUntil("break at");
        back = developer.ask("ward.ill");
        developer.ask("clear");
        developer.ask("c");
        help = developer.ask("help") + developer.ask("p nothing.at.all");
        developer.send("b ward");
        developer.hearUntil("a line's number is missing");
    }); // and leaves without a word
    world.play(done);
    client.join();
    EXPECT_EQ(failure, "");
    EXPECT_NE(source.find("set break point #1 at gameplay/ward.lua:8"), source.npos) << source;
    EXPECT_NE(source.find("\n8>\t    ward.ill = fever(degrees + 3)\n"), source.npos) << source;
    EXPECT_EQ(variable, "print 36\nret ok\n");
    EXPECT_EQ(deep, "print degrees = 39\nlimit = 38\nret ok\n");
    EXPECT_NE(trace.find("gameplay/ward:8:"), trace.npos) << trace;
    EXPECT_EQ(back, "print true\nret ok\n");
    EXPECT_NE(help.find("打印变量:               p <var>"), help.npos);
    EXPECT_NE(help.find("ret not ok"), help.npos);
    world.frames(1);
    world.debugger->Tick();
    EXPECT_TRUE(world.vm.run("return ward.done").flag());
}

// Typed while the game goes on, and while it stands still: both go on as they were, and so do the breakpoints.
TEST(LuaDebugger, AnEndlessLoopThatIsTypedIsEnded) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP()
        << "the thread sanitizer keeps signals back until the next call of the system, and an endless loop makes none";
#endif
    Ward world;
    world.vm.longestCall = 0.3f;
    std::atomic<bool> done = false;
    std::string failure, variable;
    auto client = inBackground(done, failure, [&, port = world.debugger->port(), word = wordOf(world)] {
        Developer developer(port, word);
        developer.hearUntil("ret ok");
        developer.ask("b gameplay/ward.lua:8");
        developer.hearUntil("break at gameplay/ward:8");
        for (int i = 0; i < 2; ++i) {
            developer.send("p (function() while true do end end)()");
            developer.hearUntil("was ended");
            std::this_thread::sleep_for(std::chrono::milliseconds(400)); // the stopped function has time
            variable = developer.ask("p degrees");
        }
        developer.ask("c");
        developer.hearUntil("break at gameplay/ward:8"); // in the next frame
        developer.ask("clear");
        developer.ask("c");
        developer.send("while true do end");
        developer.hearUntil("was ended");
        developer.ask("b gameplay/ward.lua:9");
        developer.hearUntil("break at gameplay/ward:9");
    });
    world.play(done);
    client.join();
    EXPECT_EQ(failure, "");
    EXPECT_EQ(variable, "print 36\nret ok\n");
    EXPECT_TRUE(world.vm.run("return ward.done").flag());
}

TEST(LuaDebugger, NoClientCanHurtTheGame) {
    Ward world;
    int port = world.debugger->port();
    std::string word = wordOf(world);
    auto tick = [&] {
        for (int i = 0; i < 5; ++i) {
            world.debugger->Tick();
            world.debugger->wait(0.01f);
        }
    };
    {
        Developer slow(port, word); // a command in pieces
        tick();
        slow.hearUntil("ret ok");
        for (char piece : std::string("\x05\0\0\0p 6*7", 9)) {
            slow.socket.send(viewOf(std::string(1, piece)));
            EXPECT_TRUE(slow.socket.waitToSend(1));
            tick();
        }
        EXPECT_NE(slow.hearUntil("ret").find("print 42"), std::string::npos);
    }
    tick();
    EXPECT_FALSE(world.debugger->IsConnected());
    { // who knocks puts nobody out; who says the word takes over
        Developer developer(port, word);
        tick();
        developer.hearUntil("ret ok");
        Developer silent(port), stranger(port, "let me in");
        tick();
        developer.send("p 6*7");
        tick();
        EXPECT_NE(developer.hearUntil("ret").find("print 42"), std::string::npos);
        EXPECT_THROW(stranger.hear(), Error);
        silent.send(word);
        tick();
        silent.hearUntil("ret ok");
        EXPECT_THROW(developer.hearUntil("nothing more"), Error);
    }
    tick();
    for (std::string rubbish : {"GET / HTTP/1.1\r\n\r\n", "\xFF\xFF\xFF\xFF"}) {
        Developer other(port, word);
        tick();
        other.socket.send(viewOf(rubbish));
        tick();
        EXPECT_FALSE(world.debugger->IsConnected());
        EXPECT_NE(other.hearUntil("Invalid packaged received.").size(), 0u);
    }
    { // whoever can't read the player's files is told nothing, and nothing is done for him
        auto file = world.dataFolder / "debugger.txt";
        EXPECT_EQ(std::filesystem::status(file).permissions(),
                  std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        Developer stranger(port, std::string(word.size(), '0'));
        stranger.send("p rawset(_G, 'taken', true)");
        tick();
        EXPECT_THROW(stranger.hear(), Error);
        EXPECT_TRUE(world.vm.global("taken").isNone());
    }
    { // stops the game and vanishes
        Developer gone(port, word);
        tick();
        gone.hearUntil("ret ok");
        gone.send("b ward.lua:7");
        tick();
        gone.hearUntil("ret ok");
        gone.send("p (");
    }
    world.vm.run("ward.update(40)");
    EXPECT_TRUE(world.vm.run("return ward.done").flag());
    Developer next(port, word);
    next.send("quit");
    tick();
    EXPECT_FALSE(world.debugger->IsConnected());

    Ref<LuaDebugger> closed = *world.debugger;
    closed->CloseConnect();
    EXPECT_THROW(Developer late(port), Error);
    closed->Tick();
}

// As it is played: the host opens the debugger in debug mode, serves it each frame, and closes it ahead of the scripts.
TEST(LuaDebugger, TheSampleAppStopsForADeveloper) {
    TestWorld world;
    std::filesystem::path source = SOURCE_FOLDER;
    content().addFolder(source / "content");
    std::filesystem::copy(source / "content/scripts", world.dataFolder / "Lua",
                          std::filesystem::copy_options::recursive);
    deployment().set("scriptDebuggerPort", "0");
    world.settings->set("HarrowVinelyDebugTimeStamps", unixTime() - 60);
    SceneObject& eye = world.create("MainCamera");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    auto& launch = world.create("Launch").add<Varnholt::GameLaunch>();
    Varnholt::Launcher::running = Ref<Varnholt::Launcher>(launch);
    launch.setEnabled(false);

    auto& host = Varnholt::LuaManager::Instance();
    host.Startup();
    host.StartApp();
    ASSERT_TRUE(*LuaDebugger::Instance);
    std::string app = files::readText(source / "content/scripts/gameplay/app.lua");
    app.resize(app.find("self.timers:update(passed)"));
    std::string place = "app:" + std::to_string(1 + std::count(app.begin(), app.end(), '\n'));
    std::atomic<bool> done = false;
    std::string failure, value;
    int port = (*LuaDebugger::Instance)->port();
    auto client = inBackground(done, failure, [&, word = wordOf(world)] {
        Developer developer(port, word);
        developer.hearUntil("ret ok");
        developer.ask("b gameplay." + place);
        developer.hearUntil("break at gameplay/" + place);
        value = developer.ask("p passed == engine.Time.frameTime, #self.parts");
        developer.ask("s");
        developer.hearUntil("break at base/timers:");
        developer.send("quit");
    });
    for (int i = 0; i < 2000 && !done; ++i) {
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    client.join();
    EXPECT_EQ(failure, "");
    EXPECT_TRUE(value.starts_with("print true, ")) << value;
    host.Dispose();
    EXPECT_FALSE(*LuaDebugger::Instance);
    EXPECT_THROW(Developer late(port), Error);
    deployment().set("scriptDebuggerPort", "10240");
    content().clear();
}
