#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"
#include "main/visit.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <numeric>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

using namespace engine;

// What a frame of the clinic costs who plays without a headset, against the same with one: processor time of the main
// thread, without drawing. Both stand still before the patient.
namespace {
constexpr double entered = 13, end = 18; // seconds from the game's start
constexpr const char* headset = R"("headset": {"position": [0, 1.6, 0], "rotation": [30, 0, 0]},
    "leftController": {"position": [-0.25, 1.1, 0.4]}, "rightController": {"position": [0.25, 1.1, 0.4]})";
constexpr const char* desk = R"("mouse": {"position": [640, 360], "buttons": []})";

std::vector<float> play(const std::string& devices, const std::filesystem::path& root) {
    theLog().filter = LogLevel::Error;
    std::filesystem::path file = root / "visit.json";
    files::write(file, R"({"scene": "scenes/clinic", "seconds": 20, "marks": [{"at": 0, )" + devices + "}]}");
    World world;
    world.realTime = [&] { return world.clock.unscaledTime; };
    world.dataFolder = root / "data";
    world.packagedFolder = root;
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    world.setRanks(gameRanks());
    BootLoader::chooseContent();
    playVisit(world, Visit::read(file), file);
    BootLoader::enter("scenes/boot");
    auto spent = [] {
        timespec now{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
        return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
    };
    std::vector<float> frames;
    while (world.clock.unscaledTime < end) {
        bool waits = BootLoader::isWaiting(world);
        if (waits) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        double begun = spent();
        world.frame(waits ? 0 : 1 / 72.0f);
        if (!waits && world.clock.unscaledTime > entered) frames.push_back(float(spent() - begun));
    }
    return frames;
}

// In a process of its own, as a player has it.
std::vector<float> playAnew(const std::string& devices) {
    std::filesystem::path folder = files::temporaryFolder("bench"), programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (std::system(((programs / "varnholt-pack").string() + " " BENCH_CONTENT " " + folder.string() + " > /dev/null").c_str()) != 0)
        throw Error("the content was not packed");
    if (pid_t child = fork()) {
        waitpid(child, nullptr, 0);
    } else {
        std::vector<float> frames = play(devices, folder);
        files::write(folder / "frames", std::string_view(reinterpret_cast<const char*>(frames.data()), frames.size() * sizeof(float)));
        _exit(0);
    }
    std::string written = files::tryReadText(folder / "frames").value_or("");
    std::filesystem::remove_all(folder);
    std::vector<float> frames(written.size() / sizeof(float));
    std::memcpy(frames.data(), written.data(), written.size());
    return frames;
}
}

static void frameWithoutHeadset(benchmark::State& state) {
    std::vector<float> best[2]; // of three runs, as the machine has other things to do, too
    for (auto _ : state)
        for (int run = 0; run < 6; ++run) {
            std::vector<float> now = playAnew(run % 2 ? desk : headset), &frames = best[run % 2];
            if (frames.empty()) frames = now;
            for (size_t i = 0; i < std::min(frames.size(), now.size()); ++i) frames[i] = std::min(frames[i], now[i]);
        }
    double mean[2];
    for (int i : {0, 1}) {
        if (best[i].empty()) return state.SkipWithError("it was not played");
        mean[i] = std::accumulate(best[i].begin(), best[i].end(), 0.0) / double(best[i].size());
    }
    state.counters["headset ms"] = mean[0], state.counters["desk ms"] = mean[1], state.counters["more ms"] = mean[1] - mean[0];
}
BENCHMARK(frameWithoutHeadset)->Iterations(1)->Unit(benchmark::kSecond);
