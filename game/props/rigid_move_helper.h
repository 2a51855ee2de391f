#pragma once

#include "engine/physics/body.h"

// Slides a kinematic body along its own up axis to a target height.
class RigidMoveHelper : public engine::Component {
public:
    engine::Ref<engine::Body> rb;
    float target = 0;                // local height to move to
    float moveStep = 0.06f;          // metres per physics step
    bool initialState = true;        // true: the body rests in its initial position
    bool finishMove = false;         // true: the body has arrived at `target`
    engine::Vector3 initPosition{0}; // local
    engine::Event<> afterMove;       // raised on arrival

    void MoveTo(float t);
    void Recover(); // returns to the initial position at once

    void onCreate() override;
    void onStart() override;
    void onStep() override;
};
