/*
 * Poses a crowd of bone chains from one looping rotation clip in two ways. Both benchmarks build
 * the same crowd before their timed loop and move time on by 0.014 s per pass. The bare one finds
 * the two keys around the current time for each bone and blends them itself, while the other
 * leaves this to the figures' animators.
 */
#include "engine/animation/animator.h"
#include "engine/scene/world.h"

#include <benchmark/benchmark.h>

// Time to animate 10 figures with 70 bones each, compared with a plain loop that interpolates the same keys.
using namespace engine;

namespace {
struct Crowd {
    World world;
    std::vector<SceneObject*> bones;
    Keep<AnimatorController> controller = make<AnimatorController>();
    Keep<Clip> walk = make<Clip>();

    explicit Crowd(int people) {
        walk->length = 1;
        walk->loops = true;
        for (int i = 0; i < 70; ++i) {
            Channel turn{.path = "Bone" + std::to_string(i), .kind = Channel::Kind::Rotation};
            for (int key = 0; key <= 30; ++key) {
                turn.times.push_back(float(key) / 30);
                // The product is taken before the remainder, so angles stay below 40: bone 3 at
                // key 14 gets 42 % 40 = 2.
                Quaternion q = euler(float(key * i % 40), 0, 0);
                for (float part : {q.x, q.y, q.z, q.w}) turn.values.push_back(part);
            }
            walk->channels.push_back(turn);
        }
        AnimatorLayer layer;
        layer.states.push_back({.name = "Walk", .clip = walk});
        controller->layers.push_back(layer);
        for (int p = 0; p < people; ++p) {
            SceneObject& body = world.create("Body");
            SceneObject* parent = &body;
            // Bones 0, 7, 14 and so on hang from the body and the others from the bone before
            // them, which gives ten chains of seven.
            for (int i = 0; i < 70; ++i)
                bones.push_back(parent = &world.create("Bone" + std::to_string(i), i % 7 ? parent : &body));
            body.add<Animator>().controller = controller;
        }
    }
};
}

static void moveBones_bare(benchmark::State& state) {
    Crowd crowd(10);
    const auto& channels = crowd.walk->channels;
    float time = 0;
    for (auto _ : state) {
        // The keys run from 0 to 1 and `fmod` keeps the time below 1, so `next` lies between 1 and
        // 30 and both key lookups stay in range. At 0.05 s, `next` is 2 and `part` is 0.5.
        time = std::fmod(time + 0.014f, crowd.walk->length);
        for (size_t i = 0; i < crowd.bones.size(); ++i) {
            // The list holds 70 bones per figure in channel order, so bone 145 is bone 5 of the
            // third figure and uses channel 5.
            const Channel& turn = channels[i % channels.size()];
            size_t next = size_t(std::ranges::upper_bound(turn.times, time) - turn.times.begin());
            auto key = [&](size_t k) {
                // The clip stores x, y, z, w, but this constructor takes w first.
                return Quaternion(turn.values[4 * k + 3], turn.values[4 * k], turn.values[4 * k + 1],
                                  turn.values[4 * k + 2]);
            };
            float part = (time - turn.times[next - 1]) / (turn.times[next] - turn.times[next - 1]);
            crowd.bones[i]->setLocalRotation(slerp(key(next - 1), key(next), part));
        }
    }
}
BENCHMARK(moveBones_bare)->Unit(benchmark::kMicrosecond);

static void moveBones_animators(benchmark::State& state) {
    Crowd crowd(10);
    for (auto _ : state) crowd.world.each<Animator>([](Animator& animator) { animator.advance(0.014f); });
}
BENCHMARK(moveBones_animators)->Unit(benchmark::kMicrosecond);
