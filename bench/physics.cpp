/*
 * Builds the same heaps of falling crates twice, once through the engine and once directly in
 * Bullet, and times both with one template, so that the difference is what the engine adds.
 * Further benchmarks use only the engine: crates at rest, rows of fixed boxes, rays and small
 * overlap checks. Both scene types build everything in their constructor and advance by 0.02 s in
 * `step`, which is all that the template needs from them.
 */
#include "engine/physics/physics.h"

#include <benchmark/benchmark.h>
#include <btBulletDynamicsCommon.h>

#include <memory>

// Our physics compared with the bare library, on the same scenes and in the same run.
using namespace engine;

namespace {

// Position of crate `i` in heaps of `perHeap` crates. Heaps don't touch each other.
Vector3 placeOf(int i, int perHeap) {
    // `perHeap` must not be 0. A heap of 40 has layers of 3 by 3, so four full ones and 4 crates
    // on top; one of 125 has five layers of 5 by 5.
    int side = perHeap < 100 ? 3 : 5, heap = i / perHeap; // crates along each edge of a heap's base
    i %= perHeap;
    int layer = i / (side * side), row = i / side % side, column = i % side;
    Vector3 ground(float(heap % 10) * 6 - 30, 0, float(heap / 10) * 6 - 15);
    // Crates are 0.4 wide, so they start 0.05 apart sideways and 0.01 apart in height, without
    // overlapping. Layers are shifted a little against each other. In a heap of 40, crate 31 is in
    // layer 3, row 1, column 1, at (0.45, 1.43, 0.47) from the heap's corner.
    return ground + Vector3(float(column) * 0.45f + 0.03f * float(layer % 3), 0.2f + 0.41f * float(layer),
                            float(row) * 0.45f + 0.02f * float(layer % 2));
}

// With `perHeap` 0 the crates lie singly on the floor, one metre apart in rows of 70, instead of
// in heaps.
struct Ours {
    explicit Ours(int count, int perHeap) {
        SceneObject& floor = world.create("Floor");
        floor.setPosition({0, -0.5f, 0});
        floor.add<BoxCollider>().setSize({200, 1, 200});
        for (int i = 0; i < count; ++i) {
            SceneObject& crate = world.create("Crate");
            crate.setPosition(perHeap ? placeOf(i, perHeap) : Vector3(float(i % 70) - 35, 0.2f, float(i / 70) - 35));
            crate.add<BoxCollider>().setSize({0.4f, 0.4f, 0.4f});
            crate.add<Body>();
        }
    }
    void step() { world.simulate(0.02f); }
    World world;
};

// Sizes must match those in `Ours` for a fair comparison. Bullet takes half extents, so 0.2 here
// is 0.4 there.
struct Bare {
    Bare(int count, int perHeap) {
        world.setGravity({0, -9.81f, 0});
        // Mass 0 makes a body static in Bullet.
        add(0, ground, {0, -0.5f, 0});
        for (int i = 0; i < count; ++i) {
            Vector3 at = placeOf(i, perHeap);
            add(1, crate, {at.x, at.y, at.z});
        }
    }
    ~Bare() {
        // The bodies are destroyed before the world, as they are declared after it, so it must let
        // go of them first.
        for (auto& body : bodies) world.removeRigidBody(body.get());
    }
    void add(float mass, btBoxShape& shape, const btVector3& place) {
        btVector3 inertia(0, 0, 0);
        if (mass > 0) shape.calculateLocalInertia(mass, inertia);
        bodies.push_back(std::make_unique<btRigidBody>(mass, nullptr, &shape, inertia));
        bodies.back()->setFriction(0.77f);
        // There is no motion state to supply a place, so it is set here, before the world takes
        // the body in and computes its bounds.
        bodies.back()->setWorldTransform(btTransform(btQuaternion::getIdentity(), place));
        world.addRigidBody(bodies.back().get());
    }
    // With 0 substeps Bullet makes one step of exactly the given length, instead of dividing it
    // into fixed steps.
    void step() { world.stepSimulation(0.02f, 0); }
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    // Keeps pointers to the four members above, so it must stay declared after them.
    btDiscreteDynamicsWorld world{&dispatcher, &broadphase, &solver, &configuration};
    btBoxShape ground{{100, 0.5f, 100}}, crate{{0.2f, 0.2f, 0.2f}};
    std::vector<std::unique_ptr<btRigidBody>> bodies;
};

// Simulates the first second of falling crates, so that both libraries do the same work.
template <class Scene> void heap(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // The first argument is crates per heap, the second the number of heaps: {40, 50} makes
        // 2000 crates. Each iteration needs a new scene, since crates that have already fallen are
        // less work.
        auto scene = std::make_unique<Scene>(int(state.range(0) * state.range(1)), int(state.range(0)));
        state.ResumeTiming();
        for (int i = 0; i < 50; ++i) scene->step();
        state.PauseTiming();
        scene.reset();
        state.ResumeTiming();
    }
}

void sleepingCrates(benchmark::State& state) {
    Ours scene(int(state.range(0)), 0);
    for (int i = 0; i < 100; ++i) scene.step();
    // Awake crates would make this a measurement of something else, so the run ends with an error.
    if (scene.world.part<Physics>().awakeCount()) state.SkipWithError("the crates are still awake");
    for (auto _ : state) scene.step();
}

// Measures fixed boxes in a row, like walls and shelves. With `ending` 0, how long it takes to create them and to
// simulate the next steps; with 1, to destroy them in the order of their creation.
void fixedBoxes(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        World world;
        std::vector<SceneObject*> boxes;
        auto make = [&] {
            for (int i = 0; i < state.range(0); ++i) {
                SceneObject& box = world.create("Box");
                box.setPosition({float(i), 0, 0});
                box.add<BoxCollider>();
                boxes.push_back(&box);
            }
            for (int i = 0; i < 4; ++i) world.simulate(0.02f);
        };
        // Boxes to be destroyed are made while the clock stands still.
        if (state.range(1)) make();
        state.ResumeTiming();
        if (!state.range(1)) make();
        for (SceneObject* box : boxes)
            if (state.range(1)) box->destroyNow();
        state.PauseTiming();
        world.frame(0);
        state.ResumeTiming();
    }
}

void rays(benchmark::State& state) {
    Ours scene(500, 0);
    scene.step();
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i)
            benchmark::DoNotOptimize(
                scene.world.part<Physics>().ray({float(i % 70) - 35, 2, -36}, {0, -0.06f, 1}, 100).distance);
}
void overlaps(benchmark::State& state) {
    Ours scene(500, 0);
    scene.step();
    // Each sphere just reaches the upper edge of a crate, whose side is 0.2 from its centre and
    // whose top is at 0.4. The seven rows used are all full, as 500 crates fill 7 rows of 70.
    for (auto _ : state)
        for (int i = 0; i < 1500; ++i)
            benchmark::DoNotOptimize(
                scene.world.part<Physics>().checkSphere({float(i % 70) - 35.2f, 0.41f, -35 + float(i % 7)}, 0.01f));
}

}

BENCHMARK(heap<Ours>)
    ->Name("physics/heap")
    ->Args({125, 1})
    ->Args({500, 1})
    ->Args({1000, 1})
    ->Args({40, 50})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(heap<Bare>)
    ->Name("physics/heap, bare library")
    ->Args({125, 1})
    ->Args({500, 1})
    ->Args({1000, 1})
    ->Args({40, 50})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(sleepingCrates)
    ->Name("physics/sleeping crates, one step")
    ->Arg(500)
    ->Arg(4000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(fixedBoxes)
    ->Name("physics/fixed boxes in a row")
    ->ArgNames({"boxes", "ending"})
    ->ArgsProduct({{1000, 4000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);
BENCHMARK(rays)->Name("physics/1000 rays")->Unit(benchmark::kMicrosecond);
BENCHMARK(overlaps)->Name("physics/1500 small overlaps")->Unit(benchmark::kMicrosecond);
