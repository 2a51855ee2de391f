#pragma once

#include "engine/animation/ik.h"
#include "game/grab/grabber.h"

// Components that copy finger and hand poses to another skeleton.
namespace Hestan {

// Copies the fingers of the posed hand model to the avatar, after each solve of the avatar's IK.
class FingerMapping : public engine::Component {
public:
    enum class Mode { FromToRotation, MatchRotation };
    struct Finger {
        std::vector<engine::Ref<engine::SceneObject>> avatarBones, targetBones;
        engine::Vector3 avatarForwardAxis{0, 0, 1}, avatarUpAxis{0, 1, 0}, targetForwardAxis{0, 0, 1},
            targetUpAxis{0, 1, 0};
    };
    engine::Ref<engine::FullBodyIk> ik;
    float weight = 1;
    Mode mode = Mode::FromToRotation;
    std::vector<Finger> fingers;
    bool ShowGizmos = true;
    void AfterBodyIK();
    void onStart() override;

private:
    void pointBones(const Finger& finger) const;
    void copyRotations(const Finger& finger) const;
};

// Rotates the destination bones like the target bones, except the last bone of each finger.
class BoneMapping : public engine::Component {
public:
    struct BoneObject {
        std::vector<engine::Ref<engine::SceneObject>> targetBones, destinationBones;
    };
    float Weight = 1;
    std::vector<BoneObject> Fingers;
    bool ShowGizmos = true;
    void onFrame() override;
};

// Moves a hand's IK target to the grab point of the held item.
class IKHandTargetMover : public engine::Component {
public:
    engine::Ref<Grabber> grabber;
    engine::Ref<engine::SceneObject> HandTarget;
    engine::Vector3 rotationOffset{0}, positionOffset{0};
    void onStart() override;
    void onFrame() override;

private:
    void attachTo(engine::SceneObject* parent, const engine::Vector3& position, const engine::Vector3& angles);
    void returnToHand(Grabbable* = nullptr);
};

}
