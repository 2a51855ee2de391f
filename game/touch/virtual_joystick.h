#pragma once

#include "engine/ui/canvas.h"
#include "engine/ui/pointer.h"

namespace Palmvane::UI {

// A joystick on the screen, with which phone players walk. It follows one finger from the press to the release.
class VirtualJoystick : public engine::Component,
                        public engine::PointerDownHandler,
                        public engine::PointerUpHandler,
                        public engine::DragHandler {
public:
    engine::Ref<engine::Rectangle> handle;     // the knob; null: the background's first child
    engine::Ref<engine::Rectangle> background; // null: this object's rectangle
    float movementRange = 80;                  // canvas units from the centre
    bool hideWhenIdle = false;
    bool useFixedPosition = true;      // false: moves to the finger when it is pressed
    bool useCustomTriggerArea = false; // true: only presses in `triggerAreaRect` count
    engine::Ref<engine::Rectangle> triggerAreaRect;
    bool enableMultiTouchProtection = true;
    float pointerTimeoutDuration = 5;      // seconds after which a press ends if its finger is gone
    float fadeSpeed = 5, returnSpeed = 10; // fraction of the remaining distance per second

    engine::Callback<void(engine::Vector2)> OnValueChanged;
    engine::Callback<void()> OnJoystickPressed, OnJoystickReleased, OnJoystickShown, OnJoystickHidden;

    engine::Vector2 Value() const { return value; } // length 0 to 1
    bool IsDragging() const { return isDragging; }
    bool IsVisible() const { return group && group->alpha > 0.01f; }
    int ControllingPointerId() const { return controllingPointerId; } // -1: none
    bool IsPointerLocked() const { return isPointerLocked; }

    void OnPointerDown(engine::PointerEvent& event) override;
    void OnPointerUp(engine::PointerEvent& event) override;
    void OnDrag(engine::PointerEvent& event) override;
    void Show();
    void Hide();
    void ResetJoystick();
    void ForceReleasePointer();
    void SetJoystickPosition(engine::Vector2 screenPosition);
    void SetTriggerArea(engine::Rectangle* rect);
    engine::Rectangle* GetTriggerArea() const;

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    DESCRIBED;
    void validate();
    bool isInTriggerArea(const engine::PointerEvent& event) const;
    bool isControlledBy(const engine::PointerEvent& event) const;
    void follow(const engine::PointerEvent& event);
    void moveTo(engine::Vector2 screenPosition, engine::Camera* viewer);
    void unlock();
    bool isPointerGone() const;
    engine::Camera* camera() const;

    engine::Ref<engine::CanvasGroup> group;
    engine::Ref<engine::Canvas> canvas;
    engine::Vector2 value{0}, restPosition{0}, targetPosition{0}; // of the knob, from the background's centre
    float targetAlpha = 1;
    bool isDragging = false, isPointerLocked = false;
    int controllingPointerId = -1;
    double pointerLockTime = 0;
};

}
