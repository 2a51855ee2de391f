#pragma once

#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/memory.h"
#include "engine/core/settings.h"
#include "engine/scene/ahead.h"
#include "engine/scene/wanted_scene.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"

#include <ctime>
#include <thread>

// The whole game with its packed content, without a window: what a frame costs is the main thread's processor time,
// without drawing.
namespace whole {
using namespace engine;

inline double spent() { // ms
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
}

struct PackedContent {
    PackedContent() {
        auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::string command =
            (programs / "varnholt-pack").string() + " " BENCH_CONTENT " " + root.string() + " > /dev/null";
        if (std::system(command.c_str()) != 0) throw Error("the content was not packed");
    }
    ~PackedContent() { std::filesystem::remove_all(root); }
    std::filesystem::path root = files::temporaryFolder("bench");
};

struct Game {
    explicit Game(const std::string& scene) {
        static PackedContent packed;
        keepMemory();
        content().clear();
        content().addFolder(packed.root);
        deployment().load(packed.root / "deployment.json");
        world.realTime = [this] { return world.clock.unscaledTime; };
        world.dataFolder = files::temporaryFolder("bench");
        world.packagedFolder = packed.root;
        world.setRanks(gameRanks());
        world.part<WantedScene>().address = "scenes/" + scene;
        world.part<Playing>().isLive = true;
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
