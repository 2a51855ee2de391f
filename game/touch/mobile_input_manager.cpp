/*
 * Follows each finger from press to release and raises events for touches, taps, long presses,
 * drags and pinches. onFrame advances the timers, hands each touch to a handler by its phase, and
 * then deals with pinches, multi-touch and old history. Two maps keyed by finger carry the state:
 * activeTouches holds what listeners are told, touchDataMap the progress of the gesture.
 * touchBegan fills both and touchEnded erases both; a finger without an entry is skipped.
 * Listeners run in between and may clear the maps, so entries are copied or looked up again around
 * events.
 */
#include "game/touch/mobile_input_manager.h"

#include "engine/graphics/camera.h"
#include "engine/ui/event_system.h"
#include "engine/ui/on_screen.h"
#include "game/touch/touch_support.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Palmvane {

TouchInfo::TouchInfo(const Touch& touch, double time, bool overUI)
    : fingerId(touch.finger), position(touch.position), deltaPosition(touch.delta), phase(touch.phase),
      pressure(touch.pressure), startTime(time), startPosition(touch.startPosition), isOverUI(overUI) {}

bool MobileInputManager::becomeInstance() {
    bool isInstance = Instance.take(*this);
    // A duplicate is not kept across scenes, since onStart destroys it.
    if (isInstance && dontDestroyOnLoad) surviveScenes(object());
    return isInstance;
}

void MobileInputManager::onStart() {
    if (!becomeInstance()) return object().destroy();
    secondStartTime = world().clock.unscaledTime;
}

void MobileInputManager::onEnable() { debug("[Palmvane] Extended Touch support enabled"); }
void MobileInputManager::onDisable() { debug("[Palmvane] Extended Touch support disabled"); }

// --- each frame

void MobileInputManager::onFrame() {
    if (*Instance != this) return; // a duplicate that is about to be destroyed
    double time = world().clock.unscaledTime;
    // The first counter includes all counted events, the second only those that passed mayRepeat,
    // and only the second is used as a limit.
    eventsTriggeredThisFrame = repeatedThisFrame = 0;
    // The seconds follow one another as fixed windows. Only the counts start again; lastTime in
    // each rate stays, so a cooldown continues across the change.
    if (time - secondStartTime >= 1) {
        eventsTriggeredThisSecond = 0;
        for (auto& [key, rate] : rates) rate.thisSecond = 0;
        secondStartTime = time;
    }
    // Touches also work while the game is paused. A slow frame must not turn a tap into a long press.
    float passed = std::min(world().clock.unscaledFrameTime, world().maxFrameTime);
    // Done before the touches are handled, so a finger that goes down in this frame is not charged
    // for time before its press.
    for (auto& [finger, data] : touchDataMap) data.secondsDown += passed;

    auto touches = world().part<Input>().touches(); // a copy, because listeners may change the list
    for (size_t i = 0; i < std::min(touches.size(), size_t(maxTouchCount)); ++i) {
        switch (touches[i].phase) {
        case TouchPhase::Began: touchBegan(touches[i]); break;
        case TouchPhase::Moved: touchMoved(touches[i]); break;
        case TouchPhase::Ended:
        case TouchPhase::Canceled: touchEnded(touches[i]); break;
        // A resting finger sends no movement, so its long press has to be noticed here.
        case TouchPhase::Stationary: checkLongPress(touches[i].finger); break;
        case TouchPhase::None: break;
        }
    }
    // Any number of touches other than two ends a running pinch. A third finger therefore raises
    // OnPinchEnd, and returning to two fingers starts a new pinch with a new start distance.
    if (touches.size() == 2) pinch(touches);
    else if (pinchData.isActive) endPinch();

    if (activeTouches.size() >= 3 && mayRepeat(Repeating::MultiTouch)) {
        OnMultiTouch->raise(GetAllTouchInfo());
        debug("[Palmvane] Multi-touch with {0} fingers", activeTouches.size());
    }
    while (!touchHistory.empty() && now() - touchHistory.front().timestamp > 5) touchHistory.pop_front();
}

// Called before the event is raised, so a listener that asks GetEventStats finds its own event
// included.
void MobileInputManager::count() {
    ++eventsTriggeredThisFrame;
    ++eventsTriggeredThisSecond;
    lastEventTime = world().clock.unscaledTime;
}

// Limits only repeated events. Starts, ends and taps are always sent, because listeners expect an end for each start.
bool MobileInputManager::mayRepeat(Repeating kind, int finger) {
    // Each kind of event has its own rate for each finger, so dragging with one finger does not
    // use up the cooldown of another.
    Rate& rate = rates[{kind, finger}];
    double time = world().clock.unscaledTime;
    // The small margin absorbs rounding. With a cooldown of 0.1, an event after 0.0999995 seconds
    // still passes.
    bool isTooSoon = time - rate.lastTime < eventCooldown - 1e-6;
    // The cooldown and the limit per second apply to one kind and finger, while the limit per
    // frame is shared by all. A refused event changes no counter and no time, so asking again does
    // not lengthen the wait.
    if (enableEventLimiting &&
        (isTooSoon || rate.thisSecond >= maxEventsPerSecond || repeatedThisFrame >= maxEventsPerFrame))
        return false;
    rate.lastTime = time;
    ++rate.thisSecond;
    ++repeatedThisFrame;
    count();
    return true;
}

void MobileInputManager::touchBegan(const Touch& touch) {
    bool overUI = IsPointerOverUI(touch.position);
    // Returns before anything is stored. touchMoved, checkLongPress and touchEnded then find no
    // entry, so this finger stays ignored until it is pressed again, even if it leaves the UI.
    if (enableUIDetection && ignoreUITouches && overUI)
        return debug("[Palmvane] Touch ignored - over UI: Finger {0} at {1}", touch.finger, touch.position);
    const TouchInfo info(touch, now(), overUI);
    // Stored before the events, so listeners can already query the finger. The new TouchData also
    // replaces flags left by an earlier touch with the same finger number.
    activeTouches[touch.finger] = info;
    touchDataMap[touch.finger] = {touch.position};
    record(touch);

    // One count covers OnTouchBegan and the UI or world event after it. With UI detection off,
    // overUI is false, and OnWorldTouch is raised.
    count();
    OnTouchBegan->raise(info);
    (overUI ? OnUITouch : OnWorldTouch)->raise(touch.position);
    debug(overUI ? "[Palmvane] UI Touch: Finger {0} at {1}" : "[Palmvane] World Touch: Finger {0} at {1}", touch.finger,
          touch.position);
    debug("[Palmvane] Touch began: Finger {0} at {1} (UI: {2})", touch.finger, touch.position, overUI);
}

void MobileInputManager::checkLongPress(int finger) {
    auto found = touchDataMap.find(finger);
    if (found == touchDataMap.end()) return;
    TouchData& data = found->second;
    // A long press starts at most once for each touch, and not after a drag has begun.
    if (data.isLongPress || data.isDragging || data.secondsDown < longPressDuration) return;
    // The flag is set and the position copied before the event, because a listener may clear
    // touchDataMap, and data would then refer to an erased entry.
    data.isLongPress = true;
    Vector2 start = data.startPosition;
    count();
    OnLongPressStart->raise(start);
    debug("[Palmvane] Long press started at {0}", start);
}

void MobileInputManager::touchMoved(const Touch& touch) {
    auto found = activeTouches.find(touch.finger);
    if (found == activeTouches.end()) return;
    bool overUI = IsPointerOverUI(touch.position);
    // A finger that slides onto ignored UI keeps its last stored position, and its drag pauses
    // until it leaves the UI or is lifted.
    if (enableUIDetection && ignoreUITouches && overUI) return;
    TouchInfo& info = found->second;
    info.position = touch.position;
    info.deltaPosition = touch.delta;
    info.phase = touch.phase;
    info.isOverUI = overUI;
    const TouchInfo reported = info; // a copy, because a listener may clear activeTouches
    record(touch);

    // This may raise an event whose listener clears the maps, so the entry is looked up only
    // afterwards.
    checkLongPress(touch.finger);
    auto data = touchDataMap.find(touch.finger);
    if (data == touchDataMap.end()) return;
    // Measured from the start of the touch, so slow movement adds up. With a threshold of 20,
    // steps of 3 pixels in one direction start the drag at the seventh, with 21.
    if (Vector2 start = data->second.startPosition;
        !data->second.isDragging && distance(start, touch.position) > dragThreshold) {
        data->second.isDragging = true;
        count();
        OnDragStart->raise(start, touch.position);
        debug("[Palmvane] Drag started from {0} to {1}", start, touch.position);
        // Looked up again because a listener of OnDragStart may have erased the entry.
        data = touchDataMap.find(touch.finger);
        if (data == touchDataMap.end()) return;
    }
    // One infinite or NaN delta would spoil the sum below for all later additions.
    if (data->second.isDragging && IsValidData(touch.position) && IsValidData(touch.delta)) {
        // Movement that mayRepeat holds back is kept for the next event. Deltas of 4 and 5 that
        // are refused arrive together with a following 3 as one 12, so listeners that add up the
        // deltas do not fall behind.
        data->second.unreportedDelta += touch.delta;
        if (mayRepeat(Repeating::Drag, touch.finger))
            OnDrag->raise(touch.position, std::exchange(data->second.unreportedDelta, Vector2(0)));
    }
    if (mayRepeat(Repeating::Moved, touch.finger)) OnTouchMoved->raise(reported);
}

void MobileInputManager::touchEnded(const Touch& touch) {
    auto found = activeTouches.find(touch.finger);
    if (found == activeTouches.end()) return;
    TouchInfo& info = found->second;
    info.position = touch.position;
    info.phase = touch.phase;
    info.isOverUI = IsPointerOverUI(touch.position);
    const TouchInfo reported = info;
    // Copied so that the flags can still be read when a listener has cleared the map.
    const TouchData data = touchDataMap[touch.finger];
    record(touch);

    // At most one of drag end, long press end and tap is raised, and OnTouchEnded follows in each
    // case. With a tapTimeout of 0.3 and a longPressDuration of 1, a still press of 0.5 seconds
    // raises only OnTouchEnded.
    if (data.isDragging) {
        count();
        OnDragEnd->raise(touch.position);
        debug("[Palmvane] Drag ended at {0}", touch.position);
    } else if (data.isLongPress) {
        count();
        OnLongPressEnd->raise(touch.position);
        debug("[Palmvane] Long press ended at {0}", touch.position);
    } else if (touch.phase != TouchPhase::Canceled && data.secondsDown < tapTimeout &&
               distance(data.startPosition, touch.position) <= dragThreshold) { // a flick may last a single frame
        count();
        OnSingleTap->raise(touch.position);
        debug("[Palmvane] Single tap at {0} (UI: {1})", touch.position, reported.isOverUI);
    }
    count();
    OnTouchEnded->raise(reported);
    // Erased last, so GetTouchInfo still finds the finger while the events above are raised.
    // Erasing by key does no harm if a listener has already cleared the maps.
    activeTouches.erase(touch.finger);
    touchDataMap.erase(touch.finger);
}

void MobileInputManager::pinch(const std::vector<Touch>& touches) {
    Vector2 a = touches[0].position, b = touches[1].position, center = (a + b) * 0.5f;
    float apart = distance(a, b);
    if (pinchData.isActive) {
        // Stored even when the event is refused, so GetPinchScale stays current. The scale is
        // relative to the start, so the next event makes up for those left out.
        pinchData.currentDistance = apart;
        pinchData.center = center;
        if (mayRepeat(Repeating::Pinch)) OnPinch->raise(GetPinchScale(), center);
    } else if (apart > pinchThreshold) {
        // Start and current distance are equal at first, which makes the scale 1. The threshold
        // matters only for this start; a running pinch may become narrower.
        pinchData = {true, center, apart, apart, a, b, now()};
        count();
        OnPinchStart->raise(1, center);
        debug("[Palmvane] Pinch started at {0}, distance: {1}", center, apart);
    }
}

void MobileInputManager::endPinch() {
    // Cleared before the event, so listeners of OnPinchEnd already get a scale of 1.
    pinchData.isActive = false;
    count();
    OnPinchEnd->raise();
    debug("[Palmvane] Pinch gesture ended");
}

void MobileInputManager::record(const Touch& touch) {
    if (!enableTouchHistory) return;
    // New entries go to the back, which keeps the oldest in front. The loops that shorten the
    // history, here and in onFrame, rely on that order.
    touchHistory.push_back({touch.position, now(), touch.finger, touch.phase});
    while (touchHistory.size() > size_t(touchHistorySize)) touchHistory.pop_front();
}

// --- queries

std::optional<TouchInfo> MobileInputManager::GetTouchInfo(int fingerId) const {
    // Returns a copy, which does not follow later movement. The result is empty for a finger that
    // is not tracked.
    auto found = activeTouches.find(fingerId);
    return found == activeTouches.end() ? std::nullopt : std::optional(found->second);
}

std::vector<TouchInfo> MobileInputManager::GetAllTouchInfo() const {
    std::vector<TouchInfo> all;
    for (auto& [finger, info] : activeTouches) all.push_back(info);
    return all;
}

// Fingers that began 200 pixels apart and are now 300 apart give 1.5. Without a pinch the result
// is 1, which changes nothing when multiplied.
float MobileInputManager::GetPinchScale() const {
    return pinchData.isActive && pinchData.startDistance > 0 ? pinchData.currentDistance / pinchData.startDistance : 1;
}
bool MobileInputManager::IsValidData(Vector2 vector) const {
    return std::isfinite(vector.x) && std::isfinite(vector.y);
}

void MobileInputManager::GetEventStats(int& thisFrame, int& thisSecond, float& lastTime) const {
    thisFrame = eventsTriggeredThisFrame;
    thisSecond = eventsTriggeredThisSecond;
    lastTime = float(lastEventTime);
}

std::vector<TouchHistoryEntry> MobileInputManager::GetTouchHistory(int fingerId) const {
    // The result is a copy and keeps the order from oldest to newest.
    std::vector<TouchHistoryEntry> own;
    std::copy_if(touchHistory.begin(), touchHistory.end(), std::back_inserter(own),
                 [&](auto& entry) { return entry.fingerId == fingerId; });
    return own;
}

// Raises no end events, so a caller has to finish any drag or long press on its own side. Fingers
// that are still down are skipped until they are pressed again, but two of them can start a new
// pinch in the next frame, because pinches use the raw touches.
void MobileInputManager::ClearInputState() {
    activeTouches.clear();
    touchDataMap.clear();
    pinchData.isActive = false;
    debug("[Palmvane] Input state cleared");
}

// --- UI elements under a touch

std::vector<Ref<SceneObject>> MobileInputManager::GetUIElementsUnderPointer(Vector2 screenPosition) {
    MobileInputManager* manager = *Instance;
    EventSystem* system = *EventSystem::current;
    // With UI detection off the list is empty, so IsPointerOverUI then returns false for every
    // position.
    if (!manager || !manager->enableUIDetection || !system) return {};
    auto pointer = make<PointerEvent>();
    pointer->position = screenPosition;
    pointer->isOnScreen = true; // finds UI on the screen, not what a hand points at
    std::vector<PointerHit> hits;
    system->RaycastAll(*pointer, hits);
    std::vector<Ref<SceneObject>> elements;
    for (auto& hit : hits) elements.push_back(hit.gameObject);
    return elements;
}

bool MobileInputManager::IsPointerOverUI(Vector2 screenPosition) {
    return !GetUIElementsUnderPointer(screenPosition).empty();
}

bool MobileInputManager::IsFingerOverUI(int fingerId) {
    // Uses the last stored position, so a finger that is not tracked, or was ignored at its press,
    // gives false.
    auto info = *Instance ? (*Instance)->GetTouchInfo(fingerId) : std::nullopt;
    return info && IsPointerOverUI(info->position);
}

// --- debug display

void MobileInputManager::onGui() {
    if (!showTouchVisualization) return;
    OnScreen& screen = world().part<OnScreen>();
    float height = screenSize().y;
    auto marker = [&](Vector2 at, float size, const Color& color, const std::string& text) {
        // Touches count y from the bottom, the display from the top. On a screen 1080 high, a
        // marker of size 50 for a touch at y 200 starts at 1080 - 200 - 25 = 855.
        screen.show({{at.x - size / 2, height - at.y - size / 2, size, size},
                     text,
                     {1, 1, 1, 1},
                     color,
                     10,
                     Alignment::MiddleCenter});
    };
    for (auto& [finger, info] : activeTouches)
        marker(info.position, 50, info.isOverUI ? Color{1, 235 / 255.0f, 4 / 255.0f} : Color{1, 0, 0},
               format(info.isOverUI ? "{0}(UI)" : "{0}", finger));
    if (pinchData.isActive) marker(pinchData.center, 30, {0, 0, 1}, "P");
    // The panel needs the debug mode as well as the visualization; the markers need only the
    // latter.
    if (!enableDebugMode) return;

    screen.box({10, height - 180, 250, 160});
    float y = height - 180;
    // Moves y before drawing, so the first row lies 18 below the top of the box, and each further
    // row 18 lower.
    auto row = [&](const std::string& text) { screen.label({14, y += 18, 242, 18}, text); };
    row("<b>Palmvane 状态:</b>");
    row(std::string("UI检测: ") + (enableUIDetection ? "启用" : "禁用"));
    row(std::string("忽略UI触摸: ") + (ignoreUITouches ? "是" : "否"));
    row(format("当前触摸数: {0}/{1}", activeTouches.size(), maxTouchCount));
    row(enableEventLimiting ? "事件限制: 启用" : "事件限制: 禁用");
    if (enableEventLimiting) {
        // The counts include starts, ends and taps, which are not limited, so they can exceed the
        // limits shown beside them.
        row(format("本帧事件: {0}/{1}", eventsTriggeredThisFrame, maxEventsPerFrame));
        row(format("本秒事件: {0}/{1}", eventsTriggeredThisSecond, maxEventsPerSecond));
    }
    if (enableTouchHistory) row(format("触摸历史: {0}/{1}", touchHistory.size(), touchHistorySize));
}

// --- settings

void MobileInputManager::SetLongPressDuration(float duration) { longPressDuration = clamp(duration, 0.1f, 5); }
// InputSystemConfigurator relies on these ranges: a sensitivity of 0 makes its division infinite,
// and the threshold then becomes 100.
void MobileInputManager::SetDragThreshold(float threshold) { dragThreshold = clamp(threshold, 1, 100); }
void MobileInputManager::SetPinchThreshold(float threshold) { pinchThreshold = clamp(threshold, 10, 200); }
void MobileInputManager::SetTapTimeout(float timeout) { tapTimeout = clamp(timeout, 0.1f, 1); }

void MobileInputManager::SetEventLimiting(bool enabled, int maxPerFrame, int maxPerSecond, float cooldown) {
    enableEventLimiting = enabled;
    // The lower limits keep repeated events alive. With 0 events per frame or per second,
    // mayRepeat would refuse all of them.
    maxEventsPerFrame = std::clamp(maxPerFrame, 1, 100);
    maxEventsPerSecond = std::clamp(maxPerSecond, 10, 1000);
    eventCooldown = clamp(cooldown, 0.001f, 1);
}

// At least 1, so that passing 0 does not stop onFrame from handling touches.
void MobileInputManager::SetMaxTouchCount(int count) { maxTouchCount = std::clamp(count, 1, 20); }

void MobileInputManager::SetTouchHistory(bool enabled, int historySize) {
    enableTouchHistory = enabled;
    // A smaller size takes effect with the next recorded touch, which drops the oldest entries.
    touchHistorySize = std::clamp(historySize, 5, 100);
    if (!enabled) touchHistory.clear();
}

}

DESCRIBE(Palmvane::TouchInfo, engine::Record) {
    FIELDS(fingerId, position, deltaPosition, phase, pressure, startTime, startPosition, isOverUI);
}

DESCRIBE(Palmvane::TouchHistoryEntry, engine::Record) { FIELDS(position, timestamp, fingerId, phase); }

DESCRIBE(Palmvane::MobileInputManager, engine::Component) {
    readOnly<&Self::Instance>("Instance");
    EVENTS(OnTouchBegan, OnTouchMoved, OnTouchEnded, OnUITouch, OnWorldTouch, OnSingleTap, OnLongPressStart,
           OnLongPressEnd, OnDragStart, OnDrag, OnDragEnd, OnPinchStart, OnPinch, OnPinchEnd, OnMultiTouch);

    FIELDS(dontDestroyOnLoad, longPressDuration, dragThreshold, pinchThreshold, tapTimeout, enableEventLimiting,
           maxEventsPerFrame, maxEventsPerSecond, eventCooldown, maxTouchCount, enableTouchHistory, touchHistorySize,
           enableDebugMode, showTouchVisualization, enableUIDetection, ignoreUITouches);

    METHODS(GetActiveTouchCount, GetTouchInfo, GetAllTouchInfo, IsPinching, GetPinchScale, GetPinchCenter, IsValidData,
            ClearInputState, SetLongPressDuration, SetDragThreshold, SetPinchThreshold, SetTapTimeout, SetEventLimiting,
            SetMaxTouchCount, SetTouchHistory, SetDebugMode, SetTouchVisualization, SetUIDetection, SetIgnoreUITouches,
            IsUIDetectionEnabled, IsIgnoreUITouchesEnabled, IsEventLimitingEnabled, IsDebugEnabled,
            IsTouchVisualizationEnabled, GetEventStats);
    // Both overloads share one name, and Args selects each by its parameter types.
    method<Args<>::of(&Self::GetTouchHistory)>("GetTouchHistory");
    method<Args<int>::of(&Self::GetTouchHistory)>("GetTouchHistory");
    METHODS(IsPointerOverUI, IsFingerOverUI, GetUIElementsUnderPointer);
}
