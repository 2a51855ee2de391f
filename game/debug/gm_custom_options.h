#pragma once

#include "game/debug/debug_console_manager.h"

// Adds options for game masters and ad testers to the debug console.
class GMCustomOptions : public engine::Component {
public:
    engine::Keep<DebugOptionContainer> container;
    bool testMode = false, showFps = false, godMode = false; // no effect; only shown in the console
    int coinCount = 1000;
    float resolutionScale = 1;

    void TestDebugConsole();
    void onStart() override { start(begin()); }
    void onDestroy() override;

private:
    engine::Routine begin();
    void addOptions();
    void addAdOptions();
    void addGameOptions();
    void setResolutionScale(float scale);
    void reportState();
};
