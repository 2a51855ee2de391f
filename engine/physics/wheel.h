#pragma once

#include "engine/physics/physics.h"

namespace engine {

// A wheel with suspension for the body above it: it carries, drives, brakes and steers on the ground below.
class WheelCollider : public Component {
public:
    Vector3 center{0};
    float radius = 0.5f;             // metres
    float suspensionDistance = 0.3f; // metres between the highest and the lowest position of the wheel
    float suspensionSpring = 35000;  // newtons per metre of compression, from the lowest position
    float suspensionDamper = 4500;
    float sidewaysGrip = 1, forwardGrip = 1; // coefficients of friction
    float motorTorque = 0, brakeTorque = 0;  // newton metres
    float steerAngle = 0;                    // degrees, about the up axis
    float mass = 20;                         // kilograms; resists the torque
    float damping = 0.25f;           // per second; slows the wheel by bearing and air friction, even off the ground
    float rollingResistance = 0.01f; // coefficient of rolling resistance; lets a cart roll to a stop

    bool isGrounded() const { return grounded; }
    float rpm() const { return spin * 60 / (2 * pi); } // rotations per minute
    Pose worldPose() const;                            // for displaying the wheel
    void onStep() override;

private:
    DESCRIBED;
    Pose pose(float extension) const;
    Vector3 creepOffset(const Hit& ground, const Vector3& speed, const Vector3& rolls);
    float extension = 0; // metres
    float spin = 0;      // radians per second
    float angle = 0;     // radians
    float share = 1;     // of the vehicle's mass that this wheel moves
    bool grounded = false, placed = false;
    Ref<SceneObject> groundObject; // the ground on which the wheel stands
    Vector3 groundPoint{0};        // where the wheel came to rest, in the space of `groundObject`
};

}
