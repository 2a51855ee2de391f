#pragma once

#include "engine/physics/joint.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// Breaks its joint when its object is pulled too far from the initial position.
class JointBreaker : public engine::Component {
public:
    float BreakDistance = 0.25f; // in the parent's space
    float JointDistance = 0;     // current distance, in the parent's space
    bool DestroyJointOnBreak = true;
    GrabberEvent OnBreakEvent; // raised with the hand that pulled
    void onStart() override;
    void onFrame() override;

private:
    void BreakJoint();
    engine::Ref<engine::Joint> theJoint;
    engine::Vector3 startPos{0};
    bool brokeJoint = false;
};

}
