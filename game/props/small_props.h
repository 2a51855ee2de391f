#pragma once

#include "engine/graphics/particles.h"
#include "engine/physics/body.h"

// A toy car that drives round and round.
class AutoCar : public engine::Component {
public:
    std::vector<engine::Vector3> points; // in the world
    float speed = 5;                     // metres a second
    int currentPointIndex = 0;
    void onFrame() override;

private:
    DESCRIBED;
    engine::Vector3 targetPoint{0};
    bool isOnItsWay = false;
};

// Hides its object when its particles have come to an end.
class ParticleStopped : public engine::Component {
public:
    void onStart() override;
    void OnParticleSystemStopped() { object().setActive(false); }
};

// Remembers where a thing began.
class RecordGrabbablepos : public engine::Component {
public:
    engine::Vector3 pos{0};
    engine::Quaternion rotion = engine::noRotation;
    void OnReset();
    void onCreate() override { pos = object().position(), rotion = object().rotation(); }
};

// For editors: where a body's centre of mass is shown, and how.
class RigidbodyHeavyCenter : public engine::Component {
public:
    engine::Color gizmoColor{1, 0, 0, 1};
    float sphereSize = 0.01f, axisLength = 0.05f; // metres
};
