/*
 * Plays sounds by name in a simulated world and judges the result by what would be heard. A shared
 * fixture sets up the content folder, a listener and a recording; its ready() starts the singleton
 * manager and waits for the banks, without which an event stays silent. The tests then play events
 * or clips, advance the simulated time with run() or frames(), and check the loudness of a stretch
 * of the recording, the list of started sounds, the count of playing ones or the playing time of a
 * name. Further tests cover scripts, components that load banks for their own object, a mouth that
 * follows a voice, and position markers.
 */
#include "engine/script/vm.h"
#include "game/sound/audio_bank_loader.h"
#include "game/sound/audio_manager.h"
#include "game/sound/lip_sync_audio_bridge.h"
#include "tests/support/test_world.h"

using namespace engine;
using PlayMode = AudioManager::PlayMode;

namespace {
// The song holds a constant 0.5 in 8000 samples at 8000 per second, so its level is the same
// wherever a measurement falls and two measurements can be compared directly. Recording begins in
// the constructor so that a test can measure from its first sound on.
struct Clinic : TestWorld {
    Audio& audio = part<Audio>();
    Keep<AudioClip> song = AudioClip::make("song", std::vector<float>(8000, 0.5f), 1, 8000); // one second
    Clinic() {
        content().addFolder(std::filesystem::path(SOURCE_FOLDER) / "content");
        create("Ears").add<AudioListener>();
        audio.record();
    }
    // The paths have to be set before Startup(), which begins the loading. Loading takes some
    // frames, so the world runs until the manager reports that it is initialized. A bank that
    // fails to load does not hold this up, and an empty list starts the manager without banks.
    AudioManager& ready(std::vector<std::string> banks = {"bank:/clinic"}) {
        AudioManager& manager = AudioManager::Instance();
        manager.bankAddressablePaths = std::move(banks);
        manager.Startup();
        EXPECT_TRUE(runUntil([&] { return manager.IsInitialized(); }));
        return manager;
    }
    // Covers just the last 20 ms. After a change of volume, tests therefore run for 0.1 s first,
    // so that the window holds nothing from before the change.
    float now() { return audio.loudness(audio.clock() - 0.02, audio.clock()); }
    // The start is noted before the event is played, so a late start would lower the result. With
    // a start at 2.0 s, the window is 2.0 to 2.4 s and the next call begins at 2.5 s; the 0.1 s
    // after the stop keep one measurement out of the next.
    float loudness(const std::string& event, float distance) {
        double begun = audio.clock();
        AudioManager::Instance().PlayAtPosition(event, {0, 0, distance}, PlayMode::Single);
        run(0.4);
        AudioManager::Instance().Stop(event);
        run(0.1);
        return audio.loudness(begun, begun + 0.4);
    }
    // A name that is not playing reports -1, while a sound that was started in this very frame
    // reports 0, so zero has to count as playing.
    bool plays(const std::string& name) { return AudioManager::Instance().GetPlayingTime(name) >= 0; }
};
const std::string beep = "event:/gameplay/thermometer_one", jingle = "event:/gameplay/tip",
                  room = "event:/gameplay/room";
}

// The patient cries out at the same time, and must be heard.
TEST(AudioManager, ToolsAreQuieterThanThePatient) {
    Clinic world;
    world.ready();
    float patient = world.loudness("event:/gameplay/wonder", 0.6f);
    struct {
        const char* tool;
        float limit; // relative to the patient
    } cases[] = {{"signpen_write", 0.4f}, {"scribble", 0.4f},    {"bp_inflate", 0.8f}, {"bp_deflat", 0.8f},
                 {"spray", 0.8f},         {"water_spray", 0.6f}, {"fire_spray", 0.6f}, {"thermometer_three", 1}};
    // Each tool is measured at the same distance as the patient, so just the mix of the sounds
    // matters. If the patient measured 0.2, a limit of 0.4 would demand less than 0.08 from the
    // tool.
    for (auto& c : cases)
        EXPECT_LT(world.loudness("event:/gameplay/" + std::string(c.tool), 0.6f), c.limit * patient) << c.tool;
}

// Identical repetitions sound like a machine.
TEST(AudioManager, CriesAndHitsDifferFromTheirPredecessors) {
    Clinic world;
    world.ready({"bank:/clinic", "bank:/items/common"});
    for (std::string event : {"event:/gameplay/wonder", "event:/items/toy/hit", "event:/items/metal/drop"}) {
        world.audio.startedSounds.clear();
        // Six plays give five pairs of neighbours. A clip may come back later, as in A, B, A, but
        // not directly after itself. The list is cleared for each event, so that the last clip of
        // one event is not compared with the first of the next.
        for (int i = 0; i < 6; ++i) world.loudness(event, 1);
        auto& started = world.audio.startedSounds;
        ASSERT_EQ(started.size(), 6u) << event;
        for (size_t i = 1; i < started.size(); ++i) EXPECT_NE(started[i].clip, started[i - 1].clip) << event;
    }
}

// Without a headset, players examine patients from up to 2.5 m.
TEST(AudioManager, StethoscopesAreAsLoudAtAnyReach) {
    Clinic world;
    world.ready();
    for (std::string place : {"heart", "lung", "belly"}) {
        // The nearer measurement is the reference. A ratio between 0.9 and 1.1 is accepted,
        // although the second distance is four times the first.
        float near = world.loudness("event:/gameplay/steth_" + place, 0.6f);
        EXPECT_NEAR(world.loudness("event:/gameplay/steth_" + place, 2.4f) / near, 1, 0.1) << place;
    }
}

TEST(AudioManager, SoundsEndOrLoopAccordingToTheirMode) {
    Clinic world;
    AudioManager& early = AudioManager::Instance();
    early.Play(beep);
    EXPECT_FALSE(world.plays(beep)); // the banks are not loaded yet
    // The failing bank comes first on purpose: its failure is logged once, and the bank after it
    // must still be loaded and the manager still become ready.
    AudioManager& manager = world.ready({"bank:/missing", "bank:/clinic"});
    EXPECT_EQ(world.logged("Load bank: bank:/missing Failed"), 1u);
    EXPECT_TRUE(manager.isBankLoaded("bank:/clinic"));
    EXPECT_FALSE(manager.isBankLoaded("bank:/missing"));

    SceneObject& tool = world.create("Oximeter");
    tool.setPosition({0, 0, 2});
    // Four sounds run side by side: a single and a looping event, and a single and a looping clip.
    // The tool stands 2 m away, so the position recorded for a sound shows whether it came from
    // the tool.
    manager.Play(beep, &tool, PlayMode::Single);
    manager.Play(jingle); // the default mode is a loop
    manager.PlayAudioClip(world.song, "once", nullptr, PlayMode::Single);
    manager.PlayAudioClip(world.song, "on and on", nullptr, PlayMode::Loop);
    world.run(0.06);
    // Restarting at 0.06 s sets the playing time back to 0. The beep is still heard 0.06 s later,
    // which makes four playing sounds, and is over 0.16 s after the restart. Had the second call
    // added a voice, the count would be five.
    manager.Play(beep, &tool, PlayMode::Single); // restarts the sound instead of playing it twice
    EXPECT_EQ(manager.GetPlayingTime(beep), 0);
    world.run(0.06);
    EXPECT_EQ(world.audio.playingCount(), 4u);
    world.run(0.1);
    EXPECT_FALSE(world.plays(beep));
    // By now 2.22 s have passed since the first sounds were started. The one-second clip in single
    // mode is over, and the two loops remain. A tip lasts about 0.83 s, so it has begun at about
    // 0, 0.83 and 1.66 s, which explains the three starts expected below.
    world.run(2);
    EXPECT_TRUE(world.plays(jingle));
    EXPECT_FALSE(world.plays("once"));
    EXPECT_TRUE(world.plays("on and on"));
    EXPECT_EQ(world.audio.playingCount(), 2u);
    auto begun = [&](const std::string& clip) {
        return std::count_if(world.audio.startedSounds.begin(), world.audio.startedSounds.end(),
                             [&](auto& h) { return h.clip == clip; });
    };
    EXPECT_EQ(begun("beep_1"), 2);
    EXPECT_GE(begun("start"), 3);
    // Sounds that were played without an object are recorded at the origin, and just the beep
    // carries the tool's position.
    for (auto& heard : world.audio.startedSounds)
        EXPECT_EQ(heard.position, Vector3(0, 0, heard.clip == "beep_1" ? 2 : 0));

    // Disposing a second time must do no harm. Afterwards the manager plays nothing, as before its
    // startup.
    manager.Dispose();
    manager.Dispose();
    world.run(0.1);
    EXPECT_EQ(world.audio.playingCount(), 0u);
    manager.Play(beep);
    EXPECT_FALSE(world.plays(beep));
}

TEST(AudioManager, TheMusicBusAlsoControlsClips) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.PlayAudioClip(world.song, "song");
    world.run(0.1);
    float full = world.now();
    EXPECT_GT(full, 0.05f);
    // Both setters have the same signature, so one loop can call them through member pointers. The
    // volume goes back to 1 after each round; otherwise the second setter would start from half
    // the level, and its result would be a quarter instead of the expected half.
    for (auto turn : {&AudioManager::SetVolumeByBus, &AudioManager::SetVolumeByVCA}) {
        std::string path = turn == &AudioManager::SetVolumeByBus ? "bus:/Music" : "vca:/Music";
        (manager.*turn)(path, 0.5f);
        world.run(0.1);
        EXPECT_NEAR(world.now(), full / 2, 0.002f) << path; // applied once, not twice
        (manager.*turn)(path, 1);
    }
    // The effects stay at volume 0 for the rest of the test. That the song returns to its full
    // level after the mute shows that clips belong to the music and not to the effects.
    manager.SetVolumeByBus("bus:/Effects", 0);
    manager.SetMuteByBus("bus:/Music", 1);
    world.run(0.1);
    EXPECT_EQ(world.now(), 0);
    manager.SetMuteByBus("bus:/Music", 0);
    world.run(0.1);
    EXPECT_NEAR(world.now(), full, 0.002f);
    EXPECT_THROW(manager.SetVolumeByBus("bus:/Nowhere", 1), Error);
}

// Most rooms have no music, but players expect that its volume changes the background there, too.
TEST(AudioManager, TheVolumesOfMusicAndSoundsBothControlTheRoomsHum) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.Play(room);
    // The unary plus turns each lambda into a plain function pointer. Two lambdas have different
    // types, and the list could not hold both without it. Each round ends by restoring volume 1,
    // because the next one first checks that the hum is audible.
    for (auto setVolume : {+[](AudioManager&m, float volume) { m.SetVolumeByBus("bus:/Music", volume); },
                           +[](AudioManager&m, float volume) { m.SetVolumeByVCA("vca:/Effects", volume); }}) {
        world.run(0.5);
        EXPECT_GT(world.now(), 0);
        setVolume(manager, 0);
        world.run(0.5);
        EXPECT_EQ(world.now(), 0);
        setVolume(manager, 1);
    }
}

TEST(AudioManager, MusicThatStartsLaterIsMutedToo) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.SetMuteByBus("bus:/Music", 1);
    // The mute is set before the clip exists, so it has to be kept with the bus and applied to a
    // sound that joins later, not merely to those playing at the time of the call.
    manager.PlayAudioClip(world.song, "song");
    world.run(0.1);
    EXPECT_EQ(world.now(), 0);
    manager.SetMuteByBus("bus:/Music", 0);
    world.run(0.1);
    EXPECT_GT(world.now(), 0.05f);
}

TEST(AudioManager, ALoopEndsAfterAScriptHasChangedItsMode) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.PlayAudioClip(world.song, "song", nullptr, PlayMode::Loop);
    manager.Play(jingle, nullptr, PlayMode::Loop);
    // 2.5 s are longer than the song (1 s) and the tip (0.83 s), so both must have repeated. After
    // the change of mode, each finishes its current round: the song at 3 s, the tip at about 3.3
    // s. The following 1.5 s reach 4 s and cover both.
    world.run(2.5);
    for (const std::string& name : {std::string("song"), jingle}) {
        EXPECT_TRUE(world.plays(name)) << name;
        manager.SetPlayerMode(name, PlayMode::Single);
    }
    world.run(1.5);
    EXPECT_EQ(world.audio.playingCount(), 0u);
}

TEST(AudioManager, TheVolumeOfEffectsAlsoControlsAudioSources) {
    Clinic world;
    AudioManager& manager = world.ready();
    auto& source = world.create("Button").add<AudioSource>();
    source.clip = world.song;
    source.play();
    // The source now plays the same clip twice, once as its own clip and once on top of it.
    // Halving the sum requires that both follow the volume; if one of two equal voices ignored it,
    // three quarters would remain.
    source.playOnce(*world.song);
    world.run(0.1);
    float full = world.now();
    EXPECT_GT(full, 0.05f);
    manager.SetVolumeByVCA("vca:/Effects", 0.5f);
    world.run(0.1);
    EXPECT_NEAR(world.now(), full / 2, 0.002f);
}

TEST(AudioManager, LoopedClipsDontClickWhereTheyStartOrRepeat) {
    Clinic world;
    for (std::string name :
         {"motor", "roll", "flame", "water", "spray", "hum", "breath", "heart", "lung", "snore", "clapping"}) {
        auto clip = content().load<AudioClip>("sounds/" + name);
        const std::vector<float>& samples = clip->samples;
        float largestStep = 0, peak = 0;
        for (size_t i = 1; i < samples.size(); ++i) {
            largestStep = std::max(largestStep, std::abs(samples[i] - samples[i - 1]));
            peak = std::max(peak, std::abs(samples[i]));
        }
        // Two things prevent a click. The first sample is below 5 % of the peak, for example below
        // 0.04 at a peak of 0.8, so the start is no jump out of silence. The step from the last
        // sample back to the first is no larger than the largest step inside the clip, so the seam
        // does not stand out.
        EXPECT_LT(std::abs(samples.front()), 0.05f * peak) << name;
        EXPECT_LE(std::abs(samples.front() - samples.back()), largestStep) << name;
    }
}

TEST(AudioManager, TheStagesMusicIsLouderThanTheRoomFromItsFirstBar) {
    Clinic world;
    AudioManager& manager = world.ready({"bank:/clinic", "bank:/stage"});
    auto loudness = [&] {
        world.run(2);
        return world.audio.loudness(world.audio.clock() - 2, world.audio.clock());
    };
    manager.Play(room);
    float ofRoom = loudness();
    manager.Stop(room, 1);
    manager.Play("event:/stage/dance", nullptr, PlayMode::Single);
    // Each call runs for 2 s and measures exactly these, so 30 rounds cover the first minute
    // without a gap. The first round begins right after the call to Play, so a slow start of the
    // music would fail the test.
    for (int bar = 0; bar < 30; ++bar) EXPECT_GT(loudness(), 2 * ofRoom) << "bar " << bar;
}

TEST(AudioManager, AllPartsOfTheBowsClipAreAudible) {
    Clinic world;
    auto clip = content().load<AudioClip>("sounds/bow");
    for (auto [from, to] : {std::pair(0.0, 1.66), {1.67, 2.2}, {2.462, 2.68}}) { // drawn, released, hit
        double sum = 0;
        // Times become sample indices by multiplying with the rate, which takes one channel for
        // granted. The root mean square is used because samples swing around zero and a plain
        // average would nearly cancel out. The quiet gaps between the three stretches are not
        // checked.
        auto first = size_t(from * clip->rate), end = size_t(to * clip->rate);
        for (size_t i = first; i < end; ++i) sum += double(clip->samples[i]) * clip->samples[i];
        EXPECT_GT(std::sqrt(sum / double(end - first)), 0.02) << from;
    }
}

TEST(AudioManager, APitchCanBeReset) {
    Clinic world;
    AudioManager& manager = world.ready();
    for (const std::string& name : {std::string("song"), room}) {
        SCOPED_TRACE(name);
        if (name == room) manager.Play(room);
        else manager.PlayAudioClip(world.song, name);
        manager.SetPitch(name, 2);
        manager.SetPitch(name, 0.5f);
        world.run(0.3); // an event gets its group when it starts to play
        auto entry = manager.GetEventInstanceCache(name);
        // A clip keeps its group in the entry's sound info, an event in its instance. The second
        // change of pitch must reuse the first one's effect, hence exactly one in the group.
        SoundGroup& group = entry.isProgrammerSound ? *entry.soundInfo.group : *entry.instance->group();
        EXPECT_EQ(group.effects.size(), 1u);
        manager.SetTimelinePosition(name, 100);
        world.run(0.2);
        // Times are in milliseconds. From 100, 0.2 s at half speed add 100 and give 200; another
        // 0.2 s at normal speed add 200 and give 400. At pitch 1 the effect is no longer needed
        // and must have left the group.
        EXPECT_NEAR(manager.GetPlayingTime(name), 200, 3);
        manager.SetPitch(name, 1);
        world.run(0.2);
        EXPECT_NEAR(manager.GetPlayingTime(name), 400, 3);
        EXPECT_TRUE(group.effects.empty());
    }
    manager.Stop(room);
    manager.Play(room);
    manager.SetPitch(room, 2); // waits for the group, and must not apply to the next sound
    manager.Stop(room);
    manager.Play(room);
    world.run(0.4);
    EXPECT_EQ(manager.GetEventInstanceCache(room).instance->group()->pitch, 1);
}

TEST(AudioManager, ExtremePitchesStayCheap) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.PlayAudioClip(world.song, "song");
    for (auto [speed, shift] : {std::pair{0.001f, 8.0f}, {1e8f, 0.125f}}) {
        manager.SetPitch("song", speed); // unlimited, 0.001 would cost seconds per frame, and 1e8 would crash
        world.run(0.5);
        SoundGroup& group = *manager.GetEventInstanceCache("song").soundInfo.group;
        EXPECT_EQ(group.pitch, speed);
        // The shift works against the speed. Undoing a speed of 0.001 completely would take a
        // shift of 1000, which is capped at 8; for 1e8 the shift stops at 0.125. The group itself
        // keeps the requested speed. The cast relies on the shift being the group's first effect.
        EXPECT_EQ(static_cast<PitchShift&>(*group.effects.at(0)).pitch(), shift);
    }
}

TEST(AudioManager, ADestroyedClipEndsOnlyItsOwnSound) {
    Clinic world;
    AudioManager& manager = world.ready();
    auto other = AudioClip::make("other", std::vector<float>(8000, 0.5f), 1, 8000);
    manager.PlayAudioClip(other, "other");
    world.run(0.1);
    float alone = world.now();
    manager.PlayAudioClip(world.song, "song");
    manager.Play(room);
    world.run(0.1);
    auto& event = manager.GetEventInstanceCache(room).instance->description().event;
    content().load<AudioClip>(event.clips[0])->destroy();
    world.song->destroy();
    EXPECT_FALSE(world.plays("song"));
    // The new clip has 800 samples, which is 0.1 s, and takes over the name of the destroyed one.
    // It must play to its own end, untouched by the cleanup of its predecessor, and is over after
    // the 0.2 s below.
    manager.PlayAudioClip(AudioClip::make("next", std::vector<float>(800, 0.5f), 1, 8000), "song", nullptr,
                          PlayMode::Single); // reuses the name
    EXPECT_TRUE(world.plays("song"));
    world.run(0.2);
    EXPECT_FALSE(world.plays("song"));
    // The clip was loaded again.
    EXPECT_EQ(manager.GetEventInstanceCache(room).instance->state(), PlaybackState::Playing);
    manager.GetEventInstanceCache(room).instance->destroy();
    world.run(0.2);
    // With the song gone and the room's instance destroyed, only the other clip is left, so the
    // level must be back at its first measurement. That clip lasts 1 s and 0.6 s have passed, so
    // it cannot have ended by itself.
    EXPECT_NEAR(world.now(), alone, 0.01f);
    // The message is built only if the check fails, so lines[0] is not read while the list is
    // empty.
    EXPECT_TRUE(world.lines.empty()) << world.lines[0].text;
}

TEST(AudioManager, PlayResumesAPausedSound) {
    Clinic world;
    AudioManager& manager = world.ready();
    manager.PlayAudioClip(world.song, "song");
    manager.Play(room);
    for (const std::string& name : {std::string("song"), room}) {
        world.run(0.1);
        manager.Pause(name);
        // Play on a paused name has to resume it. Left paused, the song would stay at about 100
        // ms.
        manager.Play(name);
        world.run(0.2);
        EXPECT_GT(manager.GetPlayingTime(name), 100) << name;
    }
}

TEST(AudioManager, BanksCallBackOnceAllLoadsHaveEnded) {
    Clinic world;
    AudioManager& manager = world.ready();
    int calls = 0;
    auto count = [&] { ++calls; };
    // The counter shows when each callback comes. A bank that is already loaded calls back within
    // the call itself, a new one some frames later, and a missing bank or an empty list not at
    // all. A list with one missing bank calls back once, not once per bank.
    manager.LoadBank("bank:/clinic", count);
    EXPECT_EQ(calls, 1);
    manager.LoadBanksync("bank:/clinic", count);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(world.logged("加载过了返回"), 1u);
    manager.LoadBank("bank:/items/common", count);
    EXPECT_EQ(calls, 2);
    world.frames(2);
    EXPECT_EQ(calls, 3);
    manager.LoadBank("bank:/missing", count);
    manager.LoadAllBank({}, count);
    world.frames(2);
    EXPECT_EQ(calls, 3);
    manager.LoadAllBank({"bank:/voice/npc/1", "bank:/missing", "bank:/clinic"}, count);
    world.frames(2);
    EXPECT_EQ(calls, 4);
    EXPECT_TRUE(manager.isBankLoaded("bank:/voice/npc/1"));
    // The weights tell the results apart: a null map adds 1 and a real one 100. Starting from 4,
    // one of each gives 105.
    manager.LoadTimingMapAndBack("bank:/clinic", "", [&](Keep<Asset> map) { calls += map ? 100 : 1; });
    EXPECT_EQ(calls, 5);
    manager.LoadTimingMapAndBack("bank:/clinic", "stage/show", [&](Keep<Asset> map) { calls += map ? 100 : 1; });
    world.frames(2);
    EXPECT_EQ(calls, 105);
    EXPECT_NEAR(manager.GetMusicLength(jingle), 0.83f, 0.001f);
}

TEST(AudioManager, ScriptsPlayByPath) {
    Clinic world;
    world.ready();
    Vm vm;
    // In Lua the number 0 counts as true, so the second call checks that 0 is read as a number and
    // accepted like a boolean.
    vm.run(R"(
        local audio = AudioManager.Instance
        audio:Play("event:/gameplay/water_spray", nil, AudioManager.PlayMode.Single)
        audio:Set3DAttributes("event:/gameplay/water_spray", engine.Vector3(0, 0, 3))
        audio:SetMuteByBus("bus:/UI", true)
        audio:SetMuteByBus("bus:/UI", 0)
        audio:Play("event:/ui/common/click")
        assert(audio:GetPlayingTime("event:/ui/common/click") == 0)
        assert(audio:GetPlayingTime("event:/ui/common/none") == -1)
        audio:Stop("event:/ui/common/click")
        loaded = 0
        audio:LoadBank("bank:/items/common", function() loaded = loaded + 1 end)
    )");
    world.frames(2);
    EXPECT_EQ(vm.run("return loaded").whole(), 1);
    // The click is stopped by the same script, before a frame has passed, so only the spray ever
    // starts. It starts at the position that was set after the call to Play.
    ASSERT_EQ(world.audio.startedSounds.size(), 1u);
    EXPECT_EQ(world.audio.startedSounds[0].position, Vector3(0, 0, 3));
}

TEST(AudioBankLoader, ABankIsUnloadedWithItsLastUser) {
    Clinic world;
    AudioManager& manager = world.ready({});
    // The manager was started without banks, so these loaders alone decide whether the bank is
    // present. The lambda sets the loader's fields while it is being added.
    auto createBottle = [&](const char* name) -> SceneObject& {
        SceneObject& bottle = world.create(name);
        auto& emitter = bottle.add<SoundEmitter>();
        emitter.event = "event:/items/water_bottel/break";
        bottle.add(classOf<AudioBankLoader>(), [&](Component& c) {
            auto& loader = static_cast<AudioBankLoader&>(c);
            loader.Banks = {"bank:/items/common"};
            loader.playOnAwake = true;
            loader.eventEmitter = emitter;
        });
        return bottle;
    };
    SceneObject &first = createBottle("First"), &second = createBottle("Second");
    world.frames(3);
    EXPECT_EQ(world.audio.playingCount(), 2u);
    first.destroyNow();
    world.frames(2);
    EXPECT_TRUE(manager.isBankLoaded("bank:/items/common"));
    // This sound belongs to no bottle but comes from the shared bank. It must end when the second
    // bottle goes, because the bank is then unloaded beneath it.
    manager.Play("event:/items/water_bottel/drop");
    EXPECT_TRUE(second.get<SoundEmitter>()->isPlaying());
    second.destroyNow();
    world.frames(3);
    EXPECT_FALSE(manager.isBankLoaded("bank:/items/common"));
    EXPECT_FALSE(world.plays("event:/items/water_bottel/drop"));
    EXPECT_EQ(world.audio.playingCount(), 0u);
    // The load is still under way when its only user disappears. It must not leave a bank behind
    // that nobody would unload.
    createBottle("Third").destroyNow(); // before its bank is loaded
    world.frames(3);
    EXPECT_FALSE(world.part<SoundEvents>().hasBank("bank:/items/common"));
    manager.LoadBank("bank:/items/common", [] {}); // by a script, for all rooms
    SceneObject& last = createBottle("Last");
    world.frames(3);
    last.destroyNow();
    world.frames(3);
    EXPECT_TRUE(manager.isBankLoaded("bank:/items/common"));
}

TEST(LipSyncAudioBridge, TheMouthFollowsTheVoice) {
    Clinic world;
    world.ready({});
    SceneObject& patient = world.create("Patient");
    auto& lips = patient.add<LipSync>();
    auto& bridge = patient.add<LipSyncAudioBridge>();
    bridge.PlayAudio();
    float widest = 0;
    for (int i = 0; i < 50; ++i) {
        world.frames(1);
        // The mouth opens and closes with the voice, so the widest opening is kept instead of the
        // last one.
        widest = std::max(widest, lips.openness());
    }
    EXPECT_GT(widest, 0.5f);
    EXPECT_GT(bridge.SpectrumNum, 0);
    // Playing again must reuse the analysing effect on the master group; a second one would make
    // the count 2. Destroying just the bridge removes the effect and the link in the lips, which
    // live on.
    bridge.PlayAudio();
    EXPECT_EQ(world.audio.master().effects.size(), 1u);
    world.run(2);
    EXPECT_EQ(lips.openness(), 0);
    SceneObject::destroyNow(bridge);
    EXPECT_TRUE(world.audio.master().effects.empty());
    EXPECT_FALSE(lips.analysis);
}

TEST(AudioManager, ShowsMarkersInTheNextSceneToo) {
    Clinic world;
    AudioManager& manager = AudioManager::Instance();
    manager.showVisualizer = true;
    manager.audioVisualizer = Template::parse("{}", "Marker");
    manager.visualizerCount = 1;
    // The manager outlives the marker that the first round destroys. In the second round it must
    // notice this and create a new marker instead of moving the old one.
    for (int scene = 0; scene < 2; ++scene) {
        manager.ShowPosition(Vector3(1, 2, 3));
        SceneObject* marker = world.find("Marker(Clone)");
        ASSERT_TRUE(marker) << scene;
        EXPECT_EQ(marker->position(), Vector3(1, 2, 3));
        world.run(0.5);
        EXPECT_TRUE(marker->isActive());
        marker->destroyNow(); // together with its scene
    }
}
