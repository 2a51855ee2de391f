#pragma once

#include "engine/animation/animator.h"

// Saves CPU time by updating its animator only every few frames. A timer can also pause it regularly.
class ManualAnimatorController : public engine::Component {
public:
    bool useManualControl = true;
    int updateFrameInterval = 3; // updates every n-th frame; 0 for never
    bool showDebugInfo = false, enablePerformanceTimer = false;
    float pauseDuration = 3, playDuration = 3; // seconds

    void SetManualControl(bool manual);
    void SetAnimationParameter(const std::string& name, float value);
    void SetAnimationParameter(const std::string& name, bool value);
    void SetLayerWeight(int layerIndex, float weight);
    void SetIdleLayerWeight(float weight) { setLayerWeightsFrom(1, weight); }
    void SetActiveLayerWeight(float weight) { setLayerWeightsFrom(2, weight); }
    void StartPerformanceTimer();
    void StopPerformanceTimer();
    void SetPerformanceTimer(bool enable);
    bool IsPerformanceTimerRunning() const { return performanceTimerRoutine && enablePerformanceTimer; }
    void ContextStartPerformanceTimer() { SetPerformanceTimer(true); }
    void ContextStopPerformanceTimer() { SetPerformanceTimer(false); }
    void ForceUpdateAnimator();
    bool ShouldUpdateDuringTimer() const { return !(enablePerformanceTimer && useManualControl); }

    void onCreate() override { findAnimator(); } // scripts may set parameters before `onStart`
    void onEnable() override;
    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    void findAnimator();
    void enterManualMode();
    void restoreAutomaticMode();
    void setLayerWeightsFrom(int first, float weight);
    void step();
    void resume();
    void pause();
    engine::Routine alternate();
    void diagnose();
    template <class... Arguments> void debug(const std::string& text, const Arguments&... arguments) const {
        if (showDebugInfo) engine::logInfo(text, arguments...);
    }

    engine::Ref<engine::Animator> animator;
    int frameCounter = 0;
    float accumulatedDeltaTime = 0; // real seconds since the last step
    engine::RoutineHandle performanceTimerRoutine;
    bool isPaused = false; // true while the timer pauses the animator
    bool isStepping = false;
    engine::Animator::UpdateMode originalUpdateMode{};
    engine::Animator::CullingMode originalCullingMode{};
    float originalSpeed = 1;
};
