#include "engine/content/content.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"
#include "game/props/breakable.h"

#include <benchmark/benchmark.h>

#include <chrono>

using namespace engine;

// What the player waits for: the blow itself, or the frame in which the thing is loaded and cut.
static void breaking(benchmark::State& state, const char* model, bool isBlow) {
    content().addFolder(BENCH_CONTENT);
    for (auto _ : state) {
        World world;
        theLog().enabled = false;
        SceneObject& thing = content().load<Template>(model)->instantiate(world);
        thing.add<Body>();
        auto& breakable = thing.add<Breakable>();
        auto begin = std::chrono::steady_clock::now();
        world.frame(0.02f);
        if (isBlow) {
            begin = std::chrono::steady_clock::now();
            breakable.Demolish({0, 1, 0});
        }
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}
BENCHMARK_CAPTURE(breaking, ice_shell_blow, "models/ice_shell.glb", true)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, tin_blow, "models/tin.glb", true)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, ice_shell_load, "models/ice_shell.glb", false)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, tin_load, "models/tin.glb", false)->UseManualTime()->Iterations(200)->Unit(benchmark::kMicrosecond);
