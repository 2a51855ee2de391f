/*
 * Runs the parts of a stage show in simulated time: dancers, screen, audience, camera shots, music
 * cues, payloads and decoration. One fixture supplies one-second animation states, and a second
 * builds on it with a song and a track of evenly spaced cues. The tests set up components in code
 * or from JSON, request something, let time pass and compare the state or the collected events.
 * The chosen times matter: they lie just before and after the moment at which a change is due.
 * Flags such as MapChange::ischange are static, so a test sets them before it relies on them.
 */
#include "engine/reflect/json.h"
#include "game/scripts/lua_manager.h"
#include "game/scripts/observer.h"
#include "game/stage/audience.h"
#include "game/stage/dance_event.h"
#include "game/stage/decoration.h"
#include "game/stage/music_payloads.h"
#include "game/stage/screen_camera.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct Hall : TestWorld {
    Hall() {
        // The clip is stored under a path because the controllers built below refer to it by name
        // in their JSON.
        auto clip = make<Clip>();
        clip->length = 1;
        content().put("stage/second.json", clip);
    }
    // Creates an animator with these states, each of one second.
    Animator& dancer(const std::string& name, std::initializer_list<const char*> states, const char* behaviour = "") {
        // Joins one JSON object per state, with a comma before each but the first. The behaviour
        // text is inserted as it is after the clip, so if it is not empty it has to begin with a
        // comma of its own.
        std::string list;
        for (const char* state : states)
            list += (list.empty() ? "" : ",") +
                    format(R"~({"name": "{0}", "clip": {"asset": "stage/second.json"}{1}})~", state, behaviour);
        Animator& animator = create(name).add<Animator>();
        animator.controller = AnimatorController::parse(
            R"({"parameters": [{"name": "RandomState", "kind": "Int"}], "layers": [{"states": [)" + list + "]}]}",
            name);
        return animator;
    }
};
// Fills fields by their names through the reflection of T, as loading from a file would, so that
// tests can write nested lists in a compact form.
template <class T> void set(T& object, const char* fields) {
    JsonReader().readFields(classOf<T>(), &object, parseJson(fields, "test"));
}
}

TEST(Stage, EndOfTheDanceIsReportedOnce) {
    Hall world;
    auto& scripts = Varnholt::LuaManager::Instance();
    scripts.luaEnv = std::make_unique<Vm>();
    Vm& vm = *scripts.luaEnv;
    // Replaces the scripts' observer with a stub that appends each dispatched id and a space to
    // one string. That string shows the order as well as the number of the events.
    vm.run("heard = '' app = {observer = {cs_dispatch = function(_, id) heard = heard .. id .. ' ' end}}");
    Observer::Instance().OnInit();
    auto& dance = world.dancer("b0001_1", {"Dance"}).object().add<DanceEvent>();
    MapChange::ischange = true;
    auto events = [&] { return vm.global("heard").text(); };
    // The dance lasts 1 s, so nothing may be reported at 0.9 s. After 5.9 s the state is still
    // active, yet the two ids have come just once.
    world.run(0.9);
    EXPECT_EQ(events(), "");
    world.run(5); // the state continues
    EXPECT_EQ(events(), "1006 1007 ");
    EXPECT_FALSE(*MapChange::ischange);
    dance.isreturnscene = true;
    // The return is reported within 16 s of setting the flag. When the flag is set again, 14 s
    // pass without a second 3002.
    world.run(16);
    EXPECT_EQ(events(), "1006 1007 3002 ");
    dance.isreturnscene = true; // after another dance
    world.run(14);
    EXPECT_EQ(events(), "1006 1007 3002 ");
}

TEST(Stage, ScreenAlternatesWithTheScorePanel) {
    for (bool hasParent : {false, true}) {
        Hall world;
        auto& dance = world.create("b0001_1").add<DanceEvent>();
        world.create("Screen").add<MapChange>();
        // The panel is inactive and is tried both at the root and below a parent, since it has to
        // be found in either place. It must be showing after 11 s and hidden again after 21 s.
        SceneObject& panel = world.create("UIMainStage(Clone)", hasParent ? &world.create("UIRoot") : nullptr);
        panel.setActive(false);
        world.frames(1);
        dance.ShowActionEvent();
        MapChange::ischange = true;
        world.run(11);
        EXPECT_TRUE(panel.isActive()) << hasParent;
        world.run(10);
        EXPECT_FALSE(panel.isActive()) << hasParent;
    }
}

TEST(Stage, AudienceIsInterruptedOnlyByBehavioursWithLowerIds) {
    Hall world;
    content().addFolder(std::filesystem::path(SOURCE_FOLDER) / "content");
    world.part<SoundEvents>().loadBank(files::readBytes(SOURCE_FOLDER "/content/bank/clinic.json"), "clinic");
    SceneObject& hall = world.create("Hall");
    Animator& guest = world.dancer("Guest", {"Sit", "Clap"});
    guest.object().setParent(&hall);
    // The rates are weights for the states in the same order: [1, 0] always gives Sit, [0, 4] and
    // [0, 1] always Clap. Only the calm behaviour has a time; the others set none.
    auto& audience = hall.add<AudienceBehaviorController>();
    set(audience, R"({"stateMachine": ["Sit", "Clap"], "audienceBehaviors": [
        {"id": 2, "name": "calm", "time": 1, "animationRate": [1, 0], "soundEvent": "event:/gameplay/steth_heart"}, {"id": 3, "name": "applause", "animationRate": [0, 4]},
        {"id": 5, "name": "cheer", "animationRate": [0, 1], "soundEvent": "event:/gameplay/steth_heart"}, {"id": 6, "name": "idle"}]})");
    struct {
        const char* does;
        int requested;
        double wait;
        const char* plays;
    } steps[] = {{"begins idle", 0, 0.1, "idle"},
                 {"may applaud", 3, 0.1, "applause"},
                 {"continues without an end", 0, 5, "applause"},
                 {"is not interrupted by cheering", 5, 0.1, "applause"},
                 {"ignores an unknown id", 1, 0.1, "applause"},
                 {"calms down", 2, 0.5, "calm"},
                 {"falls back to idle", 0, 1, "idle"},
                 {"cheers", 5, 0.1, "cheer"},
                 {"cheers again", 5, 0.1, "cheer"}};
    for (auto& step : steps) {
        if (step.requested) audience.StartBehavior(step.requested);
        world.run(step.wait);
        EXPECT_EQ(audience.GetPlayingBehaviorName(), step.plays) << "the audience " << step.does;
    }
    EXPECT_EQ(audience.level, 3);
    EXPECT_TRUE(guest.currentState().isName("Clap"));

    // The hall stays inactive for 2 s, longer than the 1 s that calm lasts. Once it is active
    // again, neither the behaviour nor its sound may be left over.
    audience.StartBehavior(2);
    hall.setActive(false);
    world.run(2);
    hall.setActive(true);
    world.run(0.5);
    EXPECT_EQ(audience.GetPlayingBehaviorName(), "idle"); // the behaviour has ended meanwhile
    EXPECT_EQ(world.part<Audio>().playingCount(), 0u) << "its sound has ended, too";
}

// The pool has 0, 1 or 3 shots. Shot 1 is not in it and is requested repeatedly.
TEST(Stage, SpectatorsAreHeardWhileTheyClap) {
    Hall world;
    content().addFolder(std::filesystem::path(SOURCE_FOLDER) / "content");
    for (std::string bank : {"clinic", "stage"})
        world.part<SoundEvents>().loadBank(files::readBytes(SOURCE_FOLDER "/content/bank/" + bank + ".json"), bank);
    auto& audience = content().load<Template>("scenes/stage")->instantiate<AudienceBehaviorController>(world);
    Audio& audio = world.part<Audio>();
    audio.record();
    // Waiting 1.5 s before measuring 2 s keeps the sound of the previous behaviour out of the
    // result.
    auto loudness = [&] {
        world.run(1.5); // the previous sound fades out
        double from = audio.clock();
        world.run(2);
        return audio.loudness(from, audio.clock());
    };
    float ofRoom = loudness();
    // The ids go down because a behaviour is interrupted only by one with a lower id; in rising
    // order, the later requests could be ignored.
    for (int id : {4, 3, 2, 1}) {
        audience.StartBehavior(id);
        // Clapping is expected if the first state has less than half of the total weight. With
        // rates of 1 and 3, 2 is less than 4 and the guests must be heard; with 2 and 2 they need
        // not be. The rates are read after the request, because they belong to the behaviour now
        // playing.
        bool claps = audience.animationRate[0] * 2 < audience.totalRate;
        EXPECT_EQ(loudness() > 1.25f * ofRoom, claps) << audience.GetPlayingBehaviorName();
    }
}

TEST(Stage, ShotsFollowEachOtherBetweenRequestedOnes) {
    for (int pool : {0, 1, 3}) {
        Hall world;
        SceneObject& stage = world.create("Stage");
        auto& player = stage.add<TimelinePlayer>();
        auto& cameras = stage.add<ScreenCameraController>();
        cameras.playableDirector = player;
        cameras.playerCamera = &world.create("Eyes");
        cameras.playerPositions = {{1, 2, 3}};
        for (int id = 1; id <= 4; ++id) {
            auto shot = make<Timeline>();
            shot->length = 0.5f;
            // Shot 1 is the requested one and never in the pool. The last field admits shots 2 up
            // to 1 + pool: none for 0, shot 2 for 1, and shots 2 to 4 for 3.
            cameras.screenCameraSets.push_back({id, format("shot {0}", id), shot, id == 1, id > 1 && id < 2 + pool});
        }
        std::vector<int> seen;
        for (int i = 0; i < 200; ++i) {
            world.frames(1, 0.05f);
            // The 200 frames of 0.05 s make requests at 20, 60, 100, 140 and 180, five in all. A
            // shot lasts 0.5 s, or 10 frames, so it is over long before the next request. The
            // second argument is 1 for the first two requests and 0 for the rest, and the eyes
            // must still be at the given position at the end.
            if (i % 40 == 20) cameras.StartCamera(1, i < 100);
            // Only changes are recorded, so a shot that repeats itself counts once. Without a pool
            // the list reads 0, 1, 0, 1 and so on, with a 0 before the first request and one after
            // each of the five, which makes six.
            if (seen.empty() || seen.back() != cameras.playing) seen.push_back(cameras.playing);
        }
        EXPECT_EQ(std::count(seen.begin(), seen.end(), 1), 5) << pool;
        EXPECT_EQ(cameras.playerCamera->position(), Vector3(1, 2, 3));
        // Without a pool, nothing plays between the requests
        EXPECT_EQ(std::count(seen.begin(), seen.end(), 0), pool ? 0 : 6);
        cameras.StartCamera(1, -1);
        EXPECT_EQ(world.logged("Error: index out of range"), 1u);
    }
}

TEST(Stage, ShotsContinueAfterTheirControllerWasDisabled) {
    Hall world;
    SceneObject& stage = world.create("Stage");
    auto& player = stage.add<TimelinePlayer>();
    auto& cameras = stage.add<ScreenCameraController>();
    cameras.playableDirector = player;
    auto shot = make<Timeline>();
    shot->length = 0.5f;
    cameras.screenCameraSets = {{1, "requested", shot, false, false}, {2, "automatic", shot, false, true}};
    world.run(0.1);
    cameras.setEnabled(false);
    world.run(1);
    // Disabling ends the shot, and nothing new begins for 1 s although a shot lasts only 0.5 s.
    // Enabling must choose the next one at once, without waiting for a frame.
    EXPECT_EQ(cameras.playing, 0);
    cameras.setEnabled(true);
    EXPECT_EQ(cameras.playing, 2);
    // The request replaces a running shot, and the handler for its stop empties the list in the
    // middle of that. The requested shot must play nevertheless, so the controller may not depend
    // on its entry in the list after stopping the player.
    player.onStopped.add([&](TimelinePlayer*) { cameras.screenCameraSets = {}; });
    cameras.StartCamera(1, 0);
    EXPECT_EQ(cameras.playing, 1);
    EXPECT_TRUE(player.isPlaying());
}

TEST(Stage, ShotsCanBeRequestedBeforeTheFirstFrame) {
    Hall world;
    SceneObject& stage = world.create("Stage");
    auto& cameras = stage.add<ScreenCameraController>();
    cameras.playableDirector = stage.add<TimelinePlayer>();
    auto shot = make<Timeline>();
    shot->length = 0.5f;
    cameras.screenCameraSets = {{1, "requested", shot, false, false}, {2, "automatic", shot, false, true}};
    // The request comes before the controller has had a frame. Its own start must not replace the
    // requested shot by the automatic one, which may follow only after 0.5 s: at 0.3 s shot 1
    // still plays, at 0.7 s shot 2.
    cameras.StartCamera(1, 0);
    world.run(0.3);
    EXPECT_EQ(cameras.playing, 1);
    world.run(0.4);
    EXPECT_EQ(cameras.playing, 2);
}

namespace {
// A hall with a song of the given length and a cue every half second: for 2 s, the cues lie at 0,
// 0.5, 1 and 1.5. The handler that collects them keeps a pointer to this object, so a concert must
// stay where it was created.
struct Concert : Hall {
    MusicPlayer& music;
    std::vector<float> cues;                                                    // their times in seconds
    explicit Concert(int seconds) : music(create("Music").add<MusicPlayer>()) { // two beats a second
        content().put("sounds/song",
                      AudioClip::make("song", std::vector<float>(size_t(seconds) * 8000, 0.1f), 1, 8000));
        std::string bank = R"({"events": {"event:/song": {"clips": ["sounds/song"]}}})";
        part<SoundEvents>().loadBank(Bytes(bank.begin(), bank.end()), "song");
        music.track = make<MusicTrack>();
        music.track->music = "event:/song";
        for (int beat = 0; beat < 2 * seconds; ++beat) {
            auto cue = make<MusicEvent>();
            cue->at = float(beat) / 2;
            music.track->events.push_back(cue);
        }
        music.onEvent.add([this](MusicEvent* cue) { cues.push_back(cue->at); });
    }
};
}

// Each cue comes in the first frame after its time, even with slow frames and a pause.
TEST(Stage, CuesComeOnceAndOnTheBeat) {
    Concert world(60);
    MusicPlayer& music = world.music;
    auto& cues = world.cues;
    float latest = 0;
    int ended = 0;
    music.onEvent.add([&](MusicEvent* cue) { latest = std::max(latest, music.time() - cue->at); });
    music.onEnd.add([&] { ++ended; });
    music.play();
    // The music plays for 20.2 s, pauses for 5 s and plays for another 42 s. Together this is 62.2
    // s, enough for the whole minute and its 120 cues. A cue may be late by one frame of 0.05 s,
    // and the limit adds a little for rounding.
    world.run(20.2, 0.05f);
    music.pause(true);
    size_t before = cues.size();
    world.run(5, 0.05f);
    EXPECT_EQ(cues.size(), before);
    music.pause(false);
    world.run(42, 0.05f);
    EXPECT_EQ(cues.size(), 120u);
    EXPECT_TRUE(std::is_sorted(cues.begin(), cues.end()));
    EXPECT_LE(latest, 0.051f);
    EXPECT_EQ(ended, 1);
}

// Dancers follow the game's time, so the music has to, too.
TEST(Stage, MusicFollowsTheGamesTime) {
    Concert world(10);
    world.music.play();
    double begun = world.clock.time;
    // The scales let 1.9, 0, 0.95, 0 and 1.9 s of game time pass, 4.75 s in total. The cues from 0
    // to 4.5 s make ten; music that ignored the scale would have reached 9.5 s and given more.
    for (float scale : {1.0f, 0.0f, 0.5f, 0.0f, 1.0f}) {
        world.clock.scale = scale;
        world.run(1.9);
        EXPECT_NEAR(world.music.time(), world.clock.time - begun, 0.05) << scale;
    }
    EXPECT_EQ(world.cues.size(), 10u);
}

TEST(Stage, MusicStartsAtTheGivenTime) {
    Concert world(2);
    world.clock.scale = 0; // so that the music stays at its start
    // The cues at 0, 0.5 and 1 s lie before the start and must be skipped, not delivered late. The
    // one at 1.5 s is not due while time stands still.
    world.music.play(1.2345f);
    world.run(0.1);
    EXPECT_EQ(world.cues, std::vector<float>());
    world.clock.scale = 1;
    int again = 0, ended = 0;
    world.music.onEvent.add([&](MusicEvent* cue) {
        // The counter makes the handler restart the music at the first such cue only. Without it,
        // the song would begin again each time it came to 1.95 s, and the end would not be
        // reported.
        if (cue->at == 1.95f && !again++) world.music.play();
    });
    world.music.onEnd.add([&] { ++ended; });
    world.music.track->events.back()->at = 1.95f;
    // From 1.2345 s, two frames lead to 1.9345 and the third to 2.2845, past both the cue at 1.95
    // and the end at 2. The cue's handler starts the music anew, so the end of the old run must
    // not be reported or stop the new one.
    world.frames(4, 0.35f); // the last cue comes in the same frame as the end
    EXPECT_EQ(again, 1);
    EXPECT_TRUE(world.music.isPlaying());
    EXPECT_EQ(ended, 0);
    world.run(3);
    EXPECT_EQ(world.cues, (std::vector<float>{1.95f, 0, 0.5f, 1, 1.95f}));
    EXPECT_EQ(ended, 1);
}

TEST(Stage, MusicKeepsItsCuesWhenTheNextTrackIsChosen) {
    for (bool isEmpty : {true, false}) {
        Concert world(2);
        int ended = 0;
        world.music.onEnd.add([&] { ++ended; });
        world.music.play();
        world.run(0.8);
        // The track is exchanged after 0.8 s, when the cues at 0 and 0.5 s have come. The two
        // others must still follow from the track that was being played, and the end is reported
        // once, even if the new track is null.
        world.music.track = isEmpty ? nullptr : make<MusicTrack>();
        world.run(3);
        EXPECT_EQ(world.cues, (std::vector<float>{0, 0.5f, 1, 1.5f}));
        EXPECT_EQ(ended, 1);
    }
}

TEST(Stage, PayloadsAreReadFromEventsAndPresets) {
    Hall world;
    CameraPayloadPreset presets;
    set(presets,
        R"({"cameraPayloadPresets": [{"presetName": "A", "cameraPayload": {"hasMove": true, "mMove": {"speed": 2}}}, {"presetName": "B"}]})");
    // The list of names begins with "custom", which stands for no preset. So A has index 1 and B
    // index 2, index 3 has no name, and "custom" has no payload.
    EXPECT_EQ(presets.GetPresetNames(), (std::vector<std::string>{"custom", "A", "B"}));
    EXPECT_EQ(presets.GetPresetIndex("B"), 2);
    EXPECT_EQ(presets.GetPresetIndex("C"), -1);
    EXPECT_EQ(presets.GetPresetName(3), std::nullopt);
    EXPECT_FALSE(presets.GetCameraPayload("custom"));

    MusicEvent event, empty;
    event.payload = presets.GetCameraPayload("A")->copy();
    EXPECT_TRUE(CameraPayloadEventExtensions::HasCameraMovePayload(&event));
    EXPECT_FALSE(CameraPayloadEventExtensions::HasCameraMovePayload(&empty));
    CameraPayloadEventExtensions::GetCameraMoveValue(&event)->speed = 3; // copies share their records
    EXPECT_EQ(presets.GetCameraPayload("A")->mMove->speed, 3);
    // Creates a payload with default values
    EXPECT_EQ(LightPayloadEventExtensions::GetLightColorValue(&event)->colorlist.size(), 2u);
    EXPECT_FALSE(LightPayloadEventExtensions::HasLightColorPayload(&event));

    Vm vm;
    // Covers the same accessors from a script, where nil stands for a missing event. Copying
    // duplicates the number but shares the curve: a key added at 2 moves the end of the original
    // too, while its speed stays 0. A Lua table assigned to the light list can be read back with
    // ipairs, and only its first entry is on.
    vm.run(R"(
        local move = CameraPayloadEventExtensions.GetCameraMoveValue(nil)
        move.curve = engine.Curve.linear(0, 0, 1, 1)
        local copy = move:Copy()
        copy.curve:addKey(2, 5) -- copies share the curve
        copy.speed = 7
        assert(move.curve:endTime() == 2 and move.speed == 0)
        local flash = LightPayloadEventExtensions.GetLightFlashValue(nil)
        flash.lightList = { true, false }
        lit = ""
        for i, on in ipairs(flash.lightList) do if on then lit = lit .. i end end
    )");
    EXPECT_EQ(vm.global("lit").text(), "1");
}

TEST(Stage, BottlesPourOnlyWhileTheyAreTilted) {
    Hall world;
    auto& bottle = world.create("Bottle").add<WaterRegime>();
    auto& drops = world.create("Drops", &bottle.object()).add<ParticleEffect>();
    drops.stop();
    bottle.particle = drops;
    for (bool isTilted : {false, true, false, true}) {
        bottle.object().setEulerAngles({0, 0, isTilted ? 120.0f : 0.0f});
        world.frames(1);
        // The frame before lets the bottle react to its new angle. Clearing then removes drops
        // left from the previous position, so the count shows only what was poured during the
        // following 0.5 s.
        drops.clear();
        world.run(0.5);
        EXPECT_EQ(drops.particleCount() > 0, isTilted);
    }
}

TEST(Stage, DecorationMoves) {
    Hall world;
    auto& wave = world.create("Wave").add<WaveObject>();
    wave.toV3 = {0, 0, 40};
    auto& bottle = world.create("Bottle").add<WaterRegime>();
    auto& curtain = world.create("Curtain").add<MeshRenderer>();
    curtain.setSharedMaterial(make<Material>());
    auto& fade = curtain.object().add<ChangeAplan>();
    fade.timer = 10;
    // The three parts run side by side on one clock: the wave is at its target after 1 s and back
    // after 2 s. Small frames of 0.01 s keep the measured values close to the exact ones.
    world.run(1, 0.01f);
    EXPECT_NEAR(wave.object().eulerAngles().z, 40, 1);
    bottle.object().setEulerAngles({0, 0, 120});
    world.run(1, 0.01f);
    // An angle just below zero may be reported as, say, 359.5. The remainder turns it into -0.5,
    // which is near zero as intended.
    EXPECT_NEAR(std::remainder(wave.object().eulerAngles().z, 360), 0, 1);
    world.run(2, 0.01f);
    EXPECT_EQ(fade.aplan, 1);
    // The fade is still at 1 after 4 s, halfway after 7.5 s and at 0 by 12.5 s. The bottle has
    // been tilted since 1 s, so at 7.5 s it has had 6.5 s to run out.
    world.run(3.5, 0.01f);
    EXPECT_NEAR(fade.aplan, 0.5f, 0.02f);
    EXPECT_NEAR(bottle.water, -0.37f, 0.01f); // empty, and stays empty
    world.run(5, 0.01f);
    EXPECT_NEAR(fade.aplan, 0, 0.01f);
}
