#pragma once

#include "engine/graphics/renderer.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable_events.h"

// What object templates carry to put joints, colliders and meshes in order.
namespace Hestan {

class IgnoreColliders : public engine::Component {
public:
    std::vector<engine::Ref<engine::Collider>> CollidersToIgnore;
    void onStart() override;
};

// Lets its joint go when its object is pulled too far from where it began.
class JointBreaker : public engine::Component {
public:
    float BreakDistance = 0.25f, JointDistance = 0; // in the parent's space
    bool DestroyJointOnBreak = true;
    GrabberEvent OnBreakEvent; // with the hand that pulled
    void onStart() override;
    void onFrame() override;

private:
    void BreakJoint();
    engine::Ref<engine::Joint> theJoint;
    engine::Vector3 startPos{0};
    bool brokeJoint = false;
};

// Keeps parts of a local pose as they were at the start, whatever joints and parents do.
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
    engine::Vector3 initialPosition{0}, initialRotation{0}, initialScale{1}; // degrees
};

// The player walks through a ragdoll instead of kicking it along.
class RagdollHelper : public engine::Component {
public:
    void onStart() override;
};

// Merges the meshes below it into one at the start.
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

// For things that only those who edit scenes should see.
class DestroyIfPlayMode : public engine::Component {
public:
    void onStart() override;
};

}
