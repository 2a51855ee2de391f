/*
 * Slows game time on input and brings it back to normal after a short delay. `onFrame` calls
 * `SlowTime` or `ResumeTime` again and again, so both return early when there is nothing to
 * change. The pace and the physics step change together in `setPace`, based on the step that
 * `onStart` stored for normal speed. `slowingTime` stays true until the delayed routine has
 * restored the pace.
 */
#include "game/mechanisms/time_controller.h"

#include "engine/platform/platform.h"
#include "engine/scene/time_stop.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void TimeController::onCreate() { originalFixedDelta = world().clock.step; }

void TimeController::onStart() {
    Clock& clock = world().clock;
    float rate = world().part<Platform>().refreshRate;
    // At 72 Hz and normal pace, the step becomes 1/72 second; at half pace it is half of that, so
    // a frame still contains one step.
    if (SetFixedDelta && rate > 0 && clock.scale > 0) clock.step = clock.scale / rate;
    bool isSlow = slowingTime && clock.scale > 0; // a script may already have called `SlowTime`, which scales the step
    // A step of 0.01 at a scale of 0.5 gives back 0.02, the step at normal pace.
    originalFixedDelta = isSlow ? clock.step / clock.scale : clock.step;
    audioSource = object().get<AudioSource>();
    if (SlowTimeAction) SlowTimeAction->enable();
}

bool TimeController::SlowTimeInputDown() {
    return (YKeySlowsTime && InputBridge::Instance().YButton) || (SlowTimeAction && SlowTimeAction->value() > 0);
}

void TimeController::onFrame() {
    if (!CheckInput || world().part<TimeStops>().isStopped()) return; // the menu may use the same button
    if (SlowTimeInputDown() || ForceTimeScale) SlowTime();
    else ResumeTime();
}

void TimeController::playSound(AudioClip* clip) {
    if (!clip) return;
    if (audioSource) {
        audioSource->clip = clip;
        audioSource->play();
    }
    InputBridge::Instance().VibrateController(0.1f, 0.2f, clip->length(), ControllerHand::Left);
}

void TimeController::setPace(float scale) {
    constexpr float minScale = 1e-4f, maxScale = 100;
    // Below `minScale`, a frame would never end; above `maxScale`, time would become infinite.
    scale = scale > minScale ? std::min(scale, maxScale) : 0;
    world().part<TimeStops>().setPace(scale);
    // The step must not be 0; otherwise the frame would never end.
    world().clock.step = scale > 0 ? originalFixedDelta * scale : originalFixedDelta;
}

void TimeController::SlowTime() {
    if (resumeRoutine) { // pressed again while time was returning to normal
        resumeRoutine->stop();
        resumeRoutine = nullptr;
    }
    // If the return was only just cancelled in its delay, time is still slow and the pace needn't
    // be set again.
    if (slowingTime) return;
    playSound(SlowTimeClip);
    setPace(SlowTimeScale);
    slowingTime = true;
}

void TimeController::ResumeTime() {
    // While a clip is still playing, nothing happens; `onFrame` tries again in the next frame if
    // the input is still up.
    if (!slowingTime || resumeRoutine || (audioSource && audioSource->isPlaying())) return;
    resumeRoutine = start(resumeTimeRoutine());
}

Routine TimeController::resumeTimeRoutine() {
    constexpr float delay = 0.35f; // seconds of game time
    playSound(SpeedupTimeClip);
    // Game time doesn't advance at a scale of 0, so waiting for it would never end.
    if (world().clock.scale > 0) co_await seconds(delay);
    else co_await realSeconds(delay);
    setPace(1);
    slowingTime = false;
    resumeRoutine = nullptr;
}

void TimeController::onDisable() {
    if (resumeRoutine) resumeRoutine->stop();
    resumeRoutine = nullptr;
    // The pace is restored only if this component had slowed it, and at once, since the routine
    // has been stopped.
    if (std::exchange(slowingTime, false)) setPace(1);
}

}

using namespace Hestan;
DESCRIBE(Hestan::TimeController, Component) {
    FIELDS(SlowTimeScale, YKeySlowsTime, SlowTimeAction, SlowTimeClip, SpeedupTimeClip, SetFixedDelta, CheckInput,
           ForceTimeScale);
    PROPERTIES(TimeSlowing);
    METHODS(SlowTime, ResumeTime);
}
