#pragma once

#include "engine/physics/joint.h"
#include "game/grab/pass_through.h"
#include "game/hands/hand_physics.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/body_sound.h"

#include <array>

class StethoscopeController;

// On each end of the tube: reports what touches it.
class TriggerMap : public engine::Component {
public:
    bool rightHand = false; // true for the right end; passed to `onTrigger`
    engine::Callback<void(engine::Collider*, bool enter, bool rightHand)> onTrigger;
    void onTriggerEnter(engine::Collider& other) override { onTrigger(&other, true, rightHand); }
    void onTriggerExit(engine::Collider& other) override { onTrigger(&other, false, rightHand); }
};

// The head of a one-piece stethoscope. While the stethoscope is in use, the head plays the sound of the body part below
// it.
class StethoscopeHeadController : public engine::Component {
public:
    engine::Ref<StethoscopeController> stethoscopeController;
    engine::Ref<Hestan::Grabbable> grabbable;
    engine::Ref<Hestan::HandPhysics> GrabHand; // the hand that holds the head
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
    engine::IgnoredCollisions handAndRope;
};

// A stethoscope with two ends and a tube between them. A hand that holds one end pulls the other one along.
class StethoscopeController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    bool BeingUsed = false;
    engine::Ref<StethoscopeHeadController> stethoscopeHeadController;
    engine::Ref<TriggerMap> LeftTriggerMap, RightTriggerMap;
    int TouchGroundState = 0; // bits: 1 while the left end lies on the ground, 2 while the right one does
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<Transform> rope, ropeStart, ropeEnd;
    engine::Ref<engine::Body> ropeStartRigidBody, ropeEndRigidBody;
    engine::Ref<Hestan::Grabbable> ropeStartGrabbable, ropeEndGrabbable;
    float ropeLength = 0;           // metres
    int ropePointSegmentCount = 4;  // segments near each end
    int ropeTotalSegmentCount = 10; // segments of the whole tube

    void UseThis();
    void UseThisEnd();
    void AfterGrab(Hestan::Grabbable* grabbable);
    void AfterRelease(Hestan::Grabbable* grabbable);
    void ResetChildTransforms();
    Hestan::HandPhysics* GetHandPhysics(bool isRight) const { return isRight ? rightHand : leftHand; }
    Transform* GetRope() const { return rope; }
    void OnTriggerOver(engine::Collider* collider, bool enter, bool isRightHand);

    void onCreate() override;
    void onStart() override;
    void onAfterFrame() override;

private:
    DESCRIBED;
    engine::Routine resetEnds();
    void letPlayerPass();
    bool layTube(bool moveAll);
    bool mayBeInWall();
    engine::Body* onlyHeldEnd() const;
    std::vector<engine::Vector3> findBends(float& largestGap) const;

    engine::Ref<Hestan::HandPhysics> leftHand, rightHand;
    engine::Ref<Transform> player;
    engine::Pose ropeStartAtRest, ropeEndAtRest; // local
    // Joints between each piece of the tube and the previous one, and between the end and the last piece.
    std::vector<engine::Ref<engine::Joint>> joints;
    std::vector<engine::Pose> piecesAtRest;              // local
    std::vector<engine::Vector3> previousBends;          // displayed in the previous frame
    std::array<engine::Quaternion, 2> previousRotations; // of the start and the end, displayed in the previous frame
    engine::Vector3 previousHand{0};                     // position of the holding hand in the previous frame
    engine::Vector3 checkedHand{0};                      // position of the holding hand at the latest search for walls
    float checkTimeLeft = 0; // seconds left in which each frame checks whether the tube goes through a wall
    engine::IgnoredCollisions ropeAndPlayer;
    std::vector<engine::IgnoredCollisions> startAndHand, endAndHand; // pieces near a held end don't collide with it
    engine::RoutineHandle resetting;
};

// On each end of the tube: stops the end before the tube is overstretched.
class RopePoint : public engine::Component {
public:
    engine::Ref<RopePoint> OtherPoint;
    engine::Ref<engine::Body> rb;
    engine::Ref<StethoscopeController> stethoscopeController;
    float ropeLength = 0, ropeWarningLength = 0; // metres
    void onStart() override;
    void onStep() override;
};

// --- a two-piece stethoscope: the chest piece is held to the body, the ear pieces are worn

enum class ChestType { None, Heart, Lung, Belly, Ass, Vampire };

class EarPiecesController : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    std::string HeartSoundEvent, LungSoundEvent, BellySoundEvent, AssSoundEvent;
    int64_t VampirePlayInterval = 3000; // milliseconds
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
    int64_t lastPlayTime = 0; // milliseconds since the start of the program
};

class ChestPieceController : public engine::Component {
public:
    std::string HeartTag, LungTag, BellyTag, AssTag, VampireTag;
    engine::Ref<EarPiecesController> EarPieces; // looked up in the scene if it is null
    engine::Ref<engine::Collider> listenTrigger;

    void StartUse();
    void StopUse();
    ChestType TagToType(const std::string& tag) const;
    void OnListenMgrTriggerEnter(engine::Collider* collider);
    void OnListenMgrTriggerExit(engine::Collider* collider);
    void onFrame() override;
};

// On the listening trigger of a chest piece: forwards what it touches.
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
