#pragma once

#include "engine/physics/physics.h"

namespace engine {

// A sprung wheel below a body: it feels the ground under it, carries, drives, brakes and steers.
class WheelCollider : public Component {
public:
    Vector3 center{0};
    float radius = 0.5f;             // metres
    float suspensionDistance = 0.3f; // metres from the highest to the lowest place
    float suspensionSpring = 35000;  // newtons a metre, from the lowest place up
    float suspensionDamper = 4500;
    float sidewaysGrip = 1, forwardGrip = 1; // friction
    float motorTorque = 0, brakeTorque = 0;  // newton metres
    float steerAngle = 0;                    // degrees about the up axis
    float mass = 20;                         // kilograms that the torque has to turn
    float damping = 0.25f;                   // 1 / s: the bearing and the air, also of a wheel that spins free
    float rollingResistance = 0.01f;         // of the load: what keeps a cart from rolling on for ever

    bool isGrounded() const { return grounded; }
    float rpm() const { return spin * 60 / (2 * pi); } // turns a minute
    Pose worldPose() const;                            // to show the wheel at
    void onStep() override;

private:
    DESCRIBED;
    Pose pose(float extension) const;
    Vector3 offHold(const Hit& ground, const Vector3& speed, const Vector3& rolls);
    float extension = 0, spin = 0, turned = 0; // metres; radians a second; radians
    bool grounded = false, placed = false;
    Ref<SceneObject> hold; // the ground that it stands on
    Vector3 holdPoint{0};  // where on that; in the world while there is none
};

}
