#pragma once

#include "engine/animation/animator.h"
#include "game/controls/controller_bindings.h"

// Bodies that move with the player's head and hands.
namespace Hestan {

// The player's body: its animator reaches for the controllers, and parts that would block the view are hidden.
class CharacterIK : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Transform> FollowLeftController, FollowRightController, FollowLeftFoot, FollowRightFoot, FollowHead;
    float FootYPosition = 0;
    bool IKActive = true, IKFeetActive = true;
    bool HideHead = true, HideLeftArm = false, HideRightArm = false, HideLeftHand = false, HideRightHand = false,
         HideLegs = false;
    engine::Ref<Transform> HipsJoint;
    engine::Vector3 hideBoneScale{0.0001f};
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    void reachTargets(int layer);
    engine::Ref<Transform> headBone, leftShoulderJoint, rightShoulderJoint, leftHandJoint, rightHandJoint;
    engine::Ref<engine::Animator> animator;
};

// A second body that faces the camera and copies the movements of the player's hands.
class IKDummy : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Transform> ThisEyeBone, PlayerTransform, HeadFollow, RightHandFollow, LeftHandFollow;
    engine::Vector3 LeftHandsOffset{0}, RightHandsOffset{0};
    Transform* SetParentAndLocalPosRot(const std::string& transformName, Transform* parentToSet);
    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    struct Hand {
        engine::Ref<Transform> dummy, onPlayer;
        engine::Vector3 localPos{0};
        engine::Quaternion localRot{1, 0, 0, 0};
        void follow(Transform* anchor);
    };
    void reachTargets(int layer);
    void reachWith(engine::Limb limb, const Hand& hand, const engine::Vector3& offset);
    Hand leftHand, rightHand;
    engine::Ref<Transform> headBone, lookatDummy, cam;
    engine::Ref<engine::Animator> animator;
};

// Scales a full body to the player's height when `ScalePlayerInput` or the Enter key is pressed.
class HestanIKPlayerScale : public engine::Component {
public:
    virtual void ScaleRoot() {} // called by the player's rig after it measured the player
    engine::Ref<engine::FullBodyIk> ik;
    float scaleMlp = 1;
    ControllerBinding ScalePlayerInput = ControllerBinding::AButtonDown;
    void onAfterFrame() override;
};

}
