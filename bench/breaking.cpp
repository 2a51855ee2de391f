/*
 * Times one step in the life of a breakable object, for two models. Each iteration builds a fresh
 * world, brings it untimed to the chosen moment, and then measures a single frame or a single
 * blow. The duration is handed to the benchmark by hand, so loading, preparation and the
 * destruction of the world stay out of the result.
 */
#include "engine/content/content.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"
#include "game/props/breakable.h"

#include <benchmark/benchmark.h>

#include <chrono>

using namespace engine;

// The timed frame. First: a newly loaded object is cut into pieces. Next: a second object with that model reuses these
// pieces. Blow: a blow breaks the object.
enum class Moment { First, Next, Blow };
static void breaking(benchmark::State& state, const char* model, Moment moment) {
    content().addFolder(BENCH_CONTENT);
    for (auto _ : state) {
        World world;
        theLog().enabled = false;
        auto load = [&]() -> Breakable& {
            SceneObject& object = content().load<Template>(model)->instantiate(world);
            object.add<Body>();
            auto& breakable = object.add<Breakable>();
            breakable.pieces = 28;
            return breakable;
        };
        Breakable& first = load();
        // For `Next` and `Blow`, the first object gets its first frame here, before the clock
        // starts.
        if (moment != Moment::First) world.frame(0.02f);
        // Loaded after that frame, so the timed frame is the first one of the second object.
        if (moment == Moment::Next) load();
        auto begin = std::chrono::steady_clock::now();
        if (moment == Moment::Blow) first.Demolish({0, 1, 0});
        else world.frame(0.02f);
        // The benchmark expects seconds, which is what a `duration<double>` counts.
        state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
}
// The iteration count is fixed because the library would otherwise choose it from the short manual
// time alone and repeat the much longer untimed setup far more often.
BENCHMARK_CAPTURE(breaking, ice_shell_first, "models/ice_shell.glb", Moment::First)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, ice_shell_next, "models/ice_shell.glb", Moment::Next)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, ice_shell_blow, "models/ice_shell.glb", Moment::Blow)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, tin_first, "models/tin.glb", Moment::First)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, tin_next, "models/tin.glb", Moment::Next)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(breaking, tin_blow, "models/tin.glb", Moment::Blow)
    ->UseManualTime()
    ->Iterations(100)
    ->Unit(benchmark::kMicrosecond);
