#pragma once

#include "engine/ui/label.h"

// Shows a countdown in minutes and seconds.
class CountdownTimer : public engine::Component {
public:
    engine::Ref<engine::Label> countdownText, titleText;
    bool bRun = false;
    engine::Keep<engine::Table> luaTable;            // the first argument of `LuaFunctionOnCmp`
    engine::Keep<engine::Function> LuaFunctionOnCmp; // called when the time is up
    bool broadcast = true;                           // true until the warning event has been sent
    float broadcastcountdowntime = 15;               // remaining seconds at which the warning event is sent

    void SetTotalSecond(float value, bool bRunAuto);
    void SetTextColor(const engine::Color& color);
    void onStart() override;
    void onFrame() override;

private:
    void show();
    float totalSecond = 0;     // remaining seconds
    float sinceTextUpdate = 0; // seconds since the text was updated
};
