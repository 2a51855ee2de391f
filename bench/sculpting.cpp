#include "engine/graphics/skin_place.h"
#include "engine/scene/template.h"
#include "game/ranks.h"
#include "game/sculpt/model_binding_helper.h"
#include "game/sculpt/plastrel_realtime.h"
#include "game/sculpt/procedural_primitives.h"

#include <benchmark/benchmark.h>

// The clay's arithmetic, and a pass of a brush beside a plain loop that measures the same distances.
using namespace engine;

static Keep<Mesh> ball(int side) {
    return PlastrelGeometry_Sphere::GetPrimitive(side, side, 1, 360, 180, "ball");
} // 2 × side² triangles

static void Subdivide40000(benchmark::State& state) {
    auto from = ball(141);
    for (auto _ : state) {
        state.PauseTiming();
        auto mesh = from->copy();
        state.ResumeTiming();
        VertexSubdivision::Subdivide(*mesh, false);
    }
}
// Four balls of 25,281 vertices each, as one list.
struct Large {
    Vertices vertices;
    Indices triangles;
    Large() {
        auto one = ball(158);
        for (int i = 0; i < 5; ++i) {
            int base = int(vertices.size());
            for (const Vector3& v : one->vertices) vertices.push_back(v + Vector3(float(i) * 3, 0, 0));
            for (int t : trianglesOf(*one)) triangles.push_back(base + t);
        }
    }
};
static void Smooth100000(benchmark::State& state) {
    Large mesh;
    Neighbours neighbours(mesh.vertices, mesh.triangles);
    SculptingAttributes all{.includeWholeMesh = true};
    for (auto _ : state)
        benchmark::DoNotOptimize(LaplacianFilterSmoothing::LaplacianFilter(mesh.vertices, neighbours, 1, all));
}
static void SmoothHc100000(benchmark::State& state) {
    Large mesh;
    Neighbours neighbours(mesh.vertices, mesh.triangles);
    SculptingAttributes all{.includeWholeMesh = true};
    for (auto _ : state) benchmark::DoNotOptimize(HCFilterSmoothing::HCFilter(mesh.vertices, neighbours, all, 0.5f));
}
static void FindNeighbours100000(benchmark::State& state) { // once a mesh
    Large mesh;
    for (auto _ : state) benchmark::DoNotOptimize(Neighbours(mesh.vertices, mesh.triangles));
}
static void Normals100000(benchmark::State& state) {
    Large mesh;
    for (auto _ : state)
        benchmark::DoNotOptimize(AlternativeNormals::RecalculateNormals({mesh.vertices, mesh.triangles}, 90));
}

struct Modelled {
    World world;
    Plastrel_Model* model;
    SculptingInputData stroke;
    explicit Modelled(int side = 158) {
        SceneObject& object = world.create("Ball");
        object.add<MeshRenderer>().setSharedMesh(ball(side));
        model = &object.add<Plastrel_Model>();
        while (!model->isInitialized) world.frame(0.02f), std::this_thread::sleep_for(std::chrono::milliseconds(1));
        stroke.modelInput = model;
        stroke.worldPoint = {0, 1, 0};
        stroke.normalVector = {0, 1, 0};
        stroke.radius = 0.1f;
        stroke.modelTransformData = TransformModelData::of(object);
    }
};
static void DistancesOnly(benchmark::State& state) {
    Modelled clay;
    std::vector<float> far(clay.model->workingModelData->m_vertices.size());
    for (auto _ : state) {
        for (size_t i = 0; i < far.size(); ++i)
            far[i] = distance(clay.model->workingModelData->m_vertices[i], {0, 1, 0});
        benchmark::DoNotOptimize(far.data());
    }
}
static void BrushPass(benchmark::State& state) {
    Modelled clay(int(state.range(0)));
    for (auto _ : state) Plastrel_Thread::Kd_ProcessVertices(&clay.stroke);
}
static void BruisePass(benchmark::State& state) {
    Modelled clay(int(state.range(0)));
    clay.stroke.isCustomHit = true;
    for (auto _ : state) Plastrel_Thread::Kd_ProcessVertices(&clay.stroke);
}
// What a blow costs the main thread: in the frame in which it falls, and in the one that first shows it, beyond bending
// the skin, which is done in each frame anyway. The dearer one counts.
static void BlowToSkin(benchmark::State& state) {
    World world;
    theLog().filter = LogLevel::Error;
    world.setRanks(gameRanks());
    content().addFolder(BENCH_CONTENT);
    auto& brush = world.create("Brush").add<Plastrel_Realtime>();
    brush.Kdt_Setup(nullptr, nullptr, true, true);
    SceneObject& patient = content().load<Template>("patient/patient.json")->instantiate(world);
    auto& model = *patient.descendant("body")->get<Plastrel_Model>();
    auto rest = [&] {
        do std::this_thread::sleep_for(std::chrono::milliseconds(3));
        while (!Plastrel_Thread::threadDone || Plastrel_Thread::threadProcessTimes > 0);
    };
    auto settle = [&] {
        for (int i = 0; i < 100; ++i) world.frame(0.014f), std::this_thread::sleep_for(std::chrono::milliseconds(2));
    };
    settle();
    brush.lockedModelTarget = model;
    if (state.range(0)) brush.Kdt_SubdivideTarget(), settle();
    SkinnedMeshRenderer& skin = *model.skinnedMeshRenderer;
    SceneObject& arm = *patient.descendant("RagdollRoot")->descendant("Bip001 L Forearm");
    auto spent = [] { // by this thread alone, seconds
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    };
    auto timed = [&](auto call) {
        double begun = spent();
        call();
        return spent() - begun;
    };
    for (auto _ : state) {
        auto bend = [&] {
            skin.bones[5]->setPosition(skin.bones[5]->position() + Vector3(0, 1e-6f, 0)), skin.bounds(),
                skin.shownMesh();
        };
        bend();
        double usual = timed(bend);
        double blow = timed([&] {
            SkinPlace place = nearestPlace(skin, arm, {-0.1f, 0, 0});
            brush.Kdt_OnCustomHitSculpting(&model, place.point, {0, -1, 0}, true, 0.05f, 0.01f, false);
        });
        rest();
        double shown = timed([&] { mainThread().drain(), bend(); }) - usual;
        state.SetIterationTime(std::max({blow, shown, 1e-9}));
    }
    state.counters["vertices"] = double(skin.sharedMesh->vertices.size());
}
BENCHMARK(BlowToSkin)
    ->ArgName("finer")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(200)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(Subdivide40000)->Unit(benchmark::kMillisecond);
BENCHMARK(Smooth100000)->Unit(benchmark::kMillisecond);
BENCHMARK(SmoothHc100000)->Unit(benchmark::kMillisecond);
BENCHMARK(FindNeighbours100000)->Unit(benchmark::kMillisecond);
BENCHMARK(Normals100000)->Unit(benchmark::kMillisecond);
BENCHMARK(DistancesOnly)->Unit(benchmark::kMicrosecond);
BENCHMARK(BrushPass)->ArgName("side")->Arg(79)->Arg(158)->Arg(316)->Unit(benchmark::kMicrosecond);
BENCHMARK(BruisePass)->ArgName("side")->Arg(79)->Arg(158)->Arg(316)->Unit(benchmark::kMicrosecond);
