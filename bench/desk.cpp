#include "bench/played.h"
#include "engine/core/files.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>

using namespace engine;

// Frame time of the clinic with mouse and keyboard, compared with a headset. In both cases the player stands still in
// front of the patient.
constexpr const char* headset = R"("headset": {"position": [0, 1.6, 0], "rotation": [30, 0, 0]},
    "leftController": {"position": [-0.25, 1.1, 0.4]}, "rightController": {"position": [0.25, 1.1, 0.4]})";
constexpr const char* desk = R"("mouse": {"position": [640, 360], "buttons": []})";

static std::vector<float> measureFrames(const std::string& devices) {
    std::filesystem::path folder = files::temporaryFolder("bench"), visit = folder / "visit.json";
    files::write(visit, R"({"scene": "scenes/clinic", "seconds": 18, "marks": [{"at": 0, )" + devices + "}]}");
    std::vector<float> frames = framesOf(visit);
    std::filesystem::remove_all(folder);
    frames.erase(frames.begin(),
                 frames.begin() + ptrdiff_t(std::min(frames.size(), size_t(visitEntered / visitFrame))));
    return frames;
}

static void frameWithoutHeadset(benchmark::State& state) {
    // For each frame, the shortest time of three runs, to exclude other load on the machine
    std::vector<float> best[2];
    for (auto _ : state)
        for (int run = 0; run < 6; ++run) {
            std::vector<float> now = measureFrames(run % 2 ? desk : headset), &frames = best[run % 2];
            if (frames.empty()) frames = now;
            for (size_t i = 0; i < std::min(frames.size(), now.size()); ++i) frames[i] = std::min(frames[i], now[i]);
        }
    double mean[2];
    for (int i : {0, 1}) {
        if (best[i].empty()) return state.SkipWithError("the visit was not played");
        mean[i] = std::accumulate(best[i].begin(), best[i].end(), 0.0) / double(best[i].size());
    }
    state.counters["headset ms"] = mean[0], state.counters["desk ms"] = mean[1],
    state.counters["more ms"] = mean[1] - mean[0];
}
BENCHMARK(frameWithoutHeadset)->Iterations(1)->Unit(benchmark::kSecond);
