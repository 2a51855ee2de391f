#pragma once

#include "engine/graphics/renderer.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable_events.h"

// Small components with which templates set up their joints, colliders and meshes.
namespace Hestan {

class IgnoreColliders : public engine::Component {
public:
    std::vector<engine::Ref<engine::Collider>> CollidersToIgnore;
    void onStart() override;
};

// Breaks its joint when its object is pulled too far from the initial position.
class JointBreaker : public engine::Component {
public:
    float BreakDistance = 0.25f; // in the parent's space
    float JointDistance = 0;     // current distance, in the parent's space
    bool DestroyJointOnBreak = true;
    GrabberEvent OnBreakEvent; // raised with the hand that pulled
    void onStart() override;
    void onFrame() override;

private:
    void BreakJoint();
    engine::Ref<engine::Joint> theJoint;
    engine::Vector3 startPos{0};
    bool brokeJoint = false;
};

// Keeps the chosen axes of its local position, rotation and scale at their initial values.
class JointHelper : public engine::Component {
public:
    bool LockXPosition = false, LockYPosition = false, LockZPosition = false;
    bool LockXScale = true, LockYScale = true, LockZScale = true;
    bool LockXRotation = false, LockYRotation = false, LockZRotation = false;
    void onStart() override;
    void onAfterFrame() override { lock(); }
    void onStep() override { lock(); }

private:
    void lock();
    engine::Vector3 initialPosition{0}, initialRotation{0}, initialScale{1}; // the rotation is in degrees
};

// Lets the player walk through a ragdoll instead of kicking it along.
class RagdollHelper : public engine::Component {
public:
    void onStart() override;
};

// Merges the meshes below its object into one when it starts.
class StaticBatch : public engine::Component {
public:
    engine::Keep<engine::Material> CombineMaterial;
    void onStart() override;
};

class ScaleMaterialHelper : public engine::Component {
public:
    engine::Vector2 Tiling{1, 1}, Offset{0, 0};
    void onStart() override;
};

// Destroys its object when the game runs, for objects that only scene editors should see.
class DestroyIfPlayMode : public engine::Component {
public:
    void onStart() override;
};

}
