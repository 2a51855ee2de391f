#pragma once

#include "engine/core/event.h"
#include "engine/scene/component.h"

// Raises events when objects enter and leave its trigger.
class DressTriggerHelper : public engine::Component {
public:
    engine::Event<engine::SceneObject*> onTriggerEnterDelegate, onTriggerExitDelegate;
    void onTriggerEnter(engine::Collider& other) override;
    void onTriggerExit(engine::Collider& other) override;
};

// Components without behaviour, with which content marks objects.
class FullBodyMapDevices : public engine::Component {};
class TrackerIK : public engine::Component {};
