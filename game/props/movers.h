#pragma once

#include "engine/animation/spline.h"
#include "engine/physics/body.h"
#include "engine/physics/collider.h"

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

// Calls back when a collider enters or leaves its trigger.
class TriggerEvent : public engine::Component {
public:
    engine::Callback<void(engine::Collider*)> onTriggerEnterCallback, onTriggerExitCallback;
    void onTriggerEnter(engine::Collider& other) override { onTriggerEnterCallback(&other); }
    void onTriggerExit(engine::Collider& other) override { onTriggerExitCallback(&other); }
};

// Provides the splines below its object, by name or index.
class SplineContainerHelper : public engine::Component {
public:
    std::vector<engine::Ref<engine::SplineContainer>> splineContainers;
    std::map<std::string, engine::Ref<engine::SplineContainer>> splineContainerDict;

    void InitSplineContainer();
    engine::SplineContainer* GetSplineContainer(const std::string& name) const;
    engine::SplineContainer* GetSplineContainer(int index) const;
    void RenormalizeSplineContainer(); // resets the transforms of the splines without moving their paths

    void onCreate() override { InitSplineContainer(); }
};
