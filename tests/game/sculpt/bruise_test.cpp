/*
 * Hits patients in a simulated world and checks the bruises on their skin. A hit goes through the
 * brush to a worker thread, which changes the skin's working model data, and the frames of the
 * main thread bring the result to the mesh. So a test waits until the body is bound, hits it, lets
 * the worker become idle and then compares the working data with the initial data. The last two
 * tests need no patient: they bind plain spheres to check the start of the binding itself.
 */
#include "engine/animation/animator.h"
#include "engine/graphics/lod_group.h"
#include "game/props/syringe.h"
#include "game/sculpt/black_and_blue.h"
#include "game/sculpt/collision_deformation.h"
#include "game/sculpt/ragdoll_sculpting_raycaster.h"
#include "tests/game/patient/patient.h"

using namespace engine;

namespace {
// Patients on a floor, and the worker thread that computes their bruises. Tests have to wait for its results.
struct Brawl : PatientScene {
    Plastrel_Realtime& brush;
    Plastrel_Model& skin;

    // The base class has to build the world and the patient first, since both references are taken
    // from them. The constructor returns after the binding has finished, so a test can hit the
    // skin at once.
    Brawl() : brush(sculpting(world)), skin(*patient.descendant("body")->get<Plastrel_Model>()) {
        // Hits never kill the patient.
        for (auto* muscle : patient.allInChildren<MuscleCollisionBroadcaster>()) muscle->deathThreshold = 0;
        EXPECT_TRUE(waitFor([&] { return isBound(patient); }));
    }
    // Static, because it runs in the initializer list and needs nothing but the world. The third
    // argument of the setup turns the worker thread on.
    static Plastrel_Realtime& sculpting(World& world) {
        auto& brush = world.create("Sculpting").add<Plastrel_Realtime>();
        brush.Kdt_Setup(nullptr, nullptr, true, true);
        return brush;
    }
    // A patient without helpers counts as unbound; without the check for an empty list, all_of
    // would be true for it. The model is looked at only after its helper has finished.
    static bool isBound(SceneObject& patient) {
        auto parts = patient.allInChildren<Plastrel_ModelBindingHelper>();
        return !parts.empty() && std::ranges::all_of(parts, [](auto* part) {
            return part->isRunInitFinish && !part->model->findsSeams();
        });
    }
    // Runs up to 5000 frames with a millisecond of real sleep after each, because the worker needs
    // real time and not game time. That is at least 5 seconds of waiting and about 69 seconds in
    // the world. The condition is tested before a frame, so one that already holds costs none.
    template <class Condition> bool waitFor(Condition condition) {
        for (int i = 0; i < 5000; ++i) {
            if (condition()) return true;
            world.frame(1 / 72.0f);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return false;
    }
    // Both values have to agree in the same check: no passes are counted and the worker reports
    // that it is done.
    bool becomesIdle() {
        return waitFor([] { return Plastrel_Thread::threadProcessTimes == 0 && Plastrel_Thread::threadDone; });
    }
    // The centre of all bruises in the body's current pose.
    static Vector3 centreOfBruises(Plastrel_Model& skin) {
        // The baked vertices have to be renewed first, or the centre would belong to an older
        // pose.
        skin.UpdateBakeVertices();
        Vector3 sum(0);
        float weight = 0;
        auto& bruises = skin.workingModelData->m_vertColIncreases;
        // A mean weighted by strength: a vertex with 0.6 pulls the centre three times as much as
        // one with 0.2.
        for (size_t i = 0; i < bruises.size(); ++i) sum += skin.bakeVertices[i] * bruises[i], weight += bruises[i];
        // Without a bruise the weight is 0 and can't be divided by. The result is then a point far
        // away, so that a check of the distance fails.
        return skin.object().toWorld(weight > 0 ? sum / weight : Vector3(1e3f));
    }
    // The pause lasts until the value has been read, so the worker can't change the list
    // meanwhile. The list must not be empty, because the iterator to its maximum is dereferenced.
    static float strongestBruise(const Plastrel_Model& skin) {
        SculptingPause pause(World::current());
        return *std::ranges::max_element(skin.workingModelData->m_vertColIncreases);
    }
    // A ball that reacts to hits as props do.
    Plastrel_CollisionDeformation& ball(const Vector3& at, const Vector3& velocity) {
        // Without gravity, the ball keeps its line and speed until it hits something, and one with
        // zero velocity hovers where it was put.
        SceneObject& ball = world.create("Ball");
        ball.setPosition(at);
        ball.add<SphereCollider>().setRadius(0.03f);
        auto& body = ball.add<Body>();
        body.setMass(1);
        body.setUsesGravity(false);
        body.setVelocity(velocity);
        ball.add<HitCollisionReaction>().ragdollLayer = 1 << 27;
        return ball.add<Plastrel_CollisionDeformation>();
    }
};
}

TEST(Bruise, IsLeftWhereANeedleComesOut) {
    Brawl brawl;
    SceneObject& forearm = *brawl.muscle("L Forearm").transform;
    Vector3 middle = forearm.allInChildren<Collider>().front()->bounds().center;
    SceneObject &object = brawl.world.create("Syringe"), &tip = brawl.world.create("Tip", &object);
    auto& syringe = object.add<SyringeControll>();
    syringe.hitNpcTr = tip;
    syringe.HitRadio = 0.03f;
    syringe.OnPunctureBreak(&forearm); // far from the patient
    EXPECT_TRUE(brawl.becomesIdle());
    EXPECT_EQ(Brawl::strongestBruise(brawl.skin), 0);
    // Turned by 90 degrees about the y axis, the tip looks along x, from 0.12 beside the middle of
    // the arm towards it.
    tip.setPose(middle - Vector3(0.12f, 0, 0), euler(0, 90, 0)); // beside the arm, because the elbow is above it
    syringe.OnPunctureBreak(&forearm);
    ASSERT_TRUE(brawl.waitFor([&] { return Brawl::strongestBruise(brawl.skin) > 0; }));
    EXPECT_TRUE(brawl.becomesIdle());
    // Repeats the needle's line from the unchanged tip to find out where it meets the arm. The
    // length of 0.2 reaches past the middle, which is 0.12 away.
    Vector3 hit = physics().ray(tip.position(), tip.forward(), 0.2f).point;
    EXPECT_LT(distance(Brawl::centreOfBruises(brawl.skin), hit), 0.04f); // the arm moves in the meantime
}

// A ball hits an arm: the skin is bruised there, swells outwards and stays closed, and the muscle reports one hit.
TEST(Bruise, AppearsWhereAnObjectHits) {
    Brawl scene;
    scene.patient.inChildren<Animator>()->setBool("sits", true);
    scene.world.run(2);
    Muscle& arm = scene.muscle("L Forearm");
    int hits = 0;
    // The callback also reports events that are no hits, so its last argument is added instead of
    // counting the calls.
    arm.transform->get<MuscleCollisionBroadcaster>()->OnHitCallback.add(
        [&](Vector3, Vector3, bool, bool isHit) { hits += isHit; });
    Vector3 middle = arm.transform->toWorld({-0.1f, 0, 0});
    // The ball starts 0.3 above the arm and falls with 6 per second, so it arrives within 0.05
    // seconds, or about four frames.
    auto& ball = scene.ball(middle + Vector3(0, 0.3f, 0), {0, -6, 0});
    // The radius serves as the sign that the ball has noticed its hit. The position is copied at
    // once, because a later hit could overwrite it.
    ASSERT_TRUE(scene.waitFor([&] { return ball.radius > 0; }));
    Vector3 struck = ball.hitPos;
    int frames = 0;
    // The colours of the mesh differ from the initial ones as soon as a first result is visible.
    // The sleep gives the worker time between the frames, so the limit of three measures the delay
    // in frames and not the speed of the computer.
    for (; frames < 10 && scene.skin.mesh()->colors == scene.skin.initialModelData->m_colors; ++frames) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        scene.world.frame(1 / 72.0f);
    }
    EXPECT_LE(frames, 3);
    ASSERT_TRUE(scene.becomesIdle());
    // Two more frames, because the mesh itself is compared with the working data below.
    scene.world.frames(2);
    EXPECT_EQ(hits, 1);
    EXPECT_GT(Brawl::strongestBruise(scene.skin), 0.2f);
    EXPECT_LT(distance(struck, middle), 0.08f);

    const ModelData &now = *scene.skin.workingModelData, &rest = *scene.skin.initialModelData;
    int swollen = 0;
    for (size_t i = 0; i < now.m_vertices.size(); ++i) {
        Vector3 moved = now.m_vertices[i] - rest.m_vertices[i];
        // A masked vertex may be coloured but has to stay in place. The others move along their
        // initial normal in proportion to their bruise: with a limit of 0.01 and a bruise of 0.5,
        // by 0.005.
        bool swells = now.m_vertColIncreases[i] > 0 && !scene.skin.verticesMask[i];
        EXPECT_LT(distance(moved, swells
                                      ? rest.m_normals[i] * (scene.skin.hitDeformationLimit * now.m_vertColIncreases[i])
                                      : Vector3(0)),
                  1e-4f);
        swollen += swells;
    }
    EXPECT_GT(swollen, 5);
    // A seam is a pair of vertices at the same place. If a hit moved them apart, a gap would show
    // in the skin.
    for (auto [a, b] : *now.m_seams) EXPECT_LT(distance(now.m_vertices[size_t(a)], now.m_vertices[size_t(b)]), 1e-6f);
    EXPECT_EQ(scene.skin.mesh()->vertices.list(), now.m_vertices);

    // The coarser level of detail shows the bruise, too.
    for (const LodLevel& level : scene.skin.object().get<LodGroup>()->levels)
        for (auto& renderer : level.renderers)
            if (auto* coarse = dynamic_cast<SkinnedMeshRenderer*>(renderer.get());
                coarse && coarse->object().name() == "body_LOD1") {
                // The colours may reach the coarser mesh later than the skin, hence the wait. A
                // vertex counts as bruised when its green is below 0.95.
                EXPECT_TRUE(scene.waitFor([&] {
                    return std::ranges::any_of(coarse->sharedMesh->colors.list(),
                                               [](const Color& c) { return c.g < 0.95f; });
                }));
            }

    // Collisions don't bruise a kinematic body, but scripts can.
    float before = Brawl::strongestBruise(scene.skin);
    scene.body.setMode(RagdollController::Mode::Kinematic);
    scene.world.run(1);
    // Goes the way of a collision, which has to be ignored now. The direct call of
    // ApplyForceToModel below skips that decision and has to work in the same state.
    ball.OnHitReactionCallback(6, arm.transform->get<Collider>(), struck, {0, -1, 0}, true);
    ASSERT_TRUE(scene.becomesIdle());
    EXPECT_EQ(Brawl::strongestBruise(scene.skin), before);
    ball.ApplyForceToModel(6, struck, {0, -1, 0}, arm.transform);
    ASSERT_TRUE(scene.becomesIdle());
    EXPECT_GT(Brawl::strongestBruise(scene.skin), before);
}

// On every part and in every pose, the bruise surrounds the point of the hit.
TEST(Bruise, IsWithinMillimetresOfTheHit) {
    Brawl scene;
    scene.patient.inChildren<Animator>()->setBool("sits", true);
    scene.world.run(2);
    for (const char* name : {"L Forearm", "R Calf", "R Hand", "Head"}) {
        // Without the reset, the strongest bruise could be that of the previous limb.
        Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&scene.skin);
        scene.world.run(1); // the patient sits upright again after the previous hit
        SceneObject& limb = *scene.muscle(name).transform;
        // The start lies half a metre in front of the limb, so the closest point of the collider
        // is on its front, and the blow goes back along z.
        Vector3 start = limb.toWorld({-0.08f, 0, 0}) + Vector3(0, 0, 0.5f);
        Vector3 there = limb.get<Collider>()->closestPoint(start);
        // The ball touches nothing up there. It only lends its component, through which the force
        // is applied directly.
        auto& ball = scene.ball({0, 5, 0}, Vector3(0));
        scene.world.frames(2);
        scene.skin.UpdateBakeVertices(); // the patient moves while the bruise is computed
        // Copies the skin in world coordinates just before the blow, as the point of the hit
        // refers to this pose.
        std::vector<Vector3> skin = scene.skin.bakeVertices;
        for (Vector3& v : skin) v = scene.skin.object().toWorld(v);
        ball.ApplyForceToModel(5, there, {0, 0, -1}, &limb);
        Vector3 struck = ball.hitPos;
        EXPECT_LT(distance(ball.hitPos, there), 0.06f) << name; // a head is not exactly a capsule
        ASSERT_TRUE(scene.becomesIdle());
        auto& bruises = scene.skin.workingModelData->m_vertColIncreases;
        size_t worst = size_t(std::ranges::max_element(bruises) - bruises.begin());
        ASSERT_GT(bruises[worst], 0.1f) << name;
        float nearest = 1; // vertices are some millimetres apart
        for (const Vector3& v : skin) nearest = std::min(nearest, distance(v, struck));
        // No vertex can be closer than the nearest one, so the limit is relative to it: if that is
        // 4 millimetres away, the most bruised vertex may be up to 9 away.
        EXPECT_LT(distance(skin[worst], struck), nearest + 0.005f) << name;
        ball.object().destroyNow();
    }
}

// Lips and eyelids keep their shape, however often the face is hit.
TEST(Bruise, AFaceSwellsWithoutFolding) {
    Brawl scene;
    scene.skin.hitDeformationLimit = 0.015f; // more than the patients of the game swell
    Vector3 face = scene.muscle("Head").transform->allInChildren<Collider>().front()->bounds().center;
    // The hits are given without a frame between them, so they pile up on the same spot before the
    // worker has finished them.
    for (int i = 0; i < 30; ++i)
        scene.brush.Kdt_OnCustomHitSculpting(&scene.skin, face, {0, 0, 1}, true, 0.2f, 10, false);
    ASSERT_TRUE(scene.becomesIdle());
    const ModelData &now = *scene.skin.workingModelData, &rest = *scene.skin.initialModelData;
    int folded = 0, swollen = 0;
    for (size_t t = 0; t < now.m_triangles.size(); t += 3) {
        const int* corner = &now.m_triangles[t];
        // The cross product of two edges is perpendicular to the triangle. If the products of now
        // and of the start point in opposite directions, their dot product is negative: the
        // triangle has turned by more than 90 degrees and counts as folded.
        auto side = [&](const Vertices& v) {
            return cross(v[size_t(corner[1])] - v[size_t(corner[0])], v[size_t(corner[2])] - v[size_t(corner[0])]);
        };
        folded += dot(side(now.m_vertices), side(rest.m_vertices)) < 0;
        // Looks at the first corner of a triangle, so a vertex can count more than once. It has to
        // have covered two thirds of the limit of 0.015.
        swollen += distance(now.m_vertices[size_t(corner[0])], rest.m_vertices[size_t(corner[0])]) > 0.01f;
    }
    EXPECT_LT(folded, 5);
    EXPECT_GT(swollen, 500);
}

// The tool heals once a second while it is held and in use, and changes only bruised skin.
TEST(Bruise, HealsUnderTheTool) {
    Brawl scene;
    scene.patient.inChildren<Animator>()->setBool("sits", true);
    scene.world.run(2);
    SceneObject& arm = *scene.muscle("L Forearm").transform;
    // The point one metre above the arm makes this the upper side, which the lamp later shines on
    // from above.
    Vector3 struck = arm.get<Collider>()->closestPoint(arm.toWorld({-0.15f, 0, 0}) + Vector3(0, 1, 0));
    ASSERT_TRUE(scene.brush.Kdt_OnCustomHitSculpting(&scene.skin, struck, {0, -1, 0}, true, 0.05f, 5, false));
    ASSERT_TRUE(scene.becomesIdle());
    // These have to be copies, since the healing changes the same lists.
    std::vector<float> before = scene.skin.workingModelData->m_vertColIncreases;
    Vertices swollen = scene.skin.workingModelData->m_vertices;

    SceneObject& lamp = scene.world.create("Lamp");
    auto& tool = lamp.add<RagdollSculptingRaycaster>();
    tool.ragdollLayer = 1 << 27;
    tool.vertex = lamp;
    tool.useing = true;
    scene.world.frames(2);
    // Places the lamp 0.2 above the bruise and lets it look down. It is repeated before each
    // frame, so nothing can turn the tool away from the bruise.
    auto aim = [&] {
        lamp.setPosition(struck + Vector3(0, 0.2f, 0));
        lamp.setRotation(lookRotation({0, -1, 0}, {0, 0, 1}));
    };
    tool.OnGrab(nullptr);
    // Two whole seconds fit into the 2.5, so the tool heals twice.
    for (float t = 0; t < 2.5f; t += 0.02f) aim(), scene.world.frame(0.02f);
    tool.OnRelease();
    ASSERT_TRUE(scene.becomesIdle());
    int moved = 0;
    for (size_t i = 0; i < before.size(); ++i) {
        float left = scene.skin.workingModelData->m_vertColIncreases[i];
        // Skin without a bruise is compared exactly, as healing must not touch it even by a
        // rounding error.
        if (before[i] == 0) {
            EXPECT_EQ(scene.skin.workingModelData->m_vertices[i], swollen[i]);
        } else if (left > 0) {
            // One healing leaves 70 percent, two leave 0.7 * 0.7 = 0.49.
            EXPECT_NEAR(left, before[i] * 0.49f, 0.003f);
            ++moved;
        }
    }
    EXPECT_GT(moved, 5);
}

// Many hits on several bodies, while other operations run and one body is destroyed: each hit changes the right body.
TEST(Bruise, NoneIsLostOrMisplaced) {
    Brawl scene;
    // A Ref becomes empty when its object is destroyed, so the loop below can skip the third body
    // from then on.
    std::vector<Ref<SceneObject>> bodies{scene.patient};
    for (float x : {2.0f, 4.0f}) bodies.push_back(PatientScene::place(scene.world, {x, 0, 0}));
    ASSERT_TRUE(
        scene.waitFor([&] { return std::ranges::all_of(bodies, [](auto& body) { return Brawl::isBound(*body); }); }));
    auto skinOf = [&](size_t i) -> Plastrel_Model& { return *bodies[i]->descendant("body")->get<Plastrel_Model>(); };
    auto armOf = [&](size_t i) -> SceneObject& {
        return *bodies[i]->descendant("RagdollRoot")->descendant("Bip001 L Forearm");
    };
    auto& ball = scene.ball({0, 5, 0}, Vector3(0));
    scene.world.frames(2);
    // The hits are weak, so that the blows can be counted by the strength of the bruise for as
    // long as possible before it ends at 1.
    auto hit = [&](size_t i) {
        scene.brush.Kdt_OnCustomHitSculpting(&skinOf(i), armOf(i).toWorld({-0.1f, 0, 0}), {0, -1, 0}, true, 0.08f, 0.1f,
                                             false);
    };
    // One blow is measured alone and is the unit for the sums below. It also counts as the first
    // blow of body 0.
    hit(0);
    ASSERT_TRUE(scene.becomesIdle());
    float once = Brawl::strongestBruise(skinOf(0));
    EXPECT_GT(once, 0);
    int blows[3] = {1, 0, 0};
    for (int i = 0; i < 50; ++i) {
        size_t target = size_t(i % 3);
        if (bodies[target]) hit(target), ++blows[target];
        // The last hit on this body was one round earlier, so the destruction follows closely on
        // work for it.
        if (i == 30) bodies[2]->destroyNow();
        if (i % 7 == 0) skinOf(1).RecordHistory();
        if (i % 9 == 0) skinOf(0).SetSubmeshMask(3);
        scene.world.frames(3, 1 / 30.0f);
    }
    ASSERT_TRUE(scene.becomesIdle());
    // Body 0 has received 18 blows and body 1 has received 17. The bruise has to be that many
    // times as strong as a single one, up to the maximum of 1.
    for (size_t i : {0u, 1u})
        EXPECT_NEAR(Brawl::strongestBruise(skinOf(i)), std::min(1.0f, once * float(blows[i])), once * 1.5f) << i;
    EXPECT_LT(distance(Brawl::centreOfBruises(skinOf(1)), armOf(1).toWorld({-0.1f, 0, 0})), 0.04f);
    ball.object().destroyNow();
}

// Each undo reverts exactly one brush stroke.
TEST(Bruise, UndoRevertsEachStroke) {
    Brawl scene;
    scene.skin.SetSubmeshMask(0); // without clothes
    std::vector<Vertices> before;
    for (int i = 0; i < 10; ++i) {
        before.push_back(scene.skin.workingModelData->m_vertices);
        // Strokes start at the vertices 0, 700 and so on up to 6300, so the skin needs at least
        // 6301 vertices.
        Vector3 there = scene.skin.object().toWorld(scene.skin.workingModelData->m_vertices[size_t(i) * 700]);
        // The five calls make one stroke, since the stop comes after the last of them. So the
        // history has to grow by one entry here and not by five.
        for (int n = 0; n < 5; ++n) {
            scene.brush.Kdt_OnCustomSculpting(&scene.skin, there, {0, 1, 0}, true, 0.1f, 0.5f, true);
            scene.world.frame(0.02f);
        }
        scene.brush.Kdt_OnStopSculpting();
        ASSERT_TRUE(scene.becomesIdle());
        scene.world.frames(2);
        ASSERT_TRUE(scene.skin.workingModelData->m_vertices != before.back());
    }
    // Goes backwards: the first undo has to restore the shape before the tenth stroke, the last
    // one the shape before the first. The comparison is exact.
    for (int i = 9; i >= 0; --i) {
        scene.skin.UndoHistory();
        ASSERT_TRUE(scene.skin.workingModelData->m_vertices == before[size_t(i)]) << i;
    }
}

TEST(Bruise, IsMadeAtGivenPoints) {
    Brawl scene;
    auto& marks = scene.patient.add<BlackAndBlue>();
    EXPECT_FALSE(marks.GenHurt(0));
    SceneObject& arm = *scene.muscle("R Calf").transform;
    SceneObject& from = scene.world.create("From", &arm);
    from.setLocalPosition({-0.15f, 0, 0});
    // The first pair is empty on purpose, and the second one is used. With two pairs, -1 and 2 are
    // the indices just outside the list, and both have to be refused.
    marks.HurtPairs = {{nullptr, nullptr}, {arm.get<Plastrel_ModelBindingHelper>(), from}};
    EXPECT_FALSE(marks.GenHurt(-1));
    EXPECT_FALSE(marks.GenHurt(2));
    marks.HitRadioMinMax = {0.08f, 0.1f};
    EXPECT_TRUE(marks.GenHurt(1));
    ASSERT_TRUE(scene.becomesIdle());
    EXPECT_GT(Brawl::strongestBruise(scene.skin), 0.05f);
    EXPECT_LT(distance(Brawl::centreOfBruises(scene.skin), from.position()), 0.04f);
}

// A patient with marks of a fight is hidden again and again while it arrives. All parts are bound, and all marks
// appear.
TEST(Bruise, APatientHiddenDuringItsArrivalIsComplete) {
    TestWorld world;
    content().addFolder(SOURCE_FOLDER "/content");
    world.create("Sculpting").add<Plastrel_Realtime>().Kdt_Setup(nullptr, nullptr, false, true);
    SceneObject& body = world.create("Body");
    auto& helper = body.add<SculptingModelHelper>();
    int done = 0;
    helper.OnAllModelBindingHelpersInitialized.add([&] { ++done; });
    std::vector<Plastrel_ModelBindingHelper*> parts;
    auto& marks = body.add<BlackAndBlue>();
    // Equal limits fix the radius, so chance plays no part in this test.
    marks.HitRadioMinMax = {0.7f, 0.7f};
    for (int i = 0; i < 3; ++i) {
        SceneObject& skin = world.create("Skin", &body);
        skin.add<MeshRenderer>().setSharedMesh(Mesh::sphere());
        auto& part = world.create("Part", &body).add<Plastrel_ModelBindingHelper>();
        part.modelObject = skin;
        parts.push_back(&part);
        marks.HurtPairs.push_back({part, skin});
    }
    // The body is visible for one frame, then for two, then for three and so on. So the
    // interruption comes at a different step of the initialization in each round.
    for (int frames = 1; frames < 12 && !done; ++frames) {
        world.frames(frames);
        body.setActive(false);
        world.frames(1);
        body.setActive(true);
    }
    EXPECT_TRUE(world.runUntil([&] { return done == 1; }));
    world.run(0.5);
    // After another half second the event must still have been raised once, although the body was
    // activated several times.
    EXPECT_EQ(done, 1);
    for (auto* part : parts) {
        ASSERT_TRUE(part->isRunInitFinish);
        EXPECT_GT(Brawl::strongestBruise(*part->model), 0);
    }
}

// One part has no mesh to be bound to; the others are bound nevertheless.
TEST(Bruise, APartWithoutAMeshDoesNotBlockTheOthers) {
    TestWorld world;
    SceneObject& body = world.create("Body");
    auto& helper = body.add<SculptingModelHelper>();
    int done = 0;
    helper.OnAllModelBindingHelpersInitialized.add([&] { ++done; });
    std::vector<Plastrel_ModelBindingHelper*> parts;
    for (int i = 0; i < 3; ++i) {
        SceneObject& skin = world.create("Skin");
        // The part in the middle gets no mesh, so there is one to be bound before it and one after
        // it.
        if (i != 1) skin.add<MeshRenderer>().setSharedMesh(Mesh::sphere());
        auto& part = world.create("Part", &body).add<Plastrel_ModelBindingHelper>();
        part.modelObject = skin;
        part.deformationLimit = 0.3f;
        parts.push_back(&part);
    }
    // The event has to come although one part can't finish. It means that the work is over, not
    // that each part is bound, so the flags are checked one by one.
    EXPECT_TRUE(world.runUntil([&] { return done == 1; }));
    EXPECT_TRUE(parts[0]->isRunInitFinish);
    EXPECT_FALSE(parts[1]->isRunInitFinish);
    EXPECT_TRUE(parts[2]->isRunInitFinish);
    // The limit set on the part has to arrive at the model it was bound to.
    EXPECT_EQ(parts[2]->model->hitDeformationLimit, 0.3f);
}
