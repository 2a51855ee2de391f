/*
 * Passes one set of input settings on to the components that act on them. ApplyConfiguration
 * requests touch support and then copies the values to the MobileInputManager and the
 * GestureRecognizer, if they exist. The setters store a value and pass it on at once, while the
 * presets change several fields and then apply everything. The receivers are looked up at each
 * call and nothing is queued, so one that appears later gets these values only at the next call.
 */
#include "game/touch/input_system_configurator.h"

#include "game/touch/gesture_recognizer.h"
#include "game/touch/mobile_input_manager.h"
#include "game/touch/touch_support.h"

using namespace engine;

namespace Palmvane {

bool InputSystemConfigurator::becomeInstance() {
    bool isInstance = Instance.take(*this);
    // Only the holder of Instance may outlive its scene. A duplicate must not, because onStart
    // destroys it.
    if (isInstance && dontDestroyOnLoad) surviveScenes(object());
    return isInstance;
}

void InputSystemConfigurator::onStart() {
    // Returns before ApplyConfiguration, so a duplicate cannot overwrite the settings of the first
    // component.
    if (!becomeInstance()) return object().destroy();
    if (autoConfigureOnStart) ApplyConfiguration();
}

void InputSystemConfigurator::ApplyConfiguration() {
    // An exception skips the remaining steps, but what was already applied stays in effect.
    try {
        // These requests are never withdrawn, so touches stay enabled when this component is gone.
        if (enableEnhancedTouch && !std::exchange(hasRequestedTouches, true)) TouchSupport::request(world(), 1, 0);
        // The flag is touched only if the option is on. An option that is enabled later thus still
        // gets its request at the next ApplyConfiguration, and repeated calls do not add another.
        if (enableTouchSimulate && !std::exchange(hasRequestedMouse, true)) TouchSupport::request(world(), 0, 1);
        configureManager();
        configureRecognizer();
        OnConfigurationApplied->raiseUnguarded();
        logInfo("[InputSystemConfigurator] Configuration applied successfully");
    } catch (const std::exception& failure) {
        std::string text = std::string("Failed to apply input configuration: ") + failure.what();
        OnConfigurationError->raise(text);
        logError("[InputSystemConfigurator] {0}", text);
    }
}

void InputSystemConfigurator::configureManager() {
    MobileInputManager* manager = *MobileInputManager::Instance;
    if (!manager) {
        logWarning(
            "[InputSystemConfigurator] MobileInputManager instance not found. Please ensure it is added to the scene.");
        return;
    }
    manager->SetTouchVisualization(enableTouchVisualization);
    manager->SetDebugMode(enableDebugMode);
    // A higher sensitivity means smaller limits: 1 gives 20 pixels and 0.3 seconds, 2 gives 10 and
    // 0.15. A sensitivity of 0.1 gives 200 and 3, which the setters cut to 100 and 1.
    manager->SetDragThreshold(20 / touchSensitivity); // the setters limit the result, so a sensitivity of 0 is safe
    manager->SetTapTimeout(0.3f / touchSensitivity);
    manager->SetTouchHistory(enableTouchHistory, touchHistorySize);
    if (enableDebugMode) logInfo("[InputSystemConfigurator] Applied touch sensitivity: {0}", touchSensitivity);
}

void InputSystemConfigurator::configureRecognizer() {
    GestureRecognizer* recognizer = *GestureRecognizer::Instance;
    if (!recognizer) return;
    recognizer->ConfigurePinchSensitivity(gestureSensitivity);
    recognizer->ConfigureRotationSensitivity(gestureSensitivity);
    recognizer->SetDebugMode(enableTouchVisualization);
}

void InputSystemConfigurator::SetTouchSensitivity(float sensitivity) {
    // The value is stored even without a manager, so a later configuration still uses it.
    touchSensitivity = clamp(sensitivity, 0.1f, 5);
    configureManager();
}

void InputSystemConfigurator::SetGestureSensitivity(float sensitivity) {
    gestureSensitivity = clamp(sensitivity, 0.1f, 5);
    configureRecognizer();
}

void InputSystemConfigurator::SetTouchVisualization(bool enabled) {
    enableTouchVisualization = enabled;
    configureManager();
}

void InputSystemConfigurator::SetDebugMode(bool enabled) {
    enableDebugMode = enabled;
    configureManager();
}

void InputSystemConfigurator::SetTouchHistorySize(int size) {
    // The same range as in MobileInputManager::SetTouchHistory, so the size reported here is the
    // one in use there.
    touchHistorySize = std::clamp(size, 5, 100);
    configureManager();
}

// Stores the sensitivities without clamping, so presets must stay between 0.1 and 5 themselves.
// The history size is no parameter; a preset that changes it has to do so before this call, which
// passes it on.
void InputSystemConfigurator::applyPreset(bool history, float touch, float gesture, int touches, const char* message) {
    enableTouchHistory = history;
    touchSensitivity = touch;
    gestureSensitivity = gesture;
    maxTouchCount = touches;
    ApplyConfiguration();
    logInfo(message);
}

void InputSystemConfigurator::ApplyLowLatencyPreset() {
    // A touch sensitivity of 1.5 gives a drag threshold of about 13 pixels and a tap timeout of
    // 0.2 seconds. Turning the history off also clears it in the manager.
    applyPreset(false, 1.5f, 1.2f, 5, "[InputSystemConfigurator] Low latency preset applied");
}

void InputSystemConfigurator::ApplyHighPrecisionPreset() {
    touchHistorySize = 50;
    // A touch sensitivity of 0.8 gives a drag threshold of 25 pixels and a tap timeout of 0.375
    // seconds.
    applyPreset(true, 0.8f, 0.9f, 10, "[InputSystemConfigurator] High precision preset applied");
}

void InputSystemConfigurator::ApplyBalancedPreset() {
    touchHistorySize = 30;
    applyPreset(true, 1, 1, 8, "[InputSystemConfigurator] Balanced preset applied");
}

// Differs from the balanced preset in the touch count of 10 and in hiding the visualization.
void InputSystemConfigurator::ResetToDefaults() {
    touchHistorySize = 30;
    enableTouchVisualization = false;
    applyPreset(true, 1, 1, 10, "[InputSystemConfigurator] Configuration reset to defaults");
}

}

DESCRIBE(Palmvane::InputSystemConfigurator, engine::Component) {
    FIELDS(autoConfigureOnStart, enableEnhancedTouch, enableTouchSimulate, dontDestroyOnLoad, touchSensitivity,
           gestureSensitivity, enableTouchVisualization, maxTouchCount, enableTouchHistory, touchHistorySize,
           enableDebugMode);
}
