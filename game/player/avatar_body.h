#pragma once

#include "engine/scene/template.h"
#include "game/grab/grabbable.h"
#include "game/hands/character_ik.h"
#include "game/hands/hand_controller.h"

namespace Hestan {

// What a body reaches for, by name.
struct IKReference {
    std::string name;
    engine::Ref<engine::SceneObject> target;
};
class IKTargetReference : public engine::Component {
public:
    std::vector<IKReference> ikTargets;
    std::string _buttonName = "Search", _regexPattern = "^IK.*Target$";
    void FindAllIkTargets(); // whatever is named so below it, the deepest first
    engine::SceneObject* GetIKTarget(const std::string& name);
};

// A copy of the player's body, as in a mirror.
class DummyController : public engine::Component {
public:
    void StartInit(engine::FullBodyIk* masterIK);
    void UpdatePose();
    void UpdateHandPose(HandPoser* master);

private:
    engine::Ref<engine::FullBodyIk> _masterIK, _slaveIK;
    engine::Ref<HandPoser> _leftHandPoser, _rightHandPoser;
};

// On the player's full body: gives it the rig's head and hands to follow, and keeps its copies in step.
class PlayerSkinBindingHelper : public engine::Component {
public:
    engine::Ref<HandController> lhandController, rhandController;
    engine::Ref<IKTargetReference> reference;
    engine::Keep<engine::Template> dummyReference; // a copy to be made
    engine::Vector3 offset{0};                     // where the body is put first; zero: nowhere else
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
    bool _showReferenceNotExit = false; // there is no rig above
};

// A figure for trying on clothes: it faces the camera and holds its hands as the player does. It only moves what the
// figure's solver reaches for.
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

// How a thing lies at places that are known by name.
class AttachNodeOffset : public engine::Component {
public:
    std::vector<std::string> _attachNodeNames;
    std::vector<engine::Vector3> _offsetLocalPositions, _offsetLocalRotations; // degrees
    void UpdatePositionAndRotation(const std::string& attachNodeName, engine::SceneObject* target);
};

}
