/*
 * Moves a panel's content along one axis with a fingertip and lets it coast afterwards. The
 * trigger callbacks follow one finger at a time and set a target and a speed; onFrame then moves
 * the content, limited to its range. If the content isn't where it was last put, onFrame continues
 * from the place it finds. The variant with two pages notes where a touch began and jumps to a
 * page when it ends.
 */
#include "game/ui/finger_scroll.h"

#include "engine/ui/button.h"
#include "game/controls/input_bridge.h"

using namespace engine;

void FingerScroll::onStart() {
    if (!ScrollContent) return;
    contentStartPosition = lastSetPosition = ScrollContent->anchoredPosition();
    if (!hasTarget) targetPosition = lastSetPosition;
}

void FingerScroll::onDisable() { // a disabled component isn't notified when the finger leaves
    leave();
    scrollVelocity = Vector2(0);
}

float FingerScroll::clamped(float position) const {
    // Content of 800 in a viewport of 500 may move from 0 to 300. If it is shorter than the
    // viewport, or one of them is missing, only 0 remains.
    float room = ScrollContent && ScrollViewport ? ScrollContent->size()[axis] - ScrollViewport->size()[axis] : 0;
    return clamp(position, 0, std::max(room, 0.0f));
}

void FingerScroll::jumpTo(Vector2 position) {
    targetPosition = contentStartPosition = position;
    scrollVelocity = Vector2(0);
    ScrollContent->setAnchoredPosition(position);
    // Recorded so that onFrame doesn't take the jump for a movement by something else.
    lastSetPosition = ScrollContent->anchoredPosition();
}

// --- the finger

void FingerScroll::touch(Collider& other) {
    // Further fingers are ignored until the first has left. onTriggerStay also calls this, so one
    // that is still inside can then take over.
    auto* finger = ScrollContent && !touchingFinger ? other.object().get<Hestan::InteractionFinger>() : nullptr;
    if (!finger || !isActive()) return;
    touchingFinger = finger;
    lastPenPosition = finger->object().position();
    contentStartPosition = ScrollContent->anchoredPosition();
    scrollVelocity = Vector2(0);
    begin();
}

void FingerScroll::onTriggerStay(Collider& other) {
    if (!touchingFinger) return touch(other);
    double now = world().clock.time;
    if (&other.object() != &touchingFinger->object() || !isActive() || now - lastUpdateTime < scrollInterval) return;
    lastUpdateTime = now;
    follow(touchingFinger->object().position());
}

void FingerScroll::follow(Vector3 point) {
    // Both points are converted with the panel's present pose, so a panel that moves past a
    // resting finger doesn't scroll.
    float moved = (object().toLocal(point) - object().toLocal(lastPenPosition))[axis];
    // Updated even below the threshold, so very slow movements are dropped and don't add up.
    lastPenPosition = point;
    if (std::abs(moved) < minScrollThreshold) return;
    // With a sensitivity of 0.1, a movement by 50 scrolls by 5, which in a frame of 0.01 s gives a
    // speed of 500. A frame time of zero keeps the old speed, as it can't be divided by.
    moved *= sign * scrollSensitivity;
    if (float passed = world().clock.frameTime; passed > 0)
        scrollVelocity[axis] = clamp(moved / passed, -maxScrollSpeed, maxScrollSpeed);
    contentStartPosition[axis] = clamped(contentStartPosition[axis] + moved);
    targetPosition = contentStartPosition;
}

void FingerScroll::onTriggerExit(Collider& other) {
    if (touchingFinger && &other.object() == &touchingFinger->object()) leave();
}

// Also called when the panel is closed, otherwise it would later appear between two pages.
void FingerScroll::leave() {
    // The finger is cleared first, so a second call does nothing and end() runs once per touch.
    bool wasTouched = std::exchange(touchingFinger, nullptr);
    if (wasTouched && ScrollContent && !object().isBeingDestroyed()) end();
}

// --- the content

void FingerScroll::onFrame() {
    if (!ScrollContent) return;
    auto& input = Hestan::InputBridge::Instance();
    if (length(input.LeftThumbstickAxis) > 0.001f || length(input.RightThumbstickAxis) > 0.001f) {
        isStickScrolling = true;
        return;
    }
    Vector2 place = ScrollContent->anchoredPosition();
    // Continue from the current position when a thumbstick, a pointer or a script has scrolled the content.
    if (std::exchange(isStickScrolling, false) || distance(place, lastSetPosition) > 0.01f) {
        targetPosition = contentStartPosition = place;
        targetPosition[axis] = clamped(place[axis]);
        scrollVelocity = Vector2(0);
    }
    // Smoothing covers a fraction of the remaining distance: with 0.2, content at 100 with a
    // target of 200 goes to 120, then to 136.
    float now = eases() ? lerp(place[axis], targetPosition[axis], smoothingFactor) : targetPosition[axis];
    place = targetPosition;
    place[axis] = clamped(now);
    ScrollContent->setAnchoredPosition(place);
    lastSetPosition = ScrollContent->anchoredPosition();
    // Comes after the move, because coasting starts from the new position and sets the target for
    // the next frame.
    if (!touchingFinger) coast();
}

void FingerScroll::coast() {
    if (length(scrollVelocity) <= 0.1f) return;
    if (std::abs(scrollVelocity[axis]) < 10) {
        scrollVelocity = Vector2(0);
        return;
    }
    targetPosition = ScrollContent->anchoredPosition();
    targetPosition[axis] = clamped(targetPosition[axis] + scrollVelocity[axis] * world().clock.frameTime);
    // With a decay of 0.95, a speed of 1000 falls below the limit of 10 after about 90 frames.
    scrollVelocity *= velocityDecay;
}

// --- two pages

void HorizontalScrollHelper::onStart() {
    FingerScroll::onStart();
    showTabs();
    auto listen = [this](Image* tab, void (HorizontalScrollHelper::*turn)()) {
        if (auto* button = tab ? tab->object().get<Button>() : nullptr) button->onClick.add(*this, turn);
    };
    listen(Left_imgar, &HorizontalScrollHelper::turnBack);
    listen(Right_imgar, &HorizontalScrollHelper::JumpToTargetachievement);
}

void HorizontalScrollHelper::showTabs() {
    if (Left_imgar) Left_imgar->setColor({1, 1, 1, CurrentIndex == 1 ? 1 : 0.4f});
    if (Right_imgar) Right_imgar->setColor({1, 1, 1, CurrentIndex == 1 ? 0.4f : 1});
}

void HorizontalScrollHelper::showPage() {
    // Page 1 lies at 295, the other at 0. onFrame limits the position again, so the content stays
    // at 295 only if it is at least that much longer than the viewport. Callers ensure that
    // ScrollContent exists.
    bool isFirst = CurrentIndex == 1;
    if (isFirst || CurrentIndex == 2) showTabs();
    targetX = isFirst ? firstPagePosition : 0;
    jumpTo({targetX, ScrollContent->anchoredPosition().y});
    if (!achievementController) return;
    if (isFirst) achievementController->OnStopViewingAchievements();
    else if (CurrentIndex == 2) achievementController->OnStartViewingAchievements();
}

void HorizontalScrollHelper::end() {
    // From 295, a drag to 240 moves by -55 and opens page 2. A drag to 260 stays below the minimum
    // of 50 and returns to the current page.
    float moved = ScrollContent->anchoredPosition().x - scrollStartX;
    if (std::abs(moved) >= minSnapDistance) CurrentIndex = moved > 0 ? 1 : 2;
    showPage();
}

void HorizontalScrollHelper::turnTo(int page) {
    CurrentIndex = page;
    if (ScrollContent) showPage();
}

DESCRIBE(FingerScroll, Component) {
    FIELDS(ScrollContent, ScrollViewport, scrollSensitivity, minScrollThreshold, useSmoothing, smoothingFactor,
           velocityDecay, maxScrollSpeed, scrollInterval);
    property<&Self::targetScrollPosition, &Self::setTargetScrollPosition>("targetScrollPosition").isStored = false;
    METHODS(IsHandSideTouching);
}

DESCRIBE(ScrollHelper, FingerScroll) {}
DESCRIBE(HorizontalScrollHelper, FingerScroll) {
    FIELDS(achievementController, Left_imgar, Right_imgar, CurrentIndex, itemWidth, itemSpacing, minSnapDistance);
    METHODS(JumpToTargetachievement);
}
