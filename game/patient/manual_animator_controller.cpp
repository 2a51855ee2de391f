/*
 * Plays an animator in coarse steps: its speed is held at 0 while real frame time adds up, and
 * every n-th frame `step` advances it by the whole sum. An optional coroutine alternates play and
 * pause phases on top of that, sharing `isPaused` with `onFrame`. The animator's own settings are
 * saved once, before manual mode changes them, and are written back when manual control ends or
 * the component is destroyed.
 */
#include "game/patient/manual_animator_controller.h"

#include "engine/scene/world.h"

using namespace engine;

// Runs from both `onCreate` and `onStart`. The early return on a known animator matters: a second
// pass after `enterManualMode` would save speed 0 as the original.
void ManualAnimatorController::findAnimator() {
    if (animator || !(animator = object().get<Animator>())) return;
    originalUpdateMode = animator->updateMode;
    originalCullingMode = animator->cullingMode;
    originalSpeed = animator->speed;
}

void ManualAnimatorController::onStart() {
    findAnimator();
    if (!animator) {
        logError("ManualAnimatorController: 未找到Animator组件在 {0}", object().name());
        return setEnabled(false);
    }
    if (useManualControl) enterManualMode();
    if (showDebugInfo) diagnose();
    // Layer 0 keeps its weight. In manual mode each of these calls also steps; the first one uses
    // up the accumulated time, so the others advance by 0.
    setLayerWeightsFrom(1, 0);
    if (enablePerformanceTimer) StartPerformanceTimer();
}

// Restarts the timer, which deactivation has stopped.
void ManualAnimatorController::onEnable() {
    // `IsPerformanceTimerRunning` looks at the handle and the option, not at the routine itself,
    // so the routine has to be asked as well. Before `onStart` there is no handle yet, and nothing
    // is started here.
    if (IsPerformanceTimerRunning() && !performanceTimerRoutine->isRunning()) StartPerformanceTimer();
}

void ManualAnimatorController::onDestroy() {
    // The timer has to stop first. Its `resume` sets the speed to 0 in manual mode, which would
    // overwrite a speed restored before it.
    StopPerformanceTimer();
    restoreAutomaticMode();
}

void ManualAnimatorController::enterManualMode() {
    if (!animator) return;
    animator->setEnabled(true);
    animator->updateMode = Animator::UpdateMode::Unscaled;
    animator->speed = 0;
    debug("手动模式已设置 - {0}", object().name());
}

void ManualAnimatorController::restoreAutomaticMode() {
    if (!animator) return;
    animator->updateMode = originalUpdateMode;
    animator->cullingMode = originalCullingMode;
    animator->speed = originalSpeed;
    debug("自动模式已恢复 - {0}", object().name());
}

void ManualAnimatorController::SetManualControl(bool manual) {
    // Set before anything else, because `SetLayerWeight` reads it: once it is false, the weights
    // set below no longer trigger a step. Layer 1 keeps the weight it has.
    useManualControl = manual;
    if (manual) return enterManualMode();
    restoreAutomaticMode();
    setLayerWeightsFrom(2, 1);
}

void ManualAnimatorController::onFrame() {
    // During a timer pause neither frames nor time are counted. The animation therefore continues
    // where it stopped instead of jumping ahead by the length of the pause.
    if (!useManualControl || !animator || (enablePerformanceTimer && isPaused)) return;
    ++frameCounter;
    accumulatedDeltaTime += world().clock.unscaledFrameTime;
    // With an interval of 3, frames 3, 6 and 9 step; at 0.02 s per frame each step advances by
    // 0.06 s. The test for 0 must come first, since a remainder by 0 is undefined.
    if (updateFrameInterval != 0 && frameCounter % updateFrameInterval == 0) step();
}

void ManualAnimatorController::step() {
    if (!animator || !animator->isEnabled() || isStepping) return; // callbacks of the animator may call this again
    struct Moving { // stops the animator even if its update throws, but not if a callback has ended the manual control
        explicit Moving(ManualAnimatorController& of) : of(of) { of.isStepping = true; }
        ~Moving() {
            of.isStepping = false;
            // A callback during `advance` may even have destroyed this component, so `isAlive` is
            // asked before the other members are read.
            if (of.isAlive() && of.useManualControl && of.animator) of.animator->speed = 0;
        }
        ManualAnimatorController& of;
    } moving(*this);
    animator->speed = 1;
    animator->advance(accumulatedDeltaTime);
    debug("手动更新动画: deltaTime={0:F4}, frame={1}", accumulatedDeltaTime, frameCounter);
    // Not reached if `advance` throws, so the time is kept and goes into the next step.
    accumulatedDeltaTime = 0;
}

void ManualAnimatorController::ForceUpdateAnimator() {
    if (!animator) return;
    animator->speed = 1;
    // Nothing is advanced here: the animator runs at speed 1 until the delayed call. It may be
    // gone by then, hence the second test.
    callAfter(0, [this] {
        if (animator) animator->speed = 0;
    });
}

// --- changes that are shown at once

void ManualAnimatorController::SetAnimationParameter(const std::string& name, float value) {
    if (!animator) return;
    animator->setFloat(name, value);
    // Stepping at once shows the change without waiting for the n-th frame, even during a timer
    // pause. `frameCounter` is left alone, so the regular rhythm doesn't shift.
    if (useManualControl) step();
}

void ManualAnimatorController::SetAnimationParameter(const std::string& name, bool value) {
    if (!animator) return;
    animator->setBool(name, value);
    if (useManualControl) step();
}

void ManualAnimatorController::SetLayerWeight(int layerIndex, float weight) {
    if (!animator || layerIndex < 0 || layerIndex >= animator->layerCount()) return;
    animator->setLayerWeight(layerIndex, weight);
    if (useManualControl) step();
}

void ManualAnimatorController::setLayerWeightsFrom(int first, float weight) {
    // The animator is tested on each pass because a step inside `SetLayerWeight` can run callbacks
    // that remove it.
    for (int i = first; animator && i < animator->layerCount(); ++i) SetLayerWeight(i, weight);
}

// --- the timer

void ManualAnimatorController::SetPerformanceTimer(bool enable) {
    // Must be set before the start, since `alternate` loops only while it is true.
    enablePerformanceTimer = enable;
    if (enable) StartPerformanceTimer();
    else StopPerformanceTimer();
}

void ManualAnimatorController::StartPerformanceTimer() {
    if (!animator) return;
    // Without this, a second call would leave two routines switching the speed against each other.
    if (performanceTimerRoutine) performanceTimerRoutine->stop();
    performanceTimerRoutine = start(alternate());
    debug("性能优化定时器已启动 - {0}", object().name());
}

void ManualAnimatorController::StopPerformanceTimer() {
    if (!performanceTimerRoutine) return;
    performanceTimerRoutine->stop();
    performanceTimerRoutine = nullptr;
    resume();
    debug("性能优化定时器已停止 - {0}", object().name());
}

void ManualAnimatorController::resume() {
    isPaused = false;
    // In manual mode "playing" still means speed 0, because `step` raises the speed just for its
    // own advance.
    if (animator) animator->speed = useManualControl ? 0 : originalSpeed;
}

void ManualAnimatorController::pause() {
    isPaused = true;
    if (animator) animator->speed = 0;
}

Routine ManualAnimatorController::alternate() {
    // The flag is read once per cycle. If it is cleared directly during a play phase, the
    // following pause still runs to its end; `StopPerformanceTimer` ends the routine at once.
    while (enablePerformanceTimer) {
        resume();
        debug("动画恢复播放 - {0}", object().name());
        co_await seconds(playDuration);
        pause();
        debug("动画暂停 - {0}", object().name());
        co_await seconds(pauseDuration);
    }
    resume(); // ends the last pause
}

void ManualAnimatorController::diagnose() {
    // Uses the animator without a test, so it may be called only after `findAnimator` has
    // succeeded, as `onStart` does.
    logInfo("=== {0} 动画诊断 ===", object().name());
    logInfo("Animator enabled: {0}", animator->isEnabled());
    logInfo("Animator speed: {0}", animator->speed);
    logInfo("Update mode: {0}", int(animator->updateMode));
    logInfo("Culling mode: {0}", int(animator->cullingMode));
    logInfo("Layer count: {0}", animator->layerCount());
    logInfo("Parameter count: {0}", animator->parameterCount());
    logInfo("Performance Timer Running: {0}", IsPerformanceTimerRunning());
    logInfo("Performance Timer Enabled: {0}", enablePerformanceTimer);
    if (animator->layerCount() > 0) {
        StateInfo state = animator->currentState();
        logInfo("Current state hash: {0}", state.hash);
        logInfo("Normalized time: {0}", state.normalizedTime);
        logInfo("State length: {0}", state.length);
        logInfo("Is looping: {0}", state.loops);
    }
    if (animator->controller) logInfo("Controller: {0}", animator->controller->name);
    else logError("没有设置AnimatorController!");
}

DESCRIBE(ManualAnimatorController, Component) {
    FIELDS(useManualControl, updateFrameInterval, showDebugInfo, enablePerformanceTimer, pauseDuration, playDuration);
    METHODS(SetManualControl);
    method<Args<const std::string&, float>::of(&Self::SetAnimationParameter)>("SetAnimationParameter");
    method<Args<const std::string&, bool>::of(&Self::SetAnimationParameter)>("SetAnimationParameter");
    METHODS(SetLayerWeight, SetIdleLayerWeight, SetActiveLayerWeight, StartPerformanceTimer, StopPerformanceTimer,
            SetPerformanceTimer, IsPerformanceTimerRunning);
}
