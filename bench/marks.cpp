/*
 * Builds a small lit scene with one patient, puts a chosen number of stickers on its skin, and
 * times drawing with the decals faded out and faded in. Each iteration draws one frame of either
 * kind, so slow changes in the machine's speed fall on both sums alike. The cost of the stickers
 * is the difference between the two averages.
 */
#include "engine/content/content.h"
#include "engine/graphics/decal.h"
#include "engine/graphics/gl/display.h"
#include "engine/graphics/light.h"
#include "engine/graphics/skin_point.h"
#include "engine/physics/collider.h"
#include "engine/scene/template.h"
#include "game/patient/patient_ragdoll.h"
#include "game/ranks.h"

#include <benchmark/benchmark.h>
#include <GLES3/gl32.h>

using namespace engine;

// Time that stickers on a breathing patient add to a frame. Frames are drawn alternately without and with them.
static void stickersOnAPatient(benchmark::State& state) {
    theLog().filter = LogLevel::Error;
    content().addFolder(BENCH_CONTENT);
    World world;
    world.setRanks(gameRanks());
    Display display(world, {.width = int(state.range(1)), .height = int(state.range(1)) * 9 / 16, .everyFrame = false});
    SceneObject& floor = world.create("Ground");
    floor.setPosition({0, -0.5f, 0});
    floor.add<BoxCollider>().setSize({50, 1, 50});
    auto& sun = world.create("Sun").add<Light>();
    sun.object().setEulerAngles({50, 30, 0});
    sun.type = LightType::Directional, sun.shadows = LightShadows::Soft;
    world.create("Camera").add<Camera>().object().setPosition({0, 1.1f, -1.4f});

    Pose here{{0, 0, 0}, euler(0, 180, 0)};
    SceneObject& patient = content().load<Template>("patient/patient.json")->instantiate(world, nullptr, &here);
    // Two simulated seconds pass first, so that the stickers are placed against the pose reached
    // by then.
    for (int i = 0; i < 100; ++i) world.frame(0.02f);
    auto& skin = *patient.descendant("body")->get<SkinnedMeshRenderer>();
    SceneObject& bones = *patient.descendant("RagdollRoot");
    auto sticker = content().load<Template>("props/sticker_mark.json");
    const char* limbs[] = {"Bip001 Spine1",     "Bip001 Head",    "Bip001 L UpperArm",
                           "Bip001 R UpperArm", "Bip001 L Thigh", "Bip001 R Thigh"};
    for (int i = 0; i < state.range(0); ++i) {
        SceneObject* limb = bones.descendant(limbs[i % 6]);
        if (!limb) throw Error("the patient has no {0}", limbs[i % 6]);
        // Successive stickers go to successive limbs, then to the next of three columns, then one
        // row up. Sticker 40 goes to limb 4, the left thigh, at -0.06 sideways and 2 * 0.09 - 0.05
        // = 0.13 up. The search starts 0.25 away on the camera's side.
        Vector3 beside =
            limb->position() + Vector3(float(i / 6 % 3 - 1) * 0.06f, float(i / 18) * 0.09f - 0.05f, -0.25f);
        SkinPoint place = nearestSkinPoint(skin, *limb, limb->toLocal(beside));
        Pose pose{place.point, lookRotation(-place.normal, up)};
        // As a child of the limb, the sticker follows its movement.
        sticker->instantiate(world, nullptr, &pose).setParent(limb);
    }
    std::vector<DecalProjector*> marks;
    world.each<DecalProjector>([&](DecalProjector& mark) { marks.push_back(&mark); });
    double spent[2] = {}; // seconds, without and with the stickers
    auto show = [&](int withMarks) {
        for (DecalProjector* mark : marks) mark->fadeFactor = float(withMarks);
        world.frame(1 / 72.0f);
        double start = world.realTime();
        display.draw();
        // Waits until the GPU is done; otherwise the time would cover little more than queuing the
        // commands.
        glFinish();
        spent[withMarks] += world.realTime() - start;
    };
    // Three frames of each kind warm up; their times are thrown away.
    for (int i = 0; i < 6; ++i) show(i % 2);
    spent[0] = spent[1] = 0;
    for (auto _ : state) show(0), show(1);
    // Turns summed seconds into milliseconds per frame: 0.5 s over 100 iterations becomes 5.
    double times = 1000 / double(state.iterations());
    state.counters["ms without"] = spent[0] * times;
    state.counters["ms added"] = (spent[1] - spent[0]) * times;
    state.counters["calls"] = display.counts().calls;
}
BENCHMARK(stickersOnAPatient)
    ->ArgNames({"stickers", "width"})
    ->ArgsProduct({{30, 120}, {64, 1280}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
