/*
 * Plays a recorded visit through the whole game on a simulated clock and measures the drawing. The
 * world first runs to 13 s, then draws for 72 frames with the driver still working, and then the
 * driver is muted for the measured frames. The game's own update runs between the measurements and
 * isn't counted. Afterwards the driver is switched on again and the game is shut down.
 */
#include "bench/muted_gl.h"
#include "bench/whole_game.h"
#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/core/settings.h"
#include "engine/graphics/gl/display.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"
#include "main/visit.h"

#include <benchmark/benchmark.h>

#include <ctime>

using namespace engine;

// Draws the clinic for two eyes while the recorded player of visits/clinic.json carries the oximeter to the patient.
// Counts the draw calls and measures our own code without the driver.
static void clinic_forAHeadset(benchmark::State& state) {
    theLog().filter = LogLevel::Error;
    whole::PackedContent packed;
    World world;
    // Real time is taken from the world's own clock, so the speed of the machine doesn't shift the
    // visit.
    world.realTime = [&] { return world.clock.unscaledTime; };
    world.dataFolder = packed.root / "data";
    world.packagedFolder = packed.root;
    deployment().load(world.packagedFolder / "deployment.json");
    content().clear();
    content().addFolder(world.packagedFolder);
    world.setRanks(gameRanks());
    std::filesystem::path file = BENCH_CONTENT "/../visits/clinic.json";
    playVisit(world, Visit::read(file), file);
    Display display(world, {.width = 64, .height = 64, .twoEyes = true, .everyFrame = false});
    BootLoader::chooseContent();
    BootLoader::enter("scenes/boot");
    // A step of 0 while content loads keeps the visit from running ahead of a scene that isn't
    // there yet.
    auto frame = [&] { world.frame(BootLoader::isLoadingContent(world) ? 0 : 1 / 72.0f); };
    while (world.clock.unscaledTime < 13) frame();
    for (int i = 0; i < 72; ++i) frame(), display.draw();

    auto now = [] {
        // The thread's CPU time leaves out waiting and the work of other threads. The result is in
        // milliseconds.
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1000 + double(time.tv_nsec) * 1e-6;
    };
    double calls = 0, shadowCalls = 0, triangles = 0;
    isDriverMuted = true;
    for (auto _ : state) {
        frame();
        double start = now();
        display.draw();
        // From milliseconds to the seconds that the benchmark expects.
        state.SetIterationTime((now() - start) / 1000);
        calls += display.counts().calls, shadowCalls += display.counts().shadowCalls,
            triangles += display.counts().triangles;
    }
    isDriverMuted = false;
    world.quit();
    // The limit of 100 frames keeps a game that doesn't end from blocking the benchmark.
    for (int i = 0; i < 100 && !world.isOver(); ++i) frame();
    // The library divides the sum by the number of iterations, which gives a value per frame.
    auto mean = [](double sum) { return benchmark::Counter(sum, benchmark::Counter::kAvgIterations); };
    state.counters["calls"] = mean(calls), state.counters["shadow calls"] = mean(shadowCalls),
    state.counters["triangles"] = mean(triangles);
}
// At 72 frames per second, 288 iterations cover 4 s of the visit.
BENCHMARK(clinic_forAHeadset)->UseManualTime()->Iterations(288)->Unit(benchmark::kMillisecond);
