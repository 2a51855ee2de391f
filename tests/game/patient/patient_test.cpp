/*
 * Puts the patient's ragdoll through standing, blows, falls, pulling, dragging, sudden moves and a
 * lift, and judges it by the distances, joint angles and speeds that PatientScene measures. A
 * typical test lets the world run until the body has settled, disturbs it, then runs on before it
 * checks the end state. expectWhole covers the joints alone and suits a limp body; expectStanding
 * adds closeness to the animation and a low speed. Tests on PatientAt run once for each of two
 * physics steps, while the others build their own scene and keep the world's step.
 */
#include "tests/game/patient/patient.h"

#include "engine/animation/animator.h"

using namespace engine;

// Joints must neither come apart nor exceed their limits.
static void expectWhole(PatientScene& scene, const char* when, float gap = 0.01f) {
    EXPECT_LT(scene.widestGap(), gap) << when;
    // worstTwist gives the excess over a limit, so this tolerates three degrees beyond it; a pose
    // within its limits gives a negative number.
    EXPECT_LT(scene.worstTwist(), 3) << when;
}
static void expectStanding(PatientScene& scene, const char* when) {
    EXPECT_LT(scene.worst(), 0.025f) << when << ": " << scene.worstMuscle();
    EXPECT_LT(scene.fastest(), 0.15f) << when; // the patient breathes
    expectWhole(scene, when);
}

struct PatientAt : testing::TestWithParam<float> { // seconds per physics step
    // The scene is a member and thus already built here, but no frame has run yet, so the whole
    // simulation uses this step.
    void SetUp() override { scene.world.clock.step = GetParam(); }
    PatientScene scene;
};
INSTANTIATE_TEST_SUITE_P(Steps, PatientAt, testing::Values(1 / 50.0f, 1 / 72.0f));

TEST_P(PatientAt, StandsForTenMinutes) {
    scene.world.run(1);
    for (int second = 0; second < 600; ++second) {
        scene.world.run(1, 0.1f);
        expectStanding(scene, "standing");
        // Stops at the first bad second, which would otherwise be reported up to 600 times.
        if (HasFailure()) break;
    }
}

TEST_P(PatientAt, StaggersWhenHitByACrateAndStandsAgain) {
    scene.world.run(1);
    SceneObject& crate = scene.world.box("Crate", {0, 1.3f, 1}, Vector3(0.4f), 8);
    // The crate's near face starts 0.8 m from the patient's origin, so at 9 m/s it arrives after
    // about 0.09 s, within the frames watched below.
    crate.get<Body>()->setVelocity({0, 1, -9});
    float largest = 0;
    for (int i = 0; i < 12; ++i) {
        scene.world.frames(1);
        largest = std::max(largest, scene.worst());
        expectWhole(scene, "struck");
    }
    // Proves that the crate really pushed the patient; a miss would otherwise pass every other
    // check.
    EXPECT_GT(largest, 0.2f);
    scene.world.run(2);
    expectStanding(scene, "afterwards");
}

TEST_P(PatientAt, FallsThreeMetresAndLiesStill) {
    scene.patient.setPosition({0, 3, 0});
    scene.world.frames(2);
    scene.body.state = RagdollController::State::Dead;
    for (int i = 0; i < 250; ++i) {
        scene.world.frames(1);
        // Only the gap is checked during the fall, with three times the usual tolerance; the joint
        // limits are checked once the body lies.
        EXPECT_LT(scene.widestGap(), 0.03f) << i; // even at the impact
    }
    scene.world.run(4);
    expectWhole(scene, "lying");
    EXPECT_LT(scene.fastest(), 0.1f);
    // The ground box is 1 m high and centred at -0.5, so its top is at y = 0.
    for (auto& muscle : scene.body.muscles) EXPECT_GT(muscle->body->worldCenterOfMass().y, 0) << muscle->name;
    scene.world.run(20); // the head may roll over first
    for (auto& muscle : scene.body.muscles)
        EXPECT_TRUE(muscle->body->isSleeping()) << muscle->name; // sleeping bodies take no time
    scene.body.state = RagdollController::State::Alive;
    scene.world.run(4);
}

TEST_P(PatientAt, CanBePulledAndReleasedByBothHands) {
    // The right hand starts at negative x and takes the patient's left hand, and the other way
    // round, so the arms don't cross.
    CaringHand right(scene.world, Hestan::ControllerHand::Right, {-0.8f, 1, 0.5f}),
        left(scene.world, Hestan::ControllerHand::Left, {0.8f, 1, 0.5f});
    scene.world.run(1);
    ASSERT_TRUE(right.take(*scene.muscle("L Hand").transform));
    ASSERT_TRUE(left.take(*scene.muscle("R Hand").transform));
    // A count rather than a flag: one for each held hand, back to 0 after both releases.
    EXPECT_EQ(scene.helper.hasCustomTarget, 2);
    // The offsets add up, because each moves the targets on from where the last one left them: the
    // left target ends 0.4 m further out, 0.9 m higher and 0.1 m further along z.
    for (Vector3 offset :
         {Vector3(0.2f, 0.2f, 0.3f), Vector3(0.5f, 0.3f, 0.2f), Vector3(-0.6f, -0.8f, 0), Vector3(0.3f, 1.2f, -0.4f)}) {
        Vector3 mirrored(-offset.x, offset.y, offset.z);
        for (int i = 0; i < 30; ++i) {
            // Thirty small steps make a pull instead of a jump; the longest offset, 1.3 m, becomes
            // about 4 cm per frame.
            left.target.move(offset / 30.0f, true);
            right.target.move(mirrored / 30.0f, true);
            scene.world.frames(1);
            expectWhole(scene, "pulled", 0.05f);
        }
        scene.world.run(4);
        expectWhole(scene, "held");
        EXPECT_LT(scene.fastest(), 0.3f);
    }
    // Letting go one hand at a time also covers a patient held by a single hand.
    right.release();
    scene.world.run(1);
    left.release();
    EXPECT_EQ(scene.helper.hasCustomTarget, 0);
    scene.world.run(3);
    expectStanding(scene, "let go");
}

TEST_P(PatientAt, IsDraggedByTheFootWhenLimp) {
    CaringHand right(scene.world, Hestan::ControllerHand::Right, {-0.8f, 1, 0.5f});
    scene.world.run(1);
    scene.body.state = RagdollController::State::Dead;
    scene.world.run(3);
    SceneObject &foot = *scene.muscle("L Foot").transform, &pelvis = *scene.muscle("Pelvis").transform;
    right.target.setPosition(foot.position() + Vector3(0, 0.5f, 0));
    scene.world.run(0.5);
    // The result is ignored because take returns false when the hand catches the calf, which is
    // good enough here.
    right.take(foot);
    ASSERT_TRUE(right.grabber->HeldGrabbable); // the foot or the adjacent calf
    SceneObject& held = right.grabber->HeldGrabbable->object();
    // The origin of the held limb may lie well away from the hand, so the later check allows 0.2 m
    // on top of this distance.
    float grip = distance(held.position(), right.target.position());
    Vector3 lyingPosition = pelvis.position();
    right.moveTo(right.target.position() + Vector3(0, 0.4f, 0), 1);
    // Sideways 1.8 m and forward 2.4 m make a path of 3 m.
    right.moveTo(right.target.position() + Vector3(1.8f, 0, 2.4f), 5);
    scene.world.run(2);
    // Less than the hand's 3 m, since the leg can straighten and the body swing round before the
    // pelvis follows.
    EXPECT_GT(distance(pelvis.position(), lyingPosition), 1.8f);
    // The foot stays near the hand
    EXPECT_LT(distance(held.position(), right.target.position()), grip + 0.2f);
    expectWhole(scene, "dragged");
    right.release();
    scene.world.run(3);
    EXPECT_LT(scene.fastest(), 0.1f);
}

// The patient walks beside the player for 3 m, then lies down and is dragged for 3 m.
TEST(Patient, FollowsTheHandThatHoldsThem) {
    PatientScene scene;
    CaringHand hand(scene.world, Hestan::ControllerHand::Right, {-0.8f, 1, 0.5f});
    scene.world.run(1);
    SceneObject &model = *scene.patient.childAt(0), &held = *scene.muscle("L Hand").transform;
    ASSERT_TRUE(hand.take(held));
    auto distanceToHand = [&] { return distance(held.position(), hand.target.position()); };
    for (int i = 0; i < 240; ++i) {
        // 240 steps of 1/80 m make 3 m. Model and hand take the same step, so the distance between
        // them grows only if the body lags behind.
        Vector3 step{0, 0, 1 / 80.0f};
        model.move(step, true);
        hand.target.move(step, true);
        scene.world.frames(1);
        EXPECT_LT(distanceToHand(), 0.2f) << i;
    }
    // Must be cleared before the fall, so that the patient is still lying when the dragging
    // starts.
    scene.body.risesByItself = false;
    scene.body.fall();
    scene.world.run(2);
    Vector3 lyingPosition = scene.muscle("Pelvis").transform->position();
    hand.moveTo(hand.target.position() + Vector3(0, -0.4f, 3), 4);
    scene.world.run(1);
    EXPECT_LT(distanceToHand(), 0.4f);
    EXPECT_GT(distance(scene.muscle("Pelvis").transform->position(), lyingPosition), 1.8f);
    expectWhole(scene, "dragged");
}

// The patient is dropped from 3 m, or thrown at a wall that is 10 cm thick.
TEST(Patient, HasNoLimbInTheFloorOrAWallAfterAFall) {
    for (int i = 0; i < 12; ++i) {
        bool isThrown = i % 2;
        SCOPED_TRACE(std::to_string(i) + (isThrown ? " thrown" : " dropped"));
        PatientScene scene({0, isThrown ? 0.1f : 3.0f, 0});
        // The wall's near face is at z = 1.5, the limit checked below. At 8 m/s a body covers 16
        // cm in a step of 1/50 s, more than the wall's thickness, so it could skip through between
        // two steps.
        if (isThrown) scene.world.box("Wall", {0, 2, 1.55f}, {20, 4, 0.1f});
        scene.world.frames(2);
        // Varies the landing: for i = 2 the patient is pitched by 46 degrees, turned by 90 and
        // drifts at 1 m/s along x.
        scene.patient.setPose(scene.patient.position(), euler(isThrown ? 0 : float(i) * 23, float(i) * 45, 0));
        scene.body.state = RagdollController::State::Dead;
        for (auto& muscle : scene.body.muscles)
            muscle->body->setVelocity(isThrown ? Vector3(0, 1, 8) : Vector3(float(i % 3) - 1, 0, 0));
        scene.world.run(4);
        for (auto& muscle : scene.body.muscles) {
            Vector3 middle = muscle->body->worldCenterOfMass();
            EXPECT_GT(middle.y, 0.01f) << muscle->name;
            EXPECT_LT(middle.z, isThrown ? 1.5f : 9) << muscle->name;
        }
        EXPECT_LT(scene.widestGap(), 0.01f);
        EXPECT_LT(scene.fastest(), 0.3f);
    }
}

TEST(Patient, StaysInOnePieceWhenMoved) {
    PatientScene scene;
    scene.world.run(1);
    SceneObject& model = *scene.patient.childAt(0);
    auto check = [&](const char* when) {
        for (int i = 0; i < 20; ++i) {
            scene.world.frames(1);
            EXPECT_LT(scene.worst(), 0.05f) << when;
            // Bodies that chased a jump of several metres would be far faster than this; they have
            // to be carried along with it.
            EXPECT_LT(scene.fastest(), 1.5f) << when;
        }
    };
    scene.patient.setPose({-3, 0, 2}, euler(0, 180, 0));
    check("the whole patient");
    model.setPose({2, 0, 1}, euler(0, 90, 0));
    check("only the model");
    for (int i = 0; i < 50; ++i) {
        // The model is a child of the patient and gets both steps, about 1.4 cm per frame in a
        // diagonal.
        scene.patient.move({0.01f, 0, 0}, true);
        model.move({0, 0, 0.01f}, true);
        scene.world.frames(1);
        EXPECT_LT(scene.worst(), 0.03f);
    }
}

TEST(Patient, KeepsTheirJointsWhileInactive) {
    PatientScene scene;
    // Sitting bends the joints far from their rest pose before the switch-off. If they took that
    // pose as their new zero, the patient could not stand properly afterwards.
    scene.patient.inChildren<Animator>()->setBool("sits", true);
    scene.world.run(3);
    scene.patient.setActive(false);
    scene.world.run(1);
    scene.patient.setActive(true);
    scene.patient.inChildren<Animator>()->setBool("sits", false);
    scene.world.run(5);
    expectStanding(scene, "active again");
}

TEST(Patient, RidesOnALift) {
    PatientScene scene({0, 0.04f, 0});
    content().load<Template>("workshop/platform.json")->instantiate(scene.world);
    SceneObject &lift = *scene.world.find("Platform"), &model = *scene.patient.childAt(0);
    float highest = 0, worst = 0;
    for (int i = 0; i < 600; ++i) { // 12 seconds: up and down again
        scene.world.frames(1);
        highest = std::max(highest, model.position().y);
        worst = std::max(worst, scene.worst());
        // Stops at the first frame in which the model leaves the platform by more than 2 cm,
        // upwards or downwards.
        ASSERT_NEAR(model.position().y, lift.position().y, 0.02f) << i;
    }
    // Shows that the lift did rise; on a platform that never moved, the other checks would pass
    // too.
    EXPECT_GT(highest, 1.5f);
    EXPECT_LT(worst, 0.1f); // metres; the lift starts and stops suddenly
}
