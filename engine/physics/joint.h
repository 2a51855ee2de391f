#pragma once

#include "engine/physics/body.h"

#include <limits>

namespace engine {

enum class JointMotion { Locked, Limited, Free };

struct JointDrive {
    float spring = 0; // newtons a metre, or newton metres a radian
    float damper = 0; // the same for each metre or radian a second
    float maxForce = std::numeric_limits<float>::infinity(); // newtons or newton metres
    bool operator==(const JointDrive&) const = default;
};
struct JointLimit {
    float limit = 0;           // metres or degrees
    float bounciness = 0;      // 0 to 1
    float contactDistance = 0; // kept for content; the solver looks ahead by itself
    bool operator==(const JointLimit&) const = default;
};
struct JointSpring {
    float spring = 0, damper = 0; // 0 spring: a hard limit
    bool operator==(const JointSpring&) const = default;
};

// Ties its object's body to another one, or to the world where none is named. Its fields may change at any time and
// count from the next step on. What is no number is reported then, and the last good value comes back.
class Joint : public Component {
public:
    Joint();
    ~Joint() override;

    Ref<Body> connectedBody;
    Vector3 anchor{0};          // in the own object's space
    Vector3 connectedAnchor{0}; // in the connected object's space, or the world's
    bool automaticConnectedAnchor = true; // where the anchor is when the joint begins or gets another body
    Vector3 axis{1, 0, 0};      // in the own object's space
    bool enableCollision = false; // between the two bodies
    float massScale = 1, connectedMassScale = 1; // above 1 a body counts as lighter to this joint
    float breakForce = std::numeric_limits<float>::infinity();
    float breakTorque = std::numeric_limits<float>::infinity();
    Event<float> onBreak; // with the force; the joint is destroyed after it

    Body* body() const;          // the own one
    Vector3 currentForce() const;  // newtons of the last step
    Vector3 currentTorque() const;
    // The bodies' present relation becomes the one to keep: after its bodies were placed anew.
    void reset();

    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;

    struct State;

protected:
    friend class Physics;
    friend struct JointRows;
    std::unique_ptr<State> state;
};

class ConfigurableJoint : public Joint {
public:
    enum class DriveMode { XYAndZ, Slerp };

    Vector3 secondaryAxis{0, 1, 0};
    JointMotion xMotion = JointMotion::Free, yMotion = JointMotion::Free, zMotion = JointMotion::Free;
    JointMotion angularXMotion = JointMotion::Free, angularYMotion = JointMotion::Free, angularZMotion = JointMotion::Free;
    JointLimit linearLimit;                      // metres from the anchor, to both sides
    JointSpring linearLimitSpring, angularXLimitSpring, angularYZLimitSpring;
    JointLimit lowAngularXLimit, highAngularXLimit; // degrees
    JointLimit angularYLimit, angularZLimit;

    JointDrive xDrive, yDrive, zDrive;
    DriveMode rotationDriveMode = DriveMode::XYAndZ;
    JointDrive angularXDrive, angularYZDrive; // in the mode XYAndZ
    JointDrive slerpDrive;                    // in the mode Slerp
    Vector3 targetPosition{0}, targetVelocity{0};         // of the own anchor in the joint's frame at the connected side
    Quaternion targetRotation{1, 0, 0, 0};                // of the own body, from where the joint began
    Vector3 targetAngularVelocity{0};                     // radians a second

    void setMotion(JointMotion linear, JointMotion angular);
};

class FixedJoint : public Joint {};

// Turns about its axis.
class HingeJoint : public Joint {
public:
    float angle() const; // degrees from where it began
    float velocity() const; // degrees a second
    bool useLimits = false;
    float minLimit = 0, maxLimit = 0, bounciness = 0; // degrees
    bool useSpring = false;
    float spring = 0, damper = 0, targetAngle = 0; // newton metres a radian; degrees
    bool useMotor = false;
    float motorVelocity = 0, motorForce = 0; // degrees a second; newton metres
};

// Pulls two anchors together once they are further apart, and apart once they are nearer, than it allows.
class SpringJoint : public Joint {
public:
    float spring = 10, damper = 0.2f;
    float minDistance = 0, maxDistance = 0;
};

}
