#pragma once

#include "engine/scene/object.h"

namespace engine {

class Physics;
struct BodyState;

// Only stored for content: thin obstacles stop fast bodies in every mode.
enum class CollisionMode { Discrete, Continuous, ContinuousDynamic, ContinuousSpeculative };
enum class Interpolation { None, Interpolate, Extrapolate };
enum class ForceMode {
    Force,          // newtons, during this step
    Impulse,        // newton seconds, at once
    VelocityChange, // metres per second, independent of the mass
    Acceleration,   // metres per second squared, independent of the mass
};
// Locked movements along and rotations about the world's axes. Add the values to combine them.
enum class Freeze {
    None = 0,
    PositionX = 2,
    PositionY = 4,
    PositionZ = 8,
    Position = 14,
    RotationX = 16,
    RotationY = 32,
    RotationZ = 64,
    Rotation = 112,
    All = 126,
};
constexpr Freeze operator|(Freeze a, Freeze b) { return Freeze(int(a) | int(b)); }

// A rigid body that the simulation moves. A kinematic body ignores forces: it only moves when its pose is set, and
// pushes others. Its shape consists of all colliders on its object and below, except those of bodies further down.
class Body : public Component {
public:
    Body();
    ~Body() override;

    float mass() const { return theMass; } // kilograms
    void setMass(float kilograms);
    bool isKinematic() const { return kinematic; }
    void setKinematic(bool kinematic); // a body that becomes kinematic stops
    bool usesGravity() const { return gravity; }
    void setUsesGravity(bool uses);
    float damping() const { return linearDamping; } // per second: 0.1 loses about a tenth of the velocity in a second
    void setDamping(float damping);
    float angularDamping() const { return theAngularDamping; }
    void setAngularDamping(float damping);
    float maxAngularVelocity() const { return maxAngular; } // radians per second; by default 25
    void setMaxAngularVelocity(float maximum);
    Freeze constraints() const { return theConstraints; }
    void setConstraints(Freeze constraints);
    CollisionMode collisionMode() const { return theCollisionMode; }
    void setCollisionMode(CollisionMode mode);
    Interpolation interpolation() const { return interpolationMode; }
    void setInterpolation(Interpolation interpolation);

    Vector3 velocity() const; // of the centre of mass, metres per second
    void setVelocity(const Vector3& velocity);
    Vector3 angularVelocity() const; // radians per second, about the world's axes
    void setAngularVelocity(const Vector3& velocity);
    Vector3 velocityAt(const Vector3& point) const;
    Vector3 centerOfMass() const; // in the object's own space; computed from the colliders unless it was set
    void setCenterOfMass(const Vector3& center);
    void resetCenterOfMass();
    Vector3 worldCenterOfMass() const;

    void addForce(const Vector3& force, ForceMode mode = ForceMode::Force);
    void addRelativeForce(const Vector3& force, ForceMode mode = ForceMode::Force); // along the body's own axes
    void addForceAt(const Vector3& force, const Vector3& point, ForceMode mode = ForceMode::Force);
    void addTorque(const Vector3& torque, ForceMode mode = ForceMode::Force);
    void addRelativeTorque(const Vector3& torque, ForceMode mode = ForceMode::Force);
    // Pushes away from `center`. The force decreases with the distance of the body's nearest point; `upwards` lowers
    // the centre by this many metres, so that the body is thrown upwards.
    void addExplosionForce(float force, const Vector3& center, float radius, float upwards = 0,
                           ForceMode mode = ForceMode::Force);

    // Move the body to a position or rotation during the next step, pushing obstacles away. Of several calls, the last
    // one counts. Writing the transform instead takes effect immediately.
    void moveTo(const Vector3& position);
    void turnTo(const Quaternion& rotation);

    void wake();
    void sleep();
    bool isSleeping() const;
    // The pose in the simulation, which may differ from the displayed one.
    Pose simulatedPose() const;

    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
    BodyState& inside() const { return *state; }

private:
    DESCRIBED;
    friend struct BodyState;
    void applyForce(const Vector3& linear, const Vector3& turning, ForceMode mode);

    float theMass = 1, linearDamping = 0, theAngularDamping = 0.05f, maxAngular = 25;
    bool kinematic = false, gravity = true, ownCenter = false;
    Freeze theConstraints = Freeze::None;
    CollisionMode theCollisionMode = CollisionMode::Discrete;
    Interpolation interpolationMode = Interpolation::Interpolate;
    Vector3 center{0};
    std::unique_ptr<BodyState> state;
};

}
