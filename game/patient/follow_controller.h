#pragma once

#include "engine/physics/collider.h"
#include "game/grab/grabbable_events.h"

// A small robot that stays near the player, in view, and shows its menu while it rests.
class FollowController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Vector3 = engine::Vector3;

    float beginFollowDis = 1.5f, endFollowDis = 0.5f; // metres
    float curDistance = 0;
    float fov = 65;      // degrees to each side of the player's view direction
    float moveSpeed = 0; // metres per second
    Vector3 moveDirection{0};
    int mask = 0; // mask of the layers that block the robot
    bool following = false;
    bool robotui = false; // true: the robot searches the scene for its menu in the next frame
    bool isKinematic_ = false;
    engine::Ref<Transform> followTarget, lookatTarget, robotobjui;
    Vector3 followOffset{0};
    bool isInHand = false; // true while the robot is held or flies after a throw; it doesn't move by itself then

    float GetBodyHeight();
    void StartFollow(const Vector3& followPos);
    float AdjustMoveDirection(Vector3& direction, float distance);
    bool CheckInViewFov() { return GetViewAngle() < fov; }
    float GetViewAngle();
    Vector3 GetCrossValue();

    void onStart() override;
    void onFrame() override;

private:
    void riseAbovePatients();
    void follow();
    void showMenu();
    engine::Ref<engine::Body> rigidbody;
    engine::Ref<engine::CapsuleCollider> capsule;
};

// For the part of the robot that a hand can grab. The robot doesn't follow the player until it comes to rest after the
// release.
class RobotFollowEvent : public Hestan::GrabbableEvents {
public:
    engine::Ref<engine::SceneObject> Robot;
    bool isbool = false; // true: the robot was released, but isn't at rest yet
    engine::Ref<FollowController> followController;
    engine::Ref<engine::Body> rb;

    void onStart() override;
    void onFrame() override;
    void OnGrab(Hestan::Grabber* grabber) override;
    void OnRelease() override;
};

// Lets scripts place the robot's model.
class RobotController : public engine::Component {
public:
    void UpdateTransform(const engine::Vector3& localPosition, const engine::Quaternion& localRotation);
};
