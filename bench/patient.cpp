/*
 * Times whole world frames without creating a display. One benchmark sets out a grid of patients
 * on a bare floor, the other loads the clinic and adds a row of patients. Both run unmeasured
 * frames first, so that start-up and the first movements don't count.
 */
#include "engine/content/content.h"
#include "engine/physics/collider.h"
#include "engine/scene/template.h"
#include "game/patient/patient_ragdoll.h"
#include "game/ranks.h"

#include <benchmark/benchmark.h>

using namespace engine;

// Frame time of patients, with physics and animation. Limp patients lie on the floor.
static void patients(benchmark::State& state) {
    World world;
    theLog().filter = LogLevel::Error;
    world.setRanks(gameRanks());
    content().addFolder(BENCH_CONTENT);
    SceneObject& floor = world.create("Ground");
    floor.setPosition({0, -0.5f, 0});
    floor.add<BoxCollider>().setSize({50, 1, 50});
    auto patient = content().load<Template>("patient/patient.json");
    for (int i = 0; i < state.range(0); ++i) {
        // Rows of five, 1.5 apart: patient 7 is at x = 3, z = 1.5.
        Pose pose{{float(i % 5) * 1.5f, 0, float(i / 5) * 1.5f}};
        auto& body = patient->instantiate<PatientRagdoll>(world, nullptr, &pose);
        // Set before the first frame, so that the second of warm-up below includes the fall.
        if (state.range(1)) body.state = RagdollController::State::Dead;
    }
    for (int i = 0; i < 50; ++i) world.frame(0.02f);
    for (auto _ : state) world.frame(0.02f);
    // Time per patient and frame: 10 patients over 500 iterations in 2 s give 2500 per second,
    // inverted 0.4 ms.
    state.counters["per patient"] = benchmark::Counter(
        double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Frame time of the clinic with no or five patients, without drawing.
static void clinic(benchmark::State& state) {
    World world;
    theLog().filter = LogLevel::Error;
    world.setRanks(gameRanks());
    content().addFolder(BENCH_CONTENT);
    content().load<Template>("scenes/clinic.json")->instantiate(world);
    auto patient = content().load<Template>("patient/patient.json");
    for (int i = 0; i < state.range(0); ++i) {
        Pose pose{{float(i) - 2, 0, -1.5f}};
        patient->instantiate(world, nullptr, &pose);
    }
    for (int i = 0; i < 200; ++i) world.frame(1 / 72.0f);
    for (auto _ : state) world.frame(1 / 72.0f);
}
// A fixed number of iterations makes every run cover the same stretch of simulated time, about 14
// s.
BENCHMARK(clinic)->ArgName("patients")->Arg(0)->Arg(5)->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(patients)
    ->ArgNames({"count", "limp"})
    ->Args({1, 0})
    ->Args({10, 0})
    ->Args({1, 1})
    ->Args({10, 1})
    ->Iterations(500)
    ->Unit(benchmark::kMicrosecond);
