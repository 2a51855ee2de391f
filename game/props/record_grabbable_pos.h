#pragma once

#include "engine/scene/component.h"

// Stores the initial pose of an object, to reset it later.
class RecordGrabbablepos : public engine::Component {
public:
    engine::Vector3 pos{0};
    engine::Quaternion rotion = engine::noRotation;
    void OnReset();
    void onCreate() override { pos = object().position(), rotion = object().rotation(); }
};
