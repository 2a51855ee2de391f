#include "engine/animation/animator.h"
#include "engine/scene/world.h"

#include <benchmark/benchmark.h>

// A figure's bones, moved by a walk: what it costs beside setting the same bones' places bare.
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
            for (int i = 0; i < 70; ++i) bones.push_back(parent = &world.create("Bone" + std::to_string(i), i % 7 ? parent : &body));
            body.add<Animator>().controller = controller;
        }
    }
};
}

static void moveBones_bare(benchmark::State& state) {
    Crowd crowd(10);
    float angle = 0;
    for (auto _ : state) {
        Quaternion turned = euler(angle += 1, 0, 0);
        for (SceneObject* bone : crowd.bones) bone->setLocalRotation(turned);
    }
}
BENCHMARK(moveBones_bare)->Unit(benchmark::kMicrosecond);

static void moveBones_animators(benchmark::State& state) {
    Crowd crowd(10);
    for (auto _ : state)
        crowd.world.each<Animator>([](Animator& animator) { animator.advance(0.014f); });
}
BENCHMARK(moveBones_animators)->Unit(benchmark::kMicrosecond);
