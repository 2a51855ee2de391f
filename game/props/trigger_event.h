#pragma once

#include "engine/physics/collider.h"

// Calls back when a collider enters or leaves its trigger.
class TriggerEvent : public engine::Component {
public:
    engine::Callback<void(engine::Collider*)> onTriggerEnterCallback, onTriggerExitCallback;
    void onTriggerEnter(engine::Collider& other) override { onTriggerEnterCallback(&other); }
    void onTriggerExit(engine::Collider& other) override { onTriggerExitCallback(&other); }
};
