#include "game/mechanisms/time_controller.h"

#include "engine/platform/platform.h"
#include "engine/scene/standstill.h"
#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void TimeController::onCreate() { originalFixedDelta = world().clock.step; }
void TimeController::onStart() {
    Clock& clock = world().clock;
    float rate = world().part<Platform>().refreshRate;
    if (SetFixedDelta && rate > 0 && clock.scale > 0) clock.step = clock.scale / rate;
    bool isSlow = _slowingTime && clock.scale > 0; // somebody asked for it before the first frame
    originalFixedDelta = isSlow ? clock.step / clock.scale : clock.step;
    audioSource = object().get<AudioSource>();
    if (SlowTimeAction) SlowTimeAction->enable();
}
bool TimeController::SlowTimeInputDown() {
    return (YKeySlowsTime && InputBridge::Instance().YButton) || (SlowTimeAction && SlowTimeAction->value() > 0);
}
void TimeController::onFrame() {
    if (!CheckInput || world().part<TimeHolds>().areAny()) return; // its button may be one of the menu's
    if (SlowTimeInputDown() || ForceTimeScale) SlowTime();
    else ResumeTime();
}

void TimeController::sound(AudioClip* clip) {
    if (!clip) return;
    if (audioSource) {
        audioSource->clip = clip;
        audioSource->play();
    }
    InputBridge::Instance().VibrateController(0.1f, 0.2f, clip->length(), ControllerHand::Left);
}
void TimeController::setPace(float scale) {
    constexpr float slowest = 1e-4f, fastest = 100;
    scale =
        scale > slowest ? std::min(scale, fastest) : 0; // a frame would never end, or time would be no number any more
    world().part<TimeHolds>().setPace(scale);
    world().clock.step = scale > 0 ? originalFixedDelta * scale : originalFixedDelta; // none at all would never end
}

void TimeController::SlowTime() {
    if (resumeRoutine) { // pressed again on the way back: it stays slow
        resumeRoutine->stop();
        resumeRoutine = nullptr;
    }
    if (_slowingTime) return;
    sound(SlowTimeClip);
    setPace(SlowTimeScale);
    _slowingTime = true;
}
void TimeController::ResumeTime() {
    if (!_slowingTime || resumeRoutine || (audioSource && audioSource->isPlaying())) return;
    resumeRoutine = start(resumeTimeRoutine());
}
Routine TimeController::resumeTimeRoutine() {
    constexpr float windUp = 0.35f; // seconds of game time
    sound(SpeedupTimeClip);
    if (world().clock.scale > 0) co_await seconds(windUp);
    else co_await realSeconds(windUp);
    setPace(1);
    _slowingTime = false;
    resumeRoutine = nullptr;
}
void TimeController::onDisable() {
    if (resumeRoutine) resumeRoutine->stop();
    resumeRoutine = nullptr;
    if (std::exchange(_slowingTime, false)) setPace(1);
}

}

using namespace Hestan;
DESCRIBE(Hestan::TimeController, Component) {
    field<&Self::SlowTimeScale>("SlowTimeScale");
    field<&Self::YKeySlowsTime>("YKeySlowsTime");
    field<&Self::SlowTimeAction>("SlowTimeAction");
    field<&Self::SlowTimeClip>("SlowTimeClip");
    field<&Self::SpeedupTimeClip>("SpeedupTimeClip");
    field<&Self::SetFixedDelta>("SetFixedDelta");
    field<&Self::CheckInput>("CheckInput");
    field<&Self::ForceTimeScale>("ForceTimeScale");
    property<&Self::TimeSlowing>("TimeSlowing");
    method<&Self::SlowTime>("SlowTime");
    method<&Self::ResumeTime>("ResumeTime");
}
