#pragma once

#include "engine/scene/component.h"

// A mark that shows where on the patient something can be put.
class NearRing : public engine::Component {
public:
    virtual void DoUpdate(float deltaTime, float unscaledDeltaTime) = 0;
};

// Updates the patient's marks in one go; it is the component that updates its snap zones, too.
class NearRingUpdater {
public:
    virtual ~NearRingUpdater() = default;
    virtual void RegisterNearRingHelper(NearRing* ring) = 0;
    virtual void UnregisterNearRingHelper(NearRing* ring) = 0;
};
