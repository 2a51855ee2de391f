/*
 * Turns the pointer events of a button into clicks, double clicks, long presses and drags. A press
 * starts a timed wait for the long press; a drag beyond the threshold cancels that wait, and the
 * release decides which events are due. A plain tap is held back for the double tap window before
 * it counts as a click. The flags isPressed, isLongPressed and isDragging connect these steps,
 * while a separate routine blends scale and colour. Disabling the component clears the gesture and
 * restores the look saved in onCreate.
 */
#include "game/touch/ui_click_handler.h"

#include "game/touch/mobile_input_manager.h"

using namespace engine;

namespace Palmvane::UI {

void UIClickHandler::onCreate() {
    button = object().get<Button>();
    buttonImage = object().get<Image>();
    originalScale = object().localScale();
    if (buttonImage) originalColor = buttonImage->color();
}

void UIClickHandler::onStart() {
    if (button) return;
    logError("UIClickHandler requires a Button component!");
    setEnabled(false);
}

void UIClickHandler::stop(Handle& routine) {
    if (routine) routine->stop();
    routine = nullptr;
}

void UIClickHandler::onDisable() { // restores the look, because a button may close its own panel
    stop(longPressWait);
    // A null animation means that none is running, so a button at rest is not touched and keeps
    // changes others made to its look.
    if (isPressed || animation) show(originalScale, originalColor);
    stop(animation);
    isPressed = isLongPressed = isDragging = false;
    clickCount = 0;
}

void UIClickHandler::SimulateClick() {
    // Raises the event at once, without press, feedback or double tap window, but still only on an
    // interactable button.
    if (canPress()) OnClick.raise();
}
void UIClickHandler::logEvent(const char* what) const {
    if (*MobileInputManager::Instance) logInfo("UI {0} detected on {1}", what, object().name());
}

// --- pointer events

void UIClickHandler::OnPointerDown(PointerEvent& eventData) {
    if (!canPress()) return;
    isPressed = true;
    pressStartTime = now();
    pressStartPosition = lastPointerPosition = eventData.position;
    stop(longPressWait);
    longPressWait = start(waitForLongPress());
    // Remembers whether this press changed the look, so that the release undoes exactly that.
    looksPressed = enableVisualFeedback;
    if (looksPressed) animate(true);
}

Routine UIClickHandler::waitForLongPress() {
    co_await realSeconds(longPressThreshold);
    // Cleared before the event is raised, so a listener that disables the button does not stop the
    // routine it is being called from.
    longPressWait = nullptr;
    if (!isPressed || isDragging) co_return;
    isLongPressed = true;
    OnLongPress.raise();
    logEvent("Long Press");
}

void UIClickHandler::OnBeginDrag(PointerEvent& eventData) {
    // Movement up to and including the threshold is no drag: with 30 pixels, a distance of 30
    // still counts as a tap and 31 starts dragging.
    if (!canPress() || !isPressed || distance(eventData.position, pressStartPosition) <= dragThreshold) return;
    isDragging = true;
    stop(longPressWait);
    OnDragStart.raise(eventData.position);
}

void UIClickHandler::OnDrag(PointerEvent& eventData) {
    if (!isDragging) return;
    lastPointerPosition = eventData.position;
    OnDragUpdate.raise(eventData.position);
}

void UIClickHandler::OnEndDrag(PointerEvent& eventData) {
    // The flag is cleared before the event, here and in OnPointerUp, so whichever handler comes
    // first reports the end and the other stays silent.
    if (std::exchange(isDragging, false)) OnDragEnd.raise(eventData.position);
}

void UIClickHandler::OnPointerUp(PointerEvent& eventData) {
    if (!std::exchange(isPressed, false)) return;
    stop(longPressWait);
    if (std::exchange(looksPressed, false)) animate(false); // even if a listener has turned the feedback off
    bool wasLong = std::exchange(isLongPressed, false), wasDrag = std::exchange(isDragging, false);
    if (wasLong) OnLongPressEnd.raise();
    // A long press may have turned into a drag, so both ends can be due. The listener called just
    // before may have destroyed this component.
    if (wasDrag && isAlive()) OnDragEnd.raise(eventData.position);
    if (!wasLong && !wasDrag && !eventData.isCanceled) tap();
}

void UIClickHandler::tap() {
    // With a window of 0.3 s, taps at 1.0 and 1.2 make a double click. A second tap at 1.4 starts
    // a new wait.
    if (clickCount == 1 && now() - lastClickTime <= doubleTapWindow) {
        clickCount = 0;
        OnDoubleClick.raise();
        if (isAlive()) logEvent("Double Click");
        return;
    }
    lastClickTime = now();
    clickCount = 1;
    start(waitForClick());
}

Routine UIClickHandler::waitForClick() {
    co_await realSeconds(doubleTapWindow);
    // A double click or onDisable has set the counter to 0 in the meantime, and then no click is
    // due.
    if (clickCount != 1) co_return;
    clickCount = 0;
    OnClick.raise();
    logEvent("Click");
}

// --- appearance

void UIClickHandler::show(const Vector3& scale, const Color& color) {
    object().setLocalScale(scale);
    if (buttonImage) buttonImage->setColor(color);
}

void UIClickHandler::animate(bool pressed) {
    stop(animation);
    Color current = buttonImage ? buttonImage->color() : originalColor;
    animation = pressed ? start(blend(originalScale, originalColor, originalScale * pressedScale, pressedColor))
                        : start(blend(object().localScale(), current, originalScale, originalColor));
    // The routine cleared the handle before the assignment above stored it, so it must be cleared
    // once more.
    if (!animation->isRunning()) animation = nullptr; // without a duration, it has already ended
}

Routine UIClickHandler::blend(Vector3 fromScale, Color fromColor, Vector3 scale, Color color) {
    for (float elapsed = 0; elapsed < feedbackDuration; co_await nextFrame()) {
        elapsed += world().clock.unscaledFrameTime;
        show(lerp(fromScale, scale, elapsed / feedbackDuration), lerp(fromColor, color, elapsed / feedbackDuration));
    }
    // Frames rarely end exactly at the duration, so the target is set precisely here. A duration
    // of 0 skips the loop and comes straight to this line.
    show(scale, color);
    animation = nullptr;
}

}

using namespace Palmvane::UI;
DESCRIBE(Palmvane::UI::UIClickHandler, Component) {
    FIELDS(longPressThreshold, doubleTapWindow, dragThreshold, enableVisualFeedback, pressedScale, pressedColor,
           feedbackDuration);
    EVENTS(OnClick, OnDoubleClick, OnLongPress, OnLongPressEnd, OnDragStart, OnDragUpdate, OnDragEnd);
    METHODS(OnPointerDown, OnPointerUp, OnPointerClick, OnDrag, OnBeginDrag, OnEndDrag, SetLongPressThreshold,
            SetDoubleTapWindow, SetDragThreshold, SetVisualFeedback, SimulateClick);
    PROPERTIES(IsPressed, IsLongPressed, IsDragging);
}
