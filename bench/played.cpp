/*
 * Replays a recorded visit and returns the CPU time of each frame in milliseconds. The content is
 * first packed into a temporary folder, then a child process plays the visit from there and leaves
 * its times in a file, which the parent reads before deleting the folder.
 */
#include "bench/played.h"

#include "engine/content/content.h"
#include "engine/content/preload.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/memory.h"
#include "engine/core/settings.h"
#include "game/app/boot_loader.h"
#include "game/ranks.h"
#include "main/visit.h"

#include <chrono>
#include <cstring>
#include <ctime>
#include <thread>

#include <sys/wait.h>
#include <unistd.h>

using namespace engine;

namespace {
double threadTime() { // CPU time of this thread, ms
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) * 1e-6;
}

std::vector<float> play(const std::filesystem::path& file, const std::filesystem::path& root) {
    keepMemory();
    Visit visit = Visit::read(file);
    theLog().filter = LogLevel::Error;
    World world;
    // The game's real time follows its simulated time, so the replay doesn't depend on the
    // machine's speed.
    world.realTime = [&] { return world.clock.unscaledTime; };
    world.dataFolder = root / "data";
    world.packagedFolder = root;
    deployment().load(root / "deployment.json");
    content().addFolder(root);
    world.setRanks(gameRanks());
    BootLoader::chooseContent();
    playVisit(world, visit, file);
    BootLoader::enter("scenes/boot");
    std::vector<float> frames;
    while (world.clock.unscaledTime < visit.seconds) {
        // While content loads, frames advance by 0 and aren't recorded, so loading takes nothing
        // from the visit's length.
        bool waits = BootLoader::isLoadingContent(world);
        if (waits) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        else if (isPreloadingContent())
            // Gives the workers as much time as in a real game.
            std::this_thread::sleep_for(std::chrono::duration<float>(visitFrame));
        // Counts only this thread's work; the sleeps above and other threads don't add to it.
        double begun = threadTime();
        world.frame(waits ? 0 : visitFrame);
        if (!waits) frames.push_back(float(threadTime() - begun));
    }
    return frames;
}
}

std::vector<float> framesOf(const std::filesystem::path& visit) {
    std::filesystem::path root = files::temporaryFolder("bench"),
                          programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    if (std::system(
            ((programs / "varnholt-pack").string() + " " BENCH_CONTENT " " + root.string() + " > /dev/null").c_str()) !=
        0)
        throw Error("the content was not packed");
    // The global content and settings are changed only in the child, so each visit starts from the
    // parent's state.
    if (pid_t child = fork()) {
        waitpid(child, nullptr, 0);
    } else {
        std::vector<float> frames = play(visit, root);
        files::write(root / "frames",
                     std::string_view(reinterpret_cast<const char*>(frames.data()), frames.size() * sizeof(float)));
        // Leaves without running the exit handlers and static destructors inherited from the
        // parent.
        _exit(0);
    }
    // If the child ended before writing, the result is an empty list.
    std::string written = files::tryReadText(root / "frames").value_or("");
    std::filesystem::remove_all(root);
    std::vector<float> frames(written.size() / sizeof(float));
    std::memcpy(frames.data(), written.data(), written.size());
    return frames;
}
