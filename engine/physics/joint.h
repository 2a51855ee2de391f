#pragma once

#include "engine/physics/body.h"

#include <limits>

namespace engine {

enum class JointMotion { Locked, Limited, Free };

// Pulls a joint towards its target. Its oscillations die down even without a damper, unlike those of a `SpringJoint`.
struct JointDrive {
    float spring = 0; // newtons per metre, or newton metres per radian
    float damper = 0; // newton seconds per metre, or newton metre seconds per radian
    float maxForce = std::numeric_limits<float>::infinity(); // newtons or newton metres
    bool operator==(const JointDrive&) const = default;
};
struct JointLimit {
    float limit = 0;           // metres or degrees
    float bounciness = 0;      // 0 to 1
    float contactDistance = 0; // has no effect, and is only stored for content
    bool operator==(const JointLimit&) const = default;
};
struct JointSpring {
    float spring = 0; // 0 makes the limit hard
    float damper = 0;
    bool operator==(const JointSpring&) const = default;
};

// Connects its object's body to another body, or to the world when `connectedBody` is null. A joint between a kinematic
// body and the world has no effect. Changed fields apply from the next step on; invalid values are logged and reverted.
class Joint : public Component {
public:
    Joint();
    ~Joint() override;

    Body* body() const; // the body on the joint's own object; it is added if it is missing
    Body* connectedBody() const { return connected; }
    void setConnectedBody(Body* body); // the bodies' current relative rotation becomes the joint's rest rotation
    const Vector3& anchor() const { return theAnchor; } // in the own object's space
    void setAnchor(const Vector3& anchor);
    // In the space of the connected object, or of the world if there is none.
    const Vector3& connectedAnchor() const { return theConnectedAnchor; }
    void setConnectedAnchor(const Vector3& anchor);
    // While automatic, the connected anchor is set to the position of the own anchor, at the beginning and whenever the
    // connected body or the own anchor changes.
    bool hasAutomaticAnchor() const { return automatic; }
    void setAutomaticAnchor(bool automatic);
    const Vector3& axis() const { return theAxis; } // in the own object's space
    void setAxis(const Vector3& axis);
    // Converts a rotation of the own body from the connected body's space to the joint's axes, as `targetRotation`
    // needs it.
    Quaternion inFrame(const Quaternion& turn) const;
    void reset(); // restarts the joint at its bodies' current poses, for example after they were moved

    bool enableCollision = false;                // whether the two connected bodies collide with each other
    float massScale = 1, connectedMassScale = 1; // above 1, the joint treats the body as lighter, below 1 as heavier
    float breakForce = std::numeric_limits<float>::infinity();  // newtons
    float breakTorque = std::numeric_limits<float>::infinity(); // newton metres
    Event<float> onBreak; // raised with the force in newtons, just before the joint is destroyed

    Vector3 currentForce() const; // on the own body, mean of the last step, newtons
    Vector3 currentTorque() const;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;

    struct State;

protected:
    DESCRIBED;
    virtual Vector3 secondAxis() const; // not parallel to `axis`; completes the joint's frame
    Ref<Body> connected;
    Vector3 theAnchor{0}, theConnectedAnchor{0}, theAxis{1, 0, 0};
    bool automatic = true;
    std::unique_ptr<State> state;
};

struct ConfigurableSettings {
    enum class DriveMode { XYAndZ, Slerp };

    // Motion along and about the joint's axes, which are fixed in the connected body.
    JointMotion xMotion = JointMotion::Free, yMotion = JointMotion::Free, zMotion = JointMotion::Free;
    JointMotion angularXMotion = JointMotion::Free, angularYMotion = JointMotion::Free,
                angularZMotion = JointMotion::Free;
    JointLimit linearLimit; // metres, in all directions; Limited with a limit of 0 equals Locked
    JointSpring linearLimitSpring, angularXLimitSpring, angularYZLimitSpring;
    JointLimit lowAngularXLimit, highAngularXLimit; // degrees
    JointLimit angularYLimit, angularZLimit;

    JointDrive xDrive, yDrive, zDrive;
    DriveMode rotationDriveMode = DriveMode::XYAndZ;
    JointDrive angularXDrive, angularYZDrive;     // used in the mode XYAndZ
    JointDrive slerpDrive;                        // used in the mode Slerp
    Vector3 targetPosition{0}, targetVelocity{0}; // of the own anchor, relative to the connected one
    Quaternion targetRotation{1, 0, 0, 0};        // of the own body, relative to its rotation when the joint began
    Vector3 targetAngularVelocity{0};             // radians per second

    bool operator==(const ConfigurableSettings&) const = default;
};

class ConfigurableJoint : public Joint, public ConfigurableSettings {
public:
    const Vector3& secondaryAxis() const { return theSecondaryAxis; }
    void setSecondaryAxis(const Vector3& axis);
    void setMotions(JointMotion linear, JointMotion angular);
    void setLinearDrives(float spring, float damper); // of x, y and z; keeps their maximum forces

private:
    DESCRIBED;
    Vector3 secondAxis() const override { return theSecondaryAxis; }
    Vector3 theSecondaryAxis{0, 1, 0};
};

class FixedJoint : public Joint {};

struct HingeSettings {
    bool useLimits = false;
    float minLimit = 0, maxLimit = 0; // degrees, relative to the rotation when the joint began
    float bounciness = 0;             // 0 to 1
    bool useSpring = false;
    float spring = 0;      // newton metres per radian
    float damper = 0;      // newton metre seconds per radian
    float targetAngle = 0; // degrees
    bool useMotor = false;
    float motorVelocity = 0; // degrees per second
    float motorForce = 0;    // newton metres
    bool operator==(const HingeSettings&) const = default;
};

// Lets the body rotate about the joint's axis.
class HingeJoint : public Joint, public HingeSettings {
public:
    float angle() const;    // degrees, relative to the rotation when the joint began
    float velocity() const; // degrees per second
};

struct SpringSettings {
    float spring = 10;                      // newtons per metre
    float damper = 0.2f;                    // newton seconds per metre
    float minDistance = 0, maxDistance = 0; // metres; the spring only acts outside this range
    bool operator==(const SpringSettings&) const = default;
};

// Keeps the distance of two anchors within a range.
class SpringJoint : public Joint, public SpringSettings {};

}
