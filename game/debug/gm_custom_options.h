#pragma once

#include "game/debug/debug_console_manager.h"

// Fills the console with what game masters and ad testers need.
class GMCustomOptions : public engine::Component {
public:
    engine::Keep<DebugOptionContainer> _container;
    bool _testMode = false, _showFPS = false, _godMode = false; // for the console alone
    int _coinCount = 1000;
    float _resolutionScale = 1;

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
