#pragma once

#include "engine/animation/spline.h"
#include "engine/physics/body.h"
#include "engine/physics/collider.h"

// Slides a kinematic body along its own up axis, a step each physics step.
class RigidMoveHelper : public engine::Component {
public:
    engine::Ref<engine::Body> rb;
    float target = 0;                             // local height
    float moveStep = 0.06f;                       // metres a physics step
    bool initialState = true, finishMove = false; // at rest where it began; arrived
    engine::Vector3 initPosition{0};              // local
    engine::Event<> afterMove;                    // it has arrived

    void MoveTo(float t);
    void Recover(); // back at once

    void onCreate() override;
    void onStart() override;
    void onStep() override;
};

// Tells others what enters and leaves its trigger.
class TriggerEvent : public engine::Component {
public:
    engine::Callback<void(engine::Collider*)> onTriggerEnterCallback, onTriggerExitCallback;
    void onTriggerEnter(engine::Collider& other) override { onTriggerEnterCallback(&other); }
    void onTriggerExit(engine::Collider& other) override { onTriggerExitCallback(&other); }
};

// Finds the paths below it by name.
class SplineContainerHelper : public engine::Component {
public:
    std::vector<engine::Ref<engine::SplineContainer>> splineContainers;
    std::map<std::string, engine::Ref<engine::SplineContainer>> splineContainerDict;

    void InitSplineContainer();
    engine::SplineContainer* GetSplineContainer(const std::string& name) const;
    engine::SplineContainer* GetSplineContainer(int index) const;
    void RenormalizeSplineContainer(); // the paths stay where they are, without any transform above them

    void onCreate() override { InitSplineContainer(); }
};
