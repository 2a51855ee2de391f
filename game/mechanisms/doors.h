#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// On a hinged door, which is shut at a local y angle of 180 degrees: its sounds, its bolt, and whether it lets itself
// be opened.
class DoorHelper : public engine::Component {
public:
    engine::Keep<engine::AudioClip> DoorOpenSound, DoorCloseSound;
    bool RequireHandleTurnToOpen = false;
    bool handleLocked = false;
    engine::Ref<engine::SceneObject> HandleFollower; // the handle's model: at rest at a local y angle of 270 degrees
    float DegreesTurned = 0, DegreesTurnToOpen = 10;
    engine::Ref<engine::SceneObject> DoorLockTransform; // the bolt; back is towards -x
    float angle = 0;                                    // degrees that it is open
    float AngularVelocity = 0.2f;                       // radians a second
    bool DoorIsLocked = false;                          // whatever the handle does
    float AngularVelocitySnapDoor = 0.2f;               // kept for content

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
    engine::Ref<engine::SceneObject> LookAt; // where it points at rest
    engine::Ref<Grabbable> HandleGrabbable;
    float Speed = 5; // of the way, a second
    float LocalYMin = 215, LocalYMax = 270;
    void onStart() override;
    void onFrame() override;

private:
    engine::Vector3 initialRot{0};
};

// On a handle with a body of its own, joined to the door or lid above it: it comes back to its place when it is let go.
// With "GrabPhysics": "PhysicsJoint" it pulls the door along.
class HandleHelper : public engine::Component {
public:
    engine::Ref<engine::Body> ParentRigid;
    engine::Ref<engine::SceneObject> HandleTransform; // where it belongs
    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void comeBack();
    engine::Ref<Grabbable> thisGrab;
    engine::Ref<engine::Body> rb;
    engine::Ref<engine::Collider> col;
    bool didRelease = true;
    engine::Vector3 lastAngularVelocity{0};
};

// Sounds for a drawer that tells how far it is shut, 0 to 100.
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

// A sliding door that goes where it is told, 0 to 1.
class SlidingDoorMover : public engine::Component {
public:
    float DoorSpeed = 5;   // of the way, a second
    float OpenXValue = -1; // metres
    float targetXPosition = 0, smoothedPosition = 0;
    void SetTargetPosition(float targetValue) { targetXPosition = OpenXValue * targetValue; }
    void onFrame() override;
};

}
