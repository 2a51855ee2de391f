/*
 * Turns the press, drags and release of a pointer into a direction vector and moves the knob to
 * match. OnPointerDown locks onto the pointer, places the background and calls follow, which
 * OnDrag then repeats; follow limits the offset, derives the value from it and reports it.
 * Release, disabling and timeout all go through ResetJoystick and then raise OnJoystickReleased.
 * The other methods mostly set targets for opacity and knob position, which onFrame approaches
 * step by step.
 */
#include "game/touch/virtual_joystick.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"

using namespace engine;

namespace Palmvane::UI {

void VirtualJoystick::onCreate() {
    // The background must be found first, because the knob is looked up among its children.
    if (!background) background = object().get<Rectangle>();
    if (!handle && background && !background->object().children().empty())
        handle = background->object().children().front()->get<Rectangle>();
    group = object().getOrAdd<CanvasGroup>();
    canvas = Canvas::above(object());
    if (handle) restPosition = handle->anchoredPosition();
    // For example, (6, 7) has a length of about 9.2 and becomes zero, while (0, 12) is kept.
    if (length(restPosition) < 10) restPosition = Vector2(0); // an offset this small is unintended
    targetPosition = restPosition;
    validate();
}

void VirtualJoystick::validate() {
    const std::string& name = object().name();
    if (!background) return logError("[{0}] Background RectTransform is not assigned!", name);
    if (!handle) return logError("[{0}] Handle RectTransform is not assigned!", name);
    // follow divides by this range. Zero would give an unusable value, and a negative range would
    // send the knob the opposite way.
    if (movementRange <= 0) {
        logWarning("[{0}] Movement range should be greater than 0!", name);
        movementRange = 80;
    }
    if (!canvas)
        return logWarning("[{0}] No parent Canvas found! VirtualJoystick should be placed under a Canvas.", name);
    // Indexed by the canvas mode, so the names must stay in the order of the CanvasMode values.
    static constexpr const char* modes[] = {"ScreenSpaceOverlay", "ScreenSpaceCamera", "WorldSpace"};
    const char* mode = modes[int(canvas->mode())];
    logInfo("[{0}] Canvas render mode: {1}", name, mode);
    if (canvas->mode() != CanvasMode::Overlay && !camera())
        logWarning("[{0}] Canvas is in {1} mode but no camera is assigned. This may cause input issues.", name, mode);
}

void VirtualJoystick::onStart() {
    // Sets the opacity along with its target, so the joystick doesn't fade when it starts.
    targetAlpha = hideWhenIdle ? 0 : 1;
    group->alpha = targetAlpha;
}

void VirtualJoystick::onDisable() { // the finger's release would not be received
    if (!isDragging) return;
    ResetJoystick();
    OnJoystickReleased();
}

void VirtualJoystick::onFrame() {
    float time = world().clock.frameTime;
    if (group) {
        // Covers a share of the remaining difference per frame: with fadeSpeed 5 and a frame of
        // 0.02 s that is a tenth, so 0 goes to 0.1 and then 0.19. The clamp stops a long frame
        // from overshooting, and the last 0.01 is skipped because the steps alone would hardly
        // ever reach the target.
        float difference = targetAlpha - group->alpha;
        group->alpha =
            std::abs(difference) > 0.01f ? group->alpha + difference * clamp01(fadeSpeed * time) : targetAlpha;
    }
    // Matters mainly after a release, when the knob glides back. During a drag, follow has already
    // put it on the target.
    if (handle && distance(handle->anchoredPosition(), targetPosition) > 0.1f)
        handle->setAnchoredPosition(lerp(handle->anchoredPosition(), targetPosition, returnSpeed * time));

    // The lock time is set at the press and not renewed by drags, so a long hold also counts as
    // old. Only isPointerGone tells it from a lost release.
    bool isOld = world().clock.time - pointerLockTime > pointerTimeoutDuration;
    if (enableMultiTouchProtection && isPointerLocked && isOld && isPointerGone()) {
        logWarning("[{0}] Pointer {1} timeout, forcing release.", object().name(), controllingPointerId);
        ResetJoystick();
        OnJoystickReleased();
    }
}

// Negative ids are treated as the mouse. For a finger, an empty touch list or a touch that is over
// counts as gone.
bool VirtualJoystick::isPointerGone() const {
    const Input& input = world().part<Input>();
    if (controllingPointerId < 0) return !input.mouse.isHeld(MouseButton::Left);
    auto& touches = input.allTouches();
    return std::none_of(touches.begin(), touches.end(),
                        [&](const Touch& t) { return t.finger == controllingPointerId && !t.isOver(); });
}

// --- pointer events

bool VirtualJoystick::isControlledBy(const PointerEvent& event) const {
    // Without multi-touch protection, events of any pointer count while a drag is going on.
    return isDragging && (!enableMultiTouchProtection || (isPointerLocked && event.pointerId == controllingPointerId));
}

void VirtualJoystick::OnPointerDown(PointerEvent& event) {
    if (enableMultiTouchProtection && isPointerLocked && event.pointerId != controllingPointerId) return;
    // Checked before the lock is taken, so a press outside the area changes nothing.
    if (!isInTriggerArea(event)) return;
    isPointerLocked = true;
    controllingPointerId = event.pointerId;
    pointerLockTime = world().clock.time;
    // Must come before follow, which measures the finger's offset from the background's new place.
    moveTo(event.position, event.cameraFor(camera()));
    Show();
    // Set before follow, so that listeners of OnValueChanged already see a drag.
    isDragging = true;
    follow(event);
    OnJoystickPressed();
}

void VirtualJoystick::OnDrag(PointerEvent& event) {
    if (isControlledBy(event)) follow(event);
}

void VirtualJoystick::OnPointerUp(PointerEvent& event) {
    if (!isControlledBy(event)) return;
    ResetJoystick();
    OnJoystickReleased();
}

Camera* VirtualJoystick::camera() const {
    return canvas && canvas->mode() != CanvasMode::Overlay ? canvas->root().worldCamera.get() : nullptr;
}

void VirtualJoystick::follow(const PointerEvent& event) {
    if (!background || !handle) return;
    auto point = pointOn(*background, event.position, event.cameraFor(camera()));
    // Without a point on the background's plane, the last value stays in force.
    if (!point) return;
    Rect rect = background->rect();
    // Measures from the rectangle's centre. With a rectangle from (0, 0) to (200, 200) and a point
    // at (220, 100), the offset is (120, 0); a range of 80 cuts it to (80, 0), and the value
    // becomes (1, 0).
    Vector2 offset = *point - Vector2(rect.x + rect.width / 2, rect.y + rect.height / 2);
    if (float far = length(offset); far > movementRange) offset *= movementRange / far;
    targetPosition = offset;
    handle->setAnchoredPosition(offset);
    value = offset / movementRange;
    OnValueChanged(value);
}

void VirtualJoystick::unlock() {
    isPointerLocked = false;
    controllingPointerId = -1;
    pointerLockTime = 0;
}

// Clears the state before it calls listeners, so they see no drag and a zero value. The knob
// itself is not moved here; onFrame brings it to the target.
void VirtualJoystick::ResetJoystick() {
    isDragging = false;
    unlock();
    value = Vector2(0);
    targetPosition = background ? Vector2(0) : restPosition;
    OnValueChanged(value);
    if (hideWhenIdle) Hide();
}

void VirtualJoystick::ForceReleasePointer() { ResetJoystick(); }

// --- position and visibility

void VirtualJoystick::Show() {
    // Only starts the fade. The event is raised at once, before the joystick has become fully
    // visible.
    targetAlpha = 1;
    OnJoystickShown();
}

void VirtualJoystick::Hide() {
    targetAlpha = 0;
    OnJoystickHidden();
}

void VirtualJoystick::SetJoystickPosition(Vector2 screenPosition) { moveTo(screenPosition, camera()); }
void VirtualJoystick::moveTo(Vector2 screenPosition, Camera* viewer) {
    // A call has no effect with a fixed position, and a moving joystick needs triggerAreaRect even
    // if useCustomTriggerArea is false, because the point is computed in that rectangle's
    // coordinates.
    if (useFixedPosition || !background || !canvas || !triggerAreaRect) return;
    if (auto point = pointOn(*triggerAreaRect, screenPosition, viewer))
        background->object().setLocalPosition(Vector3(*point, 0));
}

void VirtualJoystick::SetTriggerArea(Rectangle* rect) {
    triggerAreaRect = rect;
    // A null rectangle switches the custom area off, and presses are then no longer limited to an
    // area.
    useCustomTriggerArea = rect;
}

Rectangle* VirtualJoystick::GetTriggerArea() const {
    return triggerAreaRect ? triggerAreaRect.get() : object().get<Rectangle>();
}

bool VirtualJoystick::isInTriggerArea(const PointerEvent& event) const {
    // If a custom area is wanted but none is assigned, GetTriggerArea falls back to this object's
    // own rectangle.
    Rectangle* area = useCustomTriggerArea ? GetTriggerArea() : nullptr;
    return !area || isOver(*area, event.position, event.cameraFor(camera()));
}

}

DESCRIBE(Palmvane::UI::VirtualJoystick, engine::Component) {
    FIELDS(handle, background, movementRange, hideWhenIdle, useFixedPosition, useCustomTriggerArea, triggerAreaRect,
           enableMultiTouchProtection, pointerTimeoutDuration, fadeSpeed, returnSpeed);
    EVENTS(OnValueChanged, OnJoystickPressed, OnJoystickReleased, OnJoystickShown, OnJoystickHidden);
    PROPERTIES(Value, IsDragging, IsVisible, ControllingPointerId, IsPointerLocked);
    METHODS(OnPointerDown, OnPointerUp, OnDrag, Show, Hide, ResetJoystick, SetJoystickPosition, SetTriggerArea,
            GetTriggerArea, ForceReleasePointer);
}
