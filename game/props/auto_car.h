#pragma once

#include "engine/scene/component.h"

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
