#pragma once

#include "engine/scene/component.h"

// For editors: shows the centre of mass of a body.
class RigidbodyHeavyCenter : public engine::Component {
public:
    engine::Color gizmoColor{1, 0, 0, 1};
    float sphereSize = 0.01f, axisLength = 0.05f; // metres
};
