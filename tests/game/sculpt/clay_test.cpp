/*
 * Sculpts balls of clay and other shapes with brushes, hits, scripts, mouse and touch, and checks
 * the resulting vertices, colliders and history. A stroke is described by its input data, computed
 * by the worker thread or directly in the call, and stored in the model's working data, from which
 * the mesh and the collider are updated. The initial data stays as the shape to return to. Passes
 * that need raycasts ask the main thread for them, so tests with the worker have to run frames
 * until it is idle. Several tests destroy, disable or replace something exactly while such a
 * request is open.
 */
#include "engine/reflect/json.h"
#include "engine/script/vm.h"
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/input_sample.h"
#include "game/sculpt/main_thread_dispatcher.h"
#include "game/sculpt/procedural_primitives.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
// Balls of clay and the tools for them. Tests have to wait for the results of the worker thread.
struct Clay : TestWorld {
    // Without multithreading, a stroke is finished when the call returns, so such tests can check
    // the vertices at once. With it, they have to wait for the worker. The 0.3 seconds at the end
    // let the brush start before the first stroke.
    explicit Clay(bool multithreading = true) {
        content().addFolder(SOURCE_FOLDER "/content");
        auto& brush = create("Brush").add<Plastrel_Realtime>();
        brush.Kdt_Setup(nullptr, nullptr, multithreading, true);
        realtime = brush;
        run(0.3);
    }
    // A ball of radius 1. Its first vertex is the top at (0, 1, 0) and its last one the bottom, on
    // which many tests rely when they look at a single vertex.
    Plastrel_Model& ball(const Vector3& at = Vector3(0), int segments = 32) {
        return shaped(PlastrelGeometry_Sphere::GetPrimitive(segments, segments, 1, 360, 180, "ball"), at);
    }
    // The renderer gets its mesh before the model is added, so the model finds it at its start.
    // The wait covers the search for seams too; strokes before its end could tear the surface
    // open.
    Plastrel_Model& shaped(const Keep<Mesh>& mesh, const Vector3& at = Vector3(0)) {
        SceneObject& object = create("Ball");
        object.setPosition(at);
        object.add<MeshRenderer>();
        object.get<MeshRenderer>()->setSharedMesh(mesh);
        auto& model = object.add<Plastrel_Model>();
        EXPECT_TRUE(waitFor([&] { return model.isInitialized && !model.findsSeams(); }));
        // Runs from white at 0 to blue at 1.
        model.deformationGradient.keys = {{0, {1, 1, 1, 1}}, {1, {0, 0, 1, 1}}};
        return model;
    }
    Plastrel_Model& ballToTouch(const Vector3& at) { // with a collider, for rays
        auto& model = ball(at);
        model.createCollider = true; // the model's start has reset this
        model.RegisterModel(true);
        // A ray from above has to find the collider before the ball is returned. It starts 5 above
        // the centre, so it needs 4 of its 9 units to reach the top. No other collider may be in
        // its way.
        EXPECT_TRUE(waitFor([&] {
            return model.workingModelData->m_seams && physics().ray(at + Vector3(0, 5, 0), {0, -1, 0}, 9);
        }));
        return model;
    }
    // The ray goes along the hand's z axis. A hand at the origin thus meets a ball at z = 3 at a
    // distance of 2. Each call makes a separate tool with its own ring, so a test can have several
    // brushes.
    Plastrel_Realtime& brushOf(SceneObject& hand, bool multithreading = true) { // sculpts where the hand points
        auto& brush = create("Tool").add<Plastrel_Realtime>();
        brush.targetPlatform = Plastrel_Realtime::TargetPlatform::VR;
        brush.mainController = hand;
        brush.Kdt_Setup(nullptr, &create("Ring"), multithreading, false);
        return brush;
    }
    // Frames are short here, and 5000 of them are 25 seconds in the world. The sleep after each
    // gives the worker at least 5 seconds of real time in total.
    template <class Condition> bool waitFor(Condition condition) {
        for (int i = 0; i < 5000; ++i) {
            if (condition()) return true;
            frame(0.005f);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    bool isIdle() { return Plastrel_Thread::threadProcessTimes == 0 && Plastrel_Thread::threadDone; }
    // The point is in world coordinates, so a test has to add the ball's position. The normal is
    // fixed and points up, which fits hits on the top.
    bool hit(Plastrel_Model& model, const Vector3& point, float radius = 0.5f, float intensity = 10) {
        return realtime->Kdt_OnCustomHitSculpting(&model, point, {0, 1, 0}, true, radius, intensity, false);
    }
    Ref<Plastrel_Realtime> realtime;
};
// Measured from the ball's own origin in local coordinates, so position and scale don't matter. An
// untouched ball has 1.
float largestRadius(const Plastrel_Model& model) {
    float largest = 0;
    for (const Vector3& v : model.workingModelData->m_vertices) largest = std::max(largest, length(v));
    return largest;
}
int openSeams(const Plastrel_Model& model) { // returns the number of open seams
    int open = 0;
    // The list of seams must exist already, as it is dereferenced. A pair counts as open when its
    // vertices are more than a millionth apart.
    for (auto [a, b] : *model.workingModelData->m_seams)
        open += distance(model.workingModelData->m_vertices[size_t(a)], model.workingModelData->m_vertices[size_t(b)]) >
                1e-6f;
    return open;
}
}

// Simultaneous hits on several balls have the same effect as single ones.
TEST(Clay, NoHitIsLost) {
    Clay world;
    auto& alone = world.ball();
    // This ball is hit alone and shows what a single hit does.
    ASSERT_TRUE(world.hit(alone, {0, 1, 0}));
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    Vertices wanted = alone.workingModelData->m_vertices;
    EXPECT_GT(largestRadius(alone), 1.001f);

    std::vector<Ref<Plastrel_Model>> balls{world.ball({5, 0, 0}), world.ball({10, 0, 0}), world.ball({15, 0, 0})};
    // The three hits follow one another without a frame between them, so they wait for the worker
    // together.
    for (auto& ball : balls) EXPECT_TRUE(world.hit(*ball, ball->object().position() + Vector3(0, 1, 0)));
    auto& beaten = world.ball({20, 0, 0});
    // Ten hits on one spot have to add up, even though the worker has had no frame to show the
    // earlier ones.
    for (int i = 0; i < 10; ++i) world.hit(beaten, {20, 1, 0});
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    world.frames(3);
    for (auto& ball : balls) {
        EXPECT_LT(distance(ball->workingModelData->m_vertices[0], wanted[0]), 1e-5f);
        EXPECT_EQ(ball->mesh()->vertices.list(), ball->workingModelData->m_vertices); // the mesh shows the hit
        EXPECT_EQ(openSeams(*ball), 0);
    }
    float once = *std::max_element(balls[0]->workingModelData->m_vertColIncreases.begin(),
                                   balls[0]->workingModelData->m_vertColIncreases.end());
    float tenTimes = *std::max_element(beaten.workingModelData->m_vertColIncreases.begin(),
                                       beaten.workingModelData->m_vertColIncreases.end());
    // If one hit leaves 0.05, ten have to leave 0.5; if one leaves 0.2, the result is the maximum
    // of 1 and not 2.
    EXPECT_NEAR(tenTimes, std::min(1.0f, once * 10), 0.01f);
}

// A model is destroyed during hits, and the game ends while the worker waits for the main thread.
TEST(Clay, CanEndDuringAStroke) {
    Clay world;
    auto& ball = world.ball(Vector3(0), 100);
    // A limit makes the passes depend on raycasts and thus on the main thread. That is the state
    // in which the test destroys things.
    auto& limit = world.create("Limit").add<SphereCollider>();
    limit.object().setLayer(19);
    ball.raiseLimitCollider = limit;
    ball.enableRaiseLimit = true;
    for (int i = 0; i < 5; ++i) world.hit(ball, {0, 1, 0});
    // The hits were given just before, so work for the destroyed ball is still pending. It has to
    // be dropped, or the worker would never become idle.
    ball.object().destroyNow();
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    auto& second = world.ball({3, 0, 0});
    second.raiseLimitCollider = limit;
    second.enableRaiseLimit = true;
    world.hit(second, {3, 1, 0});
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the worker waits for raycasts on the main thread
    // The main thread is busy with the destruction and can't answer the raycasts now. The waiting
    // worker has to be released, or the two would wait for each other; half a second is the limit
    // for that.
    auto begun = std::chrono::steady_clock::now();
    Plastrel_Thread::Instance()->object().destroyNow();
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::milliseconds(500));
}

// The listener disables the worker, whose next pass is due but has to wait for the listener's end.
TEST(Clay, AListenerCanDisableTheWorker) {
    Clay world;
    auto& ball = world.ball();
    // Keeps hold of the worker, because the test has to enable the same one again.
    Ref<Plastrel_Thread> worker = Plastrel_Thread::Instance();
    bool isFirst = true;
    ball.UpdateVertices.add([&](const Vertices&) {
        // Only the first call does the work below. The event is raised again by the hit that the
        // listener itself gives.
        if (!std::exchange(isFirst, false)) return;
        world.hit(ball, {0, 1, 0});
        // Long enough for the worker to pick up the hit and wait, while the main thread is still
        // inside the listener.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        worker->setEnabled(false);
    });
    ball.RefreshVertices();
    EXPECT_FALSE(isFirst);
    // The hit given inside the listener must not be lost while the worker is disabled. It is
    // carried out after this.
    worker->setEnabled(true);
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    EXPECT_GT(largestRadius(ball), 1.001f);
}

// The worker restarts when the player returns to the window, even if a pass waits for its raycasts.
TEST(Clay, StaysWithinItsLimitsWhenTheWorkerRestarts) {
    Clay world;
    auto& ball = world.ball();
    auto& shell = world.create("Shell").add<SphereCollider>();
    // The shell is 0.02 larger than the ball. A pass of intensity 20 would go far beyond it
    // without the limit.
    shell.setRadius(1.02f);
    shell.object().setLayer(19);
    ball.raiseLimitCollider = shell;
    ball.enableRaiseLimit = true;
    world.frames(2);
    world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 20, false);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // Restarts the worker while its pass is waiting for the main thread, which has run no frame
    // since the stroke began.
    Plastrel_Thread::Instance()->Kd_CheckThread(true, 0, true);
    world.realtime->Kdt_OnStopSculpting();
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    // The lower bound shows that the interrupted stroke was not lost, the upper one that it was
    // still held back by the shell at 1.02.
    EXPECT_GT(largestRadius(ball), 1.01f);
    EXPECT_LT(largestRadius(ball), 1.03f);
}

TEST(Clay, CanBeSculptedAfterTheWorkerWasReplacedWithinAFrame) {
    Clay world;
    auto& ball = world.ball();
    // The two opposite calls follow each other without a frame between them, so the second one
    // meets a replacement that is not complete.
    world.realtime->Kdt_CheckThread(true);
    world.realtime->Kdt_CheckThread(false);
    // The same time that the fixture gives the first worker for its start.
    world.run(0.3);
    ASSERT_TRUE(world.hit(ball, {0, 1, 0}));
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    EXPECT_GT(largestRadius(ball), 1.001f);
}

// The replacement waits for the running pass, and later passes change the new vertices.
TEST(Clay, AScriptCanReplaceTheVerticesDuringAStroke) {
    Clay world;
    // The larger ball has more vertices. A pass that mixed the old list with the new one would use
    // wrong indices, and this test would notice it.
    auto &ball = world.ball(), &larger = world.ball({5, 0, 0}, 64);
    auto& limit = world.create("Limit").add<SphereCollider>();
    limit.setRadius(1.002f);
    limit.object().setLayer(19);
    ball.raiseLimitCollider = limit;
    ball.enableRaiseLimit = true;
    world.frames(2);
    Vm vm;
    vm.setGlobal("ball", Value(ball));
    vm.setGlobal("larger", Value(larger));
    // Keeps the old data alive after the script has replaced it, so that the test can see whether
    // anybody still writes to it.
    Keep<ModelData> former = ball.workingModelData;
    world.hit(ball, {0, 1, 0});
    while (Plastrel_Thread::threadDone) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the pass waits for raycasts on the main thread
    // The pass is waiting for the main thread, and the main thread is in this script. So the
    // assignment has to let the pass finish instead of merely waiting.
    vm.run(R"(ball.initialModelData = larger.initialModelData
        ball.workingModelData = larger.workingModelData:Copy(larger.initialModelData))");
    // Copied right after the replacement. The next hit must leave this old list as it is and
    // change the new one.
    Vertices replaced = former->m_vertices;
    world.hit(ball, {0, 1, 0});
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    EXPECT_EQ(former->m_vertices, replaced);
    EXPECT_GT(largestRadius(ball), 1.001f);
}

// One second with the brush is as deep at 30 frames per second as at 120, with and without the worker thread.
TEST(Clay, IsSculptedEquallyDeepAtEachFrameRate) {
    float depth[4];
    // The rounds 0 and 1 use the worker at 30 and at 120 frames per second, and the rounds 2 and 3
    // do the same without it.
    for (int n = 0; n < 4; ++n) {
        int i = n % 2;
        Clay world(n < 2);
        auto& ball = world.ball();
        // One second makes about 30 or 120 calls. A brush that moved by a fixed step per call
        // would be four times as deep in the second case.
        for (double t = 0; t < 1; t += i ? 1 / 120.0 : 1 / 30.0) {
            world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 1, true);
            world.frame(i ? 1 / 120.0f : 1 / 30.0f);
        }
        world.realtime->Kdt_OnStopSculpting();
        ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
        depth[n] = largestRadius(ball) - 1;
        EXPECT_EQ(openSeams(ball), 0);
        // The whole second is one stroke, however many calls it took, so one undo has to bring the
        // round ball back.
        EXPECT_EQ(ball.historyRecords.size(), 1u);
        ball.UndoHistory();
        EXPECT_NEAR(largestRadius(ball), 1, 1e-5f);
    }
    // The depth has to be considerable, as the tolerance below is 5 percent of it.
    EXPECT_GT(depth[0], 0.1f);
    for (float d : depth) EXPECT_NEAR(depth[0], d, depth[0] * 0.05f);
}

// The model is deactivated during its initialization, disabled during the search for its seams, and reset while it is
// inactive.
TEST(Clay, IsCompleteAfterItWasDisabledMeanwhile) {
    Clay world;
    for (int side : {32, 80}) { // a large model is initialized on another thread
        SceneObject& object = world.create("Ball");
        object.add<MeshRenderer>().setSharedMesh(
            PlastrelGeometry_Sphere::GetPrimitive(side, side, 1, 360, 180, "ball"));
        auto& ball = object.add<Plastrel_Model>();
        // One frame starts the initialization, and the deactivation then interrupts it.
        world.frame(0.01f);
        object.setActive(false);
        world.frames(2);
        object.setActive(true);
        auto isReady = [&] { return ball.isInitialized && !ball.findsSeams(); };
        ASSERT_TRUE(world.waitFor(isReady));
        // Starts the search for seams anew. The model is disabled and enabled without a frame
        // between, so the search is interrupted at its beginning.
        ball.RegisterSeams();
        ball.setEnabled(false);
        ball.setEnabled(true);
        ASSERT_TRUE(world.waitFor(isReady));
        ASSERT_TRUE(ball.workingModelData->m_seams && !ball.workingModelData->m_seams->empty());
        world.hit(ball, {0, 1, 0});
        ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
        EXPECT_GT(largestRadius(ball), 1.001f);
        EXPECT_EQ(openSeams(ball), 0);
        object.setActive(false);
        // The reset happens on an inactive object, so the rest of the work has to follow after the
        // activation.
        ball.ManuallyResetComponent();
        object.setActive(true);
        // The working data may be missing after the reset, so it is tested before its seams.
        EXPECT_TRUE(world.waitFor([&] { return ball.workingModelData && ball.workingModelData->m_seams; }));
        object.destroyNow();
    }
}

struct BrushCase {
    BrushState state;
    SculptType type;
    float intensity;
    Vector3 moved; // displacement of the first vertex; the ball is scaled by 2 and lies on its side
};
class Brushes : public testing::TestWithParam<BrushCase> {};
TEST_P(Brushes, MoveTheVertexUnderThem) {
    Clay world(false);
    // Scaled and turned like this, the ball has its first vertex at (2, 5, 0) in the world.
    // Results in local coordinates would differ in direction and length, so a mistake in the
    // conversion can't go unnoticed.
    auto& ball = world.ball({0, 5, 0});
    ball.object().setLocalScale(Vector3(2));
    ball.object().setEulerAngles({0, 0, -90}); // its local y axis points along x
    // The input is filled in by hand and handed to the computation directly. So neither a brush
    // nor the worker takes part, and exactly one pass is made.
    SculptingInputData stroke;
    stroke.modelInput = ball;
    stroke.worldPoint = {2, 5, 0};
    stroke.normalVector = {1, 0, 0};
    stroke.modelTransformData = TransformModelData::of(ball.object());
    stroke.intensity = GetParam().intensity;
    stroke.addParams->brushState = GetParam().state;
    stroke.addParams->sculptType = GetParam().type;
    stroke.addParams->radiusType = RadiusType::Linear;
    stroke.addParams->grabDirection = {0, 64.42f, 0};
    ASSERT_TRUE(Plastrel_Thread::Kd_ProcessVertices(&stroke));
    Vector3 now = ball.object().toWorld(ball.workingModelData->m_vertices[0]);
    // Compares the position in the world: raising by 0.05 moves the vertex from x = 2 to 2.05,
    // although that is only 0.025 in the scaled ball.
    EXPECT_LT(distance(now, Vector3(2, 5, 0) + GetParam().moved), 1e-4f) << now.x << " " << now.y << " " << now.z;
    EXPECT_EQ(ball.workingModelData->m_vertices.back(), ball.initialModelData->m_vertices.back()); // the far side
}
INSTANTIATE_TEST_SUITE_P(All, Brushes,
                         testing::Values(BrushCase{BrushState::Raise, SculptType::SurfaceNormal, 1, {0.05f, 0, 0}},
                                         BrushCase{BrushState::Lower, SculptType::SurfaceNormal, 1, {-0.05f, 0, 0}},
                                         BrushCase{BrushState::Raise, SculptType::VertexNormal, 1, {0.05f, 0, 0}},
                                         BrushCase{BrushState::Raise, SculptType::VertexDirection, 1, {0.1f, 0, 0}},
                                         BrushCase{BrushState::Revert, SculptType::SurfaceNormal, 1, {0, 0, 0}},
                                         BrushCase{BrushState::Grab, SculptType::SurfaceNormal, 1, {0, 0.05f, 0}},
                                         BrushCase{
                                             BrushState::SetHeight, SculptType::SurfaceNormal, 0.5f, {0, 0.5f, 0}},
                                         BrushCase{BrushState::None, SculptType::SurfaceNormal, 1, {0, 0, 0}}));

// The noise moves each vertex differently, also those that meet at an edge or at a seam of the texture.
TEST(Clay, IsNotTornOpen) {
    Clay world(false);
    for (auto& mesh : {PlastrelGeometry_Sphere::GetPrimitive(32, 32, 0.12f, 360, 180, "ball"),
                       PlastrelGeometry_Torus::GetPrimitive(16, 16, 1, 0.3f, "torus"),
                       PlastrelGeometry_Cone::GetPrimitive(18, 1, 0.1f, 0.7f, "cone"),
                       PlastrelGeometry_Cube::GetPrimitive(8, 1, 2, 3, "cube")}) {
        auto& clay = world.shaped(mesh);
        SculptingInputData stroke;
        stroke.modelInput = clay;
        // Large enough for the whole of each shape, so no vertex is left out because of its
        // distance.
        stroke.radius = 9;
        stroke.intensity = 1;
        stroke.modelTransformData = TransformModelData::of(clay.object());
        stroke.addParams->brushState = BrushState::Noise;
        ASSERT_TRUE(Plastrel_Thread::Kd_ProcessVertices(&stroke));
        // The mesh passed to the model keeps its old vertices and can serve as the shape at rest.
        const Vertices &now = clay.workingModelData->m_vertices, &rest = mesh->vertices;
        // Shows that the noise has moved something at all. Otherwise the loop below would prove
        // nothing.
        EXPECT_GT(distance(now[20], rest[20]), 1e-4f);
        // Compares each vertex with the ones before it. Two that were at the same place, within
        // 0.00001, have to be exactly equal afterwards; a small gap would already be visible as a
        // crack.
        for (size_t i = 0; i < rest.size(); ++i)
            for (size_t k = 0; k < i; ++k)
                EXPECT_TRUE(now[i] == now[k] || distance(rest[i], rest[k]) > 1e-5f) << mesh->name << " " << i;
    }
}

TEST(Clay, HealsBy30PercentAndStopsAtItsLimits) {
    Clay world(false);
    auto& ball = world.ball();
    // Far more hits than needed to reach the maximum, which shows that the swelling stops.
    for (int i = 0; i < 400; ++i) world.hit(ball, {0, 1, 0}, 0.5f, 10);
    EXPECT_NEAR(largestRadius(ball), 1.1f, 1e-4f); // the limit of a bruise
    SculptingInputData healing;
    healing.modelInput = ball;
    healing.worldPoint = {0, 1.1f, 0};
    healing.radius = 1;
    healing.modelTransformData = TransformModelData::of(ball.object());
    // Each pass takes 30 percent of what is left, and the swelling shrinks with the bruise. After
    // the first one, 0.7 of the bruise and a radius of 1 + 0.1 * 0.7 = 1.07 remain.
    for (float left : {0.7f, 0.49f, 0.343f}) {
        EXPECT_TRUE(Plastrel_Thread::Kd_FullRestoreVertices(&healing));
        EXPECT_NEAR(ball.workingModelData->m_vertColIncreases[0], left, 1e-4f);
        EXPECT_NEAR(largestRadius(ball), 1 + 0.1f * left, 1e-4f);
    }
    healing.enableMirror = true; // the mirrored side heals at once
    // Moves the brush far away to (0, 9, 0) and gives its old place at the top to the mirrored
    // point. So it is the mirrored side alone that reaches the bruise, and 0.343 drops to 0.
    healing.mirrorWorldPoint = std::exchange(healing.worldPoint, {0, 9, 0});
    EXPECT_TRUE(Plastrel_Thread::Kd_FullRestoreVertices(&healing));
    EXPECT_EQ(ball.workingModelData->m_vertColIncreases[0], 0);
    EXPECT_NEAR(largestRadius(ball), 1, 1e-5f);
    world.hit(ball, {0, 1, 0});
    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&ball);
    EXPECT_NEAR(largestRadius(ball), 1, 1e-5f);

    auto& shell = world.create("Shell").add<SphereCollider>();
    // Layer 19 is used for the limits of raising, layer 20 below for those of lowering.
    shell.setRadius(1.02f);
    shell.object().setLayer(19);
    ball.raiseLimitCollider = shell;
    ball.enableRaiseLimit = true;
    // A hundred strokes push for two seconds against the shell. The radius has to stay near 1.02,
    // whatever the number of passes.
    for (int i = 0; i < 100; ++i) {
        world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 1, false);
        world.frame(0.02f);
    }
    EXPECT_GT(largestRadius(ball), 1.01f);
    EXPECT_LT(largestRadius(ball), 1.03f);

    // Starts again from the round ball, because the swollen top would lengthen the way down to the
    // core.
    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&ball);
    auto& core = world.create("Core").add<SphereCollider>();
    core.setRadius(0.98f);
    core.object().setLayer(20);
    ball.lowerLimitCollider = core;
    ball.enableLowerLimit = true;
    for (int i = 0; i < 100; ++i) {
        // With false instead of true, the stroke lowers the surface. The core of radius 0.98 has
        // to stop it from the inside.
        world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, false, 0.5f, 1, false);
        world.frame(0.02f);
    }
    EXPECT_NEAR(length(ball.workingModelData->m_vertices[0]), 0.98f, 0.005f);
    // Missing input is refused with false.
    EXPECT_FALSE(Plastrel_Thread::Kd_FullRestoreVertices(nullptr));
}

TEST(Clay, CanUndoASubdivision) {
    Clay world(false);
    auto& ball = world.ball();
    Plastrel_Realtime& brush = *world.realtime;
    // The commands for a whole model work on the locked target and not on what a ray finds.
    brush.lockedModelTarget = ball;
    brush.lockedSculpting = true;
    // A new shape is ready when its data is set and its seams are known. Without the wait, the
    // next command would come during the search.
    auto isReady = [&] { return ball.workingModelData->m_set && !ball.findsSeams(); };
    ball.RecordHistory();
    size_t before = ball.workingModelData->m_vertices.size();
    brush.Kdt_SubdivideTarget();
    ASSERT_TRUE(world.waitFor(isReady));
    // A subdivision makes four triangles of one, so the number of vertices almost quadruples.
    EXPECT_GT(ball.workingModelData->m_vertices.size(), before * 3);
    brush.Kdt_SmoothTarget();
    ball.RecordHistory();
    // Damages the ball behind the model's back. The vertex is more than 15 away from the centre,
    // so the radius below 2 proves that the first undo took the recorded shape.
    ball.workingModelData->m_vertices[0] = {9, 9, 9};
    ball.UndoHistory();
    EXPECT_LT(largestRadius(ball), 2);
    // The entries come back in reverse order. The one recorded by hand has been used up, so this
    // one belongs to the smoothing.
    ball.UndoHistory(); // the smoothing
    ASSERT_TRUE(world.waitFor(isReady));
    ball.UndoHistory(); // the subdivision
    ASSERT_TRUE(world.waitFor(isReady));
    EXPECT_EQ(ball.workingModelData->m_vertices.size(), before);
    EXPECT_EQ(ball.mesh()->validationError(), "");
    brush.Kdt_SubdivideTarget();
    ASSERT_TRUE(world.waitFor(isReady));
    // The other way back: it has to remove the added vertices without the history. The seams are
    // searched again afterwards.
    ball.RestoreOriginalMesh();
    EXPECT_EQ(ball.workingModelData->m_vertices.size(), before);
    EXPECT_TRUE(world.waitFor([&] {
        return ball.workingModelData->m_seams && !ball.workingModelData->m_seams->empty();
    })) << "the next strokes would tear the ball open";
}

// A mesh with leftover data of the removed vertices can't be drawn.
TEST(Clay, AFaceIsCompleteAfterASubdivisionWasUndone) {
    Clay world(false);
    auto mesh = PlastrelGeometry_Sphere::GetPrimitive(16, 16, 1, 360, 180, "face");
    size_t count = mesh->vertices.size();
    // Gives the mesh a second texture coordinate, bones and weights. These lists have to grow and
    // shrink together with the vertices, or the check for errors below reports them.
    mesh->uv[1] = mesh->uv[0];
    mesh->bonesPerVertex = std::vector<uint8_t>(count, 1);
    mesh->boneWeights = std::vector<BoneWeight>(count, {0, 1});
    // Cuts the last 300 indices, which are 100 triangles, off the list and makes them a second
    // submesh, as lips are on a face.
    std::vector<uint32_t> skin = mesh->triangles(0), lips(skin.end() - 300, skin.end());
    skin.resize(skin.size() - lips.size());
    mesh->setSubmeshCount(2);
    mesh->setTriangles(skin, 0);
    mesh->setTriangles(lips, 1);
    SceneObject& object = world.create("Face");
    object.add<SkinnedMeshRenderer>().sharedMesh = mesh;
    auto& face = object.add<Plastrel_Model>();
    auto isReady = [&] { return face.isInitialized && !face.findsSeams(); };
    ASSERT_TRUE(world.waitFor(isReady));
    world.realtime->lockedModelTarget = face;
    world.realtime->lockedSculpting = true;
    // Both ways back are tried on the same face: first the undo, then the restoration of the
    // original mesh.
    for (bool isUndo : {true, false}) {
        world.realtime->Kdt_SubdivideTarget();
        ASSERT_TRUE(world.waitFor(isReady));
        // The 300 indices of the lips become 1200. Both submeshes have to be divided and kept
        // apart.
        EXPECT_EQ(face.mesh()->triangles(1).size(), lips.size() * 4);
        isUndo ? world.realtime->Kdt_OnUndo() : world.realtime->Kdt_OnRestoreTarget();
        ASSERT_TRUE(world.waitFor(isReady));
        EXPECT_EQ(face.mesh()->triangles(1).size(), lips.size()) << isUndo;
        EXPECT_EQ(face.mesh()->validationError(), "") << isUndo;
    }
}

// Every kind of stroke also moves the vertices that a subdivision has added.
TEST(Clay, ASubdividedBallIsSculptedAsAWhole) {
    Clay world(false);
    auto& ball = world.ball();
    world.realtime->lockedModelTarget = ball;
    size_t before = ball.workingModelData->m_vertices.size();
    world.realtime->Kdt_SubdivideTarget();
    ASSERT_TRUE(world.waitFor([&] { return !ball.findsSeams(); }));
    // Added vertices are appended, so they have the indices from before upwards. The function
    // counts how many of them differ from the given shape.
    auto movedNew = [&](const Vertices& was) {
        int moved = 0;
        for (size_t i = before; i < was.size(); ++i) moved += ball.workingModelData->m_vertices[i] != was[i];
        return moved;
    };
    Vertices smooth = ball.workingModelData->m_vertices;
    world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 1, false);
    EXPECT_GT(movedNew(smooth), 100);
    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&ball);
    // The reset has to restore the added vertices exactly, although the original mesh did not have
    // them.
    EXPECT_EQ(movedNew(smooth), 0);
    world.hit(ball, {0, 1, 0});
    EXPECT_GT(movedNew(smooth), 100);
    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&ball);

    auto& press = world.create("Press").add<SphereCollider>(); // a shape that sticks out of the ball's top
    // Its centre is at 0.8 and its radius 0.5, so it reaches up to 1.3 and is 0.3 higher than the
    // ball.
    press.setRadius(0.5f);
    press.object().setPosition({0, 0.8f, 0});
    press.object().setLayer(7);
    world.frames(2);
    ball.useBakeVertices = true; // although the ball has no skinned mesh
    // The bound has the radius of the collider, so that it encloses the whole shape.
    auto bound = make<SphereBound>();
    bound->radius = 0.5f;
    world.realtime->Ktd_OnCustomShapeSculpting(&ball, &press.object(), bound, {0, 1, 0}, {0, 1, 0}, true, 1, false);
    EXPECT_GT(movedNew(smooth), 100);
    EXPECT_EQ(ball.mesh()->validationError(), "");
}

TEST(Clay, ASubdividedBallKeepsTheProtectedSideOfItsMask) {
    Clay world(false);
    auto& ball = world.ball();
    // One pixel wide and two high: black for the lower half of the ball and white for the upper
    // one. With the negative area, the white half is the protected one.
    ball.maskTex = make<Texture>(1, 2, PixelFormat::RGBAFloat, false);
    ball.maskTex->setPixels({{0, 0, 0, 1}, {1, 1, 1, 1}}); // the second row is at the top
    ball.maskArea = MaskArea::Negative;
    world.realtime->lockedModelTarget = ball;
    // Two subdivisions, because added vertices need a value of the mask as well, also those
    // between vertices that were added themselves.
    for (int i = 0; i < 2; ++i) {
        world.realtime->Kdt_SubdivideTarget();
        ASSERT_TRUE(world.waitFor([&] { return !ball.findsSeams(); }));
    }
    Vertices before = ball.workingModelData->m_vertices;
    // The brush is in the centre of the ball and its radius of 3 covers everything. What stays in
    // place is thus protected by the mask and not by the distance.
    world.realtime->Kdt_OnCustomSculpting(&ball, {0, 0, 0}, {0, 1, 0}, true, 3, 0.1f, false);
    int movedAbove = 0, movedBelow = 0;
    for (size_t i = 0; i < before.size(); ++i) {
        // Near the equator, black meets white, so vertices less than 0.2 from it belong to neither
        // half and are not counted.
        if (std::abs(before[i].y) < 0.2f || ball.workingModelData->m_vertices[i] == before[i]) continue;
        ++(before[i].y > 0 ? movedAbove : movedBelow);
    }
    EXPECT_EQ(movedAbove, 0);
    EXPECT_GT(movedBelow, 1000);
}

// The nearest vertex is searched only around the brush, with the same result as a search through all vertices.
TEST(Clay, FacetsFollowTheNearestVertices) {
    Clay world(false);
    // From a brush that covers a few vertices to one that is larger than the ball, where the
    // search can leave nothing out.
    for (float radius : {0.1f, 0.5f, 3.0f}) {
        auto& ball = world.ball();
        SculptingInputData stroke;
        stroke.modelInput = ball;
        // Its distance from the centre is 1, as 0.36 + 0.64 = 1, so the brush is on the surface.
        stroke.worldPoint = {0.6f, 0, 0.8f};
        stroke.radius = radius;
        stroke.intensity = 0.5f;
        stroke.modelTransformData = TransformModelData::of(ball.object());
        stroke.addParams->brushState = BrushState::Stylize;
        Vertices& vertices = ball.workingModelData->m_vertices;
        for (int pass = 0; pass < 3; ++pass) {
            const Vertices before = vertices;
            Plastrel_Thread::Kd_ProcessVertices(&stroke);
            // Takes the result of the fast pass out and puts the old vertices back. The loop below
            // then computes the same pass vertex by vertex, and after the seams are closed the two
            // results have to be exactly equal.
            Vertices made = std::exchange(vertices, before);
            for (size_t i = 0; i < before.size(); ++i)
                if (distance(before[i], stroke.worldPoint) <= radius)
                    vertices[i] += Plastrel_Thread::Kd_ProcessVertex(stroke, vertices[i], {}, {}, int(i), false);
            Plastrel_Thread::Kd_CloseSeams(stroke);
            EXPECT_NE(made, before);
            EXPECT_EQ(made, vertices) << radius;
        }
        ball.object().destroyNow();
    }
}

// Each hand has its own brush, which continues when the other one stops.
TEST(Clay, TwoHandsSculptAtOnce) {
    Clay world;
    auto& second = world.create("Second").add<Plastrel_Realtime>();
    second.Kdt_Setup(nullptr, nullptr, true, true);
    auto& ball = world.ball();
    auto& alone = world.ball({5, 0, 0});
    // Side is 1 for the top and -1 for the bottom, and it turns the normal as well. The function
    // also runs the frame, so one call stands for one frame.
    auto press = [&](Plastrel_Realtime& hand, Plastrel_Model& model, float side) {
        hand.Kdt_OnCustomSculpting(&model, model.object().position() + Vector3(0, side, 0), {0, side, 0}, true, 0.5f, 1,
                                   false);
        world.frame(1 / 60.0f);
    };
    // One hand sculpts another ball alone for the same number of frames, which gives the depth to
    // compare with.
    for (int i = 0; i < 60; ++i) press(*world.realtime, alone, 1);
    world.realtime->Kdt_OnStopSculpting();
    // Both brushes work in the same frame: the first call makes no frame, and press makes one for
    // the two. If they shared their state, one side would remain flatter.
    for (int i = 0; i < 60; ++i) {
        world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 1, false);
        press(second, ball, -1);
    }
    world.realtime->Kdt_OnStopSculpting();
    second.Kdt_OnStopSculpting();
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    float wanted = alone.workingModelData->m_vertices[0].y - 1;
    EXPECT_GT(wanted, 0.1f);
    EXPECT_NEAR(ball.workingModelData->m_vertices[0].y - 1, wanted, wanted * 0.05f);
    EXPECT_NEAR(-ball.workingModelData->m_vertices.back().y - 1, wanted, wanted * 0.05f);
}

// Each undo reverts one stroke, whether it slid off its ball, continued on the next ball, or is still being computed.
TEST(Clay, UndoRevertsOneStrokeHoweverItEnded) {
    Clay world;
    SceneObject& hand = world.create("Hand");
    auto& brush = world.brushOf(hand);
    Ref<Plastrel_Model> balls[] = {world.ballToTouch({0, 0, 3}), world.ballToTouch({1.9f, 0, 3})};
    // Copies both balls together, so that an undo on the wrong ball is noticed too.
    auto shapes = [&] {
        return std::pair(balls[0]->workingModelData->m_vertices, balls[1]->workingModelData->m_vertices);
    };
    // Moves the hand sideways in steps of a fiftieth of the way, one per frame.
    auto sweep = [&](float from, float to) {
        for (float part = 0; part <= 1; part += 0.02f) {
            hand.setPosition({from + (to - from) * part, 0, 0});
            world.frame(1 / 60.0f);
            brush.Kdt_OnProcessSculpting();
        }
    };
    auto becomesIdle = [&] { return world.waitFor([&] { return world.isIdle(); }); };
    std::vector<std::pair<Vertices, Vertices>> before{shapes()};
    // The first ball covers x from -1 to 1, the second one from 0.9 to 2.9. So the first stroke
    // stays on the second ball, the next one slides off the first ball into the void, and the
    // third one goes over from one ball to the other.
    for (auto [from, to] : {std::pair(1.9f, 1.8f), {0.0f, -2.0f}, {0.0f, 1.9f}}) {
        sweep(from, to);
        brush.Kdt_OnStopSculpting();
        ASSERT_TRUE(becomesIdle());
        EXPECT_NE(shapes(), before.back());
        before.push_back(shapes());
    }
    sweep(0, 0.1f); // faster than the worker, which still has to compute most of it
    brush.Kdt_OnStopSculpting();
    // The undo comes while passes of this stroke are still pending. They must not be applied to
    // the ball after it has been restored.
    brush.Kdt_OnUndo();
    ASSERT_TRUE(becomesIdle());
    EXPECT_EQ(shapes(), before[3]);
    brush.Kdt_OnUndo(); // the third stroke's part on the second ball
    // A stroke over two balls has an entry for each. The later one is reverted first, so the
    // second ball is back at its shape after stroke two while the first ball still has stroke
    // three.
    EXPECT_EQ(shapes(), std::pair(before[3].first, before[2].second));
    // The first of these undos reverts the rest of the third stroke, the next ones the second and
    // the first stroke.
    for (int i : {2, 1, 0}) {
        brush.Kdt_OnUndo();
        EXPECT_EQ(shapes(), before[size_t(i)]) << i;
    }
}

// With mirroring on, both sides of a rotated ball change equally.
TEST(Clay, AMirroredBrushSculptsBothSides) {
    Clay world;
    SceneObject& hand = world.create("Hand");
    auto& brush = world.brushOf(hand);
    auto& ball = world.ballToTouch({0, 0, 3});
    ball.object().setEulerAngles({0, 0, 90}); // its local x axis points up
    brush.sid->enableMirror = true;
    // The hand stays between 0.3 and 0.5 above the centre, so the lower half can change by
    // mirroring alone.
    for (float at = 0.3f; at < 0.5f; at += 0.01f) {
        hand.setPosition({0, at, 0});
        world.frame(1 / 60.0f);
        brush.Kdt_OnProcessSculpting();
    }
    brush.Kdt_OnStopSculpting();
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    float up = 0, down = 0;
    const Vertices &now = ball.workingModelData->m_vertices, &rest = ball.initialModelData->m_vertices;
    // Adds up the displacements on both sides of the mirror plane, which is x = 0 in the ball's
    // own coordinates. The position at rest decides the side, since a sculpted vertex could have
    // crossed the plane.
    for (size_t i = 0; i < now.size(); ++i) (rest[i].x > 0 ? up : down) += distance(now[i], rest[i]);
    EXPECT_GT(up, 0.01f);
    EXPECT_NEAR(up, down, up * 0.01f);
}

// One pass moves a vertex by a twentieth of the intensity.
TEST(Clay, BrushesHaveTheirDirectionOnBothSidesAndTheirLimit) {
    Clay world(false);
    SculptingInputData stroke;
    stroke.modelInput = world.ball();
    stroke.modelTransformData = TransformModelData::of(stroke.modelInput->object());
    stroke.intensity = 1;
    // Three different directions, so the result shows which of them was used: the first step has
    // to follow the normal, the mirrored one its own normal, and neither the surface normal.
    stroke.normalVector = up, stroke.mirrorNormalVector = -forward, stroke.surfaceNormal = right;
    AdditionalParams& brush = *stroke.addParams;
    brush.radiusType = RadiusType::Linear;
    // The direction is not normalized. Its length counts: 0.05 * (1, 2, 0) is (0.05, 0.1, 0), and
    // the mirrored side gets the opposite x.
    brush.customDir = {1, 2, 0};
    // Asks for the step of a single vertex at the top of the ball without applying it, so the
    // calls don't influence one another.
    auto expectStep = [&](bool isMirrored, const Vector3& expected) {
        Vector3 step = Plastrel_Thread::Kd_ProcessVertex(stroke, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}, 0, isMirrored);
        EXPECT_LT(distance(step, expected), 1e-5f) << isMirrored << " " << step.x << " " << step.y << " " << step.z;
    };
    expectStep(false, {0, 0.05f, 0});
    expectStep(true, {0, 0, -0.05f});
    brush.sculptType = SculptType::CustomDirection;
    expectStep(false, {0.05f, 0.1f, 0});
    expectStep(true, {-0.05f, 0.1f, 0});
    brush.brushState = BrushState::Lower;
    expectStep(false, {-0.05f, -0.1f, 0});
    // The step has a length of about 0.112. It is within the limit of 0.12 and remains whole; with
    // 0.1 it would go too far and is dropped, not shortened.
    brush.distanceLimit = true, brush.distanceLimitUnits = 0.12f;
    expectStep(false, {-0.05f, -0.1f, 0});
    brush.distanceLimitUnits = 0.1f;
    expectStep(false, Vector3(0));
}

// An object hits one model while the player sculpts another one. The player's brush must not change.
TEST(Clay, AHitDoesNotChangeTheBrushInUse) {
    Clay world;
    auto& brush = world.brushOf(world.create("Hand"));
    auto &ball = world.ballToTouch({0, 0, 3}), &beaten = world.ball({5, 0, 3});
    brush.Kdt_ChangeBrushState(int(BrushState::Lower));
    for (int i = 0; i < 60; ++i) {
        world.frame(1 / 60.0f);
        brush.Kdt_OnProcessSculpting();
        // Uses the same brush object for the hit, in the middle of its own stroke on the other
        // ball.
        if (i == 30) brush.Kdt_OnCustomHitSculpting(&beaten, {5, 1, 3}, {0, 1, 0}, true, 0.5f, 10, false);
    }
    brush.Kdt_OnStopSculpting();
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    auto worst = [](const Plastrel_Model& model) {
        return *std::ranges::max_element(model.workingModelData->m_vertColIncreases);
    };
    EXPECT_GT(worst(beaten), 0);
    // Lowering leaves no bruise. A value above 0 would mean that the settings of the hit had got
    // into the stroke.
    EXPECT_EQ(worst(ball), 0);
    EXPECT_EQ(brush.sid->addParams->brushState, BrushState::Lower);
    // The hit must not cut the stroke in two, so there is still one entry in the history.
    EXPECT_EQ(ball.historyRecords.size(), 1u);
}

// After a reset, the collider has the visible shape again.
TEST(Clay, AResetChangesTheColliderToo) {
    Clay world(false);
    auto& ball = world.ballToTouch({0, 0, 0});
    // Asks the physics and not the mesh: the height at which a ray from above meets the collider.
    auto top = [] { return physics().ray({0, 5, 0}, {0, -1, 0}, 9).point.y; };
    ASSERT_TRUE(world.waitFor([&] { return std::abs(top() - 1) < 0.01f; }));
    world.realtime->Kdt_OnCustomSculpting(&ball, {0, 1, 0}, {0, 1, 0}, true, 0.5f, 20, false);
    world.realtime->Kdt_OnStopSculpting();
    // The collider may follow later than the mesh, so the test waits for the new height and, after
    // the reset, for the old one.
    EXPECT_TRUE(world.waitFor([&] { return top() > 1.1f; }));
    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&ball);
    EXPECT_TRUE(world.waitFor([&] { return std::abs(top() - 1) < 0.01f; }));
}

TEST(Clay, ADeactivatedToolReleasesTheBall) {
    Clay world;
    auto& ball = world.ballToTouch({0, 0, 3});
    SceneObject& hand = world.create("Hand");
    auto& brush = world.brushOf(hand);
    brush.Kdt_ChangeBrushState(int(BrushState::Grab));
    brush.Kdt_ChangeRadius(0.5f);
    world.run(1); // the worker starts
    for (int i = 0; i < 5; ++i) {
        brush.Kdt_OnProcessSculpting();
        world.frames(1);
    }
    EXPECT_TRUE(brush.alreadyGrabbing);
    // Nobody stops the stroke; the deactivation itself has to let go of the ball.
    brush.object().setActive(false);
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    Vertices before = ball.workingModelData->m_vertices;
    brush.object().setActive(true);
    // The hand moves by 0.2 in total. If the ball were still held, the grabbed vertices would
    // follow, and the exact comparison below would fail.
    for (int i = 0; i < 20; ++i) {
        hand.move({0.01f, 0, 0}, true);
        world.frames(1);
    }
    ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    EXPECT_EQ(ball.workingModelData->m_vertices, before);
}

// With and without the worker thread.
TEST(Clay, TheColliderIsUpdatedAfterTheToolWasDeactivated) {
    for (bool multithreading : {true, false}) {
        Clay world(multithreading);
        world.ballToTouch({0, 0, 3});
        auto& brush = world.brushOf(world.create("Hand"), multithreading);
        brush.Kdt_ChangeRadius(0.5f);
        world.run(1);
        for (int i = 0; i < 60; ++i) {
            brush.Kdt_OnProcessSculpting();
            world.frames(1);
        }
        // No stop is given here. The deactivation has to end the stroke, after which the collider
        // is brought up to date.
        brush.object().setActive(false);
        EXPECT_TRUE(world.waitFor([] {
            // The untouched ball is met at a distance of 2, so less than 1.95 means that the
            // collider has risen by more than 0.05 towards the hand.
            return physics().ray(Vector3(0), {0, 0, 1}, 9).distance < 1.95f;
        })) << multithreading;
    }
}

// A stroke ends while its only pass waits for the main thread, and a script moves from one ball to the next without a
// stop.
TEST(Clay, TheColliderIsCompleteHoweverAStrokeEnds) {
    Clay world;
    auto& limit = world.create("Limit").add<SphereCollider>();
    // Far too distant to limit anything. Its purpose is that the pass needs raycasts and has to
    // wait for the main thread.
    limit.object().setPosition({0, -50, 0});
    limit.object().setLayer(19);
    auto &limited = world.ballToTouch({0, 0, 0}), &left = world.ballToTouch({5, 0, 0}),
         &last = world.ballToTouch({9, 0, 0});
    limited.raiseLimitCollider = limit;
    limited.enableRaiseLimit = true;
    auto press = [&](Plastrel_Model& ball, float intensity) {
        world.realtime->Kdt_OnCustomSculpting(&ball, ball.object().position() + Vector3(0, 1, 0), {0, 1, 0}, true, 0.5f,
                                              intensity, false);
    };
    press(limited, 20);
    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the worker waits for raycasts on the main thread
    // The stroke ends before its only pass has a result, so the collider can't be updated yet at
    // this moment.
    world.realtime->Kdt_OnStopSculpting();
    // Thirty frames on one ball and then thirty on the next. The change of the ball has to
    // complete the first collider, since a stop follows only after the last one.
    for (Plastrel_Model* ball : {&left, &last})
        for (int i = 0; i < 30; ++i) press(*ball, 1), world.frame(1 / 30.0f);
    world.realtime->Kdt_OnStopSculpting();
    for (Plastrel_Model* ball : {&limited, &left, &last}) {
        Vector3 above = ball->object().position() + Vector3(0, 5, 0);
        // The ray starts 5 above the centre and meets an untouched ball after 4. Less than 3.95
        // shows that the collider has the raised top.
        EXPECT_TRUE(world.waitFor([&] { return physics().ray(above, {0, -1, 0}, 9).distance < 3.95f; })) << above.x;
    }
}

// The shape changes twice in a frame. Both shapes have equally many vertices, but other seams.
TEST(Clay, SeamsBelongToTheLatestShape) {
    Clay world(false);
    auto& ball = world.ball();
    auto& shapes = ball.object().add<Plastrel_ProceduralPrimitives>();
    // Gives the torus as many segments as the sphere has, so the number of vertices can't reveal
    // that the shape has changed.
    shapes.priv_torusSegments = shapes.priv_torusStack = 32;
    // No frame passes between the two calls, so a search for the seams of the sphere may still be
    // under way when the torus arrives.
    shapes.ProceduralPrimitives_Generate(Plastrel_ProceduralPrimitives::PrimitiveType::Sphere);
    shapes.ProceduralPrimitives_Generate(Plastrel_ProceduralPrimitives::PrimitiveType::Torus);
    ASSERT_TRUE(world.waitFor([&] { return !ball.findsSeams(); }));
    ASSERT_TRUE(ball.workingModelData->m_seams && !ball.workingModelData->m_seams->empty());
    // Seams of the sphere would connect vertices of the torus that are far apart, and they would
    // count as open.
    EXPECT_EQ(openSeams(ball), 0);
}

// A panel's buttons are pressed while a large ball is still being initialized.
TEST(Clay, CommandsIgnoreABallThatIsNotReady) {
    Clay world;
    auto shape = PlastrelGeometry_Sphere::GetPrimitive(80, 80, 1, 360, 180, "ball");
    size_t count = shape->vertices.size();
    SceneObject& object = world.create("Ball");
    object.add<MeshRenderer>().setSharedMesh(shape);
    auto& ball = object.add<Plastrel_Model>();
    world.realtime->lockedModelTarget = ball;
    world.frames(1);
    // A precondition of the test: if the ball were ready by now, the commands below would have
    // something to work on.
    ASSERT_FALSE(ball.workingModelData);
    EXPECT_NO_THROW(world.realtime->Kdt_SubdivideTarget());
    EXPECT_NO_THROW(world.realtime->Kdt_FlipTarget());
    EXPECT_NO_THROW(world.realtime->Kdt_TryCloseSeamsTarget(0.1f));
    EXPECT_EQ(shape->vertices.size(), count) << "other objects have this mesh, too";
    ASSERT_TRUE(world.waitFor([&] { return ball.isInitialized; }));
    // None of the ignored commands may have been carried out later, so the number is that of the
    // original shape.
    EXPECT_EQ(ball.workingModelData->m_vertices.size(), count);
}

TEST(Clay, ACopyIsSculptedWithoutTheOriginal) {
    Clay world(false);
    auto& ball = world.ball();
    SceneObject& object = Template::of(ball.object())->instantiate(world);
    object.setPosition({5, 0, 0});
    world.frames(2);
    auto& copy = *object.get<Plastrel_Model>();
    world.hit(copy, {5, 1, 0});
    EXPECT_GT(largestRadius(copy), 1.001f);
    EXPECT_EQ(copy.mesh()->vertices.list(), copy.workingModelData->m_vertices);
    // The original shows its initial vertices. If the two shared a mesh or its data, the hit would
    // have changed it as well.
    EXPECT_EQ(ball.mesh()->vertices.list(), ball.initialModelData->m_vertices);
}

TEST(Clay, UndoSkipsDestroyedBalls) {
    Clay world(false);
    auto &kept = world.ball(), &gone = world.ball({5, 0, 0});
    // The ball that is destroyed is sculpted last, so its entry is the first one an undo would
    // come to.
    for (Plastrel_Model* ball : {&kept, &gone}) {
        world.realtime->Kdt_OnCustomSculpting(ball, ball->object().position() + Vector3(0, 1, 0), {0, 1, 0}, true, 0.5f,
                                              9, true);
        world.realtime->Kdt_OnStopSculpting();
        EXPECT_GT(largestRadius(*ball), 1.01f);
        world.frames(1);
    }
    gone.object().destroyNow();
    // One undo is enough: it passes over the entry of the destroyed ball and reverts the stroke on
    // the other one.
    world.realtime->Kdt_OnUndo();
    EXPECT_NEAR(largestRadius(kept), 1, 1e-5f);
}

// Each click presses the heart into the ball once, and each undo reverts one click.
TEST(Clay, EachClickOfTheExampleStampsOnce) {
    for (bool multithreading : {true, false}) {
        Clay world(multithreading);
        auto& ball = world.ballToTouch({0, 0, 0});
        auto& eye = world.create("Eye").add<Camera>();
        // Looks straight down from 4, and the mouse is put on the pixel that shows the top of the
        // ball.
        eye.object().setPose({0, 4, 0}, euler(90, 0, 0));
        Input& input = world.part<Input>();
        input.moveMouse(Vector2(eye.worldToScreenPoint({0, 1, 0})));
        Vm vm;
        vm.setGlobal("brush", Value(*world.realtime));
        vm.setGlobal("ball", Value(ball));
        vm.setGlobal("eye", Value(eye));
        vm.run(R"(local stamp = engine.Create("Stamp"):AddComponent("KdExampleCustomHeightmapSculpting")
            stamp.realtimeSculpting, stamp.targetModel, stamp.mainCam = brush, ball, eye
            stamp.sampleBrush, stamp.customIntensity = stamp.object, 0.01
            stamp.heightmapBrushObject = engine.Load("pictures/heart_stamp", Plastrel_HeightmapBrushSrc))");
        std::vector<Vertices> shapes{ball.workingModelData->m_vertices};
        for (int click = 0; click < 9; ++click) {
            input.report(MouseButton::Left, true);
            // The button is down for exactly one frame. The frames while waiting come after its
            // release, so a second stamp would be a mistake.
            world.frame(1 / 60.0f);
            input.report(MouseButton::Left, false);
            ASSERT_TRUE(world.waitFor([&] { return world.isIdle(); }));
            world.frames(2, 1 / 60.0f);
            // Compares the click with the shape before it; the sum of several clicks could hide
            // one that did nothing.
            EXPECT_NE(ball.workingModelData->m_vertices, shapes.back()) << "click " << click << " " << multithreading;
            shapes.push_back(ball.workingModelData->m_vertices);
        }
        // The first pop removes the present shape, so that an undo is compared with the one before
        // it. Ten shapes make nine undos, and the last one gives the untouched ball.
        for (shapes.pop_back(); !shapes.empty(); shapes.pop_back()) {
            world.realtime->Kdt_OnUndo();
            EXPECT_EQ(ball.workingModelData->m_vertices, shapes.back()) << shapes.size() << " " << multithreading;
        }
    }
}

// Whatever happens to a ball while two hands sculpt it, nothing hangs and all vertices stay finite.
TEST(Clay, SurvivesChangesDuringAStroke) {
    Clay world;
    auto& second = world.create("Second").add<Plastrel_Realtime>();
    second.Kdt_Setup(nullptr, nullptr, true, true);
    Ref<Plastrel_Model> ball = world.ball(Vector3(0), 24);
    // Besides one sensible radius, there are zero, a negative, a tiny, a huge and an infinite one,
    // which could lead to a division by zero or to overflow.
    const float radii[] = {0, -1, 1e-6f, 0.3f, 1e6f, std::numeric_limits<float>::infinity()};
    for (int i = 0; i < 400; ++i) {
        world.realtime->lockedModelTarget = ball;
        world.realtime->lockedSculpting = true;
        // The radii of the two hands change every three and every five rounds, so they meet in
        // different combinations. The brush raises and lowers in turn.
        world.realtime->Kdt_OnCustomSculpting(ball, {0, 1, 0}, {0, 1, 0}, i % 2, radii[i / 3 % 6], 0.01f, true);
        second.Kdt_OnCustomHitSculpting(ball, {0, -1, 0}, {0, -1, 0}, true, radii[i / 5 % 6], 1);
        // A change happens in some of the 23 rounds of a cycle, and 400 rounds contain 17 whole
        // cycles.
        switch (i % 23) {
        case 3: world.realtime->Kdt_OnUndo(); break;
        case 6:
            // A subdivision almost quadruples the vertices. Without this bound, the ball would
            // soon be too large for the test.
            if (ball->workingModelData->m_vertices.size() < 5000) world.realtime->Kdt_SubdivideTarget();
            break;
        case 9: ball->RestoreOriginalMesh(); break;
        case 11: world.realtime->Kdt_SmoothTarget(); break;
        // As 23 is odd, the cycles alternate between a height of 1 and one of 0. A flat ball has
        // no inverse transformation, which the computation has to withstand.
        case 13: ball->object().setLocalScale({1, float(i % 2), 1}); break;
        case 15: Plastrel_Thread::Instance()->Kd_CheckThread(true, 0, true); break;
        case 17: ball->ManuallyResetComponent(); break;
        // With a scale of 0, game time stands still while frames go on.
        case 19: world.clock.scale = float(i % 2); break;
        case 21: ball->object().destroyNow(), ball = world.ball(Vector3(0), 24); break;
        }
        world.frame(i % 3 ? 1 / 120.0f : 1 / 30.0f);
        ASSERT_EQ(ball->mesh()->validationError(), "") << i;
        // The pause lasts to the end of the round, so the worker can't write to the vertices while
        // they are checked.
        SculptingPause pause(world);
        for (const Vector3& v : ball->workingModelData->m_vertices) ASSERT_TRUE(isFinite(v)) << i;
    }
    world.clock.scale = 1;
    world.realtime->Kdt_OnStopSculpting();
    EXPECT_TRUE(world.waitFor([&] { return world.isIdle(); }));
}

// A script replaces the ball's mesh during hits, without notifying the model.
TEST(Clay, CanGetAnotherMeshDuringHits) {
    Clay world;
    auto& ball = world.ball();
    for (int i = 0; i < 20; ++i) {
        world.hit(ball, {0, 1, 0});
        // The renderer gets a box while the model still has the data of a ball. The model learns
        // of it two rounds later, when it is registered again, and hits go on in between.
        if (i % 4 == 1) ball.meshFilter->sharedMesh = Mesh::box();
        if (i % 4 == 3) ball.RegisterModel(true);
        world.frame(0.01f);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        EXPECT_EQ(ball.mesh()->validationError(), "") << i;
    }
    EXPECT_TRUE(world.waitFor([&] { return world.isIdle(); }));
    ASSERT_TRUE(world.waitFor([&] { return !ball.findsSeams(); }));
    ball.RecordHistory();
    // Registers the model again while its undo is still at work, so the data can be exchanged
    // under the undo's hands. Mesh and working data have to agree in the end.
    ball.UpdateVertices.add([&](const Vertices&) { ball.RegisterModel(true); }); // while the undo refreshes the mesh
    ball.UndoHistory();
    EXPECT_EQ(ball.mesh()->validationError(), "");
    EXPECT_EQ(ball.mesh()->vertices.list(), ball.workingModelData->m_vertices);
}

TEST(Clay, TheDispatcherAnswersEveryWaitingThread) {
    TestWorld world;
    auto& dispatcher = Plastrel_MainThreadDispatcher::Instance();
    EXPECT_TRUE(Plastrel_MainThreadDispatcher::ask([] {})); // on the main thread: at once
    std::atomic<int> answers{0};
    std::atomic<bool> hasStopped{false};
    // Each question adds a different power of ten, so the sum tells which one was answered
    // wrongly. The first succeeds and adds 1, the second throws and adds 10, and the third has
    // nobody to run it and adds 100.
    std::jthread worker([&] {
        answers += Plastrel_MainThreadDispatcher::ask([] {}) ? 1 : 0;
        answers += Plastrel_MainThreadDispatcher::ask([] { throw Error("no"); }) ? 0 : 10;
        // Holds the third question back until the main thread has stopped making frames, or it
        // would be answered like the others.
        hasStopped.wait(false);
        answers += Plastrel_MainThreadDispatcher::ask([] {}) ? 0 : 100;
    });
    for (int i = 0; i < 2000 && answers < 11; ++i)
        world.frame(0.01f), std::this_thread::sleep_for(std::chrono::milliseconds(1));
    hasStopped = true;
    hasStopped.notify_one();
    // Gives the worker time to ask and to wait. The destruction then has to answer with false, or
    // the join below would never return.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    dispatcher.object().destroyNow();
    worker.join();
    EXPECT_EQ(answers, 111);
    EXPECT_FALSE(Plastrel_MainThreadDispatcher::Exists());
}

TEST(Clay, MasksAndWeightsProtectVertices) {
    Clay world(false);
    auto& ball = world.ball();
    // The submesh is loaded from a file, as in the game, and names the first three vertices.
    files::write(world.dataFolder / "top.json",
                 std::string_view(R"({"type": "Plastrel_SubMesh", "subMesh": {"vertexIndices": [0, 1, 2]}})"));
    content().addFolder(world.dataFolder);
    ball.subMeshList = {content().load<Plastrel_SubMesh>("top")};
    ball.SetSubmeshMask(1);
    Vm vm;
    vm.setGlobal("ball", Value(ball));
    // Lua counts from 1, so entry 3 is the vertex 2, the last one of the submesh, and entry 4 is
    // the first vertex outside it.
    EXPECT_TRUE(vm.run("return ball.verticesMask[3] and not ball.verticesMask[4]").flag());
    world.hit(ball, {0, 1, 0});
    EXPECT_GT(ball.workingModelData->m_vertColIncreases[0], 0); // coloured, not moved
    EXPECT_EQ(ball.workingModelData->m_vertices[0], ball.initialModelData->m_vertices[0]);
    ball.SetSubmeshMask(0);
    // Unlike the mask, a weight of 0 also keeps the colour from changing. The mask is removed
    // before, so it can't be the cause.
    std::fill(ball.sculptingWeights.begin(), ball.sculptingWeights.end(), 0.0f);
    // The bruise that the first hit has left on a vertex outside the mask. It is used twice: as
    // the value that must not change and, below, as the measure for a full hit.
    float before = ball.workingModelData->m_vertColIncreases[40];
    world.hit(ball, {0, 1, 0});
    EXPECT_EQ(ball.workingModelData->m_vertColIncreases[40], before);
    auto& tough = world.ball({5, 0, 0});
    std::fill(tough.sculptingWeights.begin(), tough.sculptingWeights.end(), 0.5f);
    world.hit(tough, {5, 1, 0});
    EXPECT_GT(before, 0.01f);
    // Half the weight gives half the bruise for the same hit.
    EXPECT_NEAR(tough.workingModelData->m_vertColIncreases[40], before / 2, 0.01f * before);
}

TEST(Clay, ScriptsReceiveVerticesAndChangeThem) {
    Clay world(false);
    auto& ball = world.ball();
    Vm vm;
    vm.setGlobal("ball", Value(ball));
    // The listener keeps the list, compares it with the model's own one and writes to it. Index 1
    // in Lua is vertex 0 in C++.
    vm.run(R"(ball.UpdateVertices:add(function(vertices)
        kept, same = vertices, vertices == ball.workingModelData.m_vertices
        vertices[1] = engine.Vector3(0, 5, 0)
    end))");
    ball.RefreshVertices();
    EXPECT_TRUE(vm.run("return same").flag());
    EXPECT_EQ(ball.workingModelData->m_vertices[0], Vector3(0, 5, 0));
    world.hit(ball, {0, 1, 0}); // raises the event as well
    EXPECT_TRUE(vm.run("return same").flag());
    // The change is made here and read through the list that the script has kept, so the script
    // must hold the list itself and not a copy.
    ball.workingModelData->m_vertices[0] = {0, 6, 0};
    EXPECT_TRUE(vm.run("return kept[1].y == 6").flag());
    // Raised by a script with a list of its own. The listener writes 5 to that one and keeps it,
    // while the ball still has 6, so the two are told apart.
    vm.run("ball.UpdateVertices:raise({engine.Vector3(1, 2, 3)})");
    EXPECT_TRUE(vm.run("return kept[1].y == 5").flag());
    vm.run("ball.maskArea = Plastrel_Model.MaskArea.Negative");
    EXPECT_EQ(ball.maskArea, MaskArea::Negative);
}

// Scenes contain the settings of a ball, but no mesh.
TEST(Clay, ABallFromASceneHasItsShape) {
    Clay world;
    // The order in the scene must not matter: the model may start before its shape has been
    // generated.
    for (bool isModelFirst : {false, true}) {
        std::string
            shape = R"({"type": "Plastrel_ProceduralPrimitives", "primitiveType": "Sphere", "priv_sphereRadius": 0.2})",
            model = R"({"type": "Plastrel_Model"})";
        auto scene = Template::parse(R"({"components": [{"type": "engine.MeshFilter"}, )" +
                                         (isModelFirst ? model + ", " + shape : shape + ", " + model) + "]}",
                                     "ball");
        SceneObject& ball = scene->instantiate(world);
        auto& clay = *ball.get<Plastrel_Model>();
        ASSERT_TRUE(world.waitFor([&] { return clay.isInitialized; }));
        EXPECT_NEAR(largestRadius(clay), 0.2f, 1e-5f) << isModelFirst;
        // The 32 segments in each direction need 33 rows and columns of vertices.
        EXPECT_EQ(ball.get<MeshFilter>()->sharedMesh->vertexCount(), 33 * 33) << isModelFirst;
    }
}

struct BakedClay : Studio {};
TEST_F(BakedClay, OffsetsAreBakedIntoATexture) {
    content().addFolder(SOURCE_FOLDER "/content");
    auto& plane = put(PlastrelGeometry_Plane::GetPrimitive(9, 1, 1, "plane"), Studio::unlit({1, 1, 1, 1}), Vector3(0));
    auto& model = plane.object().add<Plastrel_Model>();
    ASSERT_TRUE(world.runUntil([&] { return model.isInitialized; }));
    // The plane has 9 by 9 vertices, so the middle is 4 * 9 + 4 = 40. The other offsets remain 0.
    model.hairModelData[40] = {0, 0.02f, 0}; // the middle
    ASSERT_TRUE(model.BakeDeformation());
    world.frames(5);
    Plastrel_BakeHeightmap& bake = *model.bakeHeightmapComp;
    // The largest offset becomes the scale of the texture, by which the values are multiplied when
    // they are read.
    EXPECT_NEAR(bake.maxDeformation, 0.02f, 1e-6f);
    auto read = make<Texture>(bake.textureSize, bake.textureSize, PixelFormat::RGBAFloat, false, true);
    ASSERT_TRUE(Drawing::current().read(bake.heightmap, *read));
    Color top = read->pixel(256, 256), rest = read->pixel(20, 20);
    // A channel stores 0.5 for no offset and 1 for the largest one: (1 - 0.5) * 2 * 0.02 gives
    // 0.02 again. So negative offsets fit in as well.
    EXPECT_NEAR((top.g - 0.5f) * 2 * bake.maxDeformation, 0.02f, 0.0005f);
    EXPECT_NEAR(rest.g, 0.5f, 0.01f);
    model.bakeHeightmapComp->SaveHeightmap((world.dataFolder / "map.png").string());
    EXPECT_TRUE(std::filesystem::exists(world.dataFolder / "map.png"));

    // The offsets change while the object is hidden, and just before.
    for (bool isHidden : {true, false}) {
        float height = isHidden ? 0.03f : 0.04f;
        // In the first round the plane is hidden before the change. In the second one it is hidden
        // right after the bake, before any frame could carry it out.
        plane.object().setActive(!isHidden);
        model.hairModelData[40] = {0, height, 0};
        model.BakeDeformation();
        plane.object().setActive(false);
        world.frames(2);
        plane.object().setActive(true);
        world.frames(5);
        // The heights differ from round to round, so a value left over from the previous bake
        // can't pass.
        EXPECT_NEAR(plane.block().getFloat("_MaxDeformation"), height, 1e-6f);
    }
}

TEST(Clay, InputStartsHoldsAndStopsAStroke) {
    Clay world(false);
    auto& ball = world.ball();
    SceneObject& tools = world.create("Tools");
    auto& brush = tools.add<Plastrel_Realtime>();
    brush.Kdt_Setup(nullptr, nullptr, false, true);
    auto& sample = tools.add<Plastrel_InputSample>();
    sample.onCreate();
    // Fills in what the brush would otherwise find with its ray, so the input can be tested
    // without a camera or a hand.
    brush.sid->modelInput = ball;
    brush.sid->worldPoint = {0, 1, 0};
    brush.sid->normalVector = {0, 1, 0};
    brush.sid->modelTransformData = TransformModelData::of(ball.object());
    brush.casting = true;
    Input& input = world.part<Input>();
    int down = 0, hold = 0, up = 0;
    sample.pcInputKeyEvents.push_back({"undo", Key::U, {}});
    sample.pcInputKeyEvents[0].inputEvents.OnDownEvent.add([&] { ++down; });
    sample.pcInputKeyEvents[0].inputEvents.OnHoldEvent.add([&] { ++hold; });
    sample.pcInputKeyEvents[0].inputEvents.OnUpEvent.add([&] { ++up; });
    input.report(MouseButton::Left, true);
    input.report(Key::U, true);
    // Of three frames with the key held, the first reports the press and the other two the hold.
    // The release follows later, which makes 1, 2 and 1.
    world.frames(3);
    EXPECT_TRUE(brush.sid->keepRefreshing);
    EXPECT_GT(largestRadius(ball), 1.0001f);
    input.report(MouseButton::Left, false);
    input.report(Key::U, false);
    world.frames(2);
    EXPECT_FALSE(brush.sid->keepRefreshing);
    EXPECT_EQ(std::tuple(down, hold, up), std::tuple(1, 2, 1));

    // Sets the main input by the name of a key, as the data of a scene does. From here on, the
    // space bar starts the stroke instead of the mouse button.
    JsonReader().readFields(classOf(sample), &sample, {{"pcMainInput", "Space"}});
    for (bool held : {true, false}) {
        brush.casting = true;
        input.report(Key::Space, held);
        world.frames(2);
        EXPECT_EQ(brush.sid->keepRefreshing, held);
    }

    // A stroke also ends when a script turns the input off.
    for (bool isDisabled : {true, false}) {
        brush.casting = true;
        input.report(Key::Space, true);
        world.frames(2);
        EXPECT_TRUE(brush.sid->keepRefreshing);
        // The two ways are tested apart: first the component is disabled while it may send events,
        // then it stays enabled but may not send them. The key is held down all the time, so the
        // end of the stroke can't come from a release.
        sample.setEnabled(!isDisabled);
        sample.sendInputEvents = isDisabled;
        world.frames(2);
        EXPECT_FALSE(brush.sid->keepRefreshing) << isDisabled;
        // The next round has to begin with an enabled component. Its events are on already,
        // because the first round set them so.
        sample.setEnabled(true);
    }
}

// On a phone, the brush follows the first finger and works while this touches the screen.
TEST(Clay, AFingerSculptsWhereItTouches) {
    Clay world(false);
    auto& ball = world.ballToTouch({0, 0, 3});
    auto& eye = world.create("Eye").add<Camera>();
    SceneObject& tools = world.create("Tools");
    auto& brush = tools.add<Plastrel_Realtime>();
    brush.targetPlatform = Plastrel_Realtime::TargetPlatform::Mobile;
    brush.Kdt_Setup(&eye, &world.create("Ring"), false, false);
    tools.add<Plastrel_InputSample>();
    world.frames(2);
    Input& input = world.part<Input>();
    // The point is 0.4 beside the centre of the ball and just below its front. The finger gets the
    // pixel at which the camera shows it.
    Vector2 right(eye.worldToScreenPoint({0.4f, 0, 2.1f}));
    for (TouchPhase phase : {TouchPhase::Began, TouchPhase::Moved, TouchPhase::Moved, TouchPhase::Moved}) {
        // The finger's number is arbitrary, so the brush can't rely on fingers being counted from
        // 0.
        input.report(7, phase, right);
        world.frames(5);
    }
    EXPECT_TRUE(brush.sid->keepRefreshing);
    input.report(7, TouchPhase::Ended, right);
    world.frames(3);
    EXPECT_FALSE(brush.sid->keepRefreshing);
    float aside = 0, moved = 0;
    const Vertices &now = ball.workingModelData->m_vertices, &rest = ball.initialModelData->m_vertices;
    // The same point in the ball's own coordinates is (0.4, 0, -0.9), since the ball is at z = 3.
    // Vertices within 0.25 of it may move; the others have to stay exactly in place, which shows
    // that the brush did not start in the middle of the screen.
    for (size_t i = 0; i < now.size(); ++i)
        (distance(rest[i], {0.4f, 0, -0.9f}) < 0.25f ? moved : aside) += distance(now[i], rest[i]);
    EXPECT_GT(moved, 0.001f);
    EXPECT_EQ(aside, 0);
}
