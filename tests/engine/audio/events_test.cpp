/*
 * Tests sound events from the JSON bank down to the mixed sound. The fixture fills the content
 * with three clips of constant level, records the mixer and loads one bank; the tests then create
 * instances or emitters, let time pass with run or frame, and compare state, timeline position and
 * loudness. Loudness is mostly checked as a share of a full level measured earlier in the same
 * test. A change is heard only once time has passed, so a run stands between the change and its
 * check. The last test leaves the fixture and loads the game's own banks.
 */
#include "engine/audio/source.h"
#include "engine/reflect/json.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct Clinic : TestWorld {
    SoundEvents& events = part<SoundEvents>();
    Audio& audio = part<Audio>();
    Clinic() {
        create("Ears").add<AudioListener>();
        audio.record();
        // At 8000 samples per second, ring has 8000 samples and lasts 1 s; knock and tap have 800
        // and last 0.1 s. The constant 0.5 keeps the loudness steady, so a change in it comes from
        // volumes and fades, not from the clip.
        for (auto& [name, length] : std::map<std::string, float>{{"ring", 1.0f}, {"knock", 0.1f}, {"tap", 0.1f}})
            content().put("test/" + name,
                          AudioClip::make(name, std::vector<float>(size_t(length * 8000), 0.5f), 1, 8000));
        load("test", R"({
            "buses": ["bus:/Music", "bus:/Music/Loud"], "volumeGroups": {"vca:/All": ["bus:/Music"]},
            "events": {
                "event:/ring": {"clips": ["test/ring"], "bus": "bus:/Music/Loud", "loop": true, "fadeOut": 0.5, "parameters": {
                    "level": {"to": 4, "value": 4, "speed": 4, "volume": [[0, 0], [4, 1]]}, "tone": {"to": 2}}},
                "event:/knock": {"clips": ["test/knock", "test/tap"], "is3D": true, "maxDistance": 10}}})");
    }
    void load(const std::string& name, std::string_view json) {
        events.loadBank(Bytes(json.begin(), json.end()), name);
    }
    // Measures the last 20 ms, so a level from earlier in a run no longer counts.
    float currentLoudness() { return audio.loudness(audio.clock() - 0.02, audio.clock()); }
};
}

TEST(SoundEvents, InstancesRestartFadeAndEnd) {
    Clinic world;
    EXPECT_EQ(world.events.event("event:/ring").length(), 1000);
    auto ring = world.events.create("event:/ring");
    EXPECT_EQ(ring->state(), PlaybackState::Stopped);
    EXPECT_EQ(ring->group(), nullptr);
    // A position set while stopped is where start begins: 250 ms plus the run of 100 ms gives 350.
    // The second start begins at 0 instead and reads 100 after the same time.
    ring->setTimelinePosition(250);
    ring->start();
    world.events.flush();
    EXPECT_NE(ring->group(), nullptr);
    world.run(0.1);
    EXPECT_EQ(ring->state(), PlaybackState::Playing);
    EXPECT_NEAR(ring->timelinePosition(), 350, 2);
    float full = world.currentLoudness();
    ring->start(); // restarts instead of playing twice
    world.run(0.1);
    EXPECT_NEAR(ring->timelinePosition(), 100, 2);
    EXPECT_EQ(world.audio.playingCount(), 1u);
    EXPECT_NEAR(world.currentLoudness(), full, 0.001f);

    // The level falls by its speed of 4 per second: 3.6 after 0.1 s, and 2 after 0.5 s, where it
    // stays. The curve from [0, 0] to [4, 1] then gives a volume of 2 / 4, half of full.
    ring->setParameter("level", 2);
    world.run(0.1);
    EXPECT_NEAR(ring->parameter("level"), 3.6f, 0.01f);
    world.run(0.5);
    EXPECT_NEAR(world.currentLoudness(), full / 2, 0.01f);
    EXPECT_THROW(ring->setParameter("lever", 1), Error);
    ring->setParameter("tone", 9); // changes at once, up to its limit
    EXPECT_EQ(ring->parameter("tone"), 2);

    // The fade takes 0.5 s, so the new start falls into its middle. The following 0.6 s exceed the
    // rest of the fade; if it went on, the sound would have ended by the check.
    ring->stop();
    world.run(0.25);
    ring->start(); // while it fades out
    world.run(0.6);
    EXPECT_EQ(ring->state(), PlaybackState::Playing);
    EXPECT_NEAR(world.currentLoudness(), full / 2, 0.01f);

    // This reference doesn't keep the instance alive. A released instance still finishes its fade:
    // 0.25 s of 0.5 s leaves half, on top of the half from the level, so a quarter of full. After
    // 0.55 s it is gone, although ring is still in scope.
    Ref<SoundInstance> seen = ring.get();
    ring->stop();
    ring->release();
    world.run(0.25);
    EXPECT_EQ(ring->state(), PlaybackState::Stopping);
    EXPECT_NEAR(world.currentLoudness(), full / 4, 0.02f);
    world.run(0.3);
    EXPECT_EQ(world.currentLoudness(), 0);
    EXPECT_FALSE(seen);
}

TEST(SoundEvents, BusesAndVolumeGroupsAffectPlayingSounds) {
    Clinic world;
    auto ring = world.events.create("event:/ring");
    ring->start();
    world.run(0.1);
    float full = world.currentLoudness();
    // The ring plays on bus:/Music/Loud, so the buses above it and the volume group with
    // bus:/Music act on it too. Each case returns to 1, since a leftover 0.5 would halve the next
    // result again.
    struct Case {
        std::function<void(float)> turn;
    } cases[] = {{[&](float v) { world.events.bus("bus:/").volume = v; }},
                 {[&](float v) { world.events.bus("bus:/Music").volume = v; }},
                 {[&](float v) { world.events.bus("bus:/Music/Loud").volume = v; }},
                 {[&](float v) { world.events.volumeGroup("vca:/All").volume = v; }},
                 {[&](float v) { ring->volume = v; }}};
    for (auto& c : cases) {
        c.turn(0.5f);
        world.run(0.1);
        EXPECT_NEAR(world.currentLoudness(), full / 2, 0.002f) << &c - cases;
        c.turn(1);
    }
    EXPECT_THROW(world.events.bus("bus:/Musik"), Error);
}

TEST(SoundEvents, SlowMotionLowersThePitchOf3DEvents) {
    // Forty frames of 0.01 s are 0.4 s. At scale 0.3 the 3D bell advances 0.3 * 400 = 120 ms,
    // while the 2D one keeps its 400. Scale 0 gives 400 too: a stopped clock doesn't halt the
    // sound.
    const struct {
        float timeScale;
        bool is3D;
        int position; // milliseconds, after 0.4 s
    } cases[] = {{0.3f, true, 120}, {0.3f, false, 400}, {1, true, 400}, {0, true, 400}};
    for (auto& c : cases) {
        Clinic world;
        world.load("ringing", R"({"events": {"event:/bell": {"clips": ["test/ring"], "is3D": )" +
                                  std::string(c.is3D ? "true" : "false") + "}}}");
        world.clock.scale = c.timeScale;
        auto bell = world.events.create("event:/bell");
        bell->start();
        for (int i = 0; i < 40; ++i) world.frame(0.01f);
        EXPECT_NEAR(bell->timelinePosition(), c.position, 4) << c.timeScale << " " << c.is3D;
    }
}

// A missing sound must not interrupt the script that plays it.
TEST(SoundEvents, UnreadableSoundsAreSilent) {
    Clinic world;
    world.load("damaged", R"({"events": {"event:/gone": {"clips": ["test/gone"], "loop": true}}})");
    // Two instances, because the message must be logged once for both and not once per play.
    for (int i = 0; i < 2; ++i) {
        auto gone = world.events.create("event:/gone");
        gone->start();
        world.run(0.3);
        EXPECT_EQ(gone->state(), PlaybackState::Playing);
        EXPECT_EQ(world.currentLoudness(), 0);
    }
    EXPECT_EQ(world.logged("there is no content at test/gone (in event:/gone)"), 1u);
}

TEST(SoundEvents, DamagedBanksChangeNothingAndUnloadedBanksStopTheirSounds) {
    Clinic world;
    // The last two cases define event:/x correctly and fail elsewhere, so the lookup after the
    // load shows that nothing of a refused bank stays behind.
    struct Case {
        const char *json, *says;
    } cases[] = {
        {"{\"events\": {", "bad"},
        {R"({"events": {"event:/x": {"clip": ["test/tap"]}}})", "clip"},
        {R"({"events": {"event:/x": {"clips": []}}})", "event:/x"},
        {R"({"events": {"event:/x": {"clips": ["test/tap"], "bus": "bus:/Nowhere"}}})", "bus:/Nowhere"},
        {R"({"buses": ["Nowhere"], "events": {"event:/x": {"clips": ["test/tap"]}}})", "Nowhere"},
        {R"({"volumeGroups": {"vca:/x": ["Nowhere"]}, "events": {"event:/x": {"clips": ["test/tap"]}}})", "Nowhere"}};
    for (auto& c : cases) {
        try {
            world.load("bad", c.json);
            ADD_FAILURE() << c.json;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << error.what();
        }
        EXPECT_FALSE(world.events.hasBank("bad"));
        EXPECT_THROW(world.events.event("event:/x"), Error);
    }

    auto ring = world.events.create("event:/ring");
    ring->start();
    world.run(0.1);
    // The unloading then meets one instance that plays and one that is already destroyed.
    world.events.create("event:/ring")->destroy(); // by a script
    world.events.unloadBank("test");
    world.run(0.1);
    EXPECT_EQ(world.currentLoudness(), 0);
    EXPECT_FALSE(ring);
    EXPECT_THROW(world.events.create("event:/ring"), Error);
}

TEST(SoundEvents, EventOfTwoBanksStaysUntilBothAreUnloaded) {
    Clinic world;
    // The bank "test" gives this event two clips and "corridor" gives it one, so the number of
    // clips tells whose definition is in force. First the later bank is unloaded, then the earlier
    // one.
    std::string_view bank = R"({"events": {"event:/knock": {"clips": ["test/knock"]}}})";
    world.load("corridor", bank);
    world.events.unloadBank("corridor");
    EXPECT_EQ(world.events.event("event:/knock").event.clips.size(), 2u);
    world.load("corridor", bank);
    world.events.unloadBank("test");
    EXPECT_EQ(world.events.event("event:/knock").event.clips.size(), 1u);
    world.events.unloadBank("corridor");
    EXPECT_THROW(world.events.event("event:/knock"), Error);
}

TEST(SoundEvents, EmittersPlayAtTheirObjectWithAnotherClipEachTime) {
    Clinic world;
    SceneObject& door = world.create("Door");
    auto& emitter = door.add<SoundEmitter>();
    emitter.event = "event:/knock";
    // A run of 0.2 s outlasts a clip of 0.1 s. With two clips, "another one than before" means
    // that they alternate.
    for (int i = 0; i < 4; ++i) {
        door.setPosition({1.0f + float(i), 0, 0});
        emitter.play();
        EXPECT_TRUE(emitter.isPlaying());
        world.run(0.2);
        EXPECT_FALSE(emitter.isPlaying());
    }
    ASSERT_EQ(world.audio.startedSounds.size(), 4u);
    for (size_t i = 1; i < 4; ++i) {
        EXPECT_NE(world.audio.startedSounds[i].clip, world.audio.startedSounds[i - 1].clip);
        EXPECT_EQ(world.audio.startedSounds[i].position.x, 1 + float(i));
    }
    emitter.play();
    world.frames(1);
    door.destroy();
    world.run(0.5);
    EXPECT_EQ(world.audio.playingCount(), 0u);
}

TEST(SoundEvents, GameBanksHaveAllTheirClips) {
    TestWorld world;
    auto folder = std::filesystem::path(SOURCE_FOLDER) / "content";
    content().addFolder(folder);
    SoundEvents& events = world.part<SoundEvents>();
    int count = 0;
    for (auto& file : files::list(folder / "bank", ".json")) {
        std::string json = files::readText(file);
        events.loadBank(Bytes(json.begin(), json.end()), file.string());
        Json bank = parseJson(json, file.string());
        for (auto& [path, event] : bank["events"].items()) {
            EXPECT_GT(events.event(path).length(), 50) << path;
            ++count;
        }
    }
    // Guards against an empty folder, with which the loop would check nothing.
    EXPECT_GT(count, 20);
}
