#pragma once

#include "engine/core/settings.h"
#include "game/ranks.h"
#include "game/save/awaitable_sql_conn.h"
#include "main/visit.h"
#include "tests/support/test_world.h"

// A visit as ./play shows it, packed and with its recorded player, for what its own file cannot say well.
struct PlayedVisit {
    explicit PlayedVisit(const std::string& name) {
        const char* packed = std::getenv("PACKED"); // by ctest, for all who play visits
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
    ~PlayedVisit() { // what the rules still want from the database is answered here, not in the next test
        AwaitableSqlConnMgr::instance().Dispose();
        engine::mainThread().drain();
    }
    void frame() { world.frame(frameLength); }
    bool playUntil(const std::function<bool()>& condition, double most) {
        for (double end = world.clock.time + most; !condition(); frame())
            if (world.clock.time > end) return false;
        return true;
    }
    TestWorld world;
    float frameLength = 1 / 72.0f; // seconds
};
