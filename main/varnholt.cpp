#include "main/pictures.h"
#include "main/visit.h"

#include "engine/audio/audio.h"
#include "engine/content/game_name.h"
#include "engine/content/preload.h"
#include "engine/core/log.h"
#include "engine/core/memory.h"
#include "engine/core/settings.h"
#include "engine/core/thread.h"
#include "engine/core/unfinished_files.h"
#include "engine/headset/headset.h"
#include "engine/input/sdl_devices.h"
#include "engine/platform/ads.h"
#include "engine/platform/platform.h"
#include "engine/platform/window.h"
#include "engine/reflect/help.h"
#include "engine/scene/prebuild.h"
#include "game/app/boot_loader.h"
#include "game/app/start_message.h"
#include "game/controls/input_bridge.h"
#include "game/player/vr_emulator.h"
#include "game/ranks.h"
#include "game/sculpt/main_thread_dispatcher.h"
#include "game/sculpt/plastrel_thread.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <random>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace engine;

// Set by signals such as Ctrl+C, which any thread may receive, and when the time is up.
static std::atomic<bool> quitRequested = false;

static void requestQuit(int signal) {
    static std::atomic<bool> wasRequested = false;
    // A second Ctrl+C ends the program at once. Other signals don't, because a logout sends several.
    if (wasRequested.exchange(true) && signal == SIGINT) std::_Exit(130);
    quitRequested = true;
}

static std::filesystem::path defaultDataFolder() {
    std::string name = gameName();
    // Relative paths are ignored, because progress would depend on the folder in which the game is started.
    auto folder = [](const char* variable) {
        const char* given = std::getenv(variable);
        return std::filesystem::path(given && *given == '/' ? given : "");
    };
    if (auto data = folder("XDG_DATA_HOME"); !data.empty()) return data / name;
    if (auto home = folder("HOME"); !home.empty()) return home / ".local/share" / name;
    return name + "-data";
}

struct AlreadyRuns : Error {
    using Error::Error;
};

// Locks the data folder, because two running games would overwrite each other's saved progress. The system releases the
// lock when the program ends; child processes don't inherit it. Returns false while the folder doesn't exist.
static bool lockDataFolder(const std::filesystem::path& folder) {
    int opened = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (opened < 0) return false;
    constexpr int tries = 50; // every 100 ms, because a game that has just been quit may still be saving
    for (int i = 0; ::flock(opened, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++i) {
        if (i == tries)
            throw AlreadyRuns("the game is already running, with the same saved progress in {0}", folder.string());
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    return true;
}

// Creates, cleans and locks the data folder. Returns false if it can't be locked yet.
static bool openDataFolder(const std::filesystem::path& folder, bool isDefault) {
    std::error_code failure; // the game also runs on a full or read-only disk, and reports what it cannot save
    std::filesystem::create_directories(folder, failure);
    if (failure) std::fprintf(stderr, "varnholt: cannot make %s: %s\n", folder.c_str(), failure.message().c_str());
    if (isDefault) std::filesystem::permissions(folder, std::filesystem::perms::owner_all, failure);
    if (!lockDataFolder(folder)) return false;
    guarded("removing unfinished files", [&] { files::removeUnfinished(folder); });
    return true;
}

static void requirePackedGame(const std::filesystem::path& root) {
    if (!std::filesystem::is_directory(root)) throw Error("there is no folder {0}", root.string());
    if (!std::filesystem::exists(root / "catalog.json") && std::filesystem::exists(root / "scripts"))
        throw Error("{0} is not packed: \"varnholt-pack {0} ROOT\" makes a folder ROOT that can be played",
                    root.string());
}

// Throws if the environment names a display: the game would run invisibly, because that display could not be opened.
static void requireNoDisplay() {
    const char* driver = std::getenv("SDL_VIDEODRIVER");
    if (driver && (std::string_view(driver) == "dummy" || std::string_view(driver) == "offscreen"))
        return; // SDL is told to do without a display
    for (const char* name : {"WAYLAND_DISPLAY", "DISPLAY"})
        if (const char* display = std::getenv(name); display && *display)
            throw Error("the display {0} cannot be opened; with --no-window the game plays without one", display);
}

// The player's devices. With a display, these are a window, keyboard, mouse, touchscreen and game controllers, and a
// headset if one is found. A recording plays first, if there is one, until the player takes over.
struct PlayerDevices {
    PlayerDevices(World& world, const Options& options, const std::optional<Visit>& visit) : world(world) {
        world.part<Platform>().useThisMachine();
        world.part<AdService>().adTemplate = "ui/ad";
        world.part<AdService>().bannerTemplate = "ui/banner";
        if (visit) recording = playVisit(world, *visit, options.visit);
        else if (!options.devices.empty()) recording = playDevices(world, options.devices, visitGuide(world));
        if (!options.window) return;
        if (!Window::isPossible()) {
            requireNoDisplay();
            std::puts("There is no display: the game runs without a window.");
            return;
        }
        bool isFixed = options.isSizeGiven || recording; // a recording contains mouse positions in pixels
        window = std::make_unique<Window>(world, "Varnholt", isFixed ? options.width : 0, isFixed ? options.height : 0,
                                          Headset::wantsGlx());
        display = std::make_unique<Display>(world, Display::Options{.window = window->handle()});
        devices = std::make_unique<SdlDevices>(world);
        if (!recording) return;
        std::puts("You watch a recording. Press any key or mouse button to take over.");
        devices->waitForPlayer([this] { takeOver(); });
    }

    void takeOver() {
        if (!recording) return;
        std::exchange(recording, nullptr)();
        devices->waitForPlayer(nullptr);
        if (auto* emulator = world.first<Hestan::VREmulator>())
            emulator->switchToDesktop(); // leaves the headset that the recording may have used
        std::puts("You play now.");
    }

    // Waits for the headset's next frame. Returns the seconds to pass to `World::frame`, or null while no headset is in
    // use.
    std::optional<float> waitForHeadset(World& world) {
        if (!window || recording) return {};
        if (!headset) {
            headset = std::make_unique<Headset>(world, *display);
            headset->onFocus.add([](bool has) {
                auto& input = Hestan::InputBridge::Instance();
                has ? input.OnInputFocusAcquired() : input.OnInputFocusLost();
            });
        }
        std::optional<float> passed = headset->waitForFrame();
        window->decideFocus(!headset->isWorn());
        return passed;
    }

    World& world;
    EndPlaying recording; // ends the recording; null when none plays
    std::unique_ptr<Window> window;
    std::unique_ptr<Display> display;
    std::unique_ptr<SdlDevices> devices;
    std::unique_ptr<Headset> headset;
};

// Waits for the results of other threads. With `--fast` they then arrive in the same frame in each run.
static void finishBackgroundWork() {
    auto isIdle = [] {
        Plastrel_Thread* sculpting = Plastrel_Thread::Instance();
        return isPoolIdle() && !(sculpting && sculpting->isBusy());
    };
    for (bool wasIdle = false; !wasIdle || !isIdle();) {
        wasIdle = isIdle();                     // checked first, because a job posts its result before it ends
        Plastrel_MainThreadDispatcher::drain(); // a sculpting pass may need the main thread
        mainThread().drainWithin(std::chrono::milliseconds(wasIdle ? 0 : 1));
    }
}

// Runs the game. Returns false if it could not start, or if an expectation of the visit was not met.
static bool play(Options options) {
    std::optional<Visit> visit;
    if (!options.visit.empty()) visit = Visit::read(options.visit);
    if (visit && visit->phone.x > 0) {
        options.width = int(visit->phone.x);
        options.height = int(visit->phone.y);
    }
    if (options.rate == 0) options.rate = visit && visit->rate > 0 ? visit->rate : 72;
    requirePackedGame(options.content);
    deployment().load(options.content / "deployment.json");
    ::umask(077); // only the player may read the files that the game writes
    World world;
    // With `--fast`, a visit repeats exactly: delays in real time follow the game's clock, and random numbers are the
    // same. Otherwise the seed isn't the time: players who start in the same second would get the same numbers, and a
    // server confuses players whose KCP conversations have the same number.
    if (options.fast) world.realTime = [&world] { return world.clock.unscaledTime; };
    else chance().setSeed(std::random_device()());
    world.dataFolder = options.data.empty() ? defaultDataFolder() : options.data;
    bool isLocked = openDataFolder(world.dataFolder, options.data.empty());
    world.packagedFolder = options.content;
    world.settings = std::make_unique<StoredSettings>(world.dataFolder / "settings.json");
    content().addFolder(options.content);
    world.setRanks(gameRanks());
    BootLoader::chooseContent();
    PlayerDevices player(world, options, visit);
    std::optional<VisitWatch> watch;
    if (visit) {
        watch.emplace(world, *visit);
        options.moments.insert(options.moments.end(), visit->pictures.begin(), visit->pictures.end());
        if (!player.window && options.seconds == 0) options.seconds = visit->seconds;
    }
    Pictures pictures(world, options, player.display.get());
    if (options.window) world.part<Audio>().openDevice();
    BootLoader::enter("scenes/boot");

    double last = world.realTime();
    bool hasRequestedQuit = false, isAsExpected = true;
    while (!world.isOver()) {
        if (!isLocked) isLocked = lockDataFolder(world.dataFolder); // the folder may exist by now
        world.part<Playing>().isLive = !options.fast && !player.recording;
        std::optional<float> headsetTime = player.waitForHeadset(world);
        double now = world.realTime();
        int rate = Quality::current().targetFrameRate;
        float frameLength = 1 / (rate > 0 && !options.fast ? float(rate) : float(options.rate));
        if (!headsetTime && !options.fast && now - last < frameLength) {
            std::this_thread::sleep_for(std::chrono::duration<double>(frameLength - (now - last)));
            now = world.realTime();
        }
        bool isPaused = !world.isFocused && !world.runsInBackground;
        float passed = isPaused ? 0 : headsetTime ? *headsetTime : options.fast ? frameLength : float(now - last);
        if (player.recording)
            passed = std::min(passed, world.maxFrameTime); // slow machines play the recording slower, but skip nothing
        if (options.fast) finishBackgroundWork();
        if (options.fast && BootLoader::isLoadingContent(world)) { // otherwise the run could end before the game begins
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            passed = 0;
        }
        world.frame(passed);
        last = now;
        pictures.takeDue();
        if (watch && player.recording) try {
                watch->act();
                watch->check([](const std::string& news) { std::puts(news.c_str()); });
            } catch (const Error& unmet) {
                std::fprintf(stderr, "%s\n", unmet.what());
                watch.reset();
                isAsExpected = false;
                if (!player.window) quitRequested = true;
            }
        if (player.window && visit && world.clock.unscaledTime >= visit->seconds) player.takeOver();
        bool isTimeUp = options.seconds > 0 && world.clock.unscaledTime >= options.seconds;
        bool isUnanswered = *StartMessage::isBlockingStart && !player.window; // nobody can press the message's button
        if ((isTimeUp || isUnanswered) && !std::exchange(hasRequestedQuit, true)) quitRequested = true;
        if (!quitRequested.exchange(false)) continue;
        watch.reset();
        pictures.takeLast(); // before the scene is gone
        world.quit();        // the game may delay this to shut down its services
    }
    pictures.takeLast();
    if (*StartMessage::isBlockingStart) return false;
    if (!watch || player.window) return isAsExpected;
    std::fprintf(stderr, "%.1f s: the game has ended by itself\n", world.clock.unscaledTime);
    return false;
}

// Shows the error in a window, for players who started the game with a double click and see no terminal.
static void tellPlayer(const std::exception& failure) {
    for (int signal : {SIGINT, SIGTERM}) std::signal(signal, SIG_DFL); // nothing is left to shut down
    if (dynamic_cast<const AlreadyRuns*>(&failure))
        return Window::showMessage("Varnholt", "The game is already running.\n\n游戏已经在运行。");
    std::string why = failure.what();
    Window::showMessage(
        "Varnholt",
        "The game cannot start: " + why.substr(0, why.find('\n')) +
            "\nStart it once more, because an update may correct this. If files of it are missing or damaged, unpack it "
            "again.\n\n游戏无法启动。请再次启动，更新可能会解决问题。如果文件缺失或损坏，请重新解压。");
}

// A launcher may start the game without standard streams. The files that are opened first would take their place, and
// messages of the game would be written into them, for example into the connection to the display.
static void replaceClosedStreams() {
    int opened = 0;
    while (opened >= 0 && opened <= STDERR_FILENO) opened = ::open("/dev/null", O_RDWR);
    if (opened >= 0) ::close(opened);
}

int main(int count, char** words) {
    replaceClosedStreams();
    keepMemory();
    struct End {
        ~End() {
            clearPreloaded();
            endPool();
        }
    } end;
    std::signal(SIGINT, requestQuit);
    std::signal(SIGTERM, requestQuit);
    if (std::signal(SIGHUP, requestQuit) == SIG_IGN)
        std::signal(SIGHUP, SIG_IGN);         // started with `nohup`: keep running when the terminal closes
    std::signal(SIGPIPE, SIG_IGN);            // keep running when the reader of the output ends
    std::signal(SIGXFSZ, SIG_IGN);            // a limit for the size of files is treated like a full disk
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // keeps the order of output and errors, also in a file
    try {
        if (count == 2 && std::string_view(words[1]) == "--help") return std::fputs(Options::help().c_str(), stdout), 0;
        Options options = Options::read(count, words);
        if (!options.describe) return play(options) ? 0 : 2;
        World world; // `describe` creates objects to read the default values of their fields
        std::fputs(describe(*options.describe).c_str(), stdout);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "varnholt: %s\n", error.what());
        if (count == 1) tellPlayer(error); // a double click passes no arguments
        return 1;
    }
}
