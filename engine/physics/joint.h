#pragma once

#include "engine/physics/body.h"

#include <limits>

namespace engine {

enum class JointMotion { Locked, Limited, Free };

struct JointDrive {
    float spring = 0;                                        // newtons a metre, or newton metres a radian
    float damper = 0;                                        // the same for each metre or radian a second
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
    float spring = 0, damper = 0; // spring 0: a hard limit
    bool operator==(const JointSpring&) const = default;
};

// Ties its object's body to another one, or to the world where none is named. On a kinematic body without another one
// it does nothing. Plain fields count from the next step on; what is no number is reported then, and the old values
// stay.
class Joint : public Component {
public:
    Joint();
    ~Joint() override;

    Body* body() const; // the own one; an object without a body gets one with its joint
    Body* connectedBody() const { return connected; }
    void setConnectedBody(Body* body);                  // their present turn towards each other becomes the one to keep
    const Vector3& anchor() const { return theAnchor; } // in the own object's space
    void setAnchor(const Vector3& anchor);
    const Vector3& connectedAnchor() const { return theConnectedAnchor; } // in the other object's space, or the world's
    void setConnectedAnchor(const Vector3& anchor);
    // While automatic, the connected anchor is put where the own one is, at the beginning and whenever the body or the
    // own anchor changes.
    bool hasAutomaticAnchor() const { return automatic; }
    void setAutomaticAnchor(bool automatic);
    const Vector3& axis() const { return theAxis; } // in the own object's space
    void setAxis(const Vector3& axis);
    // A turn of the own body, given in the connected one's space, as `targetRotation` wants it: in the joint's axes.
    Quaternion inFrame(const Quaternion& turn) const;
    void reset(); // as if it began now: after its bodies were placed anew

    bool enableCollision = false;                // between the two bodies
    float massScale = 1, connectedMassScale = 1; // above 1 a body counts as lighter to this joint, below 1 as heavier
    float breakForce = std::numeric_limits<float>::infinity();  // newtons
    float breakTorque = std::numeric_limits<float>::infinity(); // newton metres
    Event<float> onBreak;                                       // with the force; then the joint is destroyed

    Vector3 currentForce() const; // on the own body in the last step, newtons
    Vector3 currentTorque() const;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;

    struct State;

protected:
    DESCRIBED;
    virtual Vector3 secondAxis() const; // across `axis`, for the joint's frame
    Ref<Body> connected;
    Vector3 theAnchor{0}, theConnectedAnchor{0}, theAxis{1, 0, 0};
    bool automatic = true;
    std::unique_ptr<State> state;
};

struct ConfigurableSettings {
    enum class DriveMode { XYAndZ, Slerp };

    // Along and about the joint's axes, which stand still towards the connected body.
    JointMotion xMotion = JointMotion::Free, yMotion = JointMotion::Free, zMotion = JointMotion::Free;
    JointMotion angularXMotion = JointMotion::Free, angularYMotion = JointMotion::Free,
                angularZMotion = JointMotion::Free;
    JointLimit linearLimit; // metres, to all sides; Limited with a limit of 0 is as good as Locked
    JointSpring linearLimitSpring, angularXLimitSpring, angularYZLimitSpring;
    JointLimit lowAngularXLimit, highAngularXLimit; // degrees
    JointLimit angularYLimit, angularZLimit;

    JointDrive xDrive, yDrive, zDrive;
    DriveMode rotationDriveMode = DriveMode::XYAndZ;
    JointDrive angularXDrive, angularYZDrive;     // in the mode XYAndZ
    JointDrive slerpDrive;                        // in the mode Slerp
    Vector3 targetPosition{0}, targetVelocity{0}; // of the own anchor from the connected one
    Quaternion targetRotation{1, 0, 0, 0};        // of the own body, from where the joint began
    Vector3 targetAngularVelocity{0};             // radians a second

    bool operator==(const ConfigurableSettings&) const = default;
};

class ConfigurableJoint : public Joint, public ConfigurableSettings {
public:
    const Vector3& secondaryAxis() const { return theSecondaryAxis; }
    void setSecondaryAxis(const Vector3& axis);
    void setMotions(JointMotion linear, JointMotion angular);
    void setLinearDrives(float spring, float damper); // of x, y and z; their greatest force stays

private:
    DESCRIBED;
    Vector3 secondAxis() const override { return theSecondaryAxis; }
    Vector3 theSecondaryAxis{0, 1, 0};
};

class FixedJoint : public Joint {};

struct HingeSettings {
    bool useLimits = false;
    float minLimit = 0, maxLimit = 0, bounciness = 0; // degrees from where it began; 0 to 1
    bool useSpring = false;
    float spring = 0, damper = 0, targetAngle = 0; // newton metres a radian; degrees
    bool useMotor = false;
    float motorVelocity = 0, motorForce = 0; // degrees a second; newton metres
    bool operator==(const HingeSettings&) const = default;
};

// Turns about its axis.
class HingeJoint : public Joint, public HingeSettings {
public:
    float angle() const;    // degrees from where it began
    float velocity() const; // degrees a second
};

struct SpringSettings {
    float spring = 10, damper = 0.2f;       // newtons a metre
    float minDistance = 0, maxDistance = 0; // metres; between them it does nothing
    bool operator==(const SpringSettings&) const = default;
};

// Keeps two anchors at a distance.
class SpringJoint : public Joint, public SpringSettings {};

}
