#pragma once

#include "engine/animation/ik.h"
#include "game/grab/grabber.h"

// Fingers of one skeleton that follow those of another.
namespace Hestan {

// The posed hand's fingers on the avatar, after its body was solved.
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
    void turnBones(const Finger& finger) const;
};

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

// Puts the target of a hand's IK on the grab point of what the hand holds.
class IKHandTargetMover : public engine::Component {
public:
    engine::Ref<Grabber> grabber;
    engine::Ref<engine::SceneObject> HandTarget;
    engine::Vector3 rotationOffset{0}, positionOffset{0};
    void onStart() override;
    void onFrame() override;

private:
    void putBelow(engine::SceneObject* parent, const engine::Vector3& position, const engine::Vector3& angles);
    void comeBack(Grabbable* = nullptr);
};

}
