#pragma once

#include "engine/scene/component.h"

namespace Hestan {

// Keeps the chosen axes of its local position, rotation and scale at their initial values.
class JointHelper : public engine::Component {
public:
    bool LockXPosition = false, LockYPosition = false, LockZPosition = false;
    bool LockXScale = true, LockYScale = true, LockZScale = true;
    bool LockXRotation = false, LockYRotation = false, LockZRotation = false;
    void onStart() override;
    void onAfterFrame() override { lock(); }
    void onStep() override { lock(); }

private:
    void lock();
    engine::Vector3 initialPosition{0}, initialRotation{0}, initialScale{1}; // the rotation is in degrees
};

}
