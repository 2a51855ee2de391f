#pragma once

#include "engine/animation/human_bones.h"
#include "engine/core/event.h"

namespace engine {

// Bends a limb of two bones so that its end reaches the target, or points at it if it is too far away. The elbow or
// knee stays on its current side; a straight limb bends in the direction of `bend`.
void reach(SceneObject& upper, SceneObject& lower, SceneObject& end, const Vector3& target, float weight = 1,
           const Vector3& bend = Vector3(0));

// Converts the rotation of a tracked device to that of the head, hand or foot that follows it, whatever axes the
// model's bones have. The device's z axis points out of the face, along the fingers and along the foot. Its y axis
// points up, or out of the back of the hand.
struct TargetAxes {
    Quaternion head{1, 0, 0, 0}, hands[2]{{1, 0, 0, 0}, {1, 0, 0, 0}},
        feet[2]{{1, 0, 0, 0}, {1, 0, 0, 0}}; // left, right
    static TargetAxes of(const HumanBones& bones);
};

// Makes a whole body follow a headset and controllers. Each frame starts from the animation's pose, or without an
// animation from the original one. Arms without a target keep that pose. Feet without a target stay where they are
// until the body has moved too far away; then they step after it, one at a time. `TargetAxes` describes the axes of the
// targets.
class FullBodyIk : public Component {
public:
    HumanBones bones; // the figure's bones; found by name if the pelvis is null
    Ref<SceneObject> headTarget, pelvisTarget, leftArmTarget, rightArmTarget, leftLegTarget, rightLegTarget;
    float scale = 1;       // body size; scales distances, such as how far the head can lean before the body follows
    bool movesRoot = true; // the root follows the head's horizontal movement and turns with it
    Event<> onSolved;      // raised after each solve, when the pose is final

    void solve();                // solves immediately; each frame does it anyway
    float restingHeight() const; // metres from the root up to the head while the body stands without targets

    void onCreate() override;
    void onAfterFrame() override { solve(); }

private:
    struct Rest {
        Ref<SceneObject> bone;
        Pose pose;
    };
    void findBones();
    void turnRoot();
    void followHead();
    float bowedBack(float lowered) const;
    void placeTorso();
    void stretchArm(int side, const Vector3& target);
    void placeArm(int side, SceneObject* target);
    void placeLeg(int side, SceneObject* target, const Pose& foot);
    void moveFeet(Pose (&feet)[2]);
    void liftHeel(int side, Pose& foot) const;
    bool isReady() const { return !rest.empty() && bones.pelvis && bones.head; }

    struct Foot {
        Pose stands, from, to;
        float progress = 1; // progress of the current step; 1 while the foot stands
        bool isKnown = false;
    };

    std::vector<Rest> rest;
    Foot steps[2];
    Vector3 stand{0};           // where the body stands; while it bows, the head is ahead of this position
    Vector3 lastStand{0};       // in the previous frame
    uint64_t lastWalkFrame = 0; // number of the frame in which `moveFeet` last ran
    Vector3 bodyVelocity{0};    // metres per second, horizontal
    float walking = 0;          // 0 to 1; rises while the body walks, and falls while it stands
    TargetAxes axes;
    Vector3 headAtRest{0}, pelvisAtRest{0}; // relative to the root
};

}
