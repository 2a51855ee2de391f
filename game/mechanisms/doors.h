#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// The sounds, bolt and lock of a hinged door, which is shut at a local y angle of 180 degrees.
class DoorHelper : public engine::Component {
public:
    engine::Keep<engine::AudioClip> DoorOpenSound, DoorCloseSound;
    bool RequireHandleTurnToOpen = false;
    bool handleLocked = false;
    engine::Ref<engine::SceneObject> HandleFollower; // the handle's model; its local y angle is 270 degrees at rest
    float DegreesTurned = 0, DegreesTurnToOpen = 10;
    engine::Ref<engine::SceneObject> DoorLockTransform; // the bolt, which retracts towards -x
    float angle = 0;                                    // degrees that the door is open
    float AngularVelocity = 0.2f;                       // radians per second
    bool DoorIsLocked = false;                          // keeps the door shut whatever the handle does
    float AngularVelocitySnapDoor = 0.2f;               // unused, kept for existing content

    void onStart() override;
    void onFrame() override;

private:
    void playSounds();
    void moveBolt();
    void hold(bool shut);
    engine::Ref<engine::Body> rigid;
    float initialLockPosition = 0;
    bool playedOpenSound = false, readyToPlayCloseSound = false;
};

// Turns a handle's model towards the hand that holds it.
class HandleGFXHelper : public engine::Component {
public:
    engine::Ref<engine::SceneObject> LookAt; // target that the handle faces while no hand holds it
    engine::Ref<Grabbable> HandleGrabbable;
    float Speed = 5; // smoothing rate, per second
    float LocalYMin = 215, LocalYMax = 270;
    void onStart() override;
    void onFrame() override;

private:
    engine::Vector3 initialRot{0};
};

// Returns a released handle to its rest position. The handle has its own body, joined to the door or lid that is its
// parent; with "GrabPhysics": "PhysicsJoint" it pulls the door along.
class HandleHelper : public engine::Component {
public:
    engine::Ref<engine::Body> ParentRigid;
    engine::Ref<engine::SceneObject> HandleTransform; // the handle's rest position
    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void returnToPlace();
    engine::Ref<Grabbable> thisGrab;
    engine::Ref<engine::Body> rb;
    engine::Ref<engine::Collider> col;
    bool didRelease = true;
    engine::Vector3 lastAngularVelocity{0};
};

// The sounds of a drawer that reports how far it is closed, 0 to 100.
class DrawerSound : public engine::Component {
public:
    engine::Keep<engine::AudioClip> DrawerOpenSound;
    float DrawerOpenValue = 80;
    engine::Keep<engine::AudioClip> DrawerCloseSound;
    float DrawerCloseValue = 20;
    void OnDrawerUpdate(float drawerValue);

private:
    bool isKnown = false, playedOpenSound = false, playedCloseSound = false;
};

// A sliding door that moves smoothly to a target, from 0 (closed) to 1 (open). Its position is relative to its parent:
// a closed door is at the parent's position, so place the parent in the doorway.
class SlidingDoorMover : public engine::Component {
public:
    float DoorSpeed = 5;   // smoothing rate, per second
    float OpenXValue = -1; // metres
    float targetXPosition = 0, smoothedPosition = 0;
    void SetTargetPosition(float targetValue) { targetXPosition = OpenXValue * targetValue; }
    void onFrame() override;
};

}
