#include "main/pictures.h"

#include "engine/audio/audio.h"
#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/input/recording.h"
#include "engine/input/sdl_devices.h"
#include "engine/platform/platform.h"
#include "engine/platform/window.h"
#include "engine/reflect/reference.h"
#include "engine/scene/template.h"
#include "game/ranks.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include <sys/stat.h>

using namespace engine;

static volatile std::sig_atomic_t asked = 0; // by the terminal or the system to end

static void askToEnd(int) {
    static volatile std::sig_atomic_t before = 0;
    if (before) std::_Exit(130); // whoever asks twice has no patience left for a game in order
    before = 1;
    asked = 1;
}

static std::filesystem::path usualDataFolder() {
    if (const char* given = std::getenv("XDG_DATA_HOME")) return std::filesystem::path(given) / "varnholt";
    if (const char* home = std::getenv("HOME")) return std::filesystem::path(home) / ".local/share/varnholt";
    return "varnholt-data";
}

// Where the player sits: a window where there is a display, with its keyboard, mouse, touches and game controllers, or a
// recording in place of those.
struct Seat {
    Seat(World& world, const Options& options) {
        world.part<Platform>().useThisMachine();
        if (!options.devices.empty()) playDevices(world, options.devices);
        if (!options.window || !Window::isPossible()) return;
        window = std::make_unique<Window>(world, "Varnholt");
        display = std::make_unique<Display>(world, Display::Options{.window = window->handle()});
        if (options.devices.empty()) devices = std::make_unique<SdlDevices>(world);
    }
    std::unique_ptr<Window> window;
    std::unique_ptr<Display> display;
    std::unique_ptr<SdlDevices> devices;
};

static void play(const Options& options) {
    ::umask(077); // what the game writes is the player's alone
    World world;
    world.dataFolder = options.data.empty() ? usualDataFolder() : options.data;
    std::filesystem::create_directories(world.dataFolder);
    if (options.data.empty()) std::filesystem::permissions(world.dataFolder, std::filesystem::perms::owner_all);
    world.packagedFolder = options.content;
    world.settings = std::make_unique<StoredSettings>(world.dataFolder / "settings.json");
    deployment().load(options.content / "deployment.json");
    content().addFolder(options.content);
    world.setRanks(gameRanks());
    Seat seat(world, options);
    Pictures pictures(world, options, seat.display.get());
    if (options.window) world.part<Audio>().openDevice();
    content().load<Template>("scenes/boot")->load(world, "boot");

    constexpr float usualLength = 1 / 72.0f;
    double last = world.realTime();
    bool isTimeUp = false;
    while (!world.isOver()) {
        double now = world.realTime();
        int rate = Quality::current().targetFrameRate;
        float frameLength = rate > 0 && !options.fast ? 1 / float(rate) : usualLength;
        if (!options.fast && now - last < frameLength) {
            std::this_thread::sleep_for(std::chrono::duration<double>(frameLength - (now - last)));
            now = world.realTime();
        }
        bool standsStill = !world.isFocused && !world.runsInBackground;
        world.frame(standsStill ? 0 : options.fast ? frameLength : float(now - last));
        last = now;
        pictures.takeDue();
        if (options.seconds > 0 && world.clock.time >= options.seconds && !std::exchange(isTimeUp, true)) asked = 1;
        if (!asked) continue;
        asked = 0;
        pictures.takeLast(); // while everything is still there
        world.quit();        // the game may refuse once, to put its things in order
    }
    pictures.takeLast();
}

int main(int count, char** words) {
    std::signal(SIGINT, askToEnd);
    std::signal(SIGTERM, askToEnd);
    try {
        Options options = Options::read(count, words);
        if (options.describe) std::fputs(describe(*options.describe).c_str(), stdout);
        else play(options);
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "varnholt: %s\n", error.what());
        return 1;
    }
}
