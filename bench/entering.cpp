#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/settings.h"
#include "engine/graphics/renderer.h"
#include "engine/scene/wanted_scene.h"
#include "game/app/boot_loader.h"
#include "game/mechanisms/scene_loader.h"
#include "game/ranks.h"
#include "game/scripts/lua_manager.h"

#include <benchmark/benchmark.h>

#include <ctime>
#include <set>
#include <thread>

// What a player feels of a room's loading is the longest frame: the main thread's processor time, without drawing.
using namespace engine;

static double spent() { // ms
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
}

namespace {
struct PackedContent {
    PackedContent() {
        auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::string command = (programs / "varnholt-pack").string() + " " BENCH_CONTENT " " + root.string() + " > /dev/null";
        if (std::system(command.c_str()) != 0) throw Error("the content was not packed");
    }
    ~PackedContent() { std::filesystem::remove_all(root); }
    std::filesystem::path root = files::temporaryFolder("bench");
};

struct Game {
    explicit Game(const std::string& scene) {
        static PackedContent packed;
        content().clear();
        content().addFolder(packed.root);
        deployment().load(packed.root / "deployment.json");
        world.realTime = [this] { return world.clock.unscaledTime; };
        world.dataFolder = files::temporaryFolder("bench");
        world.packagedFolder = packed.root;
        world.setRanks(gameRanks());
        world.part<WantedScene>().address = "scenes/" + scene;
        BootLoader::enter("scenes/boot");
    }
    ~Game() { std::filesystem::remove_all(world.dataFolder); }
    // The longest frame until then. Each gets a quarter of its time, as a headset's chip is four times slower.
    template <class Condition> double longestUntil(Condition isOver) {
        constexpr float length = 1 / 72.0f;
        double most = 0;
        while (!isOver()) {
            auto next = std::chrono::steady_clock::now() + std::chrono::duration<double>(length / 4);
            double begun = spent();
            world.frame(length);
            last = spent() - begun;
            most = std::max(most, last);
            std::this_thread::sleep_until(next);
        }
        return most;
    }
    double longestOf(double seconds) {
        double end = world.clock.unscaledTime + seconds;
        return longestUntil([&] { return world.clock.unscaledTime >= end; });
    }
    double last = 0;
    World world;
};
}

// What the GPU holds of the pictures on all that stands there, smaller copies included.
static double textureMegabytes(World& world) {
    std::set<const Texture*> textures;
    world.each<Renderer>([&](Renderer& renderer) {
        for (auto& material : renderer.sharedMaterials()) {
            if (!material || !material->shader()) continue;
            for (auto& entry : material->shader()->defaults.all())
                if (entry.kind == PropertyBlock::Kind::Texture)
                    if (auto* texture = material->getTexture(entry.property)) textures.insert(texture);
        }
    });
    double bytes = 0;
    for (auto* texture : textures)
        bytes += double(texture->width()) * texture->height() * bytesPerPixel(texture->format()) * (texture->mipCount() > 1 ? 4 / 3.0 : 1);
    return bytes / 1e6;
}

static void entering(benchmark::State& state, const std::string& scene) {
    constexpr double settling = 1.5; // seconds
    for (auto _ : state) {
        Game game(scene);
        game.longestUntil([] { return bool(Varnholt::LuaManager::Instance().App); });
        state.counters["ms entering"] = game.last;
        state.counters["ms after"] = game.longestOf(settling);
        state.counters["texture MB"] = textureMegabytes(game.world);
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
