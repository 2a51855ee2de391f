#pragma once

#include "game/grab/grabbable.h"

// Lets the player turn the patient by the shoulders, a quarter at a time.
class NPCTurnController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Grabber = Hestan::Grabber;
    using Vector3 = engine::Vector3;

    engine::Ref<Transform> npcRoot, leftShoulderJoint, rightShoulderJoint;
    engine::Ref<Hestan::Grabbable> leftGrabHandle, rightGrabHandle;
    float turnThresholdAngle = 60; // degrees that a shoulder is dragged
    float turnSpeed = 90;          // degrees a second
    float turnCooldown = 2;        // seconds from the start of one turn to the next
    bool showDebugLines = true;
    float initAngle = -90;        // where it faces at rest
    float restoreDuration = 0.5f; // seconds

    void SetTurnParameters(float threshold, float speed, float cooldown);
    void ForceTurn(bool turnLeft) { startTurn(turnLeft); }
    void RestoreInitialRotation();
    void CompleteTurn();
    bool IsBeingGrabbed() const { return isGrabbed; }
    bool IsTurning() const { return isTurning; }
    float GetCurrentAngle() const;

    void onStart() override;
    void onFrame() override;

private:
    void OnLeftGrab(Grabber* hand) { grabbed(hand, true); }
    void OnRightGrab(Grabber* hand) { grabbed(hand, false); }
    void OnLeftRelease() { isGrabbed = grabbedLeft = false, handside = 0; }
    void OnRightRelease() { isGrabbed = grabbedRight = false, handside = 0; }
    void grabbed(Grabber* hand, bool left);
    Vector3 shoulderDirection() const;
    void checkForTurn();
    void startTurn(bool turnLeft);
    void letGo(Hestan::Grabbable* handle);
    void turn();
    bool hasFallen() const;
    engine::Routine restore();

    Vector3 initialShoulderDirection{0, 0, 1},
        currentShoulderDirection{0, 0, 1}; // level, from the root to the shoulder
    bool isGrabbed = false, isTurning = false, isLeftTurn = false, grabbedLeft = false, grabbedRight = false;
    double lastTurnTime = 0;
    float targetYRotation = 0;
    engine::Ref<Transform> activeShoulderJoint;
    int handside = 0; // 1: the right hand holds it, 2: the left one
    engine::RoutineHandle restoreRoutine;
};
