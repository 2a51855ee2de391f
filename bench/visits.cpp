#include "bench/played.h"
#include "engine/core/files.h"
#include "engine/core/text.h"

#include <benchmark/benchmark.h>

#include <algorithm>

using namespace engine;

constexpr double late = 2; // ms

// The longest frame of a visit, which is a recorded session of the game, after its room is entered. A standalone
// headset takes about four times as long.
static void visits(benchmark::State& state, const std::string& name) {
    // Visits are played in a forked process, which would lack the threads that earlier benchmarks have started.
    std::filesystem::directory_iterator threads("/proc/self/task");
    if (std::distance(begin(threads), end(threads)) > 1)
        return state.SkipWithError("run it alone: --benchmark_filter=visits");
    std::vector<float> frames; // for each frame, the shortest time of three runs, to exclude other load on the machine
    for (auto _ : state)
        for (int run = 0; run < 3; ++run) {
            std::vector<float> now = framesOf(BENCH_CONTENT "/../visits/" + name + ".json");
            if (frames.empty()) frames = now;
            for (size_t i = 0; i < std::min(frames.size(), now.size()); ++i) frames[i] = std::min(frames[i], now[i]);
        }
    size_t first = size_t(visitEntered / visitFrame);
    if (frames.size() <= first) return state.SkipWithError("the visit was not played");
    std::vector<float> rest(frames.begin() + ptrdiff_t(first), frames.end());
    auto longest = std::ranges::max_element(rest);
    state.counters["longest ms"] = *longest;
    state.counters["at s"] = double(longest - rest.begin() + ptrdiff_t(first) + 1) * visitFrame;
    state.counters["late"] = double(std::ranges::count_if(rest, [](float ms) { return ms > late; }));
    std::string when;
    for (size_t i = 0; i < rest.size(); ++i)
        if (rest[i] > late) when += format("{0:F2} s: {1:F1} ms  ", double(i + first + 1) * visitFrame, rest[i]);
    state.SetLabel(when);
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
