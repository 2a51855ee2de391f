#pragma once

#include "engine/core/settings.h"
#include "game/ranks.h"
#include "main/visit.h"
#include "tests/support/test_world.h"

// Plays a recorded visit with packed content, like `./play`, for checks that are hard to express in the visit's file.
struct PlayedVisit {
    explicit PlayedVisit(const std::string& name) {
        const char* packed = std::getenv("PACKED"); // set by ctest, which packs the content once for all visits
        std::filesystem::path root = packed ? packed : world.dataFolder / "content";
        if (!packed &&
            std::system(
                (BUILD_FOLDER "/varnholt-pack " SOURCE_FOLDER "/content " + root.string() + " > /dev/null").c_str()) !=
                0)
            throw engine::Error("the content was not packed");
        world.packagedFolder = root;
        engine::deployment().load(root / "deployment.json");
        engine::content().clear();
        engine::content().addFolder(root);
        world.setRanks(gameRanks());
        std::filesystem::path file = SOURCE_FOLDER "/visits/" + name + ".json";
        playVisit(world, Visit::read(file), file);
        engine::content().load<engine::Template>("scenes/boot")->load(world, "boot");
    }
    // Quits like the game, so that no request of its scripts is left for the next test.
    ~PlayedVisit() {
        world.quit();
        for (int i = 0; i < 100 && !world.isOver(); ++i) frame();
    }
    void frame() { world.frame(frameLength); }
    bool playUntil(const std::function<bool()>& condition, double timeout) {
        for (double end = world.clock.time + timeout; !condition(); frame())
            if (world.clock.time > end) return false;
        return true;
    }
    TestWorld world;
    float frameLength = 1 / 72.0f; // seconds
};
