#pragma once

#include "engine/scene/template.h"
#include "game/grab/grabbable.h"
#include "game/hands/character_ik.h"
#include "game/hands/hand_controller.h"

namespace Hestan {

// A named IK target.
struct IKReference {
    std::string name;
    engine::Ref<engine::SceneObject> target;
};
class IKTargetReference : public engine::Component {
public:
    std::vector<IKReference> ikTargets;
    std::string _buttonName = "Search", _regexPattern = "^IK.*Target$";
    void FindAllIkTargets(); // finds the descendants whose names match `_regexPattern`, children before parents
    engine::SceneObject* GetIKTarget(const std::string& name);
};

// A copy of the player's avatar that repeats its pose, for example in a mirror.
class DummyController : public engine::Component {
public:
    void StartInit(engine::FullBodyIk* masterIK);
    void UpdatePose();
    void UpdateHandPose(HandPoser* master);

private:
    engine::Ref<engine::FullBodyIk> playerIk, ownIk;
    engine::Ref<HandPoser> leftHandPoser, rightHandPoser;
};

// On the player's avatar: makes its IK follow the rig's head and hands, and updates its copies.
class PlayerSkinBindingHelper : public engine::Component {
public:
    engine::Ref<HandController> lhandController, rhandController;
    engine::Ref<IKTargetReference> reference;
    engine::Keep<engine::Template> dummyReference; // template for copies of the avatar
    engine::Vector3 offset{0};                     // initial position of the avatar; zero: keep its position
    std::vector<engine::Ref<DummyController>> dummyControllers;

    void StartBind();
    DummyController* CreateDummyAvatar(const engine::Vector3& position, const engine::Quaternion& rotation,
                                       engine::SceneObject* parent);
    void AddDummyAvatar(DummyController* dummy) { dummyControllers.push_back(dummy); }
    void RemoveDummyAvatar(DummyController* dummy);
    void OnPostUpdate();
    void onDestroy() override;

private:
    engine::FullBodyIk* ik() const { return object().get<engine::FullBodyIk>(); }
    void bindHand(HandController* controller, engine::SceneObject* hand, const char* reference);
    std::vector<HandPoser*> handPosers() const;
};

// A dress-up mannequin that faces the camera and holds its hands like the player. This component only moves the targets
// of the mannequin's IK.
class DressIKDummy : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<Transform> ThisEyeBone, PlayerTransform, HeadFollow, LeftHandFollow, RightHandFollow;
    engine::Vector3 LeftHandsOffset{0}, RightHandsOffset{0};
    engine::Ref<Transform> leftHandDummy, rightHandDummy, lookatDummy, leftHandOnPlayer, rightHandOnPlayer;
    engine::Vector3 leftHandLocalPos{0}, rightHandLocalPos{0};
    engine::Quaternion leftHandLocalRot{1, 0, 0, 0}, rightHandLocalRot{1, 0, 0, 0};
    void onStart() override;
    void onAfterFrame() override;

private:
    engine::Ref<Transform> cam;
};

// Position and rotation of an object at each named attachment node.
class AttachNodeOffset : public engine::Component {
public:
    std::vector<std::string> _attachNodeNames;
    std::vector<engine::Vector3> _offsetLocalPositions;
    std::vector<engine::Vector3> _offsetLocalRotations; // degrees
    void UpdatePositionAndRotation(const std::string& attachNodeName, engine::SceneObject* target);
};

}
