#pragma once

#include "engine/scene/routine.h"
#include "engine/ui/button.h"

namespace Palmvane::UI {

// Distinguishes taps, double taps, long presses and drags on a button. A single tap is reported when no second one can
// follow any more. Times are unscaled, because buttons also work while the game is paused.
class UIClickHandler : public engine::Component,
                       public engine::PointerDownHandler,
                       public engine::PointerUpHandler,
                       public engine::PointerClickHandler,
                       public engine::DragHandler,
                       public engine::BeginDragHandler,
                       public engine::EndDragHandler {
public:
    float longPressThreshold = 0.8f, doubleTapWindow = 0.3f; // seconds
    float dragThreshold = 30;                                // minimum distance from the press for a drag, in pixels
    bool enableVisualFeedback = true;
    float pressedScale = 0.95f;
    engine::Color pressedColor{0.5f, 0.5f, 0.5f, 1};
    float feedbackDuration = 0.1f; // seconds
    engine::Event<> OnClick, OnDoubleClick, OnLongPress, OnLongPressEnd;
    engine::Event<engine::Vector2> OnDragStart, OnDragUpdate, OnDragEnd; // position on the screen, in pixels

    void SetLongPressThreshold(float threshold) { longPressThreshold = threshold; }
    void SetDoubleTapWindow(float window) { doubleTapWindow = window; }
    void SetDragThreshold(float threshold) { dragThreshold = threshold; }
    void SetVisualFeedback(bool enabled) { enableVisualFeedback = enabled; }
    void SimulateClick();
    bool IsPressed() const { return isPressed; }
    bool IsLongPressed() const { return isLongPressed; }
    bool IsDragging() const { return isDragging; }

    void OnPointerDown(engine::PointerEvent& eventData) override;
    void OnPointerUp(engine::PointerEvent& eventData) override;
    void OnPointerClick(engine::PointerEvent&) override {}
    void OnDrag(engine::PointerEvent& eventData) override;
    void OnBeginDrag(engine::PointerEvent& eventData) override;
    void OnEndDrag(engine::PointerEvent& eventData) override;

    void onCreate() override;
    void onStart() override;
    void onDisable() override;

private:
    using Handle = engine::Keep<engine::RunningRoutine>;
    static void stop(Handle& routine);
    bool canPress() const { return button && button->IsInteractable(); }
    double now() const { return world().clock.unscaledTime; }
    void tap();
    void logEvent(const char* what) const;
    void show(const engine::Vector3& scale, const engine::Color& color);
    void animate(bool pressed);
    engine::Routine waitForLongPress();
    engine::Routine waitForClick();
    engine::Routine blend(engine::Vector3 fromScale, engine::Color fromColor, engine::Vector3 scale,
                          engine::Color color);

    engine::Ref<engine::Button> button;
    engine::Ref<engine::Image> buttonImage;
    bool isPressed = false, isLongPressed = false, isDragging = false, looksPressed = false;
    engine::Vector2 pressStartPosition{0}, lastPointerPosition{0};
    double pressStartTime = 0, lastClickTime = 0;
    int clickCount = 0; // 1 while a tap waits for a second one
    Handle longPressWait, animation;
    engine::Vector3 originalScale{1};
    engine::Color originalColor{0, 0, 0, 0};
};

}
