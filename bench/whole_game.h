#pragma once

#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/core/memory.h"
#include "engine/core/settings.h"
#include "engine/scene/prebuild.h"
#include "engine/scene/wanted_scene.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"

#include <ctime>
#include <thread>

// Runs the whole game with its packed content, but without a window. Frame times are the main thread's CPU time,
// without drawing.
namespace whole {
using namespace engine;

inline double threadTime() { // CPU time of this thread, ms
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
}

struct PackedContent {
    PackedContent() {
        auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::string command =
            "'" + (programs / "varnholt-pack").string() + "' '" BENCH_CONTENT "' '" + root.string() + "' > /dev/null";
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
    // Plays until the condition holds and returns the longest frame in ms. Each frame gets a quarter of its usual time,
    // because a headset's processor is four times slower.
    template <class Condition> double longestUntil(Condition isOver) {
        constexpr float length = 1 / 72.0f;
        double longest = 0;
        while (!isOver()) {
            auto next = std::chrono::steady_clock::now() + std::chrono::duration<double>(length / 4);
            double begun = threadTime();
            world.frame(length);
            last = threadTime() - begun;
            longest = std::max(longest, last);
            std::this_thread::sleep_until(next);
        }
        return longest;
    }
    double longestOf(double seconds) {
        double end = world.clock.unscaledTime + seconds;
        return longestUntil([&] { return world.clock.unscaledTime >= end; });
    }
    double last = 0;
    World world;
};

}
