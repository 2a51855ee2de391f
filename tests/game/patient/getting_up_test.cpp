/*
 * Lets a simulated patient fall, sit, get up, walk and be moved, and checks the outcome in metres,
 * degrees and metres per second. A test builds a PatientScene, disturbs the body by a posture
 * call, a push, an obstacle or a change of state, and advances the world before it measures. Two
 * things are compared again and again: the model, which is the first child of the patient and
 * stands for their place, and the muscles, which show where the simulated body is. Later tests
 * follow single bones from frame to frame.
 */
#include "tests/game/patient/patient.h"

#include "engine/animation/animator.h"
#include "engine/audio/lip_sync.h"
#include "engine/graphics/skin_point.h"

using namespace engine;

namespace {
// The parameters are a name, and the velocity of the push in m/s.
struct FallenPatient : testing::TestWithParam<std::tuple<const char*, Vector3>> {
    PatientScene scene;
    // Refers into `scene`, so it must stay declared after it: members are initialised in the order
    // of their declaration.
    SceneObject& model = *scene.patient.childAt(0);
    float height() const { return scene.body.find("Bip001 Head")->transform->position().y; }
};
}
INSTANTIATE_TEST_SUITE_P(Ways, FallenPatient,
                         testing::Values(std::tuple("OnTheirBack", Vector3(0.4f, 0, -3)),
                                         std::tuple("OnTheirSide", Vector3(-0.4f, 0, 3)),
                                         std::tuple("OnTheirBelly", Vector3(0, 0, 2))),
                         [](auto& one) { return std::string(std::get<0>(one.param)); });

TEST_P(FallenPatient, GetsUpWhereTheyLie) {
    scene.world.run(1);
    Muscle& pelvis = scene.muscle("Pelvis");
    float standing = height();
    // The direction in which the patient faces, as seen from the pelvis, taken while they still
    // stand. Turned back by the pelvis's later rotation, it tells which way the belly points: a
    // positive y means that they lie on their back.
    Vector3 front = inverse(pelvis.transform->rotation()) * model.forward();
    scene.body.fall();
    scene.muscle("Spine1").body->addForce(std::get<1>(GetParam()), ForceMode::VelocityChange);
    scene.muscle("Head").body->addForce(std::get<1>(GetParam()), ForceMode::VelocityChange);
    scene.world.run(1.5);
    EXPECT_LT(height(), 0.5f);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Fallen);
    Vector3 lyingPosition = pelvis.transform->position();
    // The pelvis must have left the origin, or the next check would prove nothing: a model that
    // stayed at the origin would then be at least 0.2 m away, ten times the limit of 0.02 m.
    EXPECT_GT(length(Vector3(lyingPosition.x, 0, lyingPosition.z)), 0.2f);
    // The model moves along with the body, because scripts use its position as the patient's.
    EXPECT_LT(distance(model.position(), Vector3(lyingPosition.x, 0, lyingPosition.z)), 0.02f);
    std::string animation;
    Vector3 ahead(0); // where they will look: from their back towards their feet, from their belly towards their head

    // The loop ends after 600 frames at the latest, so that a patient who never stands up fails
    // the checks below instead of blocking the test.
    for (int i = 0; i < 600 && scene.body.posture() != RagdollController::Posture::Standing; ++i) {
        scene.world.frames(1);
        std::string now = model.inChildren<Animator>(true)->currentState().name;
        if (animation.empty() && now.starts_with("Rise")) {
            animation = now;
            EXPECT_EQ(now, (pelvis.transform->rotation() * front).y > 0 ? "RiseBack" : "RiseBelly");
            ahead = scene.body.find("Bip001 Head")->transform->position() - pelvis.transform->position();
            // The height is dropped, because only the heading matters. If the head is 0.6 m from
            // the pelvis along x, a patient on their back gets (-0.6, 0, 0) and one on their belly
            // (0.6, 0, 0).
            ahead = Vector3(ahead.x, 0, ahead.z) * (now == "RiseBack" ? -1.0f : 1.0f);
        }
        EXPECT_LT(scene.fastest(), 6.5f) << i; // no sudden jerks
        EXPECT_LT(scene.widestGap(), 0.03f) << i;
    }
    scene.world.run(1);
    EXPECT_NEAR(height(), standing, 0.05f);
    EXPECT_LT(scene.worst(), 0.03f);
    EXPECT_LT(distance(pelvis.transform->position() * Vector3(1, 0, 1), lyingPosition * Vector3(1, 0, 1)), 0.9f);
    EXPECT_LT(angle(model.up(), up), 1);
    // A patient on their side is expected to get up like one on their back. If no rise was seen,
    // the name is empty and the check fails.
    EXPECT_EQ(animation, std::string(std::get<0>(GetParam())) == "OnTheirBelly" ? "RiseBelly" : "RiseBack");
    EXPECT_LT(angle(model.forward(), ahead), 45);
}

// Sits on a stool, falls off it, gets up, sits down again, stands up, and is knocked out while sitting.
TEST(Patient, UsesASeat) {
    using enum RagdollController::Posture;
    PatientScene scene;
    // A box is given by its centre and its size. With the centre at 0.23 m and a height of 0.46 m
    // the stool stands on the floor and its seat is at 0.46 m, which is why the pelvis is later
    // expected at about 0.55 m.
    SceneObject &model = *scene.patient.childAt(0),
                &stool = scene.world.box("Stool", {0, 0.23f, 0}, {0.36f, 0.46f, 0.36f});
    std::vector<RagdollController::Posture> postures;
    scene.body.onPosture.add([&](RagdollController::Posture posture) { postures.push_back(posture); });
    scene.body.sit(stool);
    scene.world.run(2);
    Collider &seat = *stool.get<Collider>(), &hips = *scene.muscle("Pelvis").transform->get<Collider>();
    EXPECT_EQ(scene.body.posture(), Sitting);
    // While the patient sits, the hips and the seat must not push each other away. Leaving the
    // seat by a fall, by standing up or by death has to end this exception, which is checked after
    // each of them.
    EXPECT_TRUE(hips.ignores(seat));
    EXPECT_NEAR(scene.muscle("Pelvis").transform->position().y, 0.55f, 0.1f);
    scene.muscle("Spine1").body->addForce({0, 0, 3}, ForceMode::VelocityChange);
    scene.world.run(1);
    EXPECT_LT(scene.worst(), 0.05f) << scene.worstMuscle(); // a push doesn't move the patient off the stool

    scene.body.fall();
    scene.world.run(1);
    EXPECT_FALSE(hips.ignores(seat));
    EXPECT_LT(scene.muscle("Head").transform->position().y, 0.6f);
    ASSERT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == Standing; }, 15));

    // Puts the model in front of the stool by exactly the leg room. Sitting down then moves it to
    // the middle of the stool, at z = 0, and standing up returns it to where it started.
    model.setPose({0, 0, scene.body.legRoom}, noRotation);
    scene.body.sit(stool);
    ASSERT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == Sitting; }, 1));
    EXPECT_NEAR(model.position().z, 0, 1e-3f);
    scene.body.standUp();
    ASSERT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == Standing; }, 1));
    EXPECT_NEAR(model.position().z, scene.body.legRoom, 1e-3f);
    scene.world.run(1);
    EXPECT_FALSE(hips.ignores(seat));
    EXPECT_LT(scene.worst(), 0.05f) << scene.worstMuscle();

    scene.body.sit(stool);
    ASSERT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == Sitting; }, 1));
    scene.body.state = RagdollController::State::Dead;
    scene.world.run(2);
    EXPECT_FALSE(hips.ignores(seat));
    EXPECT_LT(scene.muscle("Head").transform->position().y, 0.6f);
    // The first Sitting, asked for before the world has run, comes without SittingDown, while a
    // patient who already stands passes through it. The last Fallen comes from the change of state
    // to Dead, so no Rising follows.
    EXPECT_EQ(postures, (std::vector{Sitting, Fallen, Rising, Standing, SittingDown, Sitting, StandingUp, Standing,
                                     SittingDown, Sitting, Fallen}));
}

TEST(Patient, FallsOffTheirSeatTowardsTheSideOfAPush) {
    for (float side : {-1.0f, 1.0f}) {
        PatientScene scene;
        scene.body.sit(scene.world.box("Stool", {0, 0.23f, 0}, {0.36f, 0.46f, 0.36f}));
        scene.world.run(2);
        scene.body.fall();
        for (const char* name : {"Pelvis", "Spine1", "Head"})
            scene.muscle(name).body->addForce({side * 1.5f, 0, 0}, ForceMode::VelocityChange);
        scene.world.run(1);
        Vector3 lies = scene.muscle("Pelvis").transform->position();
        // Multiplying by `side` lets one check serve both directions: a pelvis at x = -0.5 after a
        // push to -1 gives 0.5. The next check demands that the patient lies further to the side
        // than to the front or back.
        EXPECT_GT(lies.x * side, 0.3f);
        EXPECT_LT(std::abs(lies.z), lies.x * side);
    }
}

TEST(Patient, FallsWhenTheSeatIsDestroyed) {
    PatientScene scene;
    SceneObject& stool = scene.world.box("Stool", {0, 0.23f, 0}, {0.36f, 0.46f, 0.36f});
    scene.body.sit(stool);
    scene.world.run(1);
    // The fall is not requested; the loss of the seat has to cause it, and the patient then gets
    // up without further help.
    stool.destroy();
    scene.world.run(1);
    EXPECT_LT(scene.muscle("Head").transform->position().y, 0.6f);
    ASSERT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == RagdollController::Posture::Standing; }, 15));
    scene.world.run(1);
    EXPECT_GT(scene.muscle("Head").transform->position().y, 1.4f);
}

// The patient crawls out from under a table, and gets up beside a post.
TEST(Patient, GetsUpWhereThereIsRoom) {
    // `place` adds obstacles once the patient lies on the floor. Returns where the patient has got up.
    auto rise = [](auto place, bool isRevived = false) {
        PatientScene scene;
        scene.world.run(1);
        // Keeps the patient on the floor until the obstacles are in place, whose position depends
        // on where the pelvis has come to rest.
        scene.body.risesByItself = false;
        if (isRevived) scene.body.state = RagdollController::State::Dead;
        else scene.body.fall();
        scene.world.run(3);
        place(scene.world, scene.muscle("Pelvis").transform->position());
        scene.body.risesByItself = true;
        scene.body.state = RagdollController::State::Alive;
        scene.world.run(12);
        // The lambda returns a position, so ASSERT_ macros, which return without a value, can't be
        // used in it.
        EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
        EXPECT_LT(scene.worst(), 0.2f) << scene.worstMuscle();
        EXPECT_GT(scene.muscle("Head").transform->position().y, 1.4f);
        return scene.patient.childAt(0)->position();
    };
    // The first round has no obstacles and yields the place where the patient gets up by default.
    // The last round puts a post exactly there, which forces them to find another place.
    Vector3 standingPosition = rise([](GameWorld&, Vector3) {});
    auto table = [](GameWorld& world, Vector3 lies) {
        // The slab is 0.04 m thick around 0.72 m, so its underside is at 0.7 m, too low to stand
        // up. It is shifted by 0.2 m and half of its width is 0.35 m, so one long edge is only
        // 0.15 m from the pelvis and the other 0.55 m.
        world.box("Table", {lies.x + 0.2f, 0.72f, lies.z}, {0.7f, 0.04f, 1.5f});
    };
    rise(table);
    rise(table, true);
    rise([&](GameWorld& world, Vector3) { world.box("Post", standingPosition + up, {0.2f, 2, 0.2f}); });
}

// A patient with weak muscles gets up with the head against a wall. They pull it free instead of falling again.
TEST(Patient, GetsUpAtOnceBesideAWall) {
    struct {
        float distance, sideways; // metres to the wall; metres per second
    } cases[] = {{0.8f, 0}, {0.9f, -2}, {1.2f, 0}, {1.3f, -2}};
    for (auto& c : cases) {
        SCOPED_TRACE(c.distance);
        PatientScene scene;
        // Half of the thickness is added to the distance, so that the near face, not the centre,
        // is at c.distance: for 0.8 the wall reaches from 0.8 to 1.0.
        scene.world.box("Wall", {c.distance + 0.1f, 1, 0}, {0.2f, 2, 10});
        scene.world.run(0.2);
        scene.body.teleport({0, 0, 0}, euler(0, 90, 0));
        scene.world.run(0.3);
        for (const char* name : {"Spine1", "Head", "L UpperArm", "R UpperArm", "L Forearm", "R Forearm"})
            scene.muscle(name).maxPinWeight = 0.2f;
        scene.body.fall();
        for (const char* name : {"Spine1", "Head"})
            scene.muscle(name).body->addForce({5, 0, c.sideways}, ForceMode::VelocityChange);
        EXPECT_TRUE(
            scene.world.runUntil([&] { return scene.body.posture() == RagdollController::Posture::Standing; }, 11));
        scene.world.run(1);
        EXPECT_LT(scene.worst(), 0.1f) << scene.worstMuscle();
    }
}

// A patient who lies partly on a table, or on another patient, crawls off before getting up. Otherwise they would stand
// in the air.
TEST(Patient, GetsUpOnlyOnLevelGround) {
    struct {
        const char* what;
        Vector3 lies, angles;
    } cases[] = {{"at the edge of a table", {0, 0.8f, -0.45f}, {90, 0, 0}},
                 {"across the table", {0.15f, 0.8f, 0}, {90, 90, 0}},
                 {"with the legs on the table", {0, 0.8f, 0.75f}, {90, 0, 0}}};
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        PatientScene scene;
        scene.world.run(0.5);
        scene.world.box("Table", {0, 0.3f, 0}, {1.4f, 0.6f, 0.66f});
        scene.body.teleport(c.lies, euler(c.angles));
        scene.body.fall();
        EXPECT_TRUE(
            scene.world.runUntil([&] { return scene.body.posture() == RagdollController::Posture::Standing; }, 30));
        scene.world.run(1);
        EXPECT_LT(scene.worst(), 0.1f) << scene.worstMuscle();
        Vector3 standingPosition = scene.patient.childAt(0)->position();
        // Tests four points, 8 cm around the place where the patient stands. Each must have ground
        // at the patient's height, which rules out standing across the edge: at z = 0.3 one point
        // is at 0.38, beyond the table's 0.33, and expects 0, while another at 0.22 expects 0.6.
        for (Vector3 sole :
             {Vector3(0.08f, 0, 0), Vector3(-0.08f, 0, 0), Vector3(0, 0, 0.08f), Vector3(0, 0, -0.08f)}) {
            bool isOnTable =
                std::abs(standingPosition.x + sole.x) < 0.7f && std::abs(standingPosition.z + sole.z) < 0.33f;
            EXPECT_NEAR(standingPosition.y, isOnTable ? 0.6f : 0, 0.02f);
        }
    }

    PatientScene scene;
    SceneObject& other = PatientScene::place(scene.world, {0, 0, 0});
    auto& below = *other.inChildren<PatientRagdoll>();
    scene.world.run(0.5);
    below.teleport({0, 0.2f, 0}, euler({90, 0, 0}));
    // The patient below must stay down, or they would lift the one on top while getting up
    // themselves.
    below.risesByItself = false;
    below.fall();
    scene.body.teleport({0, 0.6f, 0}, euler({90, 0, 0}));
    scene.body.fall();
    EXPECT_TRUE(scene.world.runUntil([&] { return scene.body.posture() == RagdollController::Posture::Standing; }, 30));
    EXPECT_NEAR(scene.patient.childAt(0)->position().y, 0, 0.02f);
}

// A patient who hangs by a foot doesn't get up, even when revived. One who is held up on their knees does.
TEST(Patient, GetsUpOnlyWhenCloseToTheFloor) {
    PatientScene scene;
    SceneObject &grip = scene.world.create("Grip"), &model = *scene.patient.childAt(0);
    // Pins a limb to the grip and carries it in 101 frames to a point above the pelvis. The first
    // step puts the grip where the limb already is, so that the limb isn't torn away; the
    // destination is fixed at the start and doesn't follow the pelvis.
    auto lift = [&](Muscle& limb, float high) {
        Vector3 from = limb.transform->position(), middle = scene.muscle("Pelvis").transform->position();
        limb.customTarget = grip;
        for (int i = 0; i <= 100; ++i) {
            grip.setPosition(lerp(from, Vector3(middle.x, high, middle.z), float(i) / 100));
            scene.world.frames(1);
        }
    };
    scene.world.run(1);
    scene.body.state = RagdollController::State::Dead;
    scene.world.run(2);
    lift(scene.muscle("R Foot"), 2.1f);
    scene.body.state = RagdollController::State::Alive;
    scene.world.run(3);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Fallen);
    scene.muscle("R Foot").customTarget = nullptr;
    scene.world.run(10);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
    EXPECT_NEAR(model.position().y, 0, 0.01f);

    scene.body.fall();
    scene.world.run(0.9);
    // The hand isn't let go again, so the patient must get up while it is held at 1.4 m.
    lift(scene.muscle("L Hand"), 1.4f);
    scene.world.run(9);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
    EXPECT_NEAR(model.position().y, 0, 0.01f);
}

TEST(Patient, RevivesWhereTheyLay) {
    PatientScene scene;
    scene.world.run(1);
    scene.body.state = RagdollController::State::Dead;
    scene.muscle("Spine1").body->addForce({0, 0, 4}, ForceMode::VelocityChange);
    scene.world.run(3);
    Vector3 lyingPosition = scene.muscle("Pelvis").transform->position();
    scene.body.state = RagdollController::State::Alive;
    scene.world.run(6);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
    EXPECT_LT(scene.worst(), 0.03f);
    EXPECT_LT(
        distance(scene.muscle("Pelvis").transform->position() * Vector3(1, 0, 1), lyingPosition * Vector3(1, 0, 1)),
        0.9f);
}

// Moves the model at a constant speed, at various frame rates and with a stopped animator.
TEST(Patient, WalksWithoutJudder) {
    for (float rate : {30.0f, 72.0f, 90.0f, 120.0f}) {
        PatientScene scene;
        auto& animator = *scene.patient.inChildren<Animator>();
        animator.speed = 0;
        SceneObject &model = *scene.patient.childAt(0), &pelvis = *model.descendant("Bip001 Pelvis");
        float slowest = 100, fastest = 0;
        for (int i = 0; i < int(3 * rate); ++i) {
            Vector3 before = pelvis.position();
            // One metre per second at each rate: at 90 frames per second a step is 1/90 m. A
            // pelvis that stands still in one frame and catches up in the next would measure 0 and
            // 2 m/s, which the limits of 0.9 and 1.1 reveal.
            model.move({0, 0, 1 / rate}, true);
            scene.world.frame(1 / rate);
            float speed = distance(pelvis.position(), before) * rate;
            // The first second is left out, while the body picks up speed. The starting values 100
            // and 0 are replaced by the first speed that counts.
            if (float(i) > rate) slowest = std::min(slowest, speed), fastest = std::max(fastest, speed);
        }
        EXPECT_GT(slowest, 0.9f) << rate;
        EXPECT_LT(fastest, 1.1f) << rate;
    }
}

// Compares the walk with one whose animator advances only in every third frame.
TEST(Patient, MovesSmoothlyWhenTheAnimatorSkipsFrames) {
    auto walk = [](int every) {
        PatientScene scene;
        auto& animator = *scene.patient.inChildren<Animator>();
        animator.setBool("walks", true);
        // The animator is stopped for world.frame and is moved by hand instead. With every = 3 it
        // advances 3/72 s in every third frame, so both walks cover the same 3 s of animation in
        // 216 frames.
        if (every > 1) animator.speed = 0;
        std::vector<Vector3> path;
        for (int i = 1; i <= 216; ++i) {
            if (every > 1 && i % every == 0) {
                animator.speed = 1;
                animator.advance(float(every) / 72);
                animator.speed = 0;
            }
            scene.world.frame(1 / 72.0f);
            path.push_back(scene.patient.childAt(0)->descendant("Bip001 L Foot")->position());
        }
        return path;
    };
    auto smooth = walk(1), coarse = walk(3);
    float fastest = 0, fastestCoarse = 0, slowest = 1;
    for (size_t i = 73; i < smooth.size(); ++i) {
        float speed = distance(smooth[i], smooth[i - 1]) * 72, coarseSpeed = distance(coarse[i], coarse[i - 1]) * 72;
        fastest = std::max(fastest, speed), fastestCoarse = std::max(fastestCoarse, coarseSpeed);
        // Only frames in which the smooth foot is faster than 1 m/s count, because a foot that
        // stands on the floor may rest. The check that `fastest` exceeds 1 makes sure that there
        // are such frames; without them `slowest` would keep its initial 1 and pass.
        if (speed > 1) slowest = std::min(slowest, coarseSpeed);
    }
    EXPECT_GT(fastest, 1);
    EXPECT_LT(fastestCoarse, fastest * 1.4f);
    EXPECT_GT(slowest, 0.3f); // the foot never stops in the middle of a step
}

TEST(Patient, KeepsTheirEyesOnThePlayerWhileAHandTurnsTheirHead) {
    PatientScene scene;
    auto& eyes = *scene.patient.inChildren<EyeModule>();
    SceneObject& player = scene.world.create("Player");
    player.setPosition({0, 1.6f, 1.5f});
    eyes.lookTarget = player;
    scene.world.run(1);
    Muscle& head = scene.muscle("Head");
    SceneObject& grip = scene.world.create("Grip");
    // The grip starts where the head is, but turned by 20 degrees, so the head is twisted and not
    // moved away. The check for more than 5 degrees makes sure that the eyes had something to
    // compensate for.
    grip.setPose(head.transform->position(), angleAxis(20, up) * head.transform->rotation());
    scene.helper.OnGrabbedEvent(&head, &grip);
    scene.world.run(1.5);
    SceneObject& eye = *eyes.leftEye;
    EXPECT_GT(angle(eye.parent()->rotation(), head.animatedRotation()), 5); // the head is really turned
    EXPECT_LT(angle(eye.forward(), player.position() - eye.position()), 3);
}

TEST(Patient, IsAtRestAfterBeingCreatedOrMoved) {
    PatientScene scene({0, 0, 0});
    float fastest = 0;
    auto watch = [&](int frames) {
        for (int i = 0; i < frames; ++i) {
            scene.world.frames(1);
            fastest = std::max(fastest, scene.fastest());
        }
    };
    watch(30);
    // A jump of 0.6 m in one step: the muscles must be carried along, because being pulled after
    // the model would make them faster than 1 m/s.
    scene.patient.childAt(0)->move({0.6f, 0, 0}, true);
    watch(30);
    EXPECT_LT(fastest, 1);
}

TEST(Patient, KeepsTheIndicesOfOtherMusclesWhenAnArmIsDestroyed) {
    PatientScene scene;
    scene.world.run(0.5);
    Muscle& foot = scene.muscle("L Foot");
    // Noted before the arm disappears. The helper and the body's list are both asked with this
    // number afterwards, so the remaining muscles must keep their slots.
    int number = foot.index;
    scene.muscle("L UpperArm").transform->destroy();
    scene.world.run(1);
    EXPECT_EQ(scene.body.muscles[size_t(number)], &foot);
    EXPECT_EQ(foot.transform->get<MuscleCollisionBroadcaster>()->muscle(), &foot);
    EXPECT_EQ(scene.helper.joint(number), foot.transform);
    EXPECT_LT(distance(scene.muscle("Pelvis").transform->position(), scene.muscle("Pelvis").animatedPosition()), 0.03f);
    scene.body.state = RagdollController::State::Dead;
    scene.world.run(1);
    scene.body.state = RagdollController::State::Alive;
    scene.world.run(1);
}

// --- the skin

TEST(Patient, FindsTheSkinAtATouchedPoint) {
    PatientScene scene;
    scene.patient.inChildren<Animator>()->setBool("sits", true);
    scene.world.run(2);
    auto& skin = *scene.patient.descendant("body")->get<SkinnedMeshRenderer>();
    Mesh& shown = *skin.shownMesh();
    auto triangles = shown.triangles();
    for (const char* name : {"Spine1", "Head", "L Forearm", "R Thigh", "R Foot"}) {
        Muscle& limb = scene.muscle(name);
        Bounds around = limb.transform->all<Collider>().back()->bounds();
        for (Vector3 from : {Vector3(0, 0, 1), Vector3(1, 0.3f, 0), Vector3(-0.5f, 0.2f, -1)}) {
            // Starts 0.6 m from the middle of the limb and aims at it, so the ray may meet other
            // limbs first. That's why the hits are filtered by body and the nearest one is chosen.
            Vector3 start = around.center + normalized(from) * 0.6f;
            Hit hits[32];
            size_t count = physics().rayAll(start, normalized(around.center - start), hits, 2);
            const Hit* touched = nullptr;
            for (const Hit& hit : std::span(hits, count))
                if (hit.body() == limb.body && (!touched || hit.distance < touched->distance)) touched = &hit;
            ASSERT_TRUE(touched) << name;
            SkinPoint place = nearestSkinPoint(skin, *limb.transform, limb.transform->toLocal(touched->point));
            ASSERT_GE(place.triangle, 0);
            EXPECT_LT(place.distance, 0.03f)
                << name; // not 0, because the skin below clothes lies deeper than the collider
            // The point lies on the triangle as drawn, and no vertex is much closer to the touch.
            Vector3 point(0);
            // Rebuilds the point from the three corners, weighted by their shares. The corners of
            // triangle 7 are entries 21, 22 and 23 of the index list.
            for (int i = 0; i < 3; ++i)
                point += shown.vertices[triangles[size_t(place.triangle) * 3 + size_t(i)]] * place.shares[i];
            EXPECT_LT(distance(point, place.point), 1e-4f);
            float nearest = 1;
            // The vertices belong to the surface, so its nearest point can't be further away than
            // the nearest vertex, apart from 2 mm of tolerance.
            for (const Vector3& vertex : shown.vertices) nearest = std::min(nearest, distance(vertex, touched->point));
            EXPECT_LT(place.distance, nearest + 0.002f) << name;
        }
    }
    // Found while the patient sits and looked up again after they stood up: the point has to move
    // with the skin, so its distance from the same spot of the hand may grow by less than 5 mm.
    SkinPoint palm = nearestSkinPoint(skin, *scene.muscle("L Hand").transform, {-0.05f, 0.02f, 0});
    scene.patient.inChildren<Animator>()->setBool("sits", false);
    scene.world.run(2);
    EXPECT_LT(distance(currentPlace(skin, palm).point, scene.muscle("L Hand").transform->toWorld({-0.05f, 0.02f, 0})),
              palm.distance + 0.005f);
}

// At the usual pace, the lower foot must not slide over the floor.
TEST(Patient, WalksWithoutSliding) {
    PatientScene scene({-3, 0, 0});
    SceneObject& model = *scene.patient.childAt(0);
    std::vector<SceneObject*> toes;
    for (const char* name : {"Bip001 L Toe0", "Bip001 R Toe0"}) toes.push_back(model.descendant(name));
    scene.world.run(1);
    scene.patient.inChildren<Animator>()->setBool("walks", true);
    float slid = 0, walked = 0;
    for (int i = 0; i < 72 * 4; ++i) {
        std::vector<Vector3> stood;
        for (auto* toe : toes) stood.push_back(toe->position());
        model.setPosition(model.position() + model.forward() * (0.95f / 72));
        scene.world.frame(1 / 72.0f);
        if (i < 72) continue; // the walk is just starting
        // The lower toe is taken for the standing foot, and what it moves over the floor is
        // counted as sliding. Over the 216 counted frames the model walks 2.85 m, so the limit is
        // 0.285 m of sliding.
        size_t low = toes[0]->position().y < toes[1]->position().y ? 0 : 1;
        Vector3 moved = toes[low]->position() - stood[low];
        slid += std::hypot(moved.x, moved.z);
        walked += 0.95f / 72;
    }
    EXPECT_LT(slid, 0.1f * walked);
    EXPECT_LT(scene.worst(), 0.1f) << scene.worstMuscle();
}
