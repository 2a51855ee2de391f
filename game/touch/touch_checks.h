/*
 * Declares four components that check touch input while a scene runs: a start-up check of the
 * setup, a component that requests touches, an on-screen monitor and an object that reacts to
 * touches. The monitor and the object follow the same pattern: enabling calls attach, disabling
 * calls detach, and a list of functions remembers how to remove each listener. Settings are public
 * fields with small setters, so a scene or a script can change them while the component runs.
 */
#pragma once

#include "engine/graphics/camera.h"
#include "engine/graphics/renderer.h"
#include "engine/scene/routine.h"
#include "game/touch/gesture_recognizer.h"
#include "game/touch/mobile_input_manager.h"

// Test components that developers place in a scene to check touch input.
namespace Palmvane {

// Logs at the start whether the scene has everything for touch input.
class PalmvaneValidator : public engine::Component {
public:
    bool autoValidateOnStart = true, showDetailedLogs = true, testInputEvents = false;

    void ValidateFramework();
    void CheckInputSystemOnly();
    void CheckComponentsOnly();
    void TestTouchEventsOnly();
    void SetAutoValidate(bool enabled) { autoValidateOnStart = enabled; }
    void SetDetailedLogs(bool enabled) { showDetailedLogs = enabled; }
    void SetTestEvents(bool enabled) { testInputEvents = enabled; }
    void onStart() override;

private:
    void detail(const std::string& line) const;
    void logTap(engine::Vector2 position);
    // All three start as false, so nothing counts as valid before a check has set it.
    bool inputSystemValid = false, coreComponentsValid = false, eventsWorking = false;
};

// Turns on touch input while it is enabled, and can log each touch.
class InputSystemValidator : public engine::Component {
public:
    bool enableValidation = true, showDebugInfo = true;
    void ValidateInputSystem();
    void onEnable() override;
    void onDisable() override;
    void onStart() override;
    void onFrame() override;

private:
    bool hasRequestedTouches = false; // true while this component requests touches from `TouchSupport`
};

// Shows touches and gestures on the screen.
class InputTester : public engine::Component {
public:
    bool enableTouchTesting = true, enableGestureTesting = true, showOnScreenDebug = true, logToConsole = true;
    bool showTouchCount = true, showLastGesture = true, showPerformanceInfo = true;

    void EnableTouchTesting(bool enable);
    // Changes only the flag and leaves the list of listeners as it is.
    void EnableGestureTesting(bool enable) { enableGestureTesting = enable; }
    void SetOnScreenDebug(bool show) { showOnScreenDebug = show; }
    // Returns a copy, so the caller can keep the text after a later touch has replaced it.
    std::string GetLastTouchInfo() const { return lastTouchInfo; }
    std::string GetLastGestureInfo() const { return lastGestureInfo; }
    int GetCurrentTouchCount() const { return currentTouchCount; }
    void TestConfiguration();
    void ClearDebugInfo();

    // Runs at each enable, so detach has to undo everything attach added; otherwise disabling and
    // enabling again would register listeners twice.
    void onEnable() override { attach(); }
    void onDisable() override { detach(); }
    void onFrame() override;
    void onGui() override;

private:
    void attach();
    void detach();
    // The types are deduced from the arguments, so one function serves events with different
    // parameters. The body is not in the class, so a call needs the definition in its own source
    // file.
    template <class Event, class Call> void subscribe(Event& event, Call call);
    void report(std::string& line, std::string text, bool isLogged = true);
    // Wrapping each removal in the same function type lets listeners of differently typed events
    // share one list.
    std::vector<std::function<void()>> unsubscribers; // each removes one listener
    // These texts are what the getters return until something has been recorded.
    std::string lastTouchInfo = "No touch detected", lastGestureInfo = "No gesture detected";
    int currentTouchCount = 0, frameCount = 0;
    double lastUpdateTime = 0;
    float fps = 0;
};

// An object that touches can move, scale, rotate and make jump.
class TestObjectController : public engine::Component {
public:
    bool respondToTouch = true, respondToGestures = true, showVisualFeedback = true;
    float moveSpeed = 5, rotationSpeed = 90, scaleSpeed = 0.5f;
    // The f in 255.0f matters: 235 / 255.0f gives about 0.92, while 235 / 255 would be an integer
    // division with the result 0.
    engine::Color normalColor{0, 1, 1, 1}, touchColor{1, 235 / 255.0f, 4 / 255.0f, 1}, gestureColor{1, 0, 1, 1};
    bool debugMode = false;

    void SetResponseToTouch(bool respond);
    void SetResponseToGestures(bool respond) { respondToGestures = respond; }
    void SetVisualFeedback(bool show);
    void SetMoveSpeed(float speed) { moveSpeed = speed; }
    void SetRotationSpeed(float speed) { rotationSpeed = speed; }
    void SetScaleSpeed(float speed) { scaleSpeed = speed; }
    void SetDebugMode(bool enabled) { debugMode = enabled; }

    void onCreate() override;
    void onEnable() override { attach(); }
    void onDisable() override;

private:
    void attach();
    void detach();
    template <class Event, class Call> void subscribe(Event& event, Call call);
    bool isHit(engine::Vector2 position);
    engine::Vector3 worldPoint(engine::Vector2 position);
    engine::Camera* camera();
    void setColor(const engine::Color& color);
    void flash(const engine::Color& color, float duration);
    void resetPose();
    void gesture();
    void jump();
    engine::Routine flashing(float duration);
    // Takes the position by value, so a routine that continues in later frames does not refer to a
    // variable of a caller that has already returned.
    engine::Routine jumping(engine::Vector3 from);
    // With debugMode off only the logging is skipped; the caller still evaluates the arguments, so
    // they should be cheap and free of side effects.
    template <class... Words> void debug(std::string_view pattern, const Words&... words) const {
        if (debugMode) engine::logInfo(pattern, words...);
    }

    std::vector<std::function<void()>> unsubscribers;
    engine::Keep<engine::Material> objectMaterial;
    engine::Vector3 originalScale{1}, originalPosition{0}, lastTouchWorldPos{0};
    engine::Vector3 jumpStart{0}; // position at the start of a jump
    engine::Quaternion originalRotation{1, 0, 0, 0};
    engine::Color baseColor{0, 1, 1, 1}; // the colour after a flash
    bool isTouched = false, isGestureActive = false;
    engine::Ref<engine::Camera> mainCamera;
    engine::Keep<engine::RunningRoutine> flashRoutine, jumpRoutine;
};

}
