#pragma once

#include "engine/animation/human_bones.h"
#include "engine/core/event.h"

namespace engine {

// Bends a limb of two bones so that its end reaches the target, or points at one that is too far. The joint keeps its
// side; a straight limb bends towards `bend`, a direction.
void reach(SceneObject& upper, SceneObject& lower, SceneObject& end, const Vector3& target, float weight = 1,
           const Vector3& bend = Vector3(0));

// How head, hands and feet are turned when their figure stands as it was modelled, so that a target can be turned like
// the device that it follows: z to the front of the face, along the fingers and the foot; y up, out of the back of a
// hand that hangs or is held out with its palm down.
struct TargetAxes {
    Quaternion head{1, 0, 0, 0}, hands[2]{{1, 0, 0, 0}, {1, 0, 0, 0}},
        feet[2]{{1, 0, 0, 0}, {1, 0, 0, 0}}; // left, right
    static TargetAxes of(const HumanBones& bones);
};

// A whole body that follows a headset and controllers. Each frame it starts from what the animation shows, or from the
// pose it was made in. Parts without a target stay as they are: arms as the animation has them, feet on the ground,
// where they stand until the body has left them behind; then they step after it, one at a time. Targets are turned as
// `TargetAxes` says.
class FullBodyIk : public Component {
public:
    HumanBones bones; // found by name when the pelvis is missing
    Ref<SceneObject> headTarget, pelvisTarget, leftArmTarget, rightArmTarget, leftLegTarget, rightLegTarget;
    float scale = 1;       // of the body: how far the head may lean out before the body follows grows with it
    bool movesRoot = true; // the root follows the head over the ground and turns with it
    Event<> onSolved;      // after each solve, the pose final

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
    void placeArm(int side, SceneObject* target);
    void placeLeg(int side, SceneObject* target, const Pose& foot);
    void walk(Pose (&feet)[2]);
    void liftHeel(int side, Pose& foot) const;
    bool isReady() const { return !rest.empty() && bones.pelvis && bones.head; }

    struct Foot {
        Pose stands, from, to;
        float way = 1; // of the present step; 1: it stands
        bool isKnown = false;
    };

    std::vector<Rest> rest;
    Foot steps[2];
    Vector3 lastRoot{0};
    uint64_t steppedIn = 0; // a frame
    Vector3 bodyWay{0};     // metres a second over the ground
    TargetAxes axes;
    Vector3 headAtRest{0}, pelvisAtRest{0}; // below the root
};

}
