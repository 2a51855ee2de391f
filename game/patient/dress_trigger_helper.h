#pragma once

#include "engine/core/event.h"
#include "engine/scene/component.h"

// Tells others what enters and leaves its trigger.
class DressTriggerHelper : public engine::Component {
public:
    engine::Event<engine::SceneObject*> onTriggerEnterDelegate, onTriggerExitDelegate;
    void onTriggerEnter(engine::Collider& other) override;
    void onTriggerExit(engine::Collider& other) override;
};

// Content marks objects with these.
class FullBodyMapDevices : public engine::Component {};
class TrackerIK : public engine::Component {};
