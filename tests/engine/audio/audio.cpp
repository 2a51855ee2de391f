#include "engine/audio/source.h"
#include "tests/support/test_world.h"

#include <cmath>

using namespace engine;

static Keep<AudioClip> tone(float seconds, float pitch = 440, float volume = 0.5f, int rate = Audio::rate) {
    std::vector<float> samples(size_t(seconds * float(rate)));
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = volume * std::sin(2 * pi * pitch * float(i) / float(rate));
    return AudioClip::make("tone", std::move(samples), 1, rate);
}

TEST(Audio, X) {
    TestWorld world;
    Audio& audio = world.part<Audio>();
    audio.record();
    auto clip = tone(0.5f);
    audio.playAt(*clip, {0, 0, 0}, 1, 0);
    world.run(1);
    for (int i = 0; i < 10; ++i) printf("%f %f\n", audio.loudness(i * .1, i * .1 + .1, Audio::Side::Left), audio.loudness(i * .1, i * .1 + .1, Audio::Side::Right));
    audio.playAt(*clip, {1, 0, 0}, 1, 1);
    world.run(.5);
    audio.playAt(*clip, {0, 0, 1}, 1, 1);
    world.run(.5);
    audio.playAt(*clip, {-5, 0, 0}, 1, 1);
    world.run(.5);
    audio.playAt(*clip, {-5, 0, 0}, 1, .5);
    world.run(.5);
    for (int i = 10; i < 30; ++i) printf("%f %f\n", audio.loudness(i * .1, i * .1 + .1, Audio::Side::Left), audio.loudness(i * .1, i * .1 + .1, Audio::Side::Right));
}
