#pragma once

#include "engine/ui/label.h"

// Makes the letters of a text jump one after the other.
class dynamictext : public engine::Component {
public:
    engine::Ref<engine::Label> label;
    float jumpHeight = 40;
    float jumpDuration = 0.5f, delayBetweenJumps = 0.1f; // seconds
    float timer = 0;
    bool loopAnimation = true;
    void onFrame() override;

private:
    bool hasLoggedError = false;
};
