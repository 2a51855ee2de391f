/*
 * Collects the events of the UIClickHandler components in one place, keeps totals and a limited
 * history, and forwards the events together with the element's name. The manager's onStart claims
 * the single instance and registers the handlers it finds; UIExtensions registers those added to
 * buttons later. Two structures work side by side: registeredHandlers finds a handler by its
 * object's name, and subscriptions keeps what is needed to remove the listeners again. Each event
 * passes through a listener made in subscribe, which updates the statistics before or while it
 * informs others.
 */
#include "game/touch/ui_interaction_manager.h"

#include "engine/graphics/camera.h"
#include "engine/reflect/extend.h"
#include "engine/ui/on_screen.h"
#include "game/touch/mobile_input_manager.h"
#include "game/touch/touch_support.h"

using namespace engine;

namespace Palmvane::UI {

// Only the manager that holds the instance is kept across scenes; a surplus one is destroyed by
// onStart with its whole object.
bool UIInteractionManager::becomeInstance() {
    bool isInstance = Instance.take(*this);
    if (isInstance) surviveScenes(object());
    return isInstance;
}

void UIInteractionManager::onStart() {
    if (!becomeInstance()) return object().destroy();
    RegisterAllHandlers();
    if (*MobileInputManager::Instance) logInfo("UIInteractionManager integrated with MobileInputManager");
}

// Null stands for all handlers. The listeners capture this manager and must not outlive it.
void UIInteractionManager::onDestroy() { unsubscribe(nullptr); }

// --- registered handlers

void UIInteractionManager::RegisterHandler(UIClickHandler* handler) {
    if (!handler) return;
    std::string key = handler->object().name();
    // The index operator adds an empty entry for a new name, so the same reference serves for the
    // check and for the assignment.
    Ref<UIClickHandler>& known = registeredHandlers[key];
    // Names are the keys, so of two elements with the same name only the one registered last can
    // be found. Registering the same handler again gives no warning.
    if (known && known != handler) logWarning("Handler for {0} already registered. Overwriting...", key);
    known = handler;
    // Without this, registering a handler twice, as AddAdvancedClick and RegisterAllHandlers can
    // do, would count each of its clicks twice.
    unsubscribe(handler); // avoids duplicate listeners
    subscribe(*handler, key);
    debug("Registered UI handler: {0}", key);
}

// The name is copied into the listeners, so records keep the name the object had at registration
// even if it is renamed later.
void UIInteractionManager::subscribe(UIClickHandler& handler, const std::string& key) {
    Subscription& subscription = subscriptions.emplace_back();
    subscription.handler = handler;
    auto count = [&](Event<>& event, int& total, const char* kind, const char* label, Event<std::string>& forwarded) {
        // The references to the total and to the forwarded event point to members of this manager,
        // and the two texts are literals, so they all stay valid after this method returns.
        subscription.events.emplace_back(&event, event.add(*this, [this, key, kind, label, &total, &forwarded] {
            // Totals grow even when tracking is turned off, because only record() checks that
            // setting.
            ++total;
            record(key, kind);
            forwarded.raise(key);
            debug("UI {0}: {1}", label, key);
        }));
    };
    count(handler.OnClick, totalClicks, "Click", "Click", OnAnyUIClick);
    count(handler.OnDoubleClick, totalDoubleClicks, "DoubleClick", "Double Click", OnAnyUIDoubleClick);
    count(handler.OnLongPress, totalLongPresses, "LongPress", "Long Press", OnAnyUILongPress);
    auto follow = [&](Event<Vector2>& event, std::function<void(Vector2)> call) {
        subscription.dragEvents.emplace_back(&event, event.add(*this, std::move(call)));
    };
    follow(handler.OnDragStart, [this, key](Vector2 at) {
        record(key, "DragStart", at);
        OnAnyUIDrag.raise(key, at);
        debug("UI Drag Start: {0} at {1}", key, at);
    });
    // Updates are neither recorded nor counted. They can arrive very often during a drag and would
    // push everything else out of the history.
    follow(handler.OnDragUpdate, [this, key](Vector2 at) { debug("UI Drag Update: {0} at {1}", key, at); });
    follow(handler.OnDragEnd, [this, key](Vector2 at) {
        // A drag is counted when it ends, so one still in progress is in the history but not yet
        // in the total.
        ++totalDrags;
        record(key, "DragEnd", at);
        debug("UI Drag End: {0} at {1}", key, at);
    });
}

void UIInteractionManager::unsubscribe(const UIClickHandler* handler) {
    std::erase_if(subscriptions, [&](const Subscription& one) {
        // The stored event pointers lead into the handler itself. Once it is gone they must not be
        // used, so the entry is just dropped. This also clears out dead entries when another
        // handler is being removed.
        if (!one.handler) return true;
        if (handler && one.handler != handler) return false;
        for (auto& [event, key] : one.events) event->removeKey(key);
        for (auto& [event, key] : one.dragEvents) event->removeKey(key);
        return true;
    });
}

void UIInteractionManager::UnregisterHandler(UIClickHandler* handler) {
    if (!handler) return;
    unsubscribe(handler);
    const std::string& key = handler->object().name();
    auto known = registeredHandlers.find(key);
    // An entry whose handler no longer exists may be erased by any handler of that name, but one
    // that belongs to another living handler stays.
    if (known == registeredHandlers.end() || (known->second && known->second != handler))
        return; // another handler has the same name
    registeredHandlers.erase(known);
    // The name still can be used after the erasure, because it comes from the object and not from
    // the erased map entry.
    debug("Unregistered UI handler: {0}", key);
}

// Can be called repeatedly: handlers that are already known are subscribed afresh and not doubled.
// The number logged is that of all handlers found, not just the new ones.
void UIInteractionManager::RegisterAllHandlers() {
    int found = 0;
    for (UIClickHandler* handler : world().all<UIClickHandler>()) RegisterHandler(handler), ++found;
    logInfo("Auto-registered {0} UI handlers", found);
}

// --- history and statistics

void UIInteractionManager::record(const std::string& name, const char* kind, const Vector2& position) {
    if (!enableGlobalTracking) return;
    interactionHistory.push_back({name, kind, world().clock.time, position});
    // One record comes in and at most one goes out. With a limit of 3, the fourth record brings
    // the size to 4 and the oldest is removed; with a limit of 0 the new record is removed at
    // once.
    if (int(interactionHistory.size()) > maxInteractionHistory) interactionHistory.pop_front();
}

// Returns copies from oldest to newest, which stay valid when the history changes. The result is
// empty for an unknown name.
std::vector<InteractionRecord> UIInteractionManager::GetElementHistory(const std::string& elementName) const {
    std::vector<InteractionRecord> found;
    for (auto& one : interactionHistory)
        if (one.elementName == elementName) found.push_back(one);
    return found;
}

// The last figure is the current length of the history, which is limited, so it can be far below
// the sum of the totals.
std::string UIInteractionManager::GetStatisticsReport() const {
    return format("UI交互统计:\n总点击: {0}\n总双击: {1}\n总长按: {2}\n总拖拽: {3}\n历史记录: {4}", totalClicks,
                  totalDoubleClicks, totalLongPresses, totalDrags, int(interactionHistory.size()));
}

// Gives null both for an unknown name and for an entry whose handler no longer exists, so callers
// need only one check.
UIClickHandler* UIInteractionManager::GetHandler(const std::string& elementName) const {
    auto found = registeredHandlers.find(elementName);
    return found == registeredHandlers.end() ? nullptr : found->second.get();
}

std::vector<std::string> UIInteractionManager::GetRegisteredElementNames() const {
    std::vector<std::string> names;
    for (auto& [name, handler] : registeredHandlers) names.push_back(name);
    return names;
}

// The click goes through the handler's own event, so it is counted and forwarded like a real one.
// A button that can't be pressed ignores it without a warning.
void UIInteractionManager::SimulateClick(const std::string& elementName) {
    if (UIClickHandler* handler = GetHandler(elementName)) handler->SimulateClick();
    else logWarning("No registered handler found for element: {0}", elementName);
}

// Like the two methods below, changes only handlers registered by now. Those added later keep
// their own values.
void UIInteractionManager::SetGlobalLongPressThreshold(float threshold) {
    for (auto& [name, handler] : registeredHandlers)
        if (handler) handler->longPressThreshold = threshold;
}

void UIInteractionManager::SetGlobalDoubleTapWindow(float window) {
    for (auto& [name, handler] : registeredHandlers)
        if (handler) handler->doubleTapWindow = window;
}

void UIInteractionManager::SetGlobalVisualFeedback(bool enabled) {
    for (auto& [name, handler] : registeredHandlers)
        if (handler) handler->enableVisualFeedback = enabled;
}

void UIInteractionManager::onGui() {
    if (!enableUIDebug) return;
    // The column is 300 wide and starts 320 from the right edge, which leaves a margin of 20: on a
    // screen 1920 wide it runs from 1600 to 1900.
    OnScreen::Column column(world().part<OnScreen>(), {screenSize().x - 320, 10, 300, 400});
    column.label("<b>UI交互调试</b>", 14);
    column.space(5);
    column.label(format("已注册元素: {0}", int(registeredHandlers.size())));
    column.label(GetStatisticsReport());
    column.space(10);
    column.label("最近交互:");
    int shown = 0;
    // Walks backwards, so the newest five records are shown with the latest on top.
    for (auto one = interactionHistory.rbegin(); one != interactionHistory.rend() && shown < 5; ++one, ++shown)
        column.label(one->elementName + ": " + one->interactionType, 10);
    column.space(10);
    // Placed after the loop, because clearing the history would invalidate the iterator.
    if (column.button("清除历史")) ClearHistory();
    if (column.button("重置统计")) ResetStatistics();
}

// Sets only the five values given; the visual feedback switch and the pressed colour keep the
// defaults of a new object.
Keep<UIInteractionConfig> UIInteractionConfig::of(float longPress, float doubleTap, float drag, float scale,
                                                  float feedback) {
    auto made = make<UIInteractionConfig>();
    made->longPressThreshold = longPress;
    made->doubleTapWindow = doubleTap;
    made->dragThreshold = drag;
    made->pressedScale = scale;
    made->feedbackDuration = feedback;
    return made;
}

void UIInteractionConfig::ApplyTo(UIClickHandler* handler) const {
    if (!handler) return;
    handler->longPressThreshold = longPressThreshold;
    handler->doubleTapWindow = doubleTapWindow;
    handler->enableVisualFeedback = enableVisualFeedback;
    handler->dragThreshold = dragThreshold;
}

// --- methods of a button

template <class Event, class Listener> static void addListener(Event& event, Listener& listener) {
    // An empty listener is skipped, which lets callers leave out the ones they don't need.
    if (!listener) return;
    // Nobody keeps the key of this listener, so UnregisterHandler does not remove it. Adding the
    // same listener twice makes it run twice for each event.
    event.add([listener](auto... given) { listener(given...); });
}

// The other methods here start with this one. They all share the one handler of the button, so
// calls can be combined on the same button.
UIClickHandler* UIExtensions::AddAdvancedClick(Button& button) {
    auto& handler = button.object().getOrAdd<UIClickHandler>();
    // Without a manager the handler works on its own. A manager that starts later finds it through
    // RegisterAllHandlers.
    if (UIInteractionManager* manager = *UIInteractionManager::Instance) manager->RegisterHandler(&handler);
    return &handler;
}

UIClickHandler* UIExtensions::AddLongPress(Button& button, Listener onLongPress, float threshold) {
    UIClickHandler* handler = AddAdvancedClick(button);
    // The threshold belongs to the whole handler, so the last call wins for all listeners of this
    // button. The same holds for the window and the drag distance below.
    handler->longPressThreshold = threshold;
    addListener(handler->OnLongPress, onLongPress);
    return handler;
}

UIClickHandler* UIExtensions::AddDoubleClick(Button& button, Listener onDoubleClick, float window) {
    UIClickHandler* handler = AddAdvancedClick(button);
    handler->doubleTapWindow = window;
    addListener(handler->OnDoubleClick, onDoubleClick);
    return handler;
}

UIClickHandler* UIExtensions::AddDrag(Button& button, PositionListener onStart, PositionListener onUpdate,
                                      PositionListener onEnd, float threshold) {
    UIClickHandler* handler = AddAdvancedClick(button);
    handler->dragThreshold = threshold;
    addListener(handler->OnDragStart, onStart);
    addListener(handler->OnDragUpdate, onUpdate);
    addListener(handler->OnDragEnd, onEnd);
    return handler;
}

// Leaves the thresholds untouched, so the handler keeps its defaults or the values set by earlier
// calls.
UIClickHandler* UIExtensions::AddFullInteraction(Button& button, Listener onClick, Listener onDoubleClick,
                                                 Listener onLongPress, PositionListener onDragStart) {
    UIClickHandler* handler = AddAdvancedClick(button);
    addListener(handler->OnClick, onClick);
    addListener(handler->OnDoubleClick, onDoubleClick);
    addListener(handler->OnLongPress, onLongPress);
    addListener(handler->OnDragStart, onDragStart);
    return handler;
}

}

using namespace Palmvane::UI;
EXTEND(engine::Button, engine::Selectable) {
    extension<&UIExtensions::AddAdvancedClick>("AddAdvancedClick");
    extension<&UIExtensions::AddLongPress>("AddLongPress").defaults(0.8f);
    extension<&UIExtensions::AddDoubleClick>("AddDoubleClick").defaults(0.3f);
    // Defaults fill the last parameters: here the update and end listeners and the distance, so
    // the start listener must be given. In the next line only the click listener is required.
    extension<&UIExtensions::AddDrag>("AddDrag").defaults(nullptr, nullptr, 30.0f);
    extension<&UIExtensions::AddFullInteraction>("AddFullInteraction").defaults(nullptr, nullptr, nullptr);
}

DESCRIBE(Palmvane::UI::InteractionRecord, Record) { FIELDS(elementName, interactionType, timestamp, position); }

DESCRIBE(Palmvane::UI::UIInteractionConfig, Object) {
    FIELDS(longPressThreshold, doubleTapWindow, dragThreshold, enableVisualFeedback, pressedScale, pressedColor,
           feedbackDuration);
}

DESCRIBE(Palmvane::UI::UIInteractionManager, Component) {
    FIELDS(Instance, enableGlobalTracking, enableUIDebug, maxInteractionHistory);
    EVENTS(OnAnyUIClick, OnAnyUILongPress, OnAnyUIDoubleClick, OnAnyUIDrag);
    PROPERTIES(TotalClicks, TotalLongPresses, TotalDoubleClicks, TotalDrags);
    METHODS(RegisterHandler, UnregisterHandler, RegisterAllHandlers, GetInteractionHistory, GetElementHistory,
            ClearHistory, ResetStatistics, GetStatisticsReport, GetHandler, IsRegistered, GetRegisteredElementNames,
            SimulateClick, SetGlobalLongPressThreshold, SetGlobalDoubleTapWindow, SetGlobalVisualFeedback);
}
