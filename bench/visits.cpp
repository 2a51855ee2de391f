#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"
#include "main/visit.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <ctime>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

// The frame that comes late: the longest one of a visit once its room is entered, in the main thread's processor time,
// without drawing. A headset's chip takes about four times as long.
using namespace engine;

namespace {
constexpr double entered = 13; // seconds from the game's start
constexpr float frameLength = 1 / 72.0f;
constexpr double late = 2; // ms

double spent() { // ms, by this thread
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
}

std::vector<float> play(const std::string& name, const std::filesystem::path& root) {
    std::filesystem::path file = BENCH_CONTENT "/../visits/" + name + ".json";
    Visit visit = Visit::read(file);
    theLog().filter = LogLevel::Error;
    World world;
    world.realTime = [&] { return world.clock.unscaledTime; };
    world.dataFolder = root / "data";
    world.packagedFolder = root;
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    world.setRanks(gameRanks());
    BootLoader::chooseContent();
    playVisit(world, visit, file);
    BootLoader::enter("scenes/boot");
    std::vector<float> frames;
    while (world.clock.unscaledTime < visit.seconds) {
        bool waits = BootLoader::isWaiting(world);
        if (waits) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        double begun = spent();
        world.frame(waits ? 0 : frameLength);
        if (!waits) frames.push_back(float(spent() - begun));
    }
    return frames;
}

// In a process of its own: what is slow the first time is slow for every player.
std::vector<float> playAnew(const std::string& name) {
    std::filesystem::path root = files::temporaryFolder("bench"), programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (std::system(((programs / "varnholt-pack").string() + " " BENCH_CONTENT " " + root.string() + " > /dev/null").c_str()) != 0)
        throw Error("the content was not packed");
    if (pid_t child = fork()) {
        waitpid(child, nullptr, 0);
    } else {
        std::vector<float> frames = play(name, root);
        files::write(root / "frames", std::string_view(reinterpret_cast<const char*>(frames.data()), frames.size() * sizeof(float)));
        _exit(0);
    }
    std::string written = files::tryReadText(root / "frames").value_or("");
    std::filesystem::remove_all(root);
    std::vector<float> frames(written.size() / sizeof(float));
    std::memcpy(frames.data(), written.data(), written.size());
    return frames;
}
}

static void visits(benchmark::State& state, const std::string& name) {
    std::filesystem::directory_iterator threads("/proc/self/task"); // a child would miss those that other benchmarks have begun
    if (std::distance(begin(threads), end(threads)) > 1) return state.SkipWithError("wants a run of its own: --benchmark_filter=visits");
    std::vector<float> frames;
    for (auto _ : state)
        for (int run = 0; run < 3; ++run) { // a frame is late that is late each time: the machine has other things to do, too
            std::vector<float> now = playAnew(name);
            if (frames.empty()) frames = now;
            for (size_t i = 0; i < std::min(frames.size(), now.size()); ++i) frames[i] = std::min(frames[i], now[i]);
        }
    size_t first = size_t(entered / frameLength);
    if (frames.size() <= first) return state.SkipWithError("it was not played");
    std::vector<float> rest(frames.begin() + ptrdiff_t(first), frames.end());
    auto longest = std::ranges::max_element(rest);
    state.counters["longest ms"] = *longest;
    state.counters["at s"] = double(longest - rest.begin() + ptrdiff_t(first) + 1) * frameLength;
    state.counters["late"] = double(std::ranges::count_if(rest, [](float ms) { return ms > late; }));
    std::ranges::nth_element(rest, rest.begin() + ptrdiff_t(rest.size() / 2));
    state.counters["median ms"] = rest[rest.size() / 2];
}
static const bool registered = [] {
    for (auto& file : files::list(BENCH_CONTENT "/../visits", ".json", false)) {
        std::string name = file.stem().string();
        benchmark::RegisterBenchmark(("visits/" + name).c_str(), visits, name)->Iterations(1)->Unit(benchmark::kSecond);
    }
    return true;
}();
