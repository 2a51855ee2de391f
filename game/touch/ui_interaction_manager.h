/*
 * Declares a component that tracks the gestures of click handlers by element name, together with
 * shared gesture settings and helpers that attach handlers to buttons. A map from names to
 * handlers serves the lookups, while a separate list of subscriptions keeps the listener keys that
 * are needed to detach from a handler's events. The history and the four totals are independent
 * state, so clearing one leaves the other as it was. Settings are plain values that reach a
 * handler through ApplyTo.
 */
#pragma once

#include "game/touch/ui_click_handler.h"

#include "engine/scene/singleton_component.h"

#include <deque>

namespace Palmvane::UI {

// The position stays (0, 0) when none is given, so check interactionType before reading it as a
// place on the screen.
struct InteractionRecord {
    std::string elementName, interactionType;
    double timestamp = 0;        // game time
    engine::Vector2 position{0}; // of drags, in pixels
};

// Observes all buttons that have a UIClickHandler: counts interactions, keeps a history, and forwards them as events.
class UIInteractionManager : public engine::Component {
public:
    // As an inline static it is defined here once for all source files that include this header.
    static inline engine::SingletonComponent<UIInteractionManager> Instance;
    bool enableGlobalTracking = true, enableUIDebug = false;
    int maxInteractionHistory = 100;
    engine::Event<std::string> OnAnyUIClick, OnAnyUILongPress, OnAnyUIDoubleClick;
    engine::Event<std::string, engine::Vector2> OnAnyUIDrag;

    void RegisterHandler(UIClickHandler* handler); // under its object's current name
    void UnregisterHandler(UIClickHandler* handler);
    void RegisterAllHandlers();
    // Copies the records from front to back, so the caller can keep the result while the history
    // changes or is cleared.
    std::vector<InteractionRecord> GetInteractionHistory() const {
        return {interactionHistory.begin(), interactionHistory.end()};
    }
    std::vector<InteractionRecord> GetElementHistory(const std::string& elementName) const;
    // The totals keep counting from where they were, so they can exceed the number of records.
    void ClearHistory() { interactionHistory.clear(); }
    void ResetStatistics() { totalClicks = totalLongPresses = totalDoubleClicks = totalDrags = 0; }
    std::string GetStatisticsReport() const;
    UIClickHandler* GetHandler(const std::string& elementName) const;
    // Looks up the exact name only. The reference stored under it is not examined.
    bool IsRegistered(const std::string& elementName) const { return registeredHandlers.contains(elementName); }
    std::vector<std::string> GetRegisteredElementNames() const;
    void SimulateClick(const std::string& elementName);
    void SetGlobalLongPressThreshold(float threshold);
    void SetGlobalDoubleTapWindow(float window);
    void SetGlobalVisualFeedback(bool enabled);
    int TotalClicks() const { return totalClicks; }
    int TotalLongPresses() const { return totalLongPresses; }
    int TotalDoubleClicks() const { return totalDoubleClicks; }
    int TotalDrags() const { return totalDrags; }

    void onCreate() override { becomeInstance(); }
    void onStart() override;
    void onGui() override;
    void onDestroy() override;

private:
    bool becomeInstance();
    // What is needed to detach from one handler again. The event pointers own nothing, so an entry
    // is usable only while the object that holds those events exists. Drag events need their own
    // list because Event<> and Event<Vector2> are different types.
    struct Subscription {
        engine::Ref<UIClickHandler> handler;
        std::vector<std::pair<engine::Event<>*, engine::ListenerKey>> events;
        std::vector<std::pair<engine::Event<engine::Vector2>*, engine::ListenerKey>> dragEvents;
    };
    void subscribe(UIClickHandler& handler, const std::string& key);
    void unsubscribe(const UIClickHandler* handler); // null: all of them
    void record(const std::string& name, const char* kind, const engine::Vector2& position = engine::Vector2(0));
    // Callers evaluate the words even when enableUIDebug is off. The flag saves only the logging,
    // so keep costly work out of the arguments.
    template <class... Words> void debug(std::string_view pattern, const Words&... words) const {
        if (enableUIDebug) engine::logInfo(pattern, words...);
    }
    std::deque<InteractionRecord> interactionHistory;
    // A name can occur only once as a key, so two elements with the same name cannot both have an
    // entry.
    std::map<std::string, engine::Ref<UIClickHandler>> registeredHandlers;
    std::vector<Subscription> subscriptions;
    int totalClicks = 0, totalLongPresses = 0, totalDoubleClicks = 0, totalDrags = 0;
};

// Settings for UIClickHandler, which several buttons can share.
struct UIInteractionConfig : engine::Counted {
    // These initial values match the numbers in Default(), so change both together.
    float longPressThreshold = 0.8f, doubleTapWindow = 0.3f, dragThreshold = 30;
    bool enableVisualFeedback = true;
    float pressedScale = 0.95f;
    engine::Color pressedColor{0.5f, 0.5f, 0.5f, 1};
    float feedbackDuration = 0.1f;

    void ApplyTo(UIClickHandler* handler) const; // except pressedScale, pressedColor and feedbackDuration
    static engine::Keep<UIInteractionConfig> Default() { return of(0.8f, 0.3f, 30, 0.95f, 0.1f); }
    static engine::Keep<UIInteractionConfig> Sensitive() { return of(0.5f, 0.25f, 20, 0.98f, 0.08f); }
    static engine::Keep<UIInteractionConfig> Relaxed() { return of(1.2f, 0.4f, 50, 0.9f, 0.15f); }

private:
    // Five floats in a row: swapped arguments would still compile. Sensitive(), for example,
    // passes 0.5 as long press, 0.25 as double tap and 20 as drag.
    static engine::Keep<UIInteractionConfig> of(float longPress, float doubleTap, float drag, float scale,
                                                float feedback);
};

// Methods that scripts can call on each button.
struct UIExtensions {
    using Listener = engine::Callback<void()>;
    using PositionListener = engine::Callback<void(engine::Vector2)>;
    static UIClickHandler* AddAdvancedClick(engine::Button& button);
    static UIClickHandler* AddLongPress(engine::Button& button, Listener onLongPress, float threshold);
    static UIClickHandler* AddDoubleClick(engine::Button& button, Listener onDoubleClick, float window);
    static UIClickHandler* AddDrag(engine::Button& button, PositionListener onStart, PositionListener onUpdate,
                                   PositionListener onEnd, float threshold);
    static UIClickHandler* AddFullInteraction(engine::Button& button, Listener onClick, Listener onDoubleClick,
                                              Listener onLongPress, PositionListener onDragStart);
};

}
