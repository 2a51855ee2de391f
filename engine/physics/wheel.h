#pragma once

#include "engine/physics/body.h"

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

    bool isGrounded() const { return grounded; }
    float rpm() const { return spin * 60 / (2 * pi); } // turns a minute
    Pose worldPose() const; // to show the wheel at
    void onStep() override;

private:
    DESCRIBED;
    Pose pose(float extension) const;
    float extension = 0, spin = 0, turned = 0; // metres; radians a second; radians
    bool grounded = false, placed = false;
};

}
