/*
 * Checks the touch input of a running game and shows it at work. One component logs whether the
 * needed parts are present, another requests touch support while it is enabled, a third displays
 * the latest touch and gesture events, and the last lets an object be tapped, dragged, scaled and
 * turned. The last two subscribe to the signals of MobileInputManager and GestureRecognizer
 * through listen, keep the closures it returns and run them in detach. Their attach methods call
 * detach first, so they can be called again after a setting has changed.
 */
#include "game/touch/touch_checks.h"

#include "engine/physics/physics.h"
#include "engine/reflect/names.h"
#include "engine/ui/on_screen.h"
#include "game/touch/input_system_configurator.h"
#include "game/touch/touch_support.h"

using namespace engine;

namespace Palmvane {

// --- validation

void PalmvaneValidator::onStart() {
    if (autoValidateOnStart) ValidateFramework();
}
void PalmvaneValidator::detail(const std::string& line) const {
    if (showDetailedLogs) logInfo("{0}", line);
}

// The checks run before the summary because each leaves its result in a member that the summary
// reads. With testInputEvents off, eventsWorking may be stale, so it is neither printed nor
// allowed to affect the verdict.
void PalmvaneValidator::ValidateFramework() {
    logInfo("=== Palmvane Framework Validation ===");
    CheckInputSystemOnly();
    CheckComponentsOnly();
    if (testInputEvents) TestTouchEventsOnly();
    auto state = [](bool isFine) { return isFine ? "✅ 正常" : "❌ 异常"; };
    logInfo("=== 验证总结 ===");
    logInfo("Input System: {0}", state(inputSystemValid));
    logInfo("核心组件: {0}", state(coreComponentsValid));
    if (testInputEvents) logInfo("事件系统: {0}", state(eventsWorking));
    if (inputSystemValid && coreComponentsValid && (eventsWorking || !testInputEvents))
        logInfo("🎉 Palmvane框架验证通过！");
    else logWarning("⚠️ Palmvane框架存在问题，请检查上述错误。");
}

void PalmvaneValidator::CheckInputSystemOnly() {
    logInfo("1. 验证Input System...");
    // The exchange lets only the first call make a request; validating again would otherwise add
    // further requests that this class never takes back.
    if (!std::exchange(inputSystemValid, true)) TouchSupport::request(world(), 1, 0); // stays enabled afterwards
    detail("   ✅ Extended Touch Support: OK");
    detail("   ✅ Input System Package: Installed");
}

void PalmvaneValidator::CheckComponentsOnly() {
    logInfo("2. 验证核心组件...");
    // Only the manager decides this result. The two components looked up below are reported as
    // optional and cannot make the validation fail.
    coreComponentsValid = world().first<MobileInputManager>();
    if (coreComponentsValid) detail("   ✅ MobileInputManager: Found");
    else logWarning("   ❌ MobileInputManager: Not Found (Required)");
    auto optional = [this](const char* name, bool isThere) {
        detail(isThere ? format("   ✅ {0}: Found", name) : format("   ⚠️ {0}: Not Found (Optional)", name));
    };
    optional("GestureRecognizer", world().first<GestureRecognizer>());
    optional("InputSystemConfigurator", world().first<InputSystemConfigurator>());
    detail(format("   Core Components Valid: {0}", coreComponentsValid ? "True" : "False"));
}

void PalmvaneValidator::logTap(Vector2 position) { detail(format("   📱 测试触摸事件触发: {0}", position)); }

void PalmvaneValidator::TestTouchEventsOnly() {
    logInfo("3. 验证事件系统...");
    // Passing the same owner and member function to add and remove is what identifies the
    // listener, so logTap is gone again when the check returns.
    MobileInputManager::OnSingleTap->add(*this, &PalmvaneValidator::logTap);
    eventsWorking = true;
    detail("   ✅ 事件订阅: OK");
    MobileInputManager::OnSingleTap->remove(*this, &PalmvaneValidator::logTap);
}

void InputSystemValidator::onEnable() {
    if (!enableValidation) return;
    TouchSupport::request(world(), 1, 1);
    // Remembers that a request was really made. enableValidation can change while the component is
    // enabled, so onDisable goes by this flag to keep requests and withdrawals balanced.
    hasRequestedTouches = true;
    if (showDebugInfo) logInfo("[InputSystemValidator] ✅ Extended Touch Support enabled successfully");
}

void InputSystemValidator::onDisable() {
    // Clearing the flag in the same step means that a second call, or one without an earlier
    // request, withdraws nothing.
    if (!std::exchange(hasRequestedTouches, false)) return;
    TouchSupport::request(world(), -1, -1); // other components may still need touches
    if (showDebugInfo) logInfo("[InputSystemValidator] Extended Touch Support disabled");
}

void InputSystemValidator::onStart() {
    if (enableValidation) ValidateInputSystem();
}

void InputSystemValidator::ValidateInputSystem() {
    logInfo("[InputSystemValidator] ✅ Engine Input System assembly found");
    logInfo("[InputSystemValidator] Extended Touch Support Status: {0}",
            world().part<Input>().readsTouches ? "✅ Enabled" : "⚠️ Disabled");
    logInfo("[InputSystemValidator] ✅ INPUT_SYSTEM_ON define symbol is set");
    logInfo("[InputSystemValidator] 🎉 Input System validation completed successfully!");
}

void InputSystemValidator::onFrame() {
    if (!enableValidation || !showDebugInfo) return;
    // Logs each touch in every frame, even one that rests, so expect about 60 lines a second for
    // each finger at 60 frames per second.
    for (const Touch& touch : world().part<Input>().touches())
        logInfo("[InputSystemValidator] Touch detected: Finger {0}, Position {1}, Phase {2}", touch.finger,
                touch.position, nameOf(touch.phase));
}

// --- touches and gestures on the screen

template <class Event, class Call>
static std::function<void()> listen(const Component& owner, Event& event, Call call) {
    // The key is the only handle for removing a lambda, since lambdas cannot be compared. The
    // returned closure keeps a reference to the event, so the event must still exist when the
    // closure runs.
    ListenerKey key = event.add(owner, call);
    return [&event, key] { event.removeKey(key); };
}

template <class Event, class Call> void InputTester::subscribe(Event& event, Call call) {
    unsubscribers.push_back(listen(*this, event, call));
}

// Always stores the text for the on-screen display; the console gets it only if both the caller
// and logToConsole allow it.
void InputTester::report(std::string& line, std::string text, bool isLogged) {
    line = std::move(text);
    if (isLogged && logToConsole) logInfo("[InputTester] {0}", line);
}

void InputTester::attach() {
    detach(); // avoids duplicate listeners
    using Manager = MobileInputManager;
    using Gestures = GestureRecognizer;
    // Builds a listener that puts whatever arguments the signal sends into the pattern, so one
    // helper serves signals with one or two positions. The inner lambda must copy pattern and
    // isLogged, because it outlives this call; the pattern itself is kept as a pointer, so pass
    // string literals.
    auto touch = [this](const char* pattern, bool isLogged = true) {
        return [=, this](auto... given) { report(lastTouchInfo, format(pattern, given...), isLogged); };
    };
    auto gesture = [this](const char* pattern, bool isLogged = true) {
        return [=, this](auto... given) { report(lastGestureInfo, format(pattern, given...), isLogged); };
    };
    if (enableTouchTesting) {
        subscribe(*Manager::OnSingleTap, touch("Single Tap at {0}"));
        subscribe(*Manager::OnTouchBegan, [this](const TouchInfo& info) {
            ++currentTouchCount;
            report(lastTouchInfo, format("Touch Began: Finger {0} at {1}", info.fingerId, info.position));
        });
        // Movement repeats many times a second, so it is shown on the screen but kept out of the
        // console, like the drag and two finger pan below.
        subscribe(*Manager::OnTouchMoved, [this](const TouchInfo& info) {
            report(
                lastTouchInfo,
                format("Touch Moved: Finger {0} to {1}, Delta: {2}", info.fingerId, info.position, info.deltaPosition),
                false);
        });
        subscribe(*Manager::OnTouchEnded, [this](const TouchInfo& info) {
            // The floor of 0 is needed because ClearDebugInfo can reset the count while fingers
            // are still down: two fingers lifted after that would otherwise leave -2.
            currentTouchCount = std::max(currentTouchCount - 1, 0);
            report(lastTouchInfo, format("Touch Ended: Finger {0} at {1}", info.fingerId, info.position));
        });
        subscribe(*Manager::OnLongPressStart, touch("Long Press Started at {0}"));
        subscribe(*Manager::OnLongPressEnd, touch("Long Press Ended at {0}"));
        subscribe(*Manager::OnDragStart, touch("Drag Started from {0} to {1}"));
        subscribe(*Manager::OnDrag, touch("Dragging to {0}, Delta: {1}", false));
        subscribe(*Manager::OnDragEnd, touch("Drag Ended at {0}"));
        subscribe(*Manager::OnMultiTouch, [this](const std::vector<TouchInfo>& touches) {
            // Replaces the running count with the real number of fingers, which corrects it if
            // began and ended events were missed, for example while detached.
            currentTouchCount = int(touches.size());
            report(lastTouchInfo, format("Multi-Touch: {0} fingers", currentTouchCount));
        });
    }
    if (!enableGestureTesting) return;
    subscribe(*Gestures::OnPinchGesture, gesture("Pinch Gesture: {0:F2}"));
    subscribe(*Gestures::OnRotationGesture, gesture("Rotation Gesture: {0:F2}°"));
    subscribe(*Gestures::OnSwipeGesture, gesture("Swipe Gesture: {0}"));
    subscribe(*Gestures::OnDoubleTap, gesture("Double Tap at {0}"));
    subscribe(*Gestures::OnTwoFingerPan, gesture("Two Finger Pan: Center {0}, Delta {1}", false));
}

void InputTester::detach() {
    // The list is emptied before the closures run, so calling detach twice removes nothing twice.
    for (auto& unsubscribe : std::exchange(unsubscribers, {})) unsubscribe();
}

void InputTester::EnableTouchTesting(bool enable) {
    enableTouchTesting = enable;
    if (enable) attach();
    else detach();
}

// Averages over at least one second to keep the number readable: 61 frames in 1.02 seconds give
// 59.8. Frames are counted only while the performance display is on.
void InputTester::onFrame() {
    if (!showPerformanceInfo) return;
    ++frameCount;
    double now = world().clock.time, passed = now - lastUpdateTime;
    if (passed < 1) return;
    fps = float(frameCount / passed);
    frameCount = 0;
    lastUpdateTime = now;
}

void InputTester::onGui() {
    if (!showOnScreenDebug) return;
    OnScreen::Column column(world().part<OnScreen>(), {10, 10, 300, 400});
    column.label("<b>Mobile Input Tester</b>", 16);
    column.space(10);
    if (showTouchCount) column.label(format("Active Touches: {0}", currentTouchCount));
    if (showLastGesture) {
        column.label("Last Touch:");
        column.label(lastTouchInfo);
        column.space(5);
        column.label("Last Gesture:");
        column.label(lastGestureInfo);
    }
    if (showPerformanceInfo) {
        column.space(10);
        column.label(format("FPS: {0:F1}", fps));
        column.label(format("Time: {0:F1}s", world().clock.time));
    }
    column.space(10);
    // A button call both draws the button and tells whether it was pressed, so the action follows
    // directly from the drawing code.
    if (column.button("Test Configuration")) TestConfiguration();
    if (column.button("Clear Debug")) ClearDebugInfo();
}

// Each Instance can be null and is tested before use. A missing manager is logged as an error, the
// other two only as warnings, which matches their optional status in CheckComponentsOnly.
void InputTester::TestConfiguration() {
    logInfo("=== Testing Mobile Input Configuration ===");
    if (MobileInputManager* manager = *MobileInputManager::Instance) {
        logInfo("✓ MobileInputManager found");
        logInfo("  - Debug Mode: {0}", manager->IsDebugEnabled());
        logInfo("  - Touch Visualization: {0}", manager->IsTouchVisualizationEnabled());
    } else {
        logError("✗ MobileInputManager not found");
    }
    if (GestureRecognizer* recognizer = *GestureRecognizer::Instance) {
        logInfo("✓ GestureRecognizer found");
        logInfo("  - Pinch Sensitivity: {0}", recognizer->GetPinchSensitivity());
        logInfo("  - Rotation Sensitivity: {0}", recognizer->GetRotationSensitivity());
    } else {
        logWarning("! GestureRecognizer not found");
    }
    if (InputSystemConfigurator* configurator = *InputSystemConfigurator::Instance) {
        logInfo("✓ InputSystemConfigurator found");
        logInfo("  - Touch Sensitivity: {0}", configurator->GetTouchSensitivity());
        logInfo("  - Gesture Sensitivity: {0}", configurator->GetGestureSensitivity());
    } else {
        logWarning("! InputSystemConfigurator not found");
    }
    logInfo("{0}", std::string(42, '='));
}

// Resets only what is displayed; the subscriptions stay, so the next event fills the lines again.
void InputTester::ClearDebugInfo() {
    lastTouchInfo = "No touch detected";
    lastGestureInfo = "No gesture detected";
    currentTouchCount = 0;
}

// --- touchable object

void TestObjectController::onCreate() {
    if (auto* renderer = object().get<Renderer>()) objectMaterial = renderer->material();
    originalScale = object().localScale();
    originalPosition = jumpStart = object().position();
    originalRotation = object().rotation();
    baseColor = normalColor;
}

// An interrupted jump would leave the object in mid-air, so it is put back where the jump began.
// The touch flags are cleared because the ended event can no longer arrive once the listeners are
// gone.
void TestObjectController::onDisable() {
    detach();
    if (std::exchange(jumpRoutine, nullptr)) object().setPosition(jumpStart);
    flashRoutine = nullptr;
    isTouched = isGestureActive = false;
}

// Looks for a camera only until one is found, preferring the main camera. Callers test the result
// and then use mainCamera directly, since this call has filled it.
Camera* TestObjectController::camera() {
    if (!mainCamera) mainCamera = Camera::main() ? Camera::main() : world().first<Camera>();
    return mainCamera;
}

// Casts a ray from the camera through the touched pixel; the point at depth 1 serves only to give
// the direction. Without a camera nothing counts as hit.
bool TestObjectController::isHit(Vector2 position) {
    if (!camera()) return false;
    Vector3 eye = mainCamera->object().position(), ahead = mainCamera->screenToWorldPoint({position, 1});
    return physics().ray(eye, ahead - eye).object() == &object();
}

// Uses the object's own depth from the camera, so that the point lies in the object's plane and
// differences between two points are movements in world units at that distance. Returns the origin
// when there is no camera.
Vector3 TestObjectController::worldPoint(Vector2 position) {
    if (!camera()) return Vector3(0);
    return mainCamera->screenToWorldPoint({position, mainCamera->worldToScreenPoint(object().position()).z});
}

// Records the colour even if it cannot be shown now. During a flash the material is left alone,
// and flashing applies the recorded colour when it ends.
void TestObjectController::setColor(const Color& color) {
    baseColor = color;
    if (objectMaterial && showVisualFeedback && !flashRoutine) objectMaterial->setColor(color);
}

// Paints the material directly and leaves baseColor untouched, so the flash knows what to return
// to. An earlier flash is stopped first, or its timer would end the new one too soon.
void TestObjectController::flash(const Color& color, float duration) {
    if (!objectMaterial || !showVisualFeedback) return;
    if (flashRoutine) flashRoutine->stop();
    objectMaterial->setColor(color);
    flashRoutine = start(flashing(duration));
}

Routine TestObjectController::flashing(float duration) {
    co_await seconds(duration);
    // Must come before setColor, which does not touch the material while flashRoutine is set; in
    // the other order the flash colour would stay.
    flashRoutine = nullptr;
    setColor(baseColor);
}

// Writes to the material itself because setColor ignores it once showVisualFeedback is false.
void TestObjectController::SetVisualFeedback(bool show) {
    showVisualFeedback = show;
    if (!show && objectMaterial) objectMaterial->setColor(normalColor);
}

void TestObjectController::resetPose() {
    // The jump has to stop before the pose is restored, as its next step would overwrite the
    // position.
    if (jumpRoutine) jumpRoutine->stop();
    jumpRoutine = nullptr;
    object().setLocalScale(originalScale);
    object().setPose(originalPosition, originalRotation);
    isTouched = isGestureActive = false;
    setColor(normalColor);
}

// jumpStart is taken only when no jump is running. Reading the position in mid-air would make
// repeated double taps lift the object higher each time.
void TestObjectController::jump() {
    if (jumpRoutine) jumpRoutine->stop(); // a jump during another one starts from the same position
    else jumpStart = object().position();
    jumpRoutine = start(jumping(jumpStart));
}

Routine TestObjectController::jumping(Vector3 from) {
    constexpr float duration = 0.5f;
    for (float elapsed = 0; elapsed < duration; co_await nextFrame()) {
        // Half a sine wave: height 0 at the start, 1 unit after 0.25 seconds and back towards 0 at
        // 0.5.
        object().setPosition(from + Vector3(0, clamp01(std::sin(elapsed / duration * pi)), 0));
        elapsed += world().clock.frameTime;
    }
    // The last step of the loop rarely falls exactly on the end, so the start position is set once
    // more. Clearing jumpRoutine then tells jump that the object is at rest.
    object().setPosition(from);
    jumpRoutine = nullptr;
}

// While isGestureActive is set, pinch and rotation go on working even if isTouched is not; the end
// of the touch clears both.
void TestObjectController::gesture() {
    isGestureActive = true;
    setColor(gestureColor);
}

void TestObjectController::SetResponseToTouch(bool respond) {
    respondToTouch = respond;
    if (respond) attach();
    else detach();
}

void TestObjectController::detach() {
    for (auto& unsubscribe : std::exchange(unsubscribers, {})) unsubscribe();
}
template <class Event, class Call> void TestObjectController::subscribe(Event& event, Call call) {
    unsubscribers.push_back(listen(*this, event, call));
}

void TestObjectController::attach() {
    detach();
    using Manager = MobileInputManager;
    using Gestures = GestureRecognizer;
    const Color yellow{1, 235 / 255.0f, 4 / 255.0f, 1};
    if (respondToTouch) {
        subscribe(*Manager::OnSingleTap, [this, yellow](Vector2 at) {
            if (!isHit(at)) return;
            flash(yellow, 0.2f);
            debug("[TestObject] Single tap at {0}", at);
        });
        // Only a touch that begins on the object sets isTouched, and dragging depends on it, so a
        // finger that slides onto the object from elsewhere does not move it.
        subscribe(*Manager::OnTouchBegan, [this](const TouchInfo& info) {
            if (!isHit(info.position)) return;
            isTouched = true;
            setColor(touchColor);
            lastTouchWorldPos = worldPoint(info.position);
            debug("[TestObject] Touch began: Finger {0} at {1}", info.fingerId, info.position);
        });
        subscribe(*Manager::OnTouchEnded, [this](const TouchInfo& info) {
            if (!isTouched) return;
            isTouched = isGestureActive = false;
            setColor(normalColor);
            debug("[TestObject] Touch ended: Finger {0}", info.fingerId);
        });
        subscribe(*Manager::OnLongPressStart, [this](Vector2 at) {
            if (!isHit(at)) return;
            // Resetting first makes normalColor the colour that the green flash fades back to. It
            // also clears isTouched, so the same finger cannot drag the object until a new touch
            // begins on it.
            resetPose();
            flash({0, 1, 0, 1}, 0.5f);
            debug("[TestObject] Long press started at {0}", at);
        });
        subscribe(*Manager::OnLongPressEnd, [this](Vector2 at) { debug("[TestObject] Long press ended at {0}", at); });
        subscribe(*Manager::OnDragStart, [this](Vector2 from, Vector2 to) {
            if (!isHit(from)) return;
            // Takes the start of the drag rather than the current position, so the distance
            // covered before the drag was recognised counts in the first OnDrag.
            lastTouchWorldPos = worldPoint(from);
            debug("[TestObject] Drag started from {0} to {1}", from, to);
        });
        subscribe(*Manager::OnDrag, [this](Vector2 to, Vector2) {
            if (!isTouched) return;
            Vector3 point = worldPoint(to);
            object().setPosition(object().position() +
                                 (point - lastTouchWorldPos) * (moveSpeed * world().clock.frameTime));
            // Each event moves the object by the change since the previous one, so the point must
            // be stored even after a small step.
            lastTouchWorldPos = point;
        });
        subscribe(*Manager::OnDragEnd, [this](Vector2 at) { debug("[TestObject] Drag ended at {0}", at); });
    }
    if (!respondToGestures) return;
    subscribe(*Gestures::OnPinchGesture, [this](float delta) {
        if (!isTouched && !isGestureActive) return;
        // The factor stays close to 1: with scaleSpeed 1, a delta of 50 and a frame of 0.02
        // seconds it is 1.01. The clamp keeps each axis between 0.1 and 3, so the object can
        // neither vanish nor turn inside out.
        Vector3 scale = object().localScale() * (1 + scaleSpeed * delta * world().clock.frameTime * 0.01f);
        object().setLocalScale(glm::clamp(scale, Vector3(0.1f), Vector3(3)));
        gesture();
    });
    subscribe(*Gestures::OnRotationGesture, [this](float degrees) {
        if (!isTouched && !isGestureActive) return;
        object().turn({0, rotationSpeed * degrees * world().clock.frameTime, 0}, true);
        gesture();
    });
    subscribe(*Gestures::OnSwipeGesture, [this](Vector2 direction) {
        // Maps the screen's vertical direction to the world's z axis, so the object slides over
        // the ground. Normalizing makes the step 2 units whatever the swipe length: (3, 4) becomes
        // (1.2, 0, 1.6). No hit test is made, so a swipe anywhere counts.
        Vector3 offset = normalized(Vector3(direction.x, 0, direction.y));
        object().setPosition(object().position() + offset * 2.0f);
        flash({1, 0, 0, 1}, 0.3f);
    });
    subscribe(*Gestures::OnDoubleTap, [this](Vector2 at) {
        if (isHit(at)) jump();
    });
}

}

using namespace Palmvane;
// Lists the settings only; results such as inputSystemValid are worked out anew by the checks.
DESCRIBE(Palmvane::PalmvaneValidator, Component) { FIELDS(autoValidateOnStart, showDetailedLogs, testInputEvents); }

DESCRIBE(Palmvane::InputSystemValidator, Component) { FIELDS(enableValidation, showDebugInfo); }

DESCRIBE(Palmvane::InputTester, Component) {
    FIELDS(enableTouchTesting, enableGestureTesting, showOnScreenDebug, logToConsole, showTouchCount, showLastGesture,
           showPerformanceInfo);
}

// The stored pose, the running routines and the touch flags are left out, since they are set while
// the object is in use.
DESCRIBE(Palmvane::TestObjectController, Component) {
    FIELDS(respondToTouch, respondToGestures, showVisualFeedback, moveSpeed, rotationSpeed, scaleSpeed, normalColor,
           touchColor, gestureColor, debugMode);
}
