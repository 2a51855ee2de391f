#pragma once

#include "engine/scene/component.h"

// Marker that shows where an item can be placed on the patient.
class NearRing : public engine::Component {
public:
    virtual void DoUpdate(float deltaTime, float unscaledDeltaTime) = 0;
};

// Updates all of the patient's `NearRing` markers. Implemented by the component that also updates the snap zones.
class NearRingUpdater {
public:
    virtual ~NearRingUpdater() = default;
    virtual void RegisterNearRingHelper(NearRing* ring) = 0;
    virtual void UnregisterNearRingHelper(NearRing* ring) = 0;
};
