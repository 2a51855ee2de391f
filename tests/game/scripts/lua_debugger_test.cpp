/*
 * Tests the script debugger over a real TCP connection on the local machine. A Ward holds a VM
 * with a short script and a debugger. In tests that stop at breakpoints, the game runs on the
 * test's thread while a Developer sends commands from a second one, since a stopped game can't
 * answer for both. Commands and replies are messages with a length in front, and the client first
 * sends the token it found in the game's data folder. The last test repeats this with the sample
 * app's script host instead of a Ward.
 */
#include "engine/graphics/camera.h"
#include "game/app/game_launch.h"
#include "game/scripts/lua_debugger.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/test_world.h"

using namespace engine;
using Varnholt::Framework::LuaDebugger;

namespace {
// A game with one script, whose function "update" runs each frame.
struct Ward : TestWorld {
    // The debugger is declared after the VM it uses and is therefore destroyed before it.
    Vm vm;
    std::optional<LuaDebugger> debugger;
    Ward() {
        // Port 0 lets the system pick a free port, so clients must ask port() for the real one.
        // The destructor puts the usual number back for later tests.
        deployment().set("scriptDebuggerPort", "0");
        vm.loader = [](std::string& module) -> std::optional<std::string> {
            // The name is changed in place, which is why breakpoints are reported as
            // "gameplay/ward" although the script was required as "gameplay.ward".
            module = replaceAll(module, ".", "/");
            if (module == "gameplay/ward") return script;
            return files::tryReadText(std::filesystem::path(SOURCE_FOLDER) / "content/scripts" / (module + ".lua"));
        };
        debugger.emplace(vm);
        vm.run("require 'gameplay.ward'");
    }
    ~Ward() { deployment().set("scriptDebuggerPort", "10240"); }
    // Runs frames until the client is done. A breakpoint stops inside vm.run, so the loop stands
    // still there until the client continues. The deadline of 20 seconds is checked only between
    // frames.
    void play(const std::atomic<bool>& until) {
        for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
             !until && std::chrono::steady_clock::now() < end;) {
            vm.run("ward.update(36)");
            frames(1);
            debugger->Tick();
        }
        EXPECT_TRUE(until);
    }
    // Tests name lines of this script, counted from the one that creates ward: 3 and 4 are the
    // body of fever, 8 calls it. A line added above shifts these numbers. With 36 degrees, fever
    // gets 39, which is over the limit of 38.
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

std::string tokenOf(const TestWorld& world) { return files::readText(world.dataFolder / "debugger.txt"); }

// The developer's debugger client. It needs its own thread, because breakpoints stop the game.
struct Developer {
    // Without a token nothing is sent, so the client stays connected but unknown.
    explicit Developer(int port, const std::string& token = {}) : socket(TcpSocket::connect("127.0.0.1", port)) {
        if (!token.empty()) send(token);
    }
    TcpSocket socket;
    void send(const std::string& text) {
        // The length takes four bytes, lowest first, of which the upper two stay zero. A text must
        // therefore be shorter than 65536 bytes. "p 6*7" has 5 bytes and starts with 5, 0, 0, 0.
        std::string message{char(text.size()), char(text.size() >> 8), 0, 0};
        socket.send(viewOf(message + text));
    }
    // TCP may deliver a message in pieces, so this collects them until count bytes are there. It
    // throws on silence or a closed connection, which keeps a test from waiting forever.
    Bytes read(size_t count) {
        Bytes bytes(count);
        for (size_t have = 0; have < count;) {
            if (!socket.waitToReceive(10)) throw Error("the game doesn't answer");
            auto got = socket.receive(std::span(bytes).subspan(have));
            if (got.state == Socket::State::Ended) throw Error("the game has closed the connection");
            have += got.count;
        }
        return bytes;
    }
    std::string receive() {
        Bytes length = read(4);
        return std::string(textOf(read(size_t(length[0] | length[1] << 8 | length[2] << 16))));
    }
    // Each message gets a line break, so the expected texts in the tests end with "ret ok\n".
    std::string receiveUntil(const std::string& wanted) { // returns all messages up to the wanted one
        std::string all, one;
        do all += (one = receive()) + "\n";
        while (one.find(wanted) == one.npos);
        return all;
    }
    // The space lets the search match both "ret ok" and "ret not ok", so a failed command ends the
    // wait as well.
    std::string ask(const std::string& command) {
        send(command);
        return receiveUntil("ret ");
    }
};
// An exception that leaves a thread would end the whole process, so its text is kept in failure.
// done is set last and in both cases, otherwise the game loop would run until its deadline. Both
// variables are captured by reference and must outlive the thread; read failure only after joining
// it.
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

TEST(LuaDebugger, StopsAtBreakpointsShowsVariablesAndSteps) {
    Ward world;
    std::atomic<bool> done = false;
    std::string failure, source, variable, deep, back, trace, help;
    int port = world.debugger->port();
    // The token is read here on the test's thread, before the client's thread starts.
    auto client = inBackground(done, failure, [&, token = tokenOf(world)] {
        Developer developer(port, token);
        EXPECT_NE(developer.receiveUntil("ret ok").find("new debug session connected!"), std::string::npos);
        source = developer.ask("b gameplay/ward.lua:8");
        developer.receiveUntil("break at gameplay/ward:8");
        // Uses a local and a global together. The number of frames depends on when the client
        // connected, so it is multiplied by 0 to give 36 every time.
        variable = developer.ask("p degrees + ward.frames * 0");
        developer.ask("s");
        developer.receiveUntil("break at gameplay/ward:3");
        developer.ask("n");
        developer.receiveUntil("break at gameplay/ward:4");
        deep = developer.ask("watch");
        trace = developer.ask("bt");
        // Stepping on from the last line of fever leads back to the caller. The result is true
        // because 39 is over 38.
        developer.ask("n");
        developer.receiveUntil("break at");
        back = developer.ask("ward.ill");
        developer.ask("clear");
        developer.ask("c");
        // From here on the game is running, so Tick answers. The second command indexes a nil
        // value and gives "ret not ok".
        help = developer.ask("help") + developer.ask("p nothing.at.all");
        developer.send("b ward");
        developer.receiveUntil("a line's number is missing");
    }); // disconnects without a command
    world.play(done);
    // The client's strings are filled on its own thread and may be read only after this.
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

// The loop is typed at a breakpoint and while the game runs. The game continues in both cases and keeps its
// breakpoints.
TEST(LuaDebugger, EndsAnEndlessLoopThatIsTyped) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer delays signals until the next system call, and an endless loop makes none";
#endif
    Ward world;
    // The pause of 400 ms below is longer than this limit of 300 ms. It would end the stopped
    // function if waiting at a breakpoint counted.
    world.vm.maxCallTime = 0.3f;
    std::atomic<bool> done = false;
    std::string failure, variable;
    auto client = inBackground(done, failure, [&, port = world.debugger->port(), token = tokenOf(world)] {
        Developer developer(port, token);
        developer.receiveUntil("ret ok");
        developer.ask("b gameplay/ward.lua:8");
        developer.receiveUntil("break at gameplay/ward:8");
        // The second round shows that the limit also works after it has ended one loop.
        for (int i = 0; i < 2; ++i) {
            developer.send("p (function() while true do end end)()");
            developer.receiveUntil("was ended");
            // The time limit doesn't apply to the function that is stopped.
            std::this_thread::sleep_for(std::chrono::milliseconds(400));
            variable = developer.ask("p degrees");
        }
        developer.ask("c");
        developer.receiveUntil("break at gameplay/ward:8"); // in the next frame
        developer.ask("clear");
        developer.ask("c");
        // No breakpoint is left, so this loop runs while the game does and would hold up its
        // frames if it weren't ended.
        developer.send("while true do end");
        developer.receiveUntil("was ended");
        developer.ask("b gameplay/ward.lua:9");
        developer.receiveUntil("break at gameplay/ward:9");
    });
    world.play(done);
    client.join();
    EXPECT_EQ(failure, "");
    EXPECT_EQ(variable, "print 36\nret ok\n");
    EXPECT_TRUE(world.vm.run("return ward.done").flag());
}

TEST(LuaDebugger, NoClientCanHarmTheGame) {
    Ward world;
    int port = world.debugger->port();
    std::string token = tokenOf(world);
    // Client and game share one thread in this test, so the debugger has to be updated between
    // sending and receiving. Several short waits give the data time to arrive.
    auto tick = [&] {
        for (int i = 0; i < 5; ++i) {
            world.debugger->Tick();
            world.debugger->wait(0.01f);
        }
    };
    {
        Developer slow(port, token); // a command in pieces
        tick();
        slow.receiveUntil("ret ok");
        // The text contains zero bytes, so its size is given: 4 bytes of length and 5 of command.
        // The debugger has to keep an unfinished message from one tick to the next.
        for (char piece : std::string("\x05\0\0\0p 6*7", 9)) {
            slow.socket.send(viewOf(std::string(1, piece)));
            EXPECT_TRUE(slow.socket.waitToSend(1));
            tick();
        }
        EXPECT_NE(slow.receiveUntil("ret").find("print 42"), std::string::npos);
    }
    tick();
    EXPECT_FALSE(world.debugger->IsConnected());
    { // a client without the token is ignored; one with it replaces the current client
        Developer developer(port, token);
        tick();
        developer.receiveUntil("ret ok");
        // One sends nothing and the other a wrong token. Neither may push out the developer, who
        // still gets an answer below.
        Developer silent(port), stranger(port, "let me in");
        tick();
        developer.send("p 6*7");
        tick();
        EXPECT_NE(developer.receiveUntil("ret").find("print 42"), std::string::npos);
        EXPECT_THROW(stranger.receive(), Error);
        // Only now does the token arrive, and this client takes over, which closes the developer's
        // connection.
        silent.send(token);
        tick();
        silent.receiveUntil("ret ok");
        EXPECT_THROW(developer.receiveUntil("nothing more"), Error);
    }
    tick();
    // The first four bytes are read as a length, which is far too large in both cases. The
    // debugger has to say so and close the connection without waiting for that much data.
    for (std::string rubbish : {"GET / HTTP/1.1\r\n\r\n", "\xFF\xFF\xFF\xFF"}) {
        Developer other(port, token);
        tick();
        other.socket.send(viewOf(rubbish));
        tick();
        EXPECT_FALSE(world.debugger->IsConnected());
        EXPECT_NE(other.receiveUntil("Invalid packaged received.").size(), 0u);
    }
    { // a client that can't read the token from the player's files gets no answer, and its commands don't run
        auto file = world.dataFolder / "debugger.txt";
        EXPECT_EQ(std::filesystem::status(file).permissions(),
                  std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        Developer stranger(port, std::string(token.size(), '0'));
        // The command follows the token directly and may already be waiting when the token is
        // checked. The global stays unset only if it is dropped along with the connection.
        stranger.send("p rawset(_G, 'taken', true)");
        tick();
        EXPECT_THROW(stranger.receive(), Error);
        EXPECT_TRUE(world.vm.global("taken").isNone());
    }
    { // sets a breakpoint and disconnects
        Developer gone(port, token);
        tick();
        gone.receiveUntil("ret ok");
        gone.send("b ward.lua:7");
        tick();
        gone.receiveUntil("ret ok");
        gone.send("p (");
    }
    world.vm.run("ward.update(40)");
    EXPECT_TRUE(world.vm.run("return ward.done").flag());
    Developer next(port, token);
    next.send("quit");
    tick();
    EXPECT_FALSE(world.debugger->IsConnected());

    Ref<LuaDebugger> closed = *world.debugger;
    closed->CloseConnect();
    EXPECT_THROW(Developer late(port), Error);
    // A tick after closing must be possible and do no harm.
    closed->Tick();
}

// As in the game, the script host opens the debugger in debug mode, updates it each frame and closes it before the VM.
TEST(LuaDebugger, WorksInTheSampleApp) {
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
    // The rest of the test uses the instance, so it can't go on without one.
    ASSERT_TRUE(*LuaDebugger::Instance);
    std::string app = files::readText(source / "content/scripts/gameplay/app.lua");
    // The script is cut off just before this call, and the line breaks left plus one give its line
    // number. The breakpoint thus follows changes to the app, as long as the text of the call
    // stays the same.
    app.resize(app.find("self.timers:update(seconds)"));
    std::string location = "app:" + std::to_string(1 + std::count(app.begin(), app.end(), '\n'));
    std::atomic<bool> done = false;
    std::string failure, value;
    int port = (*LuaDebugger::Instance)->port();
    auto client = inBackground(done, failure, [&, token = tokenOf(world)] {
        Developer developer(port, token);
        developer.receiveUntil("ret ok");
        developer.ask("b gameplay." + location);
        developer.receiveUntil("break at gameplay/" + location);
        // Prints two values separated by a comma. Only the first is compared, since the number of
        // parts may change.
        value = developer.ask("p seconds == engine.Time.frameTime, #self.parts");
        developer.ask("s");
        developer.receiveUntil("break at base/timers:");
        developer.send("quit");
    });
    // Ends after 2000 frames even if the client never finishes; join then waits until the client's
    // own reads give up.
    for (int i = 0; i < 2000 && !done; ++i) {
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    client.join();
    EXPECT_EQ(failure, "");
    EXPECT_TRUE(value.starts_with("print true, ")) << value;
    // Disposing of the host also has to close the debugger, so the instance is gone and the port
    // refuses connections.
    host.Dispose();
    EXPECT_FALSE(*LuaDebugger::Instance);
    EXPECT_THROW(Developer late(port), Error);
    // These settings are shared by the whole process and would affect later tests.
    deployment().set("scriptDebuggerPort", "10240");
    content().clear();
}
