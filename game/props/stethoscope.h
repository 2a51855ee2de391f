#pragma once

#include "engine/physics/joint.h"
#include "game/grab/passing.h"
#include "game/hands/hand_physics.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/body_sound.h"

class StethoscopeController;

// On either end of the tube: tells what touches it.
class TriggerMap : public engine::Component {
public:
    bool rightHand = false; // the side that it reports
    engine::Callback<void(engine::Collider*, bool enter, bool rightHand)> onTrigger;
    void onTriggerEnter(engine::Collider& other) override { onTrigger(&other, true, rightHand); }
    void onTriggerExit(engine::Collider& other) override { onTrigger(&other, false, rightHand); }
};

// The head of a stethoscope in one piece. While that is in use, it plays what it lies on.
class StethoscopeHeadController : public engine::Component {
public:
    engine::Ref<StethoscopeController> stethoscopeController;
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Hestan::HandPhysics> GrabHand; // holds it
    std::string HeartTag, LungTag, BellyTag, AssTag;
    std::string HeartSoundEvent, LungSoundEvent, BellySoundEvent, AssSoundEvent;

    void AfterGrab();
    void AfterDrop();
    void StopPlay() { sound.silence(); }

    void onFrame() override;
    void onDisable() override { sound.stop(); }
    void onTriggerEnter(engine::Collider& other) override;
    void onTriggerExit(engine::Collider& other) override { sound.leave(other); }

private:
    BodySound sound;
    Passing handAndRope;
};

// Two ends and a tube between them. Whoever holds one end leads the other.
class StethoscopeController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    bool BeingUsed = false;
    engine::Ref<StethoscopeHeadController> stethoscopeHeadController;
    engine::Ref<TriggerMap> LeftTriggerMap, RightTriggerMap;
    int TouchGroundState = 0; // 1: the left end lies on the ground, 2: the right one
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<Transform> rope, ropeStart, ropeEnd;
    engine::Ref<engine::Body> ropeStartRigidBody, ropeEndRigidBody;
    engine::Ref<Hestan::Grabbable> ropeStartGrabbable, ropeEndGrabbable;
    float ropeLength = 0;                                      // metres
    int ropePointSegmentCount = 4, ropeTotalSegmentCount = 10; // beside each end, and in all

    void UseThis();
    void UseThisEnd();
    void AfterGrab(Hestan::Grabbable* grabbable);
    void AfterRelease(Hestan::Grabbable* grabbable);
    void ResetChildTransforms();
    Hestan::HandPhysics* GetHandPhysics(bool isRight) const { return isRight ? _rightHand : _leftHand; }
    Transform* GetRope() const { return rope; }
    void OnTriggerOver(engine::Collider* collider, bool enter, bool isRightHand);

    void onCreate() override;
    void onStart() override;
    void onAfterFrame() override;

private:
    DESCRIBED;
    engine::Routine resetEnds();
    void letPlayerPass();
    bool layTube(bool anew);
    bool mayBeThreaded();
    engine::Body* onlyHeldEnd() const;

    engine::Ref<Hestan::HandPhysics> _leftHand, _rightHand;
    engine::Ref<Transform> _playerController;
    engine::Pose ropeStartAtRest, ropeEndAtRest; // local
    std::vector<engine::Ref<engine::Joint>>
        ties;                               // of each piece of the tube to the one before, and of the end to the last
    std::vector<engine::Pose> piecesAtRest; // local
    engine::Vector3 handBefore{0},
        handSeen{0};      // where it was a frame ago, and when a wall was last looked for on its way
    float inDoubtFor = 0; // seconds in which the tube may be threaded through something
    Passing ropeAndPlayer;
    std::vector<Passing> startAndHand, endAndHand; // the held end's part of the tube
    engine::RoutineHandle resetting;
};

// On an end of the tube: stops it before it overstretches the tube.
class RopePoint : public engine::Component {
public:
    engine::Ref<RopePoint> OtherPoint;
    engine::Ref<engine::Body> rb;
    engine::Ref<StethoscopeController> stethoscopeController;
    float ropeLength = 0, ropeWarningLength = 0; // metres
    void onStart() override;
    void onStep() override;
};

// --- a stethoscope in two pieces: one is held to the body, the other one worn

enum class ChestType { None, Heart, Lung, Belly, Ass, Vampire };

class EarPiecesController : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    std::string HeartSoundEvent, LungSoundEvent, BellySoundEvent, AssSoundEvent;
    int64_t VampirePlayInterval = 3000; // ms
    engine::Event<> OnStethoscopeHeadTouchVampire;

    void ChestPieceTouchNpc(engine::Collider* collider, ChestType type);
    void ChestPieceLeaveNpc(engine::Collider* collider);
    void StopPlay() { sound.silence(); }
    void ForceStopPlay() { StopPlay(); }
    std::string TypeToEvent(ChestType type) const;

    void onEnable() override;
    void onFrame() override;
    void onDisable() override;

private:
    DESCRIBED;
    BodySound sound;
    int64_t _lastPlayTime = 0; // ms since the start
};

class ChestPieceController : public engine::Component {
public:
    std::string HeartTag, LungTag, BellyTag, AssTag, VampireTag;
    engine::Ref<EarPiecesController> EarPieces; // found by itself
    engine::Ref<engine::Collider> listenTrigger;

    void StartUse();
    void StopUse();
    ChestType TagToType(const std::string& tag) const;
    void OnListenMgrTriggerEnter(engine::Collider* collider);
    void OnListenMgrTriggerExit(engine::Collider* collider);
    void onFrame() override;
};

// On the listening trigger of a chest piece.
class StethoscopeListenManager : public engine::Component {
public:
    engine::Ref<ChestPieceController> ChestPiece;
    void onTriggerEnter(engine::Collider& other) override {
        if (ChestPiece) ChestPiece->OnListenMgrTriggerEnter(&other);
    }
    void onTriggerExit(engine::Collider& other) override {
        if (ChestPiece) ChestPiece->OnListenMgrTriggerExit(&other);
    }
};
