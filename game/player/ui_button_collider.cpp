/*
 * Turns the touch of a fingertip into the movement and the clicks of a key. The trigger events
 * keep the list `fingers`, and `onFrame` acts on it: while a finger is inside, the key goes in and
 * `press` decides about a click; otherwise the key returns and is made ready for the next touch.
 * `UICanvasGroup` works on its own and switches between panels.
 */
#include "game/player/ui_button_collider.h"

#include "game/controls/vr_ui_system.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Hestan {

void UIButtonCollider::onCreate() {
    uiButton = object().inParents<Button>();
    boxCollider = object().get<BoxCollider>();
    if (boxCollider) colliderInitialCenterZ = boxCollider->center().z;
}

// True for a finger that was pushed through the panel and comes back through the key.
bool UIButtonCollider::isPulledOut(const Collider& finger) const {
    constexpr float slow = 0.05f; // metres per second
    Body* hand = finger.body();
    Vector3 inwards = PressedInZValue < 0 ? -object().forward() : object().forward();
    // With an inward speed of -0.1 m/s, the finger is leaving and is refused; one that rests or
    // trembles below 0.05 m/s counts.
    return hand && dot(hand->velocityAt(finger.object().position()), inwards) < -slow;
}
void UIButtonCollider::onTriggerEnter(Collider& collider) {
    if (!collider.object().get<UITrigger>() || std::find(fingers.begin(), fingers.end(), &collider) != fingers.end())
        return;
    // A finger refused here isn't tested again until its next entry.
    if (!isPulledOut(collider) && !VRUISystem::ignoresHands()) fingers.push_back(collider);
}

void UIButtonCollider::onTriggerExit(Collider& collider) {
    std::erase_if(fingers, [&](auto& finger) { return finger == &collider; });
}
void UIButtonCollider::onDisable() {
    if (!object().isActive()) fingers.clear(); // fingers inside enter again when the object is activated
}
// Fingers that were hidden or destroyed inside the volume no longer count.
int UIButtonCollider::itemsInTrigger() {
    std::erase_if(fingers, [](auto& finger) { return !finger || !finger->isActive(); });
    return int(fingers.size());
}

void UIButtonCollider::onFrame() {
    if (itemsInTrigger() > 0) {
        moveKey(PressedInZValue);
        press();
        return;
    }
    moveKey(0);
    clickCount = 0;
    // Makes the next touch click at once, without a delay.
    readyForDownEvent = true;
}

void UIButtonCollider::press() {
    double now = world().clock.time;
    // With the default values, a finger that stays clicks after about 0, 0.5, 0.6 and 0.7 seconds.
    // Without `CanBeHeldDown`, it clicks once until the volume is empty.
    float delay = clickCount == 1 ? InitialHoldDownDelay : HoldDownDelay;
    if (CanBeHeldDown && !readyForDownEvent) readyForDownEvent = now - lastPressTime >= double(delay);
    if (!readyForDownEvent) return;
    readyForDownEvent = false;
    ++clickCount;
    lastPressTime = now;
    if (uiButton) uiButton->onClick.raise();
}

// Moves the key; the volume keeps its world position. A key at rest isn't set again, which would update its panel.
void UIButtonCollider::moveKey(float to) {
    if (!AnimateKey) return;
    // A frame of 0.02 s covers 0.02 * 15 = 0.3 of the way, so a key at 0 moves to 0.003 of 0.01.
    // Such steps alone only approach the end, hence the jump to it within a thousandth of the full
    // way.
    float fraction = world().clock.frameTime * PressInSpeed, close = std::abs(PressedInZValue) * 0.001f;
    auto step = [=](float from, float end) {
        float next = lerp(from, end, fraction);
        return std::abs(next - end) < close ? end : next;
    };
    SceneObject* key = object().parent();
    if (key && key->localPosition().z != to) {
        Vector3 place = key->localPosition();
        key->setLocalPosition({place.x, place.y, step(place.z, to)});
    }
    if (!boxCollider) return;
    Vector3 center = boxCollider->center();
    // The centre moves against the key by the same fraction, which keeps a finger from leaving the
    // volume just because the key gives way.
    boxCollider->setCenter({center.x, center.y, step(center.z, colliderInitialCenterZ - to)});
}

void UICanvasGroup::ActivateCanvas(int CanvasIndex) {
    // An index outside the list hides all panels.
    for (size_t i = 0; i < CanvasObjects.size(); ++i)
        if (CanvasObjects[i]) CanvasObjects[i]->setActive(int(i) == CanvasIndex);
}

}

DESCRIBE(Hestan::UITrigger, Component) {}
DESCRIBE(Hestan::UIButtonCollider, Component) {
    FIELDS(CanBeHeldDown, InitialHoldDownDelay, HoldDownDelay, AnimateKey, PressedInZValue, PressInSpeed);
}
DESCRIBE(Hestan::UICanvasGroup, Component) {
    FIELDS(CanvasObjects);
    METHODS(ActivateCanvas);
}
