#pragma once

#include "engine/graphics/particles.h"
#include "engine/physics/body.h"

// A toy car that drives along its points in a loop.
class AutoCar : public engine::Component {
public:
    std::vector<engine::Vector3> points; // in world space
    float speed = 5;                     // metres per second
    int currentPointIndex = 0;
    void onFrame() override;

private:
    DESCRIBED;
    engine::Vector3 targetPoint{0};
    bool isDriving = false;
};

// Deactivates its object when its particle effect has ended.
class ParticleStopped : public engine::Component {
public:
    void onStart() override;
    void OnParticleSystemStopped() { object().setActive(false); }
};

// Stores the initial pose of an object, to reset it later.
class RecordGrabbablepos : public engine::Component {
public:
    engine::Vector3 pos{0};
    engine::Quaternion rotion = engine::noRotation;
    void OnReset();
    void onCreate() override { pos = object().position(), rotion = object().rotation(); }
};

// For editors: shows the centre of mass of a body.
class RigidbodyHeavyCenter : public engine::Component {
public:
    engine::Color gizmoColor{1, 0, 0, 1};
    float sphereSize = 0.01f, axisLength = 0.05f; // metres
};
