/*
 * Turns the touches of each frame into gesture events. onFrame chooses by their number: one goes
 * to followOne, two go to followTwo, and more raise nothing. Both compare the new positions with
 * values kept from earlier frames, so a second finger cancels a swipe, and a change to any other
 * number ends the two-finger gesture. Only the component held by Instance does this work.
 */
#include "game/touch/gesture_recognizer.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Palmvane {

void GestureRecognizer::onStart() {
    if (!Instance.take(*this)) object().destroy();
}

void GestureRecognizer::ConfigureDoubleTapSettings(float timeWindow, float distanceThreshold) {
    doubleTapTimeWindow = timeWindow;
    doubleTapDistanceThreshold = distanceThreshold;
}

void GestureRecognizer::onFrame() {
    if (*Instance != this) return; // a duplicate that is about to be destroyed
    time += std::min(world().clock.unscaledFrameTime, world().maxFrameTime); // a double tap may span a slow frame
    auto touches = world().part<Input>().touches();
    if (touches.size() == 2) return followTwo(touches[0], touches[1]);
    if (touches.size() > 2) {
        isTwoFingerGesture = false; // other fingers may remain than those that began it
        if (debugGestures) logInfo("Multi-touch detected: {0} fingers", touches.size());
        return;
    }
    isTwoFingerGesture = false;
    if (touches.empty()) isSwipeCandidate = false;
    else followOne(touches[0]);
}

void GestureRecognizer::followOne(const Touch& touch) {
    // Only the press and the release matter here. A canceled touch raises no swipe, and its
    // candidate is dropped once onFrame sees no touches.
    if (touch.phase == TouchPhase::Began) {
        swipeStartPosition = touch.position;
        swipeStartTime = time;
        isSwipeCandidate = true;
        checkDoubleTap(touch.position);
    } else if (touch.phase == TouchPhase::Ended) {
        // A swipe starts slowly, so only its total length and duration count.
        Vector2 stroke = touch.position - swipeStartPosition;
        // A stroke from (100, 100) to (400, 100) in 0.4 seconds has a length of 300, above the
        // default threshold of 100, and raises the direction (1, 0). If it takes a second or
        // longer, nothing is raised.
        bool isSwipe = isSwipeCandidate && length(stroke) >= swipeThreshold && time - swipeStartTime < 1;
        isSwipeCandidate = false;
        if (!isSwipe) return;
        OnSwipeGesture->raise(normalized(stroke));
        if (debugGestures) logInfo("Swipe detected: {0}, Distance: {1}", normalized(stroke), length(stroke));
    }
}

// Called when a finger goes down, so the event comes with the second press and not with its
// release.
void GestureRecognizer::checkDoubleTap(Vector2 position) {
    bool isSecond = waitingForSecondTap && time - lastTapTime <= doubleTapTimeWindow &&
                    distance(position, lastTapPosition) <= doubleTapDistanceThreshold;
    // A tap that is too late or too far away becomes the first of a new pair, while a successful
    // second tap ends its pair. Taps in one place at 0, 0.2, 0.4 and 0.6 seconds therefore raise
    // events at 0.2 and 0.6.
    waitingForSecondTap = !isSecond;
    lastTapTime = time;
    lastTapPosition = position;
    if (!isSecond) return;
    OnDoubleTap->raise(position);
    if (debugGestures) logInfo("Double tap detected at {0}", position);
}

void GestureRecognizer::followTwo(const Touch& first, const Touch& second) {
    isSwipeCandidate = false;
    Vector2 a = first.position, b = second.position, center = (a + b) * 0.5f;
    float apart = distance(a, b), angle = std::atan2(b.y - a.y, b.x - a.x) * toDegrees;
    float spread = (apart - lastTwoFingerDistance) * pinchSensitivity;
    // atan2 jumps where the angle passes 180 degrees. A plain subtraction would turn the step from
    // 179 to -179 into -358.
    float turn = deltaAngle(lastTwoFingerAngle, angle) * rotationSensitivity;
    Vector2 movement = center - lastTwoFingerCenter;
    bool canPinch = apart > 0 && lastTwoFingerDistance > 0, isFirst = !std::exchange(isTwoFingerGesture, true);
    // Stored only after the differences above were taken, and before the early return, because the
    // first frame with two fingers merely sets the starting values for the next.
    lastTwoFingerCenter = center;
    lastTwoFingerDistance = apart;
    lastTwoFingerAngle = angle;
    if (isFirst) return;

    // The limit applies to the change in one frame, after the sensitivity. Fingers that go from
    // 200 to 210 pixels apart raise 10, or 5 with a sensitivity of 0.5. Pinch, rotation and pan
    // are tested separately, so one frame can raise all three.
    if (canPinch && std::abs(spread) > 1) {
        OnPinchGesture->raise(spread);
        if (debugGestures) logInfo("Pinch gesture: {0}", spread);
    }
    if (std::abs(turn) > 2) {
        OnRotationGesture->raise(turn);
        if (debugGestures) logInfo("Rotation gesture: {0}", turn);
    }
    if (length(movement) > 5) {
        OnTwoFingerPan->raise(center, movement);
        if (debugGestures) logInfo("Two finger pan: {0}", movement);
    }
}

}

DESCRIBE(Palmvane::GestureRecognizer, engine::Component) {
    readOnly<&Self::Instance>("Instance");
    EVENTS(OnPinchGesture, OnRotationGesture, OnSwipeGesture, OnDoubleTap, OnTwoFingerPan);
    FIELDS(pinchSensitivity, rotationSensitivity, swipeThreshold, doubleTapTimeWindow, doubleTapDistanceThreshold,
           debugGestures);
    METHODS(ConfigurePinchSensitivity, ConfigureRotationSensitivity, ConfigureSwipeThreshold,
            ConfigureDoubleTapSettings, SetDebugMode, GetPinchSensitivity, GetRotationSensitivity, GetSwipeThreshold,
            IsDebugEnabled);
}
