/*
 * Checks that calls to SetManager, mostly from Lua, reach the speech fader, the sound buses and
 * the stored settings. One test follows the values through a running world; the other opens the
 * settings file a second time, as a new start of the game would.
 */
#include "engine/audio/events.h"
#include "engine/script/vm.h"
#include "game/app/set_manager.h"
#include "tests/support/player.h"

using namespace engine;

TEST(SetManager, AppliesSettingsFromScripts) {
    GameWorld world;
    auto& fader = world.create("Comfort").add<Hestan::SpeechFader>();
    auto& settings = world.create("SetManager").add<SetManager>();
    settings.speechFader = fader;
    // The argument is an index that begins at 0, so SetMaskDizziness(1) picks 0.4.
    settings.weights = {0, 0.4f, 0.8f};
    settings.Impulses = {{0, 0}, {0.1f, 0.2f}};
    for (auto* key : {"CacheLogin", "IpadShake", "Scoring"}) world.settings->set(key, int64_t(3));
    Vm vm;
    vm.run(
        "SetManager.Instance:SetMaskDizziness(1) SetManager.Instance:SetImpulse(1) SetManager.Instance:ClearScoringCache()");
    EXPECT_EQ(fader.indensityRange.y, 0.4f);
    EXPECT_EQ(settings.impulse.time, 0.2f);
    EXPECT_EQ(world.settings->whole("Scoring"), 0);
    EXPECT_EQ(world.settings->whole("CacheLogin"), 3);
    EXPECT_EQ(world.settings->whole("IpadShake"), 3);
    // There are two impulses, so index 2 is out of range. The call must throw and leave the
    // previous choice in place.
    EXPECT_THROW(vm.run("SetManager.Instance:SetImpulse(2)"), Error);
    EXPECT_EQ(settings.impulse.time, 0.2f);
    EXPECT_TRUE(settings.IsInitialized());

    auto& sounds = world.part<SoundEvents>();
    sounds.bus("bus:/").volume = 1;
    vm.run(
        "local set = SetManager.Instance assert(set.IsInitialized) set:SetVolumeByBus('bus:/', 0.5) set:SetMuteByBus('bus:/', true)");
    EXPECT_EQ(sounds.bus("bus:/").volume, 0.5f);
    EXPECT_TRUE(sounds.bus("bus:/").mute);
    // Lua itself treats 0 as true, but as an argument for a C++ bool it has to mean false.
    vm.run("SetManager.Instance:SetMuteByBus('bus:/', 0)");
    EXPECT_FALSE(sounds.bus("bus:/").mute);
}

TEST(SetManager, ClearedLoginStaysClearedAfterARestart) {
    GameWorld world;
    auto file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    for (auto* key : {"CacheLogin", "IpadShake", "Scoring"}) world.settings->set(key, int64_t(3));
    world.create("SetManager").add<SetManager>().ClearLoginCache();
    StoredSettings next(file); // read by the next start, even after a crash
    // The default of 7 tells a stored 0 from a key that is missing.
    EXPECT_EQ(next.whole("CacheLogin", 7), 0);
    EXPECT_EQ(next.whole("Scoring"), 3);
}
