/*
 * Starts a whole game, has a Lua script create and dress twenty patients, then times single frames
 * by hand.
 */
#include "bench/whole_game.h"
#include "game/scripts/lua_manager.h"

#include <benchmark/benchmark.h>

using namespace whole;

// Frame time with twenty standing patients. Argument 1: each in their own clothes; 0: all in gowns.
static void people(benchmark::State& state) {
    Game game("letter");
    game.longestUntil([] { return bool(Varnholt::LuaManager::Instance().App); });
    game.longestOf(2);
    // The last argument of `dress` is the opposite of the benchmark's: 1 passes false. Patient 7
    // is at x = 0, z = -1.2 and gets number 8; patient 12 gets 1.
    Varnholt::LuaManager::Instance().SafeDoString(R"(
        local people = require "gameplay.people"
        for i = 1, 20 do
            local patient = engine.Instantiate("patient/patient", engine.Create("Patient" .. i))
            patient.position = engine.Vector3(i % 5 * 1.2 - 2.4, 0, i // 5 * 1.2 - 2.4)
            people.dress(patient, i % 12 + 1, )" + std::string(state.range(0) ? "false" : "true") +
                                                  ") end");
    // Reported apart, so that dressing doesn't count in the frames below.
    state.counters["ms dressing"] = game.longestOf(2);
    for (auto _ : state) {
        double begun = threadTime();
        game.world.frame(1 / 72.0f);
        // The library expects seconds.
        state.SetIterationTime((threadTime() - begun) / 1000);
    }
}
BENCHMARK(people)
    ->ArgName("own clothes")
    ->Arg(0)
    ->Arg(1)
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Iterations(500)
    ->Unit(benchmark::kMillisecond);
