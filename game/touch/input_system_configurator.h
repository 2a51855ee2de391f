#pragma once

#include "engine/scene/singleton_component.h"

namespace Palmvane {

// Enables touch input when the scene starts, and configures the components that use it.
class InputSystemConfigurator : public engine::Component {
public:
    static inline engine::SingletonComponent<InputSystemConfigurator> Instance;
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

    void onCreate() override { becomeInstance(); }
    void onStart() override;

private:
    DESCRIBED;
    bool becomeInstance();
    void configureManager();
    void configureRecognizer();
    // True once this component has requested touches, and their simulation by the mouse, from `TouchSupport`.
    bool hasRequestedTouches = false, hasRequestedMouse = false;
    void applyPreset(bool history, float touch, float gesture, int touches, const char* message);

    bool autoConfigureOnStart = true;
    bool enableEnhancedTouch = true; // reads touches
    bool enableTouchSimulate = true; // the mouse simulates a touch
    bool dontDestroyOnLoad = true;
    float touchSensitivity = 1, gestureSensitivity = 1;
    bool enableTouchVisualization = false;
    int maxTouchCount = 10; // only reported; `MobileInputManager` has its own
    bool enableTouchHistory = true;
    int touchHistorySize = 30;
    bool enableDebugMode = false;
};

}
