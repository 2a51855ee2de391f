/*
 * Checks that saving settings doesn't hold up a running script, that a failed save can be
 * repeated, and that values outlive the object that stored them. The first test slows the disk
 * down through its own fsync, so that it can look at the file between the request to save and its
 * end. Both tests read results back through a new StoredSettings on the same path.
 */
#include "engine/core/files.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

#include <thread>

#include <dlfcn.h>
#include <unistd.h>

using namespace engine;

static std::atomic<bool> isDiskBusy = false;

// Replaces the system's function in this program. While the disk is busy, it waits for up to two seconds.
extern "C" int fsync(int file) {
    for (int i = 0; i < 200 && isDiskBusy; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // RTLD_NEXT finds the definition that comes after this one; a plain call to fsync would end up
    // here again.
    static auto system = reinterpret_cast<decltype(&fsync)>(::dlsym(RTLD_NEXT, "fsync"));
    return system(file);
}

TEST(Settings, AreSavedWhileTheGameContinues) {
    TestWorld world;
    auto file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    Vm vm;
    isDiskBusy = true;
    vm.run("engine.Settings.Set('coins', 20) engine.Settings.Save()");
    EXPECT_FALSE(std::filesystem::exists(file)) << "the frame has waited for the disk";
    isDiskBusy = false;
    world.settings->finishSaving();
    EXPECT_EQ(StoredSettings(file).whole("coins"), 20);

    world.settings->set("coins", int64_t(30));
    auto saved = file.string() + ".saved";
    std::filesystem::rename(file, saved);
    std::filesystem::create_directory(file); // the file can't be replaced
    world.settings->saveSoon();
    EXPECT_FALSE(world.settings->save());
    std::filesystem::remove(file);
    EXPECT_TRUE(world.settings->save()) << "a failed attempt must be repeated";
    EXPECT_EQ(StoredSettings(file).whole("coins"), 30);
}

TEST(Settings, ChangesSurviveARestartAndADamagedFileIsKept) {
    TestWorld world;
    auto file = world.dataFolder / "settings.json";
    { // each run saves only when it ends
        StoredSettings first(file);
        first.set("coins", int64_t(20));
        first.set("volume", int64_t(1));
        first.set("name", std::string("Ann"));
    }
    // This temporary object loads the file, removes one entry and saves when the statement ends,
    // before the next object opens the file.
    StoredSettings(file).remove("coins");
    {
        StoredSettings last(file);
        EXPECT_FALSE(last.has("coins")) << "a removed setting has returned";
        EXPECT_EQ(last.number("volume"), 1) << "a whole number is also a number";
        EXPECT_EQ(last.text("name"), "Ann");
        EXPECT_EQ(last.whole("name", 7), 7);
        last.removeAll();
    }
    EXPECT_FALSE(StoredSettings(file).has("name"));

    // The text breaks off inside the object, so it can't be parsed: reads give the default 7, and
    // the old text moves to a file of its own.
    files::write(file, std::string_view("{\"coins\": 2"));
    EXPECT_EQ(StoredSettings(file).whole("coins", 7), 7);
    EXPECT_EQ(files::readText(file.string() + ".damaged"), "{\"coins\": 2");
    EXPECT_EQ(world.logged("the stored settings are damaged"), 1u);
}
