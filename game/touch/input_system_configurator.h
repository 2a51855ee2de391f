#pragma once

#include "engine/scene/the_one.h"

namespace Palmvane {

// Switches the fingers on when the scene starts, and tunes what listens to them.
class InputSystemConfigurator : public engine::Component {
public:
    static inline engine::TheOne<InputSystemConfigurator> Instance;
    static inline engine::PerWorld<engine::Event<>> OnConfigurationApplied;
    static inline engine::PerWorld<engine::Event<const std::string&>> OnConfigurationError;

    void ApplyConfiguration();
    void SetTouchSensitivity(float sensitivity);
    void SetGestureSensitivity(float sensitivity);
    void SetTouchVisualization(bool enabled);
    void SetDebugMode(bool enabled);
    void SetTouchHistorySize(int size);
    bool IsDebugModeEnabled() const { return enableDebugMode; }
    bool IsTouchVisualizationEnabled() const { return enableTouchVisualization; }
    float GetTouchSensitivity() const { return touchSensitivity; }
    float GetGestureSensitivity() const { return gestureSensitivity; }
    int GetTouchHistorySize() const { return touchHistorySize; }
    int GetMaxTouchCount() const { return maxTouchCount; }

    void ApplyLowLatencyPreset();
    void ApplyHighPrecisionPreset();
    void ApplyBalancedPreset();
    void ResetToDefaults();

    void onCreate() override { serves(); }
    void onStart() override;

private:
    DESCRIBED;
    bool serves();
    void tuneManager();
    void tuneRecognizer();
    bool wantsTouches = false, wantsMouse = false; // by now
    void applyPreset(bool history, float touch, float gesture, int touches, const char* message);

    bool autoConfigureOnStart = true;
    bool enableEnhancedTouch = true; // fingers are read
    bool enableTouchSimulate = true; // the mouse stands in for a finger
    bool dontDestroyOnLoad = true;
    float touchSensitivity = 1, gestureSensitivity = 1;
    bool enableTouchVisualization = false;
    int maxTouchCount = 10;
    bool enableTouchHistory = true;
    int touchHistorySize = 30;
    bool enableDebugMode = false;
};

}
