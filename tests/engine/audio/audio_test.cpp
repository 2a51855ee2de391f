#include "engine/audio/source.h"
#include "tests/support/test_world.h"

#include <SDL2/SDL.h>
#include <sndfile.h>

#include <thread>

using namespace engine;
using Side = Audio::Side;

static Keep<AudioClip> tone(float seconds, float pitch = 440, float volume = 0.5f, int rate = Audio::rate) {
    std::vector<float> samples(size_t(std::lround(seconds * float(rate))));
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = volume * std::sin(2 * pi * pitch * float(i) / float(rate));
    return AudioClip::make("tone", std::move(samples), 1, rate);
}
// Number of seconds that aren't silent.
static double audibleSeconds(const Audio& audio, double from = 0) {
    double length = 0, piece = 0.001;
    for (double at = from; at < double(audio.recording.size()) / 2 / Audio::rate; at += piece)
        if (audio.loudness(at, at + piece) > 0.005f) length += piece;
    return length;
}
struct Peak {
    float pitch, height;
};
static Peak peak(Spectrum& spectrum) {
    auto left = spectrum.read().at(0);
    auto highest = std::max_element(left.begin(), left.end());
    return {float(highest - left.begin()) * Audio::rate / float(left.size() * 2), *highest};
}

TEST(Audio, SoundsComeFromTheirSideAndFadeWithDistance) {
    TestWorld world;
    SceneObject& player = world.create("Player");
    player.add<AudioListener>();
    player.setPose({10, 0, 10}, euler(0, 90, 0)); // looks along x, so that -z is to the right
    Audio& audio = world.part<Audio>();
    audio.record();
    auto clip = tone(0.4f);
    struct Case {
        Vector3 place;
        float blend;
    } cases[] = {{{10, 0, 9}, 1}, {{10, 0, 11}, 1}, {{10, 0, 6}, 1}, {{10, 0, -11}, 1}, {{10, 0, -11}, 0}};
    float left[5], right[5];
    for (int i = 0; i < 5; ++i) {
        audio.playAt(*clip, cases[i].place, 1, cases[i].blend);
        world.run(0.5);
        left[i] = audio.loudness(i * 0.5, i * 0.5 + 0.4, Side::Left);
        right[i] = audio.loudness(i * 0.5, i * 0.5 + 0.4, Side::Right);
        EXPECT_EQ(audio.loudness(i * 0.5 + 0.41, i * 0.5 + 0.5), 0); // the sound has ended
    }
    EXPECT_GT(right[0], left[0] * 1.5f);
    EXPECT_GT(left[1], right[1] * 1.5f);
    EXPECT_LT(right[2], right[0] * 0.3f); // four metres instead of one
    EXPECT_GT(right[2], right[0] * 0.1f);
    EXPECT_EQ(right[3] + left[3], 0); // too far away to be heard
    EXPECT_GT(left[4], 0.1f);         // the same position, but without spatial blend
    EXPECT_NEAR(left[4], right[4], 1e-4f);
    ASSERT_EQ(audio.startedSounds.size(), 5u);
    EXPECT_EQ(audio.startedSounds[2].position, Vector3(10, 0, 6));
}

// Between the two distances, the volume is (min / distance - min / max) / (1 - min / max).
TEST(Audio, VolumeFollowsTheDistanceByItsFormula) {
    auto heard = [clip = tone(0.4f)](float distance, float blend) {
        TestWorld world;
        world.create("Ears").add<AudioListener>();
        Audio& audio = world.part<Audio>();
        audio.record();
        auto sound = audio.playAt(*clip, {0, 0, distance}, 1, blend);
        sound->minDistance = 1, sound->maxDistance = 10;
        world.run(0.3);
        return audio.loudness(0.1, 0.3);
    };
    for (auto [distance, gain] : {std::pair(0.5f, 1.0f), {2, 4 / 9.0f}, {5, 1 / 9.0f}}) {
        EXPECT_NEAR(heard(distance, 1) / heard(1, 1), gain, 0.02f) << distance;
        EXPECT_NEAR(heard(distance, 0.5f) / heard(1, 0.5f), (1 + gain) / 2, 0.04f) << distance;
    }
}

TEST(Spectrum, SeparatesTheTonesOfBothSides) {
    Spectrum spectrum(1024);
    std::vector<float> samples;
    auto wave = [](int i, int periods) { return std::sin(2 * pi * float(i * periods) / 1024); };
    for (int i = 0; i < 1024; ++i) samples.insert(samples.end(), {0.5f * wave(i, 20), 0.25f * wave(i, 60)});
    spectrum.process(samples.data(), 1024);
    auto sides = spectrum.read();
    for (auto [side, periods, height] : {std::tuple(0, 20, 0.5f), {0, 60, 0.0f}, {1, 20, 0.0f}, {1, 60, 0.25f}})
        EXPECT_NEAR(sides[size_t(side)][size_t(periods)], height, 0.001f) << side << " " << periods;
}

// A siren ahead of the player, who may ride towards it or in the same car.
TEST(Audio, ThePitchDependsOnTheSpeedsOfSoundAndListener) {
    struct Case {
        float listener;             // metres per second towards the siren
        std::optional<float> siren; // away from the listener
        float pitch;                // by the formula of the Doppler effect
        bool isTeleported = false;
    } cases[] = {{0, 10, 1 / (1 + 10 / 343.3f)}, {10, 0, 1 + 10 / 343.3f}, {10, 10, 1}, {10, {}, 1}, {0, 0, 1, true}};
    for (auto& [speed, siren, pitch, isTeleported] : cases) {
        TestWorld world;
        SceneObject& player = world.create("Player");
        player.add<AudioListener>();
        Audio& audio = world.part<Audio>();
        audio.record();
        auto sound = audio.playAt(*tone(2, 1000), {0, 0, 100});
        sound->minDistance = 200;
        if (siren) sound->velocity = Vector3(0, 0, *siren);
        for (int i = 0; i < 72; ++i) {
            player.setPosition({0, 0, speed * float(i) / 72 + (isTeleported && i > 36 ? 5.0f : 0)});
            world.frame(1 / 72.0f);
        }
        int waves = 0; // in the left channel, from second 0.25 to 0.75
        for (size_t i = Audio::rate / 4; i < Audio::rate * 3 / 4; ++i)
            waves += audio.recording[i * 2 - 2] < 0 && audio.recording[i * 2] >= 0;
        EXPECT_NEAR(float(waves) / 500, pitch, 0.003f) << speed;
    }
}

// Music and the clicks of panels sound as recorded, not as if they came from the front.
TEST(Audio, SoundsWithoutAPositionKeepTheirToneAndChannels) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    float loudness[2];
    for (int i : {0, 1}) {
        auto mono = tone(0.3f, i ? 8000 : 1000);
        std::vector<float> samples;
        for (float sample : mono->samples) samples.insert(samples.end(), {sample, 0});
        double now = audio.clock();
        audio.playAt(*mono, {}, 1, 0);
        world.run(0.4);
        loudness[i] = audio.loudness(now + 0.1, now + 0.3);
        audio.playAt(*AudioClip::make("left", samples, 2, Audio::rate), {}, 1, 0);
        world.run(0.4);
        EXPECT_NEAR(audio.loudness(now + 0.5, now + 0.7, Side::Left), 0.3535f, 0.01f);
        EXPECT_LT(audio.loudness(now + 0.5, now + 0.7, Side::Right), 0.001f);
    }
    EXPECT_NEAR(loudness[0], loudness[1], 0.01f);
}

// The game's sounds are recorded at 32 kHz. Simple interpolation would make high tones quieter, here by 29 %, and add
// others above them.
TEST(Audio, HighTonesOfOtherSampleRatesAreAsLoudAsLowOnes) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    float loudness[2];
    for (int i : {0, 1}) {
        double now = audio.clock();
        audio.playAt(*tone(0.3f, i ? 10000 : 1000, 0.5f, 32000), {}, 1, 0);
        world.run(0.4);
        loudness[i] = audio.loudness(now + 0.1, now + 0.25);
    }
    EXPECT_NEAR(loudness[1], loudness[0], 0.005f);
}

TEST(Audio, ChannelsPauseSeekLoopAndEndOnTime) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto clip = tone(1);
    auto channel = make<SoundChannel>(*clip);
    audio.play(*channel);
    world.run(0.2);
    EXPECT_NEAR(channel->time(), 0.2, 0.001);
    channel->paused = true;
    world.run(0.5);
    EXPECT_TRUE(channel->isPlaying());
    EXPECT_NEAR(channel->time(), 0.2, 0.001);
    channel->paused = false;
    channel->setTime(0.9);
    world.run(0.2);
    EXPECT_FALSE(channel->isPlaying());
    EXPECT_EQ(audio.playingCount(), 0u);
    EXPECT_NEAR(audibleSeconds(audio), 0.3, 0.01); // the HRTF filter adds a short tail each time the sound stops

    double start = audio.clock(); // the loop has to end in the middle of a frame
    channel->loop = true;
    channel->end = start + 1.507;
    audio.play(*channel);
    world.run(1.4);
    EXPECT_NEAR(channel->time(), 0.4, 0.001);
    world.run(0.3);
    EXPECT_FALSE(channel->isPlaying());
    EXPECT_NEAR(audibleSeconds(audio, start), 1.507, 0.003);
}

TEST(Audio, GroupsControlTheVolumeAndPitchOfTheirSounds) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto spectrum = make<Spectrum>();
    audio.master().effects.push_back(spectrum.get());
    EXPECT_TRUE(spectrum->read().empty());
    auto clip = tone(20, 1500);
    auto music = make<SoundGroup>(), band = make<SoundGroup>();
    band->parent = music;
    auto channel = make<SoundChannel>(*clip, band.get());
    audio.play(*channel);
    world.run(0.4);
    float full = audio.loudness(0.2, 0.4);
    EXPECT_NEAR(peak(*spectrum).pitch, 1500, 24);
    EXPECT_NEAR(peak(*spectrum).height, full * std::sqrt(2), 0.03);

    music->volume = 0.5f;
    band->volume = 0.5f;
    world.run(0.4);
    EXPECT_NEAR(audio.loudness(0.6, 0.8), full / 4, 0.002);
    music->mute = true;
    world.run(0.4);
    EXPECT_EQ(audio.loudness(1, 1.2), 0);
    music->mute = false;
    music->volume = band->volume = 1;

    // Double speed sounds an octave higher. The pitch shift reverts that, without gaps after its start.
    music->pitch = 2;
    world.run(0.4);
    EXPECT_NEAR(peak(*spectrum).pitch, 3000, 24);
    auto shift = make<PitchShift>();
    shift->setPitch(0.5f);
    music->effects.push_back(shift.get());
    double before = channel->time();
    world.run(1);
    EXPECT_NEAR(channel->time() - before, 2, 0.01);
    EXPECT_NEAR(peak(*spectrum).pitch, 1500, 48);
    double now = audio.clock();
    for (double at = now - 0.6; at < now - 0.005; at += 0.01) ASSERT_GT(audio.loudness(at, at + 0.01), full / 3) << at;

    music->remove(*shift);
    world.run(0.4);
    EXPECT_NEAR(peak(*spectrum).pitch, 3000, 24);
    EXPECT_NEAR(channel->time() - before, 2.8, 0.02);
}

TEST(Audio, TimeInWhichTheMachineSleptIsNotMixed) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    world.frame(24 * 3600);
    EXPECT_LT(audio.recording.size(), 20u * Audio::rate);
}

TEST(Audio, SoundCardMixesWhileTheGameRuns) {
    setenv("SDL_AUDIODRIVER", "dummy", 1); // plays in real time, but silently
    TestWorld world;
    Audio& audio = world.part<Audio>();
    ASSERT_TRUE(audio.openDevice());
    auto clip = tone(0.1f);
    auto group = make<SoundGroup>();
    auto song = make<SoundChannel>(*tone(60), group.get());
    audio.play(*song);
    song->end = audio.clock() + 0.2;
    auto shift = make<PitchShift>();
    int frames = 0;
    auto begun = std::chrono::steady_clock::now();
    while (song->isPlaying() && std::chrono::steady_clock::now() - begun < std::chrono::seconds(60)) {
        if (++frames % 4 == 0) group->effects.push_back(shift.get());
        if (frames % 4 == 2) group->remove(*shift);
        audio.playAt(*clip, {1, 0, float(frames % 5)});
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    EXPECT_FALSE(song->isPlaying());
    EXPECT_GE(audio.clock(), 0.2);
    unsetenv("SDL_AUDIODRIVER");
}

TEST(Audio, AnotherSoundCardTakesOverAndBackgroundGamesAreSilent) {
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    TestWorld world;
    Audio& audio = world.part<Audio>();
    ASSERT_TRUE(audio.openDevice());
    auto isAdvancing = [&] {
        double before = audio.clock();
        for (int i = 0; i < 500 && audio.clock() - before < 0.05; ++i) {
            world.frames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return audio.clock() - before >= 0.05;
    };
    EXPECT_TRUE(isAdvancing());
    for (SDL_AudioDeviceID card = 2; card < 20; ++card) SDL_CloseAudioDevice(card); // as if it were unplugged
    EXPECT_TRUE(isAdvancing());
    world.runsInBackground = false;
    world.setFocus(false);
    world.frames(1);
    EXPECT_FALSE(isAdvancing());
    world.setFocus(true);
    EXPECT_TRUE(isAdvancing());
    unsetenv("SDL_AUDIODRIVER");
}

TEST(Audio, PausingAndStoppingDoNotClick) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    for (int i = 0; i < 6; ++i) {
        auto clip = tone(i % 2 ? 5 : 0.6f, 203); // longer ones are streamed; none is at zero when it continues
        auto channel = make<SoundChannel>(*clip);
        audio.play(*channel);
        world.run(0.1, 0.011f);
        channel->paused = true;
        world.run(0.1, 0.011f);
        channel->paused = false;
        world.run(0.1, 0.011f);
        if (i == 0) channel->end = audio.clock() + 100;
        channel->stop();
        world.run(0.1, 0.011f);
    }
    float highest = 0;
    for (size_t i = 2; i < audio.recording.size(); ++i)
        highest = std::max(highest, std::abs(audio.recording[i] - audio.recording[i - 2]));
    EXPECT_LT(highest, 0.08f); // the tone itself changes by 0.013 in two samples
}

// Silence isn't mixed.
TEST(Audio, SoundsAfterALongSilenceAreHeardAtOnce) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto clip = tone(0.3f);
    double begun[2];
    for (double& at : begun) {
        at = audio.clock();
        audio.playAt(*clip, {1, 0, 0});
        world.run(3);
    }
    EXPECT_GT(audio.loudness(begun[0], begun[0] + 0.1), 0.1f);
    EXPECT_EQ(audio.loudness(begun[1], begun[1] + 0.1), audio.loudness(begun[0], begun[0] + 0.1));
}

TEST(Audio, RunningObjectsAreSilentWhileTheGameIsPaused) {
    struct Case {
        const char* what;
        float blend;
        bool loops, isSilent;
    } cases[] = {{"a motor", 1, true, true}, {"a blow", 1, false, false}, {"music", 0, true, false}};
    for (auto& [what, blend, loops, isSilent] : cases) {
        SCOPED_TRACE(what);
        TestWorld world;
        world.create("Player").add<AudioListener>();
        Audio& audio = world.part<Audio>();
        audio.record();
        auto sound = make<SoundChannel>(*tone(2));
        sound->spatialBlend = blend;
        sound->loop = loops;
        audio.play(*sound);
        world.run(0.5);
        world.clock.scale = 0;
        world.run(0.5);
        EXPECT_EQ(audio.loudness(0.6, 1) < 0.001f, isSilent);
        world.clock.scale = 1;
        world.run(0.5);
        EXPECT_GT(audio.loudness(1.1, 1.5), 0.1f);
        EXPECT_NEAR(sound->time(), isSilent ? 1 : 1.5, 0.05);
    }
}

TEST(Audio, LoudestSoundsAreHeardWhenThereAreTooMany) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    std::vector<Keep<SoundChannel>> drops;
    auto drop = tone(4);
    for (int i = 0; i < 400; ++i) drops.push_back(audio.playAt(*drop, {}, 0.0001f, 0));
    world.run(0.5);
    auto alarm = audio.playAt(*tone(1), {}, 1, 0);
    world.run(0.5);
    EXPECT_GT(audio.loudness(0.6, 0.9), 0.2f);
    EXPECT_EQ(audio.playingCount(), 401u);
    auto hum = make<SoundChannel>(*tone(0.4f)), beep = make<SoundChannel>(*tone(3)); // inaudible, but not stopped
    for (auto& channel : {hum, beep}) channel->volume = 0, audio.play(*channel);
    hum->loop = true, hum->pitch = 0.5f;
    beep->end = audio.clock() + 0.5;
    for (auto& channel : drops)
        channel->volume = channel == drops.back() ? 1 : 0; // becomes audible in the middle of its clip
    world.run(1);
    EXPECT_NEAR(drops.back()->time(), 2, 0.03);
    EXPECT_GT(audio.loudness(1.6, 1.9), 0.2f);
    EXPECT_NEAR(hum->time(), 0.1, 0.03); // half a second of a clip of 0.4 s
    EXPECT_FALSE(beep->isPlaying());
    hum->stop();
    world.run(2.1);
    EXPECT_EQ(audio.playingCount(), 0u);
}

// A clipped sine is nearly square: its root mean square is close to 1.
TEST(Audio, ManySoundsAtOnceAreTurnedDownInsteadOfClipped) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    for (int count : {1, 20, 1}) {
        for (int i = 0; i < count; ++i) audio.playAt(*tone(0.5f), {}, 1, 0);
        world.run(2);
    }
    auto isClipped = [](float sample) { return std::abs(sample) > 1.0001f; };
    EXPECT_TRUE(std::none_of(audio.recording.begin(), audio.recording.end(), isClipped));
    EXPECT_NEAR(audio.loudness(2.1, 2.4), std::sqrt(0.5f), 0.02f);
    EXPECT_NEAR(audio.loudness(4.1, 4.4), audio.loudness(0.1, 0.4), 0.002f); // a single sound keeps its volume
}

// An encoded tone that gets louder every minute.
static Bytes encodedTone(bool isOgg, int seconds, int rate) {
    std::filesystem::path path = files::temporaryFolder("tone") / "tone";
    SF_INFO info{};
    info.channels = 1, info.samplerate = rate;
    info.format = isOgg ? SF_FORMAT_OGG | SF_FORMAT_VORBIS : SF_FORMAT_WAV | SF_FORMAT_PCM_16;
    SNDFILE* file = sf_open(path.c_str(), SFM_WRITE, &info);
    std::vector<float> second(size_t(rate), 0);
    for (int s = 0; s < seconds; ++s) {
        for (int i = 0; i < rate; ++i)
            second[size_t(i)] = 0.05f * float(1 + s / 60) * std::sin(2 * pi * 400 * float(i) / float(rate));
        sf_writef_float(file, second.data(), rate);
    }
    sf_close(file);
    Bytes bytes = files::readBytes(path);
    std::filesystem::remove_all(path.parent_path());
    return bytes;
}

TEST(Audio, MusicIsDecodedWhileItPlays) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto clip = AudioClip::decode(encodedTone(false, 1200, 8000), "tone");
    EXPECT_EQ(clip->length(), 1200);
    EXPECT_TRUE(clip->samples.empty());
    auto now = [&] { return audio.loudness(audio.clock() - 0.1, audio.clock()); };
    auto channel = make<SoundChannel>(*clip);
    audio.play(*channel);
    world.run(0.5);
    float first = now();
    EXPECT_GT(first, 0.02f);
    EXPECT_NEAR(channel->loudness(), 0.035f, 0.001f);
    EXPECT_NEAR(channel->time(), 0.5, 0.001);
    channel->setTime(1110);
    world.run(0.5);
    EXPECT_NEAR(now(), first * 19, first);
    EXPECT_NEAR(channel->time(), 1110.5, 0.001);
    channel->paused = true;
    world.run(0.5);
    EXPECT_EQ(now(), 0);
    channel->paused = false;
    channel->pitch = 2;
    world.frame(5); // a long frame must not cause a gap
    EXPECT_NEAR(channel->time(), 1120.5, 0.01);
    EXPECT_NEAR(now(), first * 19, first * 4);
    for (double at = audio.clock() - 4.9; at + 0.01 < audio.clock(); at += 0.01)
        ASSERT_GT(audio.loudness(at, at + 0.01), first * 10) << at;

    channel->pitch = 1;
    channel->loop = true;
    channel->setTime(1199.5);
    world.run(1);
    EXPECT_NEAR(channel->time(), 0.5, 0.001);
    EXPECT_NEAR(now(), first, first / 10);
    channel->setTime(1199.9);
    world.frames(1);
    channel->loop = false; // the start of the next repetition was already queued
    world.run(0.3);
    EXPECT_FALSE(channel->isPlaying());
    EXPECT_EQ(audio.playingCount(), 0u);
    audio.play(*channel); // an ended channel can be played again
    world.run(0.2);
    EXPECT_NEAR(channel->time(), 0.2, 0.001);
}

TEST(Audio, StreamedClipsSoundLikeDecodedOnes) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto piecewise = AudioClip::decode(encodedTone(true, 12, 44100), "tone");
    ASSERT_TRUE(piecewise->file);
    ClipReader reader(piecewise->file);
    std::vector<float> samples(piecewise->frames());
    EXPECT_EQ(reader.read(samples.data(), samples.size()), samples.size());
    auto whole = AudioClip::make("whole", samples, 1, 44100);
    for (auto* clip : {piecewise.get(), whole.get()}) {
        auto channel = make<SoundChannel>(*clip);
        channel->setTime(3);
        audio.play(*channel);
        world.run(2);
        channel->stop();
        world.run(0.1);
    }
    size_t half = audio.recording.size() / 2;
    float most = 0;
    for (size_t i = Audio::rate / 10; i < size_t(1.9 * 2 * Audio::rate); ++i)
        most = std::max(most, std::abs(audio.recording[i] - audio.recording[half + i]));
    EXPECT_LT(most, 0.005f); // a gap or a repeated piece would differ by the tone's full amplitude
}

TEST(Audio, FilesThatAreCutShortAreReported) {
    TestWorld world;
    for (bool isOgg : {false, true}) {
        Bytes good = encodedTone(isOgg, 60, 44100), cut(good.begin(), good.end() - ptrdiff_t(good.size() / 3));
        AudioClip::decode(good, "whole");
        EXPECT_LT(AudioClip::decode(cut, isOgg ? "music" : "speech")->length(), 50);
    }
    EXPECT_EQ(world.logged("whole"), 0u);
    EXPECT_EQ(world.logged("music is cut short") + world.logged("speech is cut short"), 2u);

    // When programs split a recording, no page is marked as the last one.
    Bytes piece = encodedTone(true, 60, 44100);
    piece.resize(textOf(piece).rfind("OggS"));
    AudioClip::decode(piece, "piece");
    EXPECT_EQ(world.logged("piece"), 0u);
}

TEST(Audio, DamagedFilesAreRefused) {
    Bytes good = files::readBytes(std::filesystem::path(SOURCE_FOLDER) / "content/sounds/coin.ogg");
    auto clip = AudioClip::decode(good, "coin");
    EXPECT_NEAR(clip->length(), 0.67f, 0.01f);
    auto text = [](std::string_view s) { return Bytes(s.begin(), s.end()); };
    auto wav = [&](uint16_t channels, uint32_t rate, uint32_t claimed) {
        Bytes b = text("RIFF????WAVEfmt ");
        auto add = [&](auto value) {
            const uint8_t* p = reinterpret_cast<const uint8_t*>(&value);
            b.insert(b.end(), p, p + sizeof value);
        };
        add(uint32_t(16)), add(uint16_t(1)), add(channels), add(rate), add(rate * channels * 2),
            add(uint16_t(channels * 2)), add(uint16_t(16));
        for (char c : std::string("data")) b.push_back(uint8_t(c));
        add(claimed);
        for (int i = 0; i < 100; ++i) add(int16_t(i * 100));
        return b;
    };
    EXPECT_EQ(AudioClip::decode(wav(1, 44100, 200), "good")->frames(), 100u);
    EXPECT_LE(AudioClip::decode(wav(1, 44100, 1u << 30), "claims a gigabyte")->frames(), 100u);
    struct Case {
        const char* name;
        Bytes bytes;
    } cases[] = {{"empty", {}},
                 {"text", text("a coin falls")},
                 {"header only", Bytes(good.begin(), good.begin() + 60)},
                 {"six channels", wav(6, 44100, 200)},
                 {"no rate", wav(1, 0, 200)},
                 {"no samples", wav(1, 44100, 0)}};
    for (auto& c : cases) EXPECT_THROW(AudioClip::decode(c.bytes, c.name), Error) << c.name;
    for (size_t i = 0; i < good.size(); i += 97) { // a damaged file must not crash the decoder
        Bytes damaged = good;
        damaged[i] ^= 0x5a;
        try {
            AudioClip::decode(damaged, "damaged");
        } catch (const Error&) {}
    }
}

TEST(AudioSource, PlaysItsOwnClipOnceAndOthersBesides) {
    TestWorld world;
    world.create("Ears").add<AudioListener>();
    Audio& audio = world.part<Audio>();
    audio.record();
    auto& source = world.create("Radio").add<AudioSource>();
    source.clip = tone(5);
    auto now = [&] { return world.run(0.2), audio.loudness(audio.clock() - 0.1, audio.clock()); };
    source.play();
    float full = now();
    source.play(); // from the start, instead of twice
    EXPECT_NEAR(now(), full, 0.01f);
    EXPECT_NEAR(source.time(), 0.2f, 0.01f);
    EXPECT_EQ(audio.playingCount(), 1u);
    source.mute = true;
    EXPECT_EQ(now(), 0);
    source.mute = false;
    source.stop();
    source.playOnce(*source.clip, 0.5f);
    EXPECT_NEAR(now(), full / 2, 0.01f);
    source.stop();
    now();
    EXPECT_EQ(audio.playingCount(), 0u);
}

TEST(AudioSource, FollowsItsObjectAndStopsWithIt) {
    TestWorld world;
    world.create("Ears").add<AudioListener>();
    Audio& audio = world.part<Audio>();
    audio.record();
    SceneObject& radio = world.create("Radio");
    radio.setPosition({1, 0, 0});
    auto& source = radio.add<AudioSource>();
    source.clip = tone(5);
    source.spatialBlend = 1;
    source.playOnStart = source.loop = true;
    world.run(0.2);
    EXPECT_TRUE(source.isPlaying());
    EXPECT_NEAR(source.loudness(), 0.35f, 0.03f);
    radio.setPosition({-1, 0, 0});
    source.playOnce(*tone(0.1f, 880), 0.5f);
    world.run(0.2);
    EXPECT_GT(audio.loudness(0, 0.2, Side::Right), 1.5f * audio.loudness(0, 0.2, Side::Left));
    EXPECT_GT(audio.loudness(0.25, 0.4, Side::Left), 1.5f * audio.loudness(0.25, 0.4, Side::Right));
    source.pitch = 0; // as when game time stands still
    float at = source.time();
    world.run(0.2);
    EXPECT_NEAR(source.time(), at, 0.001f);
    source.pitch = 1;

    // Play a part of the clip, as a bow does while it is drawn.
    source.stop();
    source.setTime(2);
    source.loop = false;
    source.play();
    source.endAt(audio.clock() + 0.1);
    world.run(0.06);
    EXPECT_NEAR(source.time(), 2.06f, 0.001f);
    world.run(0.1);
    EXPECT_FALSE(source.isPlaying());

    source.play();
    world.run(0.1);
    radio.setActive(false);
    world.run(0.1);
    EXPECT_EQ(audio.playingCount(), 0u);
    source.play();
    EXPECT_FALSE(source.isPlaying());
}
