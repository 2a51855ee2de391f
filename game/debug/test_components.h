#pragma once

#include "engine/animation/animator.h"
#include "engine/graphics/camera.h"
#include "engine/graphics/line.h"
#include "engine/physics/physics.h"
#include "game/debug/rope.h"
#include "game/states/component_state.h"

// Components for trying physics, ropes and object states with mouse and keys. The game doesn't use them.

// Shoots boxes towards the mouse pointer.
class FPSControllerShoot : public engine::Component {
public:
    float velocity = 1000; // force in newtons
    void onFrame() override;
};

// Throws balls towards the mouse pointer.
class RaycastShooter : public engine::Component {
public:
    engine::Keep<engine::Template> ballPrefab;
    float shootForce = 10, ballSize = 0.5f, maxRayDistance = 100;
    bool showDebugRay = true;
    engine::Color debugRayColor{1, 0, 0, 1};
    float debugRayDuration = 1; // seconds
    void onFrame() override;

private:
    void shoot(const engine::Vector3& direction);
};

class KinematicRigidController : public engine::Component {
public:
    engine::Vector3 _velocity{0}; // metres per second
    float speed = 0;              // 0: stands still, whatever the velocity
    const engine::Vector3& velocity() const { return _velocity; }
    void SetVelocity(float speed, const engine::Vector3& dir);
    void onFrame() override;
};

// Drags bodies with the mouse, as if on a rubber band.
class RagdollMouseDrag : public engine::Component {
public:
    float forceMultiplier = 500, maxForce = 1000, damping = 5, springStrength = 50;
    float maxDragDistance = 3; // metres
    int dragLayer = 27;
    engine::Ref<engine::Camera> mainCamera;
    engine::Ref<engine::Body> selectedRigidbody;
    engine::Vector3 offset{0}, targetPosition{0};
    float selectionDistance = 0;
    bool isDragging = false;
    float dragForce = 0; // the latest force, for display
    engine::Ref<engine::LineRenderer> dragLine;

    void onStart() override;
    void onFrame() override;
    void onStep() override;

private:
    engine::Ray mouseRay() const;
    void select();
    void release();
};

// Lets a rope out and pulls it in with the arrow keys.
class RopeController : public engine::Component {
public:
    int minJointCount = 3;
    float maxSpeed = 5, acceleration = 1, dampening = 1;
    engine::Ref<Rope> rope;
    void onCreate() override;
    void onFrame() override;
};

// Switches the state of its object with two buttons.
class MainUI : public engine::Component {
public:
    engine::Ref<Varnholt::ObjectStateManager::ObjectStateManager> objectStateManager;
    void OnButtonAClick();
    void OnButtonBClick();
    void onStart() override;
};

class CollisionTest : public engine::Component {
public:
    void onContactBegin(const engine::Contact& contact) override;
};

// --- components that only store data

class PressableButtonReference : public engine::Component {
public:
    engine::Ref<engine::Component> button;
};
struct StageGroup {
    std::string name;
    std::vector<engine::Ref<engine::Object>> objectReferences;
};
class GameObjectStageManager : public engine::Component {
public:
    std::vector<engine::Ref<engine::Object>> objects;
    std::vector<StageGroup> stageGroups;
};
class DogPointLine : public engine::Component { // for scene editors, which show its children as a path
public:
    float radius = 0.1f;
    bool drawLine = false;
};
class EmptyTestComponent : public engine::Component {};
class ToggleAdapter : public engine::Component {};

namespace Varnholt::ObjectStateManager {

// Has fields of many types for trying object states, and logs them at the start.
class FieldListTest : public engine::Component {
public:
    int testInt = 0;
    float testFloat = 0;
    std::string testString;
    engine::Color testColor{1, 1, 1, 1};
    engine::Ref<engine::Animator> testAnimator;
    engine::Keep<engine::Texture> testTexture;
    Color32 testColor32;
    engine::Quaternion testQuaternion{1, 0, 0, 0};
    void onStart() override;
};

}
