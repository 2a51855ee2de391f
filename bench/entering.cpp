/*
 * Starts the whole game in a given scene and reports frame times and texture memory as counters.
 * It measures the start, the time just after it, and the return to the same scene from another
 * room. The counters are the result, because the benchmark's own time covers the complete run,
 * including the settling periods.
 */
#include "bench/whole_game.h"
#include "engine/graphics/renderer.h"
#include "game/mechanisms/scene_loader.h"
#include "game/scripts/lua_manager.h"

#include <benchmark/benchmark.h>

#include <set>

// Players notice the longest frame while a room loads, so this measures that frame.
using namespace whole;

// GPU memory of the textures on all renderers, mipmaps included.
static double textureMegabytes(World& world) {
    // A set, because a texture shared by several materials takes memory once.
    std::set<const Texture*> textures;
    world.each<Renderer>([&](Renderer& renderer) {
        for (auto& material : renderer.sharedMaterials()) {
            // The texture properties are listed by the shader, so a material without one has
            // nothing to look up.
            if (!material || !material->shader()) continue;
            for (auto& entry : material->shader()->defaults.all())
                if (entry.kind == PropertyBlock::Kind::Texture)
                    if (auto* texture = material->getTexture(entry.property)) textures.insert(texture);
        }
    });
    double bytes = 0;
    // Each mipmap has a quarter of the pixels of the one before, and 1 + 1/4 + 1/16 + ...
    // approaches 4/3. A 1024 x 1024 texture with 4 bytes per pixel takes 4.19 MB, or 5.59 MB with
    // mipmaps.
    for (auto* texture : textures)
        bytes += double(texture->width()) * texture->height() * bytesPerPixel(texture->format()) *
                 (texture->mipCount() > 1 ? 4 / 3.0 : 1);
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
        // The door is used for two room changes, so it has to outlive the scene it was created in.
        door.object().survivesScenes = true;
        auto goTo = [&](const std::string& room) {
            door.LoadScene(room);
            double longest = game.longestUntil([&] { return game.world.activeScene == room; });
            // Slow frames can also come just after the room has become active, so the settling
            // time counts too.
            return std::max(longest, game.longestOf(settling));
        };
        // This result is dropped. The visit only makes sure that the next change enters the scene
        // from a different room.
        goTo("letter");
        state.counters["ms from another room"] = goTo(scene);
    }
}
BENCHMARK_CAPTURE(entering, clinic, "clinic")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, fun, "fun")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, surgery, "surgery")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, workshop, "workshop")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(entering, stage, "stage")->Iterations(1)->Unit(benchmark::kSecond);
