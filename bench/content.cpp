/*
 * Times the loading of the clinic model in full against a bare pass that decodes its pictures and
 * number lists and throws the results away. A third benchmark times the creation of objects from a
 * template that is already loaded. The content store is shared by the process, so each benchmark
 * clears it before use.
 */
#include "engine/core/files.h"
#include "engine/models/model.h"
#include "engine/scene/world.h"

#include <benchmark/benchmark.h>

// Loading content, compared with only reading and decoding the same file.
using namespace engine;

static const std::filesystem::path folder = BENCH_CONTENT;

static void loadClinic_bare(benchmark::State& state) {
    for (auto _ : state) {
        Gltf file(files::readBytes(folder / "models/clinic.glb"), "models/clinic.glb");
        for (size_t i = 0; i < file.count("images"); ++i)
            benchmark::DoNotOptimize(Texture::decode(file.picture(i), "picture"));
        for (size_t i = 0; i < file.count("accessors"); ++i) {
            std::string type = file.item("accessors", i).value("type", std::string());
            // The last character of a vector type is its width: "VEC3" gives '3' - '0' = 3.
            size_t width = type == "SCALAR" ? 1 : size_t(type.back() - '0');
            if (width == 1) benchmark::DoNotOptimize(file.integers(i, width));
            else benchmark::DoNotOptimize(file.floats(i, width));
        }
    }
}
BENCHMARK(loadClinic_bare)->Unit(benchmark::kMillisecond);

static void loadClinic_ours(benchmark::State& state) { // also creates the scene objects
    for (auto _ : state) {
        // Without clearing, later iterations could take the model from memory and not from the
        // file.
        content().clear();
        content().addFolder(folder);
        World world;
        content().load<Template>("models/clinic.glb")->instantiate(world);
    }
}
BENCHMARK(loadClinic_ours)->Unit(benchmark::kMillisecond);

static void thousandInstances(benchmark::State& state) {
    content().clear();
    content().addFolder(folder);
    // Loaded before the loop, so reading the file isn't timed.
    auto pen = content().load<Template>("models/pen.glb");
    for (auto _ : state) {
        // The world ends with the iteration, so the time includes destroying the thousand
        // instances.
        World world;
        for (int i = 0; i < 1000; ++i) pen->instantiate(world);
    }
}
BENCHMARK(thousandInstances)->Unit(benchmark::kMillisecond);
