#include "engine/animation/animator.h"
#include "tests/game/patient/patient.h"

using namespace engine;

// On a slow device, a foot that lands must not slide back over the floor.
TEST(WalkingPatient, KeepsThePlantedFootInPlaceAtEveryFrameRate) {
    struct Case {
        float rate, pace, maxSlide; // frames per second, factor, metres
    };
    for (auto [rate, pace, maxSlide] :
         {Case{15, 1, 0.01f}, {30, 1, 0.01f}, {72, 1, 0.01f}, {144, 1, 0.01f}, {15, 1.4f, 0.02f}, {72, 1.4f, 0.02f}}) {
        PatientScene scene;
        SceneObject& figure = *scene.body.targetRoot;
        auto& animator = *figure.get<Animator>();
        scene.world.run(1, 1 / rate);
        animator.setBool("walks", true);
        animator.setFloat("pace", pace);
        SceneObject& toes = *figure.descendant("Bip001 L Toe0");
        float slide = 0, landed = 0, shownPhase = 0; // the body follows the animation one frame later
        int steps = 0;
        bool wasFlat = false;
        for (float time = 0; time < 8; time += 1 / rate) {
            figure.move({0, 0, 0.95f * pace / rate}, true);
            scene.world.frame(1 / rate);
            float phase = std::exchange(shownPhase, std::fmod(animator.currentState().normalizedTime, 1.0f));
            bool isFlat = time > 2 && phase > 0.09f && phase < 0.4f; // the left foot lands at 0
            if (isFlat && !wasFlat) ++steps, landed = toes.position().z;
            if (isFlat) slide = std::max(slide, std::abs(toes.position().z - landed));
            wasFlat = isFlat;
        }
        EXPECT_GE(steps, 4);
        EXPECT_LT(slide, maxSlide) << rate << " frames per second, pace " << pace;
    }
}

// A physical foot that reaches below the floor would tip up, and leave the toes in the air.
TEST(StandingPatient, KeepsTheSolesFlatOnTheFloor) {
    PatientScene scene;
    scene.world.run(3);
    for (const char* side : {"L", "R"}) {
        Muscle& foot = scene.muscle(std::string(side) + " Foot");
        EXPECT_LT(angle(foot.body->simulatedPose().rotation, foot.animatedRotation()), 2);
        float toes = scene.body.targetRoot->descendant("Bip001 " + std::string(side) + " Toe0")->position().y;
        EXPECT_NEAR(toes, 0.022f, 0.005f); // half the thickness of the toes
    }
}
