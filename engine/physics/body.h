#pragma once

#include "engine/scene/object.h"

namespace engine {

class Physics;
struct BodyState;

// Kept for whoever asks: no fast body flies through a thin one, in any of them.
enum class CollisionMode { Discrete, Continuous, ContinuousDynamic, ContinuousSpeculative };
enum class Interpolation { None, Interpolate, Extrapolate };
enum class ForceMode {
    Force,          // newtons, over this step
    Impulse,        // newton seconds, at once
    VelocityChange, // metres a second, whatever the mass
    Acceleration,   // metres a second squared, whatever the mass
};
// Which motions a body lacks, along the world's axes; add them up.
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

// Something with a mass that physics moves, or, while kinematic, something that pushes others and moves only as told.
// Its form is that of the colliders on its object and below, up to the next body.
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
    float damping() const { return linearDamping; } // 1 / s: 0.1 loses about a tenth of the velocity in a second
    void setDamping(float damping);
    float angularDamping() const { return theAngularDamping; }
    void setAngularDamping(float damping);
    float maxAngularVelocity() const { return mostAngular; } // radians a second
    void setMaxAngularVelocity(float most);
    Freeze constraints() const { return frozen; }
    void setConstraints(Freeze constraints);
    CollisionMode collisionMode() const { return mode; }
    void setCollisionMode(CollisionMode mode);
    Interpolation interpolation() const { return shown; }
    void setInterpolation(Interpolation interpolation);

    Vector3 velocity() const; // of the centre of mass, metres a second
    void setVelocity(const Vector3& velocity);
    Vector3 angularVelocity() const; // radians a second about the world's axes
    void setAngularVelocity(const Vector3& velocity);
    Vector3 velocityAt(const Vector3& point) const;
    Vector3 centerOfMass() const; // in the object's own space; from the colliders until somebody sets it
    void setCenterOfMass(const Vector3& center);
    void resetCenterOfMass();
    Vector3 worldCenterOfMass() const;

    void addForce(const Vector3& force, ForceMode mode = ForceMode::Force);
    void addRelativeForce(const Vector3& force, ForceMode mode = ForceMode::Force); // along the body's own axes
    void addForceAt(const Vector3& force, const Vector3& point, ForceMode mode = ForceMode::Force);
    void addTorque(const Vector3& torque, ForceMode mode = ForceMode::Force);
    void addRelativeTorque(const Vector3& torque, ForceMode mode = ForceMode::Force);
    // Away from `center`, weaker with the distance of its nearest point; `upwards` lowers the centre by so many metres.
    void addExplosionForce(float force, const Vector3& center, float radius, float upwards = 0,
                           ForceMode mode = ForceMode::Force);

    // Goes there within the next step, pushing what is in its way; the last request counts. A written transform places
    // it at once instead.
    void moveTo(const Vector3& position);
    void turnTo(const Quaternion& rotation);

    void wake();
    void sleep();
    bool isSleeping() const;
    // The pose in the simulation, whatever is shown.
    Pose simulatedPose() const;

    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
    BodyState& inside() const { return *state; }

private:
    DESCRIBED;
    friend struct BodyState;
    void push(const Vector3& linear, const Vector3& turning, ForceMode mode);

    float theMass = 1, linearDamping = 0, theAngularDamping = 0.05f, mostAngular = 25;
    bool kinematic = false, gravity = true, ownCenter = false;
    Freeze frozen = Freeze::None;
    CollisionMode mode = CollisionMode::Discrete;
    Interpolation shown = Interpolation::Interpolate;
    Vector3 center{0};
    std::unique_ptr<BodyState> state;
};

}
