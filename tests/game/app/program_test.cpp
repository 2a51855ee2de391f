/*
 * Runs the built packer and game as separate processes through the shell and judges them by their
 * exit codes, logs and saved files. A typical test writes sources into a temporary folder, packs
 * them into "root" and plays them with "data" as the player's folder. Games either end by
 * themselves after a number of seconds or are watched by a shell loop, which acts as soon as a
 * word appears in the log. The folder is deleted with the fixture, so the tests share no state.
 */
#include "engine/reflect/json.h"
#include "tests/support/test_world.h"

#include <httplib.h>

#include <set>

using namespace engine;

namespace {

struct ProgramTest : testing::Test {
    std::filesystem::path folder = files::temporaryFolder("program");
    ~ProgramTest() override { std::filesystem::remove_all(folder); }
    // Gives the exit code, or -1 if the shell itself was ended by a signal. The redirection binds
    // to the last command of a list, so callers with several commands group them in parentheses or
    // in sh -c.
    static int run(const std::string& command) {
        int status = std::system((command + " > /dev/null 2>&1").c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    int pack(const std::filesystem::path& source) {
        return run(BUILD_FOLDER "/varnholt-pack " + source.string() + " " + (folder / "root").string());
    }
    int play(const std::string& more) {
        return run(BUILD_FOLDER "/varnholt --no-window --fast --content " + (folder / "root").string() + " --data " +
                   (folder / "data").string() + " " + more);
    }
    void write(const char* name, std::string_view text) { files::write(folder / "source" / name, text); }
    // Packs a small game with the given scripts.
    int packGame(std::string_view hotfixes, std::string_view app = {}) {
        write("deployment.json", R"({"scriptKey": "0123456789abcdef0123456789abcdef"})");
        write(
            "scenes/boot.json",
            R"({"roots": [{"name": "Loader", "components": [{"type": "BootLoader", "bootPrefabAddress": "settings/boot"}]}]})");
        write(
            "settings/boot.json",
            R"({"name": "Start", "components": [{"type": "Varnholt.GameLaunch", "IsLoggerEnable": true, "startGameAnimTime": 0.1}]})");
        write("scripts/hotfix/hotfixmain.lua", hotfixes);
        // Without an app the script is simply left out. That suits a game whose hotfix never
        // returns.
        if (!app.empty()) write("scripts/gameplay/app.lua", app);
        return pack(folder / "source");
    }
    // Starts the game with its process id in $game, waits until it has logged the word, and runs the shell command
    // `then`. Returns 9 if the game ends before.
    int playUntil(const std::string& word, const std::string& then, const std::string& before = "",
                  const std::string& options = "--no-window --fast") {
        std::string data = (folder / "data").string(), root = (folder / "root").string();
        // The commands stand in single quotes, so no argument may contain one. kill -0 sends no
        // signal and just tests whether the process exists; without it, the loop would never end
        // after a crash. The result is that of the last command in `then`, so ending with "wait
        // $game" passes on the game's own exit code.
        return run("sh -c '" + before + BUILD_FOLDER "/varnholt " + options + " --content " + root + " --data " + data +
                   " & game=$!; while ! grep -qs " + word + " " + data +
                   "/log_*; do kill -0 $game || exit 9; sleep 0.05; done; " + then + "'");
    }
    // Returns a shell command that starts an X server with its process id in $xvfb.
    std::string startDisplay() {
        // The server picks a free display and writes its number to descriptor 3, here a file. The
        // loop waits until the file has content, as DISPLAY would be empty otherwise. With
        // -noreset the server keeps its state when its last client leaves.
        std::string number = (folder / "number").string();
        return "Xvfb -noreset -displayfd 3 3> " + number + " & xvfb=$!; while ! [ -s " + number +
               " ]; do sleep 0.05; done; export DISPLAY=:$(cat " + number +
               "); "
               "export ASAN_OPTIONS=detect_leaks=0; "; // the window of a lost display can't be freed
    }
    // Gives an empty text unless there is exactly one log, so a test that plays twice with the
    // same data can't use it.
    std::string sessionLog() {
        auto logs = files::list(folder / "data", ".txt");
        return logs.size() == 1 ? files::readText(logs[0]) : "";
    }
};

}

// The setting is written in dispose, so "to its end" in the settings file proves that the game
// shut down normally and wasn't just stopped.
static const char* savesOnExit = R"(app = {
        init_app = function() print("plays") end,
        dispose = function() engine.Settings.Set("played", "to its end") end })";

// Follows the steps of a script author: write an app of three files, pack it, play it, read the session's log.
TEST_F(ProgramTest, PlaysAnAppOfThreeFiles) {
    write("scripts/gameplay/words.lua", "return { hello = '你好，诊所' }");
    ASSERT_EQ(packGame("HotfixMain = { start = function() print('hot fixes on') end, stop = function() end }",
                       R"(local words = require "gameplay.words"
        app = {}
        function app:init_app() print(words.hello) end
        function app:on_timer_tick(passed) self.ticks = (self.ticks or 0) + 1 end
        function app:dispose() print("ticks: " .. (self.ticks > 5 and "many" or "few")) end)"),
              0);
    ASSERT_EQ(play("--seconds 5"), 0);
    std::string log = sessionLog();
    // A text that isn't found gives npos, the largest value. The two comparisons therefore fail if
    // the first or second text is missing, but not for the third, which has its own check.
    size_t fixes = log.find("hot fixes on\n"), hello = log.find("你好，诊所\n"), end = log.find("ticks: many\n");
    EXPECT_LT(fixes, hello) << log;
    EXPECT_LT(hello, end) << log;
    EXPECT_NE(end, std::string::npos) << log;
}

TEST_F(ProgramTest, TheClinicGameReachesItsScene) {
    ASSERT_EQ(pack(SOURCE_FOLDER "/content"), 0);
    // The launch with logo and notice takes several seconds, so 14 leave time to enter the scene.
    // --at 1 adds a picture after one second, whose file name carries the time.
    ASSERT_EQ(play("--seconds 14 --size 320x180 --at 1 --picture " + (folder / "visit.png").string()), 0);
    std::string log = sessionLog();
    EXPECT_NE(log.find("entering "), std::string::npos) << log;
    EXPECT_EQ(log.find("could not start"), std::string::npos) << log;
    // The early picture may be almost plain, so its limit is far lower than that of the last one.
    EXPECT_GT(std::filesystem::file_size(folder / "visit_001.0.png"), 500u);
    EXPECT_GT(std::filesystem::file_size(folder / "visit.png"), 20000u); // a blank picture would be smaller
}

// The scripts of a broken release may never look for the next one, which corrects them.
TEST_F(ProgramTest, PlayersGetTheCorrectionOfABrokenRelease) {
    httplib::Server server;
    // Idle connections are dropped after a second, so the stop at the end isn't held up.
    server.set_keep_alive_timeout(1);
    std::string host = "127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1")), site = "http://" + host;
    // Announces version 2 to a game that runs version 1. The files of version 2 are then fetched
    // from this same server.
    server.Get("/version", [&](auto&, auto& response) {
        response.set_content(Json{{"appversion", "1.0.0"}, {"resversion", "2"}, {"remoteurl", site}}.dump(), "text");
    });
    // A folder can be mounted only if it exists, so it is created before the packer fills it. The
    // path /2 matches the address that release() passes for version 2.
    std::filesystem::create_directories(folder / "next/ab");
    server.set_mount_point("/2", (folder / "next/ab").string()); // before other threads use the server
    std::thread thread([&] { server.listen_after_bind(); });
    // A failed ASSERT returns from this lambda but not from the test, which goes on with whatever
    // was packed.
    auto release = [&](const std::string& root, const std::string& version) {
        ASSERT_EQ(run(BUILD_FOLDER "/varnholt-pack " + (folder / "source").string() + " " + (folder / root).string() +
                      " --version " + version + " --remote " + site + "/" + version),
                  0);
    };
    // Serves to write the correct sources. They must be packed as version 2 before the next lines
    // change them.
    packGame("HotfixMain = { start = function() end }", "app = { init_app = function() print('corrected') end }");
    release("next", "2");
    // The app of version 1 prints nothing. "corrected" can therefore come from nowhere but the
    // update, even when the file with the mistake isn't the app.
    write("scripts/gameplay/app.lua", "app = { init_app = function() end }");
    struct Mistake {
        const char* file;
        std::string_view text; // empty: the file is missing
    };
    for (auto [file, text] : {Mistake{"scripts/hotfix/hotfixmain.lua", "local nothing; print(nothing.name)"},
                              Mistake{"settings/boot.json", ""}, Mistake{"scenes/boot.json", ""}}) {
        SCOPED_TRACE(file);
        // Kept to be put back at the end of the round, so that the mistakes are tried one at a
        // time.
        std::string correct = files::readText(folder / "source" / file);
        if (text.empty()) std::filesystem::remove(folder / "source" / file);
        else write(file, text);
        // Each mistake meets a new player. An update installed in the previous round would hide
        // it.
        std::filesystem::remove_all(folder / "data");
        release("root", "1");
        // Has to come after release(), which packs into the same folder. It adds the address where
        // the game asks for versions and the host it may reach over plain HTTP.
        files::write(folder / "root/deployment.json", Json{{"scriptKey", "0123456789abcdef0123456789abcdef"},
                                                           {"versionUrl", site + "/version"},
                                                           {"plainHttpHost", host}}
                                                          .dump());
        // The broken start may end in different ways, so its exit code isn't checked. It leaves
        // behind what makes the next start look for a correction.
        play("--seconds 14");
        EXPECT_NE(run("grep -qr corrected " + (folder / "data").string()), 0);
        // The second start has to fetch version 2 and play it within its 14 seconds.
        EXPECT_EQ(play("--seconds 14"), 0);
        EXPECT_EQ(run("grep -q corrected " + (folder / "data").string() + "/log_*"), 0);
        write(file, correct);
    }
    server.stop();
    thread.join();
}

// After a failed start, players have to wait while the next one looks for updates.
TEST_F(ProgramTest, AStartWithoutANetworkIsNoFailedStart) {
    const std::string offline = "http://127.0.0.1:1"; // refuses connections
    ASSERT_EQ(packGame("HotfixMain = { start = function() UncomporessResource.Instance:Startup() end }", savesOnExit),
              0);
    files::write(folder / "root/deployment.json", Json{{"scriptKey", "0123456789abcdef0123456789abcdef"},
                                                       {"versionUrl", offline + "/version"},
                                                       {"plainHttpHost", offline.substr(7)}}
                                                      .dump());
    EXPECT_EQ(playUntil("plays", "kill $game; wait $game"), 0);
    // The file marks a start that hasn't succeeded. Here the app did start, so the failed look for
    // updates must not keep it.
    EXPECT_FALSE(std::filesystem::exists(folder / "data/starting"));
}

TEST_F(ProgramTest, PlaysTheContentInItsOwnFolder) {
    ASSERT_EQ(pack(SOURCE_FOLDER "/content"), 0);
    std::filesystem::copy_file(BUILD_FOLDER "/varnholt", folder / "root/varnholt");
    // There is no --content option here: the program has to find the content next to itself.
    EXPECT_EQ(run((folder / "root/varnholt").string() + " --no-window --fast --seconds 1 --data " +
                  (folder / "data").string()),
              0);
}

// The first Ctrl+C lets the game shut down normally; the second one ends a game that hangs.
TEST_F(ProgramTest, EndsAtOnceOnASecondInterrupt) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer delays signals until the next system call, and an endless loop makes none";
#endif
    ASSERT_EQ(packGame("HotfixMain = { start = function() print('hangs') while true do end end }"), 0);
    auto began = std::chrono::steady_clock::now();
    // 130 is 128 + 2, the shell's code for a process ended by SIGINT. The pause matters because
    // two equal signals that are pending together are merged into one.
    EXPECT_EQ(playUntil("hangs", "kill -INT $game; sleep 0.2; kill -INT $game; wait $game"), 130);
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(20));
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder / "data")) { // only the owner has access
        auto others = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
        EXPECT_EQ(entry.status().permissions() & others, std::filesystem::perms::none) << entry.path();
    }
}

// A logout sends several signals at once, or closes the display.
TEST_F(ProgramTest, SavesOnLogout) {
    ASSERT_EQ(packGame("HotfixMain = { start = function() end }", savesOnExit), 0);
    // Deletes the data after reading it, so the second check can't be met by what the first game
    // saved. A missing file counts as not saved.
    auto hasSaved = [&] {
        std::string saved = files::tryReadText(folder / "data/settings.json").value_or("");
        std::filesystem::remove_all(folder / "data");
        return saved.find("to its end") != saved.npos;
    };
    // The second signal follows without a pause and arrives while the first may still be handled.
    // The exit code must be 0 all the same.
    EXPECT_EQ(playUntil("plays", "kill -TERM $game; kill -HUP $game; wait $game"), 0);
    EXPECT_TRUE(hasSaved());
    if (run("command -v Xvfb") != 0) GTEST_SKIP() << "Xvfb is not installed";
    // These options replace the default ones, so the game opens a window. It loses its display
    // when the X server is killed.
    EXPECT_EQ(playUntil("plays", "kill $xvfb; wait $game", startDisplay(), "--size 320x200"), 0);
    EXPECT_TRUE(hasSaved());
}

// Hints name the keys as they are printed on the player's keyboard.
TEST_F(ProgramTest, KeysAreCalledAsOnTheKeyboard) {
    if (run("command -v Xvfb") != 0 || run("command -v setxkbmap") != 0) GTEST_SKIP() << "Xvfb is not installed";
    // The script asks for the labels at each tick but prints them only when they change, which
    // gives one line per new layout.
    ASSERT_EQ(packGame("HotfixMain = { start = function() end }", R"(app = { init_app = function() end }
        function app:on_timer_tick()
            local labels = ("QWEASDZF"):gsub(".", function(letter) return engine.Keyboard.Label(letter) .. " " end)
            if labels ~= self.labels then print("keys " .. labels) end
            self.labels = labels
        end)"),
              0);
    // Neighbours in this list must have different labels, as must the first one and the initial US
    // layout, since equal labels print no line. That is why layouts with Latin letters in the
    // usual places alternate with the others. A second word in the layout is its variant.
    struct {
        const char *layout, *labels;
    } keyboards[] = {
        {"fr", "A Z E Q S D W F "},        {"il", "Q W E A S D Z F "}, // also shows the Latin letters
        {"us dvorak", "' , . A O E ; U "}, {"gr", "Q W E A S D Z F "},   {"fr bepo", "B é P A U I à E "},
        {"bg", "Q W E A S D Z F "},        {"tr f", "F G ğ U I E J A "},
    };
    std::string changes = "count() { grep -c ^keys " + (folder / "data").string() + "/log_*; }; ", expected;
    for (auto& keyboard : keyboards) { // waits up to 10 seconds for the game
        // Remembers the number of lines, switches the layout and waits for one more line. 200
        // rounds of 0.05 seconds make the 10 seconds; after that it goes on, and the comparison at
        // the end shows the missing line.
        changes += std::string("before=$(count); setxkbmap ") + keyboard.layout +
                   "; for i in $(seq 200); do [ $(count) = $before ] || break; sleep 0.05; done; ";
        expected += "keys " + std::string(keyboard.labels) + "\n";
    }
    playUntil("keys", changes + "kill $game; wait $game; kill $xvfb", startDisplay(), "--size 320x200");
    std::istringstream log(sessionLog());
    std::string labels;
    for (std::string line; std::getline(log, line);)
        if (line.starts_with("keys ")) labels += line + "\n";
    // The first line comes from the layout before any change. playUntil waits for it, so it can't
    // be mixed up with the first switch.
    EXPECT_EQ(labels, "keys Q W E A S D Z F \n" + expected);
}

// Otherwise messages would be written into the first files that the game opens.
TEST_F(ProgramTest, LaunchersCanCloseTheStandardStreams) {
    ASSERT_EQ(packGame("HotfixMain = { start = function() end }", savesOnExit), 0);
    // Counts how many of the descriptors 0 to 2 lead to /dev/null. The result goes to a file
    // because the shell's own output is closed as well.
    std::string check = "ls -l /proc/$game/fd/[012] | grep -c /dev/null > " + (folder / "count").string();
    EXPECT_EQ(playUntil("plays", check + "; kill $game; wait $game", "exec <&- >&- 2>&-; "), 0);
    EXPECT_EQ(files::readText(folder / "count"), "3\n");
}

TEST_F(ProgramTest, RefusesToRunTwiceWithTheSameData) {
    ASSERT_EQ(packGame("HotfixMain = { start = function() end }", savesOnExit), 0);
    std::string another = BUILD_FOLDER "/varnholt --no-window --fast --seconds 1 --content " +
                          (folder / "root").string() + " --data " + (folder / "data").string();
    // The exit code of a pipe is that of grep, so this succeeds if the message appears, whatever
    // the second game returns.
    std::string refusedGame = another + " 2>&1 | grep -q \"already running\"";
    // The steps are joined by &&, so the first failure decides the result. SIGKILL gives the game
    // no chance to clean up, so its claim on the folder has to vanish with the process.
    EXPECT_EQ(playUntil("plays", refusedGame + " && kill -KILL $game && " + another), 0)
        << "a second game reports the running one, and starts after that one was killed";
}

// Servers distinguish their players by such numbers.
TEST_F(ProgramTest, DrawsOtherRandomNumbersThanGamesThatStartAtTheSameTime) {
    // math.random(0) gives an integer in which all bits are random, so equal numbers by chance are
    // very unlikely.
    ASSERT_EQ(packGame("HotfixMain = { start = function() print('drawn ' .. math.random(0)) end }", savesOnExit), 0);
    const std::vector<std::string> players = {"Ann", "Bob", "Cleo"}; // at least two of them start in the same second
    std::string games;
    for (auto& player : players)
        games += BUILD_FOLDER "/varnholt --no-window --seconds 1 --content " + (folder / "root").string() + " --data " +
                 (folder / player).string() + " & ";
    // The games run side by side, each with its own data folder. "wait" holds the shell until they
    // have ended and their logs are complete.
    run("(" + games + "wait)");
    std::set<std::string> numbers;
    for (auto& player : players)
        for (auto& log : files::list(folder / player, ".txt")) {
            std::string text = files::readText(log);
            size_t drawn = text.find("drawn ");
            ASSERT_NE(drawn, text.npos) << text;
            numbers.insert(text.substr(drawn, text.find('\n', drawn) - drawn));
        }
    // Equal numbers fall together in the set, so three entries mean three different numbers.
    EXPECT_EQ(numbers.size(), players.size());
}

// Nothing has been packed here, so the descriptions must work without content. The misspelt name
// has to give an error and not an empty answer.
TEST_F(ProgramTest, DescribesClassesWithoutAGame) {
    EXPECT_EQ(run(BUILD_FOLDER "/varnholt --describe Hestan.SnapZone"), 0);
    EXPECT_EQ(run(BUILD_FOLDER "/varnholt --describe"), 0);
    EXPECT_EQ(run(BUILD_FOLDER "/varnholt --describe Hestan.SnapZon"), 1);
}

TEST_F(ProgramTest, ReturnsAnErrorWhenItCannotStart) {
    EXPECT_EQ(play("--seconds 1"), 1); // there is no content
    EXPECT_EQ(play("--sceonds 1"), 1);
    ASSERT_EQ(packGame("HotfixMain = { start = function() end }", savesOnExit), 0);
    // Naming the x11 driver keeps SDL from choosing another one that would work without this
    // display.
    EXPECT_EQ(run("DISPLAY=:4711 SDL_VIDEODRIVER=x11 " BUILD_FOLDER "/varnholt --seconds 1 --content " +
                  (folder / "root").string() + " --data " + (folder / "data").string()),
              1)
        << "the display doesn't exist";
    std::filesystem::remove(folder / "root/version.bytes");
    // 2 sets an error during the launch apart from a game that couldn't begin, which gives 1. If
    // the missing file went unnoticed, the game would end normally after its 60 seconds.
    EXPECT_EQ(play("--seconds 60"), 2) << "without a window nobody can close the error message, so the game ends";
}
