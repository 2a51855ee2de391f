/*
 * Passes pointer, button and grab events on to callbacks, and limits how often this happens. Most
 * handlers ask `accept`, which refuses an event that comes too soon after the last accepted one
 * and otherwise saves the time. Triggers with a button listen to it between `onEnable` and
 * `onDisable` and then ignore the pointer event for the same press. The double click keeps its own
 * count and timer, and saves the time only when a pair is complete.
 */
#include "game/ui/event_triggers.h"

#include "game/base/logger.h"
#include "game/controls/input_bridge.h"
#include "game/controls/vr_ui_system.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/sound/audio_manager.h"

using namespace engine;
using Varnholt::Logger;

namespace Orvane::EventTrigger {

bool RawEventTrigger::isReady(const char* refusal) const {
    // With 0.5 and a last event at 10, an event at 10.3 is refused and one at 10.5 passes. As
    // `lastTime` starts at 0, events are also refused while the clock is below `codeTime`.
    if (codeTime <= now() - lastTime) return true;
    Logger::Warning(refusal);
    return false;
}

bool RawEventTrigger::accept(const char* refusal) {
    // A refused event leaves `lastTime` alone, so rapid clicking doesn't prolong the pause.
    if (!isReady(refusal)) return false;
    lastTime = now();
    return true;
}

void RawEventTrigger::play(const std::string& event) {
    if (!event.empty()) AudioManager::Instance().Play(event, &object(), AudioManager::PlayMode::Single);
}

void ButtonTrigger::onEnable() {
    // The lookup is repeated each time, so a button that was added while the trigger was disabled
    // is found.
    button = object().get<Button>();
    if (button) button->onClick.add(*this, &ButtonTrigger::clicked);
}

void ButtonTrigger::onDisable() {
    if (button) button->onClick.remove(*this, &ButtonTrigger::clicked);
}

// --- clicks

void PointerClickEvent::PlaySound(const std::string& name) {
    // An empty name must stop here, because the path alone would pass the test in `play`.
    if (!name.empty()) play(eventPath + name);
}
void PointerClickEvent::OnPointerClick(PointerEvent& data) {
    // With a button, `onButton` handles the click, and reacting here too would handle one press
    // twice.
    if (!button) click(&data);
}

void PointerClickEvent::click(PointerEvent* data) {
    // The time is saved before the action runs, so a click caused by the action itself is refused.
    if (!accept("PointerClickEvent: OnPointerClick: now - codeTime < 0.5f")) return;
    OnAction(data);
    PlaySound(eventName);
}

void PointerDoubleClickEvent::onButton() {
    // `accept` would be wrong here: it would save the time of the first click, and the second, at
    // most 0.3 seconds later by default, would fall into the pause of 0.5 seconds.
    if (isReady("PointerDoubleClickEvent: OnButtonClick: now - codeTime < cooldown")) HandleClick(nullptr);
}
void PointerDoubleClickEvent::OnPointerClick(PointerEvent& data) {
    if (!button && isReady("PointerDoubleClickEvent: OnPointerClick: now - codeTime < cooldown")) HandleClick(&data);
}

void PointerDoubleClickEvent::HandleClick(PointerEvent* data) {
    // Must be computed before the reset, which clears the count. With a window of 0.3, clicks at 5
    // and 5.25 make a pair, while a click at 5.4 starts a new one. The small margin absorbs
    // rounding at the very end of the window.
    bool isSecond = clickCount == 1 && now() - lastClickTime <= double(doubleTabWindow) + 1e-6;
    ResetDoubleClickState(); // also stops waiting after the previous click
    if (!isSecond) {
        lastClickTime = now();
        clickCount = 1;
        isWaitingForDoubleClick = true;
        start(waitForSecond(doubleTabWindow));
        return;
    }
    // The pause starts with the completed pair, so a quick third click is refused instead of
    // starting another pair.
    lastTime = now();
    OnAction(data);
    if (!eventName.empty()) play(eventPath + eventName);
    Logger::Log("Double click detected on " + object().name());
}

Routine PointerDoubleClickEvent::waitForSecond(float window) {
    co_await realSeconds(window);
    // Does nothing if the wait was called off in the meantime.
    if (!isWaitingForDoubleClick || clickCount != 1) co_return;
    isWaitingForDoubleClick = false;
    clickCount = 0;
    Logger::Log("Single click detected on " + object().name() + " (not double click)");
}

void PointerDoubleClickEvent::ResetDoubleClickState() {
    clickCount = 0;
    isWaitingForDoubleClick = false;
    // Stops the wait of an earlier click, which could otherwise clear the count of a newer one.
    stopRoutines();
}

// The timer of the first click ends with its panel. A second click still counts, because the first one may refresh the
// panel.
void PointerDoubleClickEvent::onDisable() {
    // `clickCount` and `lastClickTime` stay, so `HandleClick` judges the next click by its time
    // alone.
    isWaitingForDoubleClick = false;
    ButtonTrigger::onDisable();
}

void PointerDownEvent::OnPointerDown(PointerEvent& data) {
    if (!button && accept("PointerDownEvent: OnPointerDown: now - codeTime < 0.5f")) OnAction(&data);
}
void PointerDownEvent::onButton() {
    // With a button, the action runs on the button's click and not on the press.
    if (accept("PointerDownEvent: OnButtonClick: now - codeTime < 0.5f")) OnAction(nullptr);
}

// --- other events

void PointerUpEvent::OnPointerUp(PointerEvent& data) {
    if (accept("PointerUpEvent: OnPointerUp: now - codeTime < 0.5f")) OnAction(&data);
}
void PointerEnterEvent::OnPointerEnter(PointerEvent& data) {
    if (accept("PointerEnterEvent: OnPointerEnter: now - codeTime < 0.5f")) OnAction(&data);
}
void PointerExitEvent::OnPointerExit(PointerEvent& data) {
    if (accept("PointerExitEvent: OnPointerExit: now - codeTime < 0.5f")) OnAction(&data);
}
void PointerBeginDragEvent::OnBeginDrag(PointerEvent& data) {
    if (accept("PointerBeginDragEvent: OnBeginDrag: now - codeTime < 0.5f")) OnAction(&data);
}
void PointerEndDragEvent::OnEndDrag(PointerEvent& data) {
    // Each trigger has its own `lastTime`, so a drag shorter than `codeTime` can still report both
    // its begin and its end.
    if (accept("PointerEndDragEvent: OnEndDrag: now - codeTime < 0.5f")) OnAction(&data);
}

void ButtonVibrateEvent::OnPointerEnter(PointerEvent&) {
    // This comes before the other tests, so entering a disabled button also starts the pause.
    if (!accept("ButtonVibrateEvent: OnPointerEnter: now - codeTime < 0.5f")) return;
    auto* button = object().get<Button>();
    if (button && !button->IsInteractable()) return;
    Hestan::ControllerHand hand = Hestan::VRUISystem::Instance().SelectedHand;
    Hestan::InputBridge& input = Hestan::InputBridge::Instance();
    if (input.IsControllerVibrating(hand)) {
        if (!reset) return;
        // Zeros end the running vibration before the new one starts.
        input.VibrateController(0, 0, 0, hand);
    }
    input.VibrateController(frequency, amplitude, duration, hand);
}

void GrabbableOnGrab::onStart() {
    // Grabs go straight to `OnGrab` without `accept`, so `codeTime` doesn't limit them.
    auto* relay = object().get<Hestan::GrabbableRelayEvents>();
    if (relay) relay->onGrab.add(*this, &GrabbableOnGrab::grabbed);
    else Logger::Warning("GrabbableOnGrab: " + object().name() + " has no Hestan.GrabbableRelayEvents");
}

}

using namespace Orvane::EventTrigger;
DESCRIBE(Orvane::EventTrigger::RawEventTrigger, Component) {
    FIELDS(eventName, codeTime);
    // The time belongs to the running session and isn't saved with the content.
    field<&Self::lastTime>("lastTime").isStored = false;
    FIELDS(OnAction, OnGrab);
}

DESCRIBE(Orvane::EventTrigger::ButtonTrigger, RawEventTrigger) { field<&Self::button>("button").isStored = false; }
DESCRIBE(Orvane::EventTrigger::PointerClickEvent, ButtonTrigger) { FIELDS(hovereventName, eventPath); }

DESCRIBE(Orvane::EventTrigger::PointerDoubleClickEvent, ButtonTrigger) {
    // Goes through the setter, which limits the value to 0.1 to 2 seconds: 5 becomes 2.
    property<&Self::GetDoubleTabWindow, &Self::SetDoubleTabWindow>("doubleTabWindow").isStored = true;
    FIELDS(hovereventName, eventPath);
    field<&Self::lastClickTime>("lastClickTime").isStored = false;
    field<&Self::clickCount>("clickCount").isStored = false;
    field<&Self::isWaitingForDoubleClick>("isWaitingForDoubleClick").isStored = false;
    METHODS(SetDoubleTabWindow, GetDoubleTabWindow, IsWaitingForDoubleClick, ResetDoubleClickState);
}

DESCRIBE(Orvane::EventTrigger::PointerDownEvent, ButtonTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerUpEvent, RawEventTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerEnterEvent, RawEventTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerExitEvent, RawEventTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerDragEvent, RawEventTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerBeginDragEvent, RawEventTrigger) {}
DESCRIBE(Orvane::EventTrigger::PointerEndDragEvent, RawEventTrigger) { method<&Self::OnEndDrag>("OnEndDrag"); }
DESCRIBE(Orvane::EventTrigger::ButtonVibrateEvent, RawEventTrigger) { FIELDS(frequency, amplitude, duration, reset); }

DESCRIBE(Orvane::EventTrigger::GrabbableOnGrab, RawEventTrigger) {}
