#pragma once

#include "engine/ui/label.h"

// Minutes and seconds until something happens.
class CountdownTimer : public engine::Component {
public:
    engine::Ref<engine::Label> countdownText, titleText;
    bool bRun = false;
    engine::Keep<engine::Table> luaTable;            // the first argument of the next one
    engine::Keep<engine::Function> LuaFunctionOnCmp; // once the time is up
    bool broadcast = true;                           // the warning is still to come
    float broadcastcountdowntime = 15;               // seconds that are left then

    void SetTotalSecond(float value, bool bRunAuto);
    void SetTextColor(const engine::Color& color);
    void onStart() override;
    void onFrame() override;

private:
    void show();
    float totalSecond = 0, _secondTimer = 0; // left; since the text was written
};
