/*
 * Puts the simulated patient into places where it cannot stand, such as inside furniture, in a
 * wall or on a table, and checks that it keeps still or gets back on its feet. The tests build a
 * fresh scene, let the physics run, disturb the body and then measure it. scene.worst() is small
 * while the patient stands freely and grows while something holds it away from its pose. One test
 * needs no patient and checks the spring that a lifting tool uses.
 */
#include "tests/game/patient/patient.h"

using namespace engine;

static void addClinic(PatientScene& scene) { // walls, trolley and couch
    scene.floor.setActive(false);
    content().load<Template>("models/clinic.glb")->instantiate(scene.world);
}

TEST(StuckPatient, StandsStillWhenPlacedInsideFurniture) {
    for (Vector3 place : {Vector3(0.7f, 0, 0.35f), Vector3(0.9f, 0, 0.35f), Vector3(1.3f, 0, 2)}) {
        PatientScene scene(place);
        addClinic(scene);
        scene.world.run(3);
        // The peak over 72 single frames counts, so that one short twitch is enough to fail.
        float fastest = 0;
        for (int i = 0; i < 72; ++i) {
            scene.world.frames(1);
            fastest = std::max(fastest, scene.fastest());
        }
        EXPECT_LT(fastest, 0.15f) << place.x;
        EXPECT_LT(scene.worst(), 0.05f) << scene.worstMuscle();
        EXPECT_EQ(scene.world.logged(" stands in "), 1u); // warns the scene's author
    }
}

// The patient lies with the head, or all but the feet, in the wall or behind it.
TEST(StuckPatient, ComesBackOutOfAWall) {
    for (float x : {3.1f, 2.1f}) {
        PatientScene scene({x, 0, 1.4f});
        addClinic(scene);
        scene.world.run(0.5);
        scene.body.teleport({x, 0.25f, 1.4f}, euler({90, 90, 0}));
        scene.body.fall();
        EXPECT_TRUE(
            scene.world.runUntil([&] { return scene.body.posture() == RagdollController::Posture::Standing; }, 30));
        scene.world.run(1);
        EXPECT_LT(scene.muscle("Head").transform->position().x, 3.5f);
        EXPECT_GT(scene.muscle("Head").transform->position().y, 1.4f);
        EXPECT_LT(scene.worst(), 0.3f) << scene.worstMuscle();
    }
}

// The tool is 20 cm long: the hand is that far above the limb that it lifts.
TEST(StuckPatient, IsLiftedByAToolOnlyAsFarAsTheToolMoves) {
    GameWorld world;
    SceneObject &hand = world.create("Hand"), &point = world.create("Point");
    hand.setPosition({0, 1.2f, 0});
    point.setPosition({0, 1, 0});
    auto& spring = point.add<SpringController>();
    spring.controlPointC = hand;
    spring.controlStiffness = spring.springStiffness;
    spring.autoUpdateAnchor = false;
    spring.OriginTarget = point.position();
    // Control is taken with the hand 0.2 m above the point, and that gap must stay. The hand then
    // rises from 1.2 to 1.5 m, so the point ends at 1 + 0.3 = 1.3 m, not at the hand's height.
    spring.TakeControl();
    spring.setGrabPosition(point.position());
    hand.setPosition({0, 1.5f, 0});
    world.run(10);
    EXPECT_NEAR(point.position().y, 1.3f, 0.01f);
}

TEST(StuckPatient, StepsAsideWhenLedAgainstATable) {
    PatientScene scene;
    scene.world.box("Table", {0, 0.82f, 0.6f}, {1, 0.04f, 0.6f});
    scene.world.run(0.5);
    SceneObject& model = *scene.patient.childAt(0);
    // Thirty steps of 0.015 m lead the model 0.45 m forwards, 0.15 m past the near edge of the
    // table at z = 0.3.
    for (int i = 0; i < 30; ++i) {
        model.move({0, 0, 0.015f}, true);
        scene.world.frames(1);
    }
    scene.world.run(2);
    // Without this check, the last one would also pass for a patient who never touched the table.
    EXPECT_GT(scene.worst(), 0.15f) << "the table must hold the patient back";
    scene.world.run(5);
    EXPECT_LT(scene.worst(), 0.05f) << scene.worstMuscle();
}

TEST(StuckPatient, ClimbsDownWhenPutOnATable) {
    for (float x : {-0.02f, 0.0f, 0.02f}) { // on some places, the patient squats with the hips at their usual height
        PatientScene scene;
        scene.world.run(0.5);
        scene.world.box("Table", {x, 0.82f, 0}, {0.7f, 0.04f, 0.5f});
        for (auto& muscle : scene.body.muscles) // each muscle moves those below it
            if (muscle->parent < 0) muscle->transform->move({0, 0.9f, 0}, true);
        scene.world.run(2);
        EXPECT_GT(scene.muscle("Pelvis").transform->position().y, 1) << "the table must hold the patient up";
        scene.world.run(20);
        EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing) << x;
        EXPECT_LT(scene.worst(), 0.1f) << scene.worstMuscle() << x;
    }
}
