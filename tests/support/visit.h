#pragma once

#include "engine/core/settings.h"
#include "engine/input/recording.h"
#include "game/ranks.h"
#include "tests/support/test_world.h"

// The sample as ./play shows it, packed and with a recorded player.
struct Visit {
    explicit Visit(const std::string& recording) {
        std::filesystem::path root = world.dataFolder / "content";
        if (std::system((BUILD_FOLDER "/varnholt-pack " SOURCE_FOLDER "/content " + root.string() + " > /dev/null").c_str()) != 0)
            throw engine::Error("the content was not packed");
        world.packagedFolder = root;
        engine::deployment().load(root / "deployment.json");
        engine::content().clear();
        engine::content().addFolder(root);
        world.setRanks(gameRanks());
        engine::playDevices(world, SOURCE_FOLDER "/main/" + recording);
        engine::content().load<engine::Template>("scenes/boot")->load(world, "boot");
    }
    void frame() { world.frame(1 / 72.0f); }
    bool playUntil(const std::function<bool()>& condition, double most) {
        for (double end = world.clock.time + most; !condition(); frame())
            if (world.clock.time > end) return false;
        return true;
    }
    TestWorld world;
};
