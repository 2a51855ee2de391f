#pragma once

#include "engine/physics/character.h"

namespace Hestan {

// Moves the player forwards at a speed proportional to the swinging of the arms.
class ArmSwingLocomotion : public engine::Component {
public:
    engine::Ref<engine::CharacterCapsule> characterController;
    float SpeedModifier = 5;
    engine::Ref<engine::SceneObject> ForwardDirection;
    float MinInput = 0.1f; // metres per second, sum of both hands
    bool MustBeHoldingLeftTrigger = true, MustBeHoldingRightTrigger = true;
    bool MustBeHoldingLeftGrip = false, MustBeHoldingRightGrip = false;
    float leftVelocity = 0, rightVelocity = 0;

    float VelocitySum() const { return leftVelocity + rightVelocity; }
    virtual void UpdateMovement();
    virtual bool LeftInputReady();
    virtual bool RightInputReady();
    void onStart() override;
    void onFrame() override;
};

}
