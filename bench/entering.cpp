#include "bench/whole_game.h"
#include "game/mechanisms/scene_loader.h"
#include "game/scripts/lua_manager.h"

#include <benchmark/benchmark.h>

// What a player feels of a room's loading is the longest frame.
using namespace whole;

static void entering(benchmark::State& state, const std::string& scene) {
    constexpr double settling = 1.5; // seconds
    for (auto _ : state) {
        Game game(scene);
        game.longestUntil([] { return bool(Varnholt::LuaManager::Instance().App); });
        state.counters["ms entering"] = game.last;
        state.counters["ms after"] = game.longestOf(settling);
        auto& door = game.world.create("Door").add<Hestan::SceneLoader>();
        door.object().survivesScenes = true;
        door.LoadScene("letter");
        game.longestOf(settling);
        door.LoadScene(scene);
        state.counters["ms from another room"] = game.longestOf(settling);
    }
}
BENCHMARK_CAPTURE(entering, clinic, "clinic")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, fun, "fun")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, surgery, "surgery")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, workshop, "workshop")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, stage, "stage")->Iterations(1)->Unit(benchmark::kSecond);
