/*
 * Subtracts the frame time from the remaining seconds, rewrites the label about once a second,
 * sends a warning event near the end and calls a Lua function when time is up. `SetTotalSecond`
 * sets the time and decides whether it runs.
 */
#include "game/ui/countdown_timer.h"

#include "engine/ui/canvas.h"
#include "game/scripts/observer.h"

using namespace engine;

void CountdownTimer::onStart() { // puts the countdown in front of transparent objects nearby
    if (Canvas* canvas = countdownText ? Canvas::above(countdownText->object()) : nullptr)
        canvas->sortingOrder = std::max(canvas->sortingOrder, 1);
}

void CountdownTimer::SetTotalSecond(float value, bool bRunAuto) {
    sinceTextUpdate = 0;
    // The half second keeps the updates away from the borders between whole seconds: 90 starts at
    // 90.5 and shows 01:30, and 89.5 shows 01:29 even if a frame is slightly early or late.
    totalSecond = value + 0.5f;
    show();
    bRun = bRunAuto && totalSecond > 0.00001f;
}

void CountdownTimer::SetTextColor(const Color& color) {
    for (auto& label : {countdownText, titleText})
        if (label) label->setColor(color);
}

void CountdownTimer::show() {
    int left = std::max(int(totalSecond), 0);
    if (countdownText) countdownText->setText(format("{0:D2}:{1:D2}", left / 60, left % 60));
}

void CountdownTimer::onFrame() {
    if (!bRun) return;
    float passed = world().clock.frameTime;
    sinceTextUpdate += passed;
    totalSecond -= passed;
    if (sinceTextUpdate > 1) {
        sinceTextUpdate -= 1; // not 0: the remaining part of the frame would add up until the text skips a second
        show();
    }
    if (totalSecond < 0) {
        // Cleared before the call, so the function may start a new countdown.
        bRun = false;
        if (LuaFunctionOnCmp) guarded("the end of a countdown", [&] { LuaFunctionOnCmp->call(luaTable); });
    }
    // The flag is only used up once the limit is reached. A countdown of 10 seconds with a limit
    // of 15 sends the event in its first running frame.
    if (totalSecond <= broadcastcountdowntime && std::exchange(broadcast, false)) Observer::Instance().Dispatch(94006);
}

DESCRIBE(CountdownTimer, Component) {
    FIELDS(countdownText, titleText);
    field<&Self::bRun>("bRun").isStored = false;
    FIELDS(luaTable, LuaFunctionOnCmp, broadcast, broadcastcountdowntime);
    METHODS(SetTotalSecond, SetTextColor);
}
