#pragma once

#include "game/grab/grabbable.h"

// Lets the player turn the patient by the shoulders, a quarter turn at a time.
class NPCTurnController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Grabber = Hestan::Grabber;
    using Vector3 = engine::Vector3;

    engine::Ref<Transform> npcRoot, leftShoulderJoint, rightShoulderJoint;
    engine::Ref<Hestan::Grabbable> leftGrabHandle, rightGrabHandle;
    float turnThresholdAngle = 60; // degrees that a shoulder must be dragged
    float turnSpeed = 90;          // degrees per second
    float turnCooldown = 2;        // seconds from the start of one turn to the next
    bool showDebugLines = true;    // unused, kept for existing content
    float initAngle = -90;         // degrees; the direction that the patient faces at rest
    float restoreDuration = 0.5f;  // seconds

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
    void release(Hestan::Grabbable* handle);
    void turn();
    bool hasFallen() const;
    engine::Routine restore();

    Vector3 initialShoulderDirection{0, 0, 1}; // horizontal, from the root to the shoulder
    bool isGrabbed = false, isTurning = false, grabbedLeft = false, grabbedRight = false;
    double lastTurnTime = 0;
    float targetYRotation = 0;
    engine::Ref<Transform> activeShoulderJoint;
    int handside = 0; // the hand that holds the shoulder: 1 right, 2 left, 0 none
    engine::RoutineHandle restoreRoutine;
};
