#pragma once

#include "engine/animation/human_bones.h"
#include "engine/core/event.h"

namespace engine {

// Bends a limb of two bones so that its end reaches the target, or points at one that is too far. It keeps bending the
// way it does now, or towards `bend`, a direction.
void reach(SceneObject& upper, SceneObject& lower, SceneObject& end, const Vector3& target, float weight = 1,
           const Vector3& bend = Vector3(0));
// Turns a bone so that what faced along `facing` looks at the point.
void turnTowards(SceneObject& bone, const Vector3& facing, const Vector3& point, float weight, float mostDegrees = 180);

// A whole body that follows a headset and controllers. Each frame it starts from what the animation shows, or from the
// pose it was made in. Absent targets leave their part of the body to the rest: feet stay on the ground, arms hang.
class FullBodyIk : public Component {
public:
    HumanBones bones; // found by name when the pelvis is missing
    Ref<SceneObject> headTarget, pelvisTarget, leftArmTarget, rightArmTarget, leftLegTarget, rightLegTarget;
    float scale = 1; // of the body: how far the head may lean out before the body follows grows with it
    bool movesRoot = true; // the root follows the head over the ground and turns with it
    Event<> onSolved; // after each solve, the pose final

    void solve(); // now, beside the one after each frame

    void onCreate() override;
    void onAfterFrame() override { solve(); }

private:
    struct Rest {
        Ref<SceneObject> bone;
        Pose pose;
    };
    void findBones();
    void followWithRoot();
    void placeTorso();
    void placeLimbs(const std::array<Pose, 2>& feet);
    std::vector<Rest> rest;
    Vector3 headAtRest{0}, pelvisAtRest{0}; // below the root
    bool found = false;
};

}
