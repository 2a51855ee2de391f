#include "engine/graphics/skin_point.h"
#include "engine/scene/template.h"
#include "game/ranks.h"
#include "game/sculpt/model_binding_helper.h"
#include "game/sculpt/plastrel_realtime.h"
#include "game/sculpt/procedural_primitives.h"

#include <benchmark/benchmark.h>

// The mesh algorithms for clay, and one pass of a brush compared with a plain loop over the same distances.
using namespace engine;

// A sphere with 2 × side² triangles.
static Keep<Mesh> ball(int side) { return PlastrelGeometry_Sphere::GetPrimitive(side, side, 1, 360, 180, "ball"); }

static void Subdivide40000(benchmark::State& state) {
    auto from = ball(141);
    for (auto _ : state) {
        state.PauseTiming();
        auto mesh = from->copy();
        state.ResumeTiming();
        VertexSubdivision::Subdivide(*mesh, false);
    }
}
// Five balls of 25,281 vertices each, in one mesh.
struct LargeMesh {
    Vertices vertices;
    Indices triangles;
    LargeMesh() {
        auto one = ball(158);
        for (int i = 0; i < 5; ++i) {
            int base = int(vertices.size());
            for (const Vector3& v : one->vertices) vertices.push_back(v + Vector3(float(i) * 3, 0, 0));
            for (int t : trianglesOf(*one)) triangles.push_back(base + t);
        }
    }
};
static void Smooth100000(benchmark::State& state) {
    LargeMesh mesh;
    Neighbours neighbours(mesh.vertices, mesh.triangles);
    SculptingAttributes all{.includeWholeMesh = true};
    for (auto _ : state)
        benchmark::DoNotOptimize(LaplacianFilterSmoothing::LaplacianFilter(mesh.vertices, neighbours, 1, all));
}
static void SmoothHc100000(benchmark::State& state) {
    LargeMesh mesh;
    Neighbours neighbours(mesh.vertices, mesh.triangles);
    SculptingAttributes all{.includeWholeMesh = true};
    for (auto _ : state) benchmark::DoNotOptimize(HCFilterSmoothing::HCFilter(mesh.vertices, neighbours, all, 0.5f));
}
static void FindNeighbours100000(benchmark::State& state) { // done once for each mesh
    LargeMesh mesh;
    for (auto _ : state) benchmark::DoNotOptimize(Neighbours(mesh.vertices, mesh.triangles));
}
static void Normals100000(benchmark::State& state) {
    LargeMesh mesh;
    for (auto _ : state)
        benchmark::DoNotOptimize(AlternativeNormals::RecalculateNormals({mesh.vertices, mesh.triangles}, 90));
}

struct ClayBall {
    World world;
    Plastrel_Model* model;
    SculptingInputData stroke;
    explicit ClayBall(int side = 158) {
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
    ClayBall clay;
    std::vector<float> far(clay.model->workingModelData->m_vertices.size());
    for (auto _ : state) {
        for (size_t i = 0; i < far.size(); ++i)
            far[i] = distance(clay.model->workingModelData->m_vertices[i], {0, 1, 0});
        benchmark::DoNotOptimize(far.data());
    }
}
static void BrushPass(benchmark::State& state) {
    ClayBall clay(int(state.range(0)));
    for (auto _ : state) Plastrel_Thread::Kd_ProcessVertices(&clay.stroke);
}
static void BruisePass(benchmark::State& state) {
    ClayBall clay(int(state.range(0)));
    clay.stroke.isCustomHit = true;
    for (auto _ : state) Plastrel_Thread::Kd_ProcessVertices(&clay.stroke);
}
// Main-thread time of a blow that dents the patient's skin: of the frame with the blow or the frame that first shows
// the dent, whichever takes longer. Skinning is subtracted, because it happens in each frame anyway.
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
    auto threadTime = [] { // CPU time, seconds
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    };
    auto timed = [&](auto call) {
        double begun = threadTime();
        call();
        return threadTime() - begun;
    };
    for (auto _ : state) {
        auto deformSkin = [&] {
            skin.bones[5]->setPosition(skin.bones[5]->position() + Vector3(0, 1e-6f, 0)), skin.bounds(),
                skin.shownMesh();
        };
        deformSkin();
        double usual = timed(deformSkin);
        double blow = timed([&] {
            SkinPoint place = nearestSkinPoint(skin, arm, {-0.1f, 0, 0});
            brush.Kdt_OnCustomHitSculpting(&model, place.point, {0, -1, 0}, true, 0.05f, 0.01f, false);
        });
        rest();
        double shown = timed([&] { mainThread().drain(), deformSkin(); }) - usual;
        state.SetIterationTime(std::max({blow, shown, 1e-9}));
    }
    state.counters["vertices"] = double(skin.sharedMesh->vertices.size());
}
BENCHMARK(BlowToSkin)
    ->ArgName("subdivided")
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
