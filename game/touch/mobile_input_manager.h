/*
 * Sorts the fingers on the screen into records per touch and reports what they do through static
 * signals, so other code can subscribe without holding a manager. TouchInfo is the public snapshot
 * that listeners and getters receive, while the private structs hold the progress of each gesture
 * and of the pinch. The settings decide the thresholds, the treatment of touches on the interface
 * and how densely repeating events may follow each other. Game code can either wait for a signal
 * or ask for the current state through the getters.
 */
#pragma once

#include "engine/input/input.h"
#include "engine/scene/singleton_component.h"

#include <deque>

namespace Palmvane {

// A touch. Positions are in pixels from the lower left corner of the screen, times in seconds of game time.
struct TouchInfo {
    int fingerId = 0;
    engine::Vector2 position{0}, deltaPosition{0};
    engine::TouchPhase phase = engine::TouchPhase::None;
    float pressure = 0;
    double startTime = 0;
    engine::Vector2 startPosition{0};
    bool isOverUI = false;

    TouchInfo() = default;
    TouchInfo(const engine::Touch& touch, double time, bool overUI);
};

// All fingers share one history, so each entry carries its fingerId; GetTouchHistory(int) depends
// on it to pick out a single finger.
struct TouchHistoryEntry {
    engine::Vector2 position{0};
    double timestamp = 0;
    int fingerId = 0;
    engine::TouchPhase phase = engine::TouchPhase::None;
};

// Turns touches into taps, long presses, drags and pinches. Start and end events are always sent; only events that
// repeat while a finger moves are limited.
class MobileInputManager : public engine::Component {
public:
    // The event sits inside PerWorld, so subscribers go through the wrapper first, as in
    // *OnSingleTap or OnSingleTap->add.
    template <class... Arguments> using Signal = engine::PerWorld<engine::Event<Arguments...>>;
    using Position = engine::Vector2;
    static inline engine::SingletonComponent<MobileInputManager> Instance;
    // Listeners receive a reference, so one that needs the data after its call returns must copy
    // the TouchInfo.
    static inline Signal<const TouchInfo&> OnTouchBegan, OnTouchMoved, OnTouchEnded;
    static inline Signal<Position> OnUITouch, OnWorldTouch, OnSingleTap;
    static inline Signal<Position> OnLongPressStart, OnLongPressEnd;
    static inline Signal<Position, Position> OnDragStart; // start position, current position
    static inline Signal<Position, Position> OnDrag;      // current position, movement
    static inline Signal<Position> OnDragEnd;
    // Current distance / start distance, centre between the fingers.
    static inline Signal<float, Position> OnPinchStart, OnPinch;
    static inline Signal<> OnPinchEnd;
    static inline Signal<const std::vector<TouchInfo>&> OnMultiTouch;

    bool dontDestroyOnLoad = true;

    int GetActiveTouchCount() const { return int(activeTouches.size()); }
    // Test the result before reading it, because a finger may have been lifted since its id was
    // stored.
    std::optional<TouchInfo> GetTouchInfo(int fingerId) const;
    std::vector<TouchInfo> GetAllTouchInfo() const;
    bool IsPinching() const { return pinchData.isActive; }
    float GetPinchScale() const;
    // Reads the centre without looking at isActive, so check IsPinching first; before the first
    // pinch it is (0, 0).
    engine::Vector2 GetPinchCenter() const { return pinchData.center; }
    bool IsValidData(engine::Vector2 vector) const;
    void ClearInputState();

    void SetLongPressDuration(float duration);
    void SetDragThreshold(float threshold);
    void SetPinchThreshold(float threshold);
    void SetTapTimeout(float timeout);
    void SetEventLimiting(bool enabled, int maxPerFrame, int maxPerSecond, float cooldown);
    void SetMaxTouchCount(int count);
    void SetTouchHistory(bool enabled, int historySize);
    void SetDebugMode(bool enabled) { enableDebugMode = enabled; }
    void SetTouchVisualization(bool enabled) { showTouchVisualization = enabled; }
    void SetUIDetection(bool enabled) { enableUIDetection = enabled; }
    void SetIgnoreUITouches(bool ignore) { ignoreUITouches = ignore; }
    bool IsUIDetectionEnabled() const { return enableUIDetection; }
    bool IsIgnoreUITouchesEnabled() const { return ignoreUITouches; }
    bool IsEventLimitingEnabled() const { return enableEventLimiting; }
    bool IsDebugEnabled() const { return enableDebugMode; }
    bool IsTouchVisualizationEnabled() const { return showTouchVisualization; }
    void GetEventStats(int& thisFrame, int& thisSecond, float& lastTime) const;
    // Builds a new vector from the deque, so the caller can keep or change the result while the
    // manager goes on recording.
    std::vector<TouchHistoryEntry> GetTouchHistory() const { return {touchHistory.begin(), touchHistory.end()}; }
    std::vector<TouchHistoryEntry> GetTouchHistory(int fingerId) const;

    // The static functions use Instance; without an instance, nothing counts as UI.
    static bool IsPointerOverUI(engine::Vector2 screenPosition);
    static bool IsFingerOverUI(int fingerId);
    static std::vector<engine::Ref<engine::SceneObject>> GetUIElementsUnderPointer(engine::Vector2 screenPosition);

    void onCreate() override { becomeInstance(); }
    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onFrame() override;
    void onGui() override;

private:
    DESCRIBED;
    bool becomeInstance();
    // Working state that stays private, in contrast to TouchInfo, which is handed to listeners.
    struct TouchData {
        engine::Vector2 startPosition{0};
        float secondsDown = 0;
        bool isDragging = false, isLongPress = false;
        // Skipped events must not lose distance: 3 pixels held back and 4 more make 7 for the next
        // OnDrag.
        engine::Vector2 unreportedDelta{0}; // movement that OnDrag has not reported yet
    };
    struct PinchData {
        bool isActive = false;
        engine::Vector2 center{0};
        // Current divided by start is the scale that OnPinch reports: 100 pixels at the start and
        // 150 now give 1.5.
        float startDistance = 0, currentDistance = 0;
        engine::Vector2 touch1StartPos{0}, touch2StartPos{0};
        double startTime = 0;
    };
    // The kinds that the limits apply to. Start and end events have no entry, because a listener
    // that counts fingers or tracks a drag would be left in the wrong state if one were dropped.
    enum class Repeating { Moved, Drag, Pinch, MultiTouch };
    struct Rate {
        // Far in the past, so that the first event of a kind is not held back: at time 0 the gap
        // is already 1e9 seconds, well above any sensible cooldown.
        double lastTime = -1e9;
        int thisSecond = 0;
    };

    void touchBegan(const engine::Touch& touch);
    void touchMoved(const engine::Touch& touch);
    void touchEnded(const engine::Touch& touch);
    void checkLongPress(int finger);
    void pinch(const std::vector<engine::Touch>& touches);
    void endPinch();
    void record(const engine::Touch& touch);
    void count();
    bool mayRepeat(Repeating kind, int finger = 0);
    double now() const { return world().clock.time; }
    // Only the logging is skipped when debug mode is off; the arguments are still evaluated by the
    // caller, so keep them cheap.
    template <class... Words> void debug(std::string_view pattern, const Words&... words) const {
        if (enableDebugMode) engine::logInfo(pattern, words...);
    }

    float longPressDuration = 0.5f; // seconds
    float dragThreshold = 10;       // pixels
    float pinchThreshold = 50;      // pixels between the fingers
    float tapTimeout = 0.3f;        // seconds
    bool enableEventLimiting = true;
    int maxEventsPerFrame = 10, maxEventsPerSecond = 100;
    // At 0.01 seconds one finger can repeat a kind at most 100 times a second. A frame at 60
    // frames per second lasts about 0.017 seconds, so this limit matters only at frame rates above
    // 100.
    float eventCooldown = 0.01f; // minimum seconds between repeated events, for each finger and kind
    int maxTouchCount = 10;
    bool enableTouchHistory = false;
    int touchHistorySize = 30;
    bool enableDebugMode = false, showTouchVisualization = false;
    bool enableUIDetection = true, ignoreUITouches = false;

    std::map<int, TouchInfo> activeTouches;
    std::map<int, TouchData> touchDataMap;
    // The key joins kind and finger, so a quickly moving finger does not use up the cooldown of
    // another one.
    std::map<std::pair<Repeating, int>, Rate> rates;
    int eventsTriggeredThisFrame = 0, repeatedThisFrame = 0, eventsTriggeredThisSecond = 0;
    double lastEventTime = 0, secondStartTime = 0; // unscaled, because touches also work while the game is paused
    std::deque<TouchHistoryEntry> touchHistory;
    PinchData pinchData;
};

}
