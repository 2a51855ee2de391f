#include "tests/game/patient/patient.h"

using namespace engine;

TEST(Patient, Stands) {
    PatientScene scene;
    scene.world.frames(3);
    for (int i = 0; i < 20; ++i) {
        scene.world.run(0.5);
        std::printf("%.1f worst %.4f gap %.4f fastest %.3f\n", i * 0.5, double(scene.worst()), double(scene.widestGap()), double(scene.fastest()));
    }
    for (auto& m : scene.body.muscles) std::printf("%s %.4f\n", m->name.c_str(), double(distance(m->body->simulatedPose().position, m->animatedPosition())));
}
