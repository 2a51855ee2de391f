#pragma once

#include "engine/input/input.h"
#include "engine/scene/singleton_component.h"

namespace Palmvane {

// Recognizes pinches, rotations and pans with two fingers, and swipes and double taps with one finger.
class GestureRecognizer : public engine::Component {
public:
    static inline engine::SingletonComponent<GestureRecognizer> Instance;
    // Change of the distance between the fingers, in pixels.
    static inline engine::PerWorld<engine::Event<float>> OnPinchGesture;
    static inline engine::PerWorld<engine::Event<float>> OnRotationGesture;        // degrees, counter-clockwise
    static inline engine::PerWorld<engine::Event<engine::Vector2>> OnSwipeGesture; // direction of the swipe
    static inline engine::PerWorld<engine::Event<engine::Vector2>> OnDoubleTap;
    // The centre between the fingers, and its movement.
    static inline engine::PerWorld<engine::Event<engine::Vector2, engine::Vector2>> OnTwoFingerPan;

    void ConfigurePinchSensitivity(float sensitivity) { pinchSensitivity = sensitivity; }
    void ConfigureRotationSensitivity(float sensitivity) { rotationSensitivity = sensitivity; }
    void ConfigureSwipeThreshold(float threshold) { swipeThreshold = threshold; }
    void ConfigureDoubleTapSettings(float timeWindow, float distanceThreshold);
    void SetDebugMode(bool enabled) { debugGestures = enabled; }
    float GetPinchSensitivity() const { return pinchSensitivity; }
    float GetRotationSensitivity() const { return rotationSensitivity; }
    float GetSwipeThreshold() const { return swipeThreshold; }
    bool IsDebugEnabled() const { return debugGestures; }
    void CancelDoubleTapWait() { waitingForSecondTap = false; }

    void onCreate() override { Instance.take(*this); }
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void followOne(const engine::Touch& touch);
    void followTwo(const engine::Touch& first, const engine::Touch& second);
    void checkDoubleTap(engine::Vector2 position);

    float pinchSensitivity = 1, rotationSensitivity = 1;
    float swipeThreshold = 100;            // pixels
    float doubleTapTimeWindow = 0.3f;      // seconds
    float doubleTapDistanceThreshold = 50; // pixels
    bool debugGestures = false;

    double time = 0; // seconds; also passes while the game is paused
    engine::Vector2 lastTwoFingerCenter{0};
    float lastTwoFingerDistance = 0, lastTwoFingerAngle = 0;
    bool isTwoFingerGesture = false;
    double lastTapTime = 0;
    engine::Vector2 lastTapPosition{0};
    bool waitingForSecondTap = false;
    engine::Vector2 swipeStartPosition{0};
    double swipeStartTime = 0;
    bool isSwipeCandidate = false;
};

}
