#pragma once

#include "engine/animation/tween.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"
#include "game/patient/extensions_behaviour_tree.h"

// Lets a hand pull out the patient's tongue, as far as it reaches.
class TongueController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Vector3 = engine::Vector3;
    using Grabber = Hestan::Grabber;

    engine::Ref<ExtensionsBehaviourTree> extensionsBehaviourTree;
    engine::Ref<Hestan::Grabbable> shetouGrabbable;      // the tongue
    engine::Ref<Hestan::Grabbable> headGrabbable;        // the jaw
    float attachDistance = 0.1f, detachDistance = 0.15f; // metres
    bool isGrabbed = false, isCanGrab = true, isCanRelease = true;
    engine::Ref<Grabber> holdGrabber;
    engine::Ref<Hestan::HandPhysics> holdHandPhysics;
    float minX = 0, maxX = 0, minY = 0, maxY = 0; // metres from the tongue's parent; limits for the hand that holds it
    float maxLength = 0; // metres from the tongue's parent at which it slips out of the hand; 0: never
    Vector3 physicsHandPosition{0}, constrainedAttachPosition{0};
    bool isConstraintActive = false;

    void OnGrab(Grabber* grabber);
    void OnRelease();

    // Attaches the tongue to an empty hand that comes near.
    void CheckForNearbyGrabbers();
    void TryAutoAttach(Grabber* grabber);
    // Lets the hand of this grabber pass through the patient while `flag` is set.
    void IgnoreCollision(Transform* grabberTransform, bool flag);

    void onEnable() override;
    void onStart() override;
    void onStep() override;
    void onDisable() override;

private:
    void letGo();
    void freeHand();
    void returnToMouth();
    void endAutoAttach();
    Transform* handTarget() const { return holdHandPhysics ? holdHandPhysics->AttachTo.get() : nullptr; }
    bool hasScripts() const { return extensionsBehaviourTree && extensionsBehaviourTree->luaObject; }

    engine::Ref<Transform> restingParent;
    Vector3 restingPosition{0}, restingAngles{0}, restingScale{1};
    engine::Keep<engine::Sequence> returnSequence;
    engine::Pose originalAttachTo; // local pose of the hand's target
    bool hasRecordedOriginalState = false;
    std::vector<engine::Ref<Grabber>> cachedGrabbers;
    engine::Ref<Grabber> autoAttachGrabber;
    using HandKey = engine::SameObject<Hestan::HandPhysics>;
    std::unordered_map<engine::Ref<Hestan::HandPhysics>, engine::IgnoredCollisions, HandKey, HandKey> passingHands;
    bool lastFrameAutoAttach = false;
};
