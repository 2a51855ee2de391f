// The update of `InputBridge` in each frame.
#include "game/controls/input_bridge.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void InputBridge::onFrame() {
    if (&Instance() != this) return; // a second instance that is about to be destroyed
    // Comes first because the SteamVR branch of `UpdateInputs` depends on `HMDActive` of the same
    // frame.
    UpdateDeviceActive();
    UpdateInputs();
}

void InputBridge::UpdateDeviceActive() { HMDActive = world().part<Input>().isHeadsetWorn(); }

void InputBridge::UpdateInputs() {
    // One tracked hand is enough to switch both sides over to gestures, so controllers aren't read
    // in that frame. A disabled visualizer counts as no tracking, whatever it last stored.
    bool isHandTracking =
        handVisualizer && handVisualizer->isEnabled() && (IsLeftHandTracking() || IsRightHandTracking());
    if (isHandTracking) {
        // Otherwise the controller's last changes would remain set while hands are tracked.
        if (!wasHandTracking) clearChanges();
        UpdateHandTracking();
    } else {
        // On the first frame after hand tracking, buttons are compared with the state the gestures
        // left. If a gesture held `AButton` and the controller's button is up, `AButtonUp` is set
        // in that frame.
        switch (InputSource) {
        case XRInputSource::XRInput: UpdateXRInput(); break;
        case XRInputSource::HeadsetSdkInput: UpdateHeadsetSdkInput(); break;
        case XRInputSource::SteamVR:
            if (SteamVRSupport && HMDActive) UpdateSteamInput();
            break;
        case XRInputSource::Pico: UpdatePicoInput(); break;
        case XRInputSource::ActionInput: UpdateActionInput(); break;
        case XRInputSource::WebXR:
        case XRInputSource::None: break;
        }
    }
    // Stored after the branch above, which needs the value of the previous frame to notice the
    // change to hands.
    wasHandTracking = isHandTracking;
    // Raised for each source, even for `None`, so listeners can rely on it as a signal for each
    // update.
    OnInputsUpdated->raise();
}

// --- controllers, through actions

Keep<InputAction> InputBridge::CreateInputAction(const std::string& actionName, const std::string& binding,
                                                 bool valueType) {
    auto action = make<InputAction>(actionName, binding, valueType);
    // The action isn't part of `actionSet`, so enabling that set wouldn't reach it; it has to be
    // enabled here.
    action->enable();
    return action;
}

void InputBridge::CreateControllerActions() {
    // Pairs each member with its control, so a new control needs just a member and a row. A and B
    // are the primary and secondary buttons of the right hand, X and Y the same buttons of the
    // left. Touch sensors are declared as values, clicks and buttons aren't.
    struct {
        Keep<InputAction> InputBridge::*action;
        const char *name, *binding;
        bool isValue;
    } static const actions[] = {
        {&InputBridge::leftGrip, "leftGrip", "<XRController>{LeftHand}/{grip}", true},
        {&InputBridge::leftTrigger, "leftTrigger", "<XRController>{LeftHand}/{trigger}", true},
        {&InputBridge::leftTriggerNear, "leftTriggerNear", "<XRController>{LeftHand}/triggerTouched", true},
        {&InputBridge::rightGrip, "rightGrip", "<XRController>{RightHand}/{grip}", true},
        {&InputBridge::rightTrigger, "rightTrigger", "<XRController>{RightHand}/{trigger}", true},
        {&InputBridge::rightTriggerNear, "rightTriggerNear", "<XRController>{RightHand}/triggerTouched", true},
        {&InputBridge::leftThumbstick, "leftThumbstick", "<XRController>{LeftHand}/{primary2DAxis}", true},
        {&InputBridge::leftThumbstickDown, "leftThumbstickDown", "<XRController>{LeftHand}/{primary2DAxisClick}",
         false},
        {&InputBridge::leftThumbNear, "leftThumbNear", "<XRController>{LeftHand}/thumbstickTouched", true},
        {&InputBridge::leftTouchpad, "leftTouchpad", "<XRController>{LeftHand}/{secondary2DAxis}", true},
        {&InputBridge::leftTouchpadDown, "leftTouchpadDown", "<XRController>{LeftHand}/{secondary2DAxisClick}", false},
        {&InputBridge::rightThumbstick, "rightThumbstick", "<XRController>{RightHand}/{primary2DAxis}", true},
        {&InputBridge::rightThumbstickDown, "rightThumbstickDown", "<XRController>{RightHand}/{primary2DAxisClick}",
         false},
        {&InputBridge::rightThumbNear, "rightThumbNear", "<XRController>{RightHand}/thumbstickTouched", true},
        {&InputBridge::rightTouchpad, "rightTouchpad", "<XRController>{RightHand}/{secondary2DAxis}", true},
        {&InputBridge::rightTouchpadDown, "rightTouchpadDown", "<XRController>{RightHand}/{secondary2DAxisClick}",
         false},
        {&InputBridge::aButton, "aButton", "<XRController>{RightHand}/{primaryButton}", false},
        {&InputBridge::bButton, "bButton", "<XRController>{RightHand}/{secondaryButton}", false},
        {&InputBridge::xButton, "xButton", "<XRController>{LeftHand}/{primaryButton}", false},
        {&InputBridge::yButton, "yButton", "<XRController>{LeftHand}/{secondaryButton}", false},
        {&InputBridge::startButton, "startButton", "<XRController>{RightHand}/{menu}", false},
        {&InputBridge::backButton, "backButton", "<XRController>{LeftHand}/{menu}", false},
    };
    for (auto& [action, name, binding, isValue] : actions) {
        // `onEnable` may run many times, so an action from an earlier run can still be here. It is
        // disabled before its reference is replaced, so that it doesn't stay enabled if something
        // else still holds it.
        if (this->*action) (this->*action)->disable();
        this->*action = CreateInputAction(name, binding, isValue);
    }
}

// Rounds to three decimals, halves to even.
static float correctValue(float inputValue) { return float(roundEven(inputValue * 1000.0f)) / 1000; }
// Rounding removes noise near zero: 0.0004 becomes 0, so tests for `> 0` see no press, while
// 0.0006 becomes 0.001 and counts. It also acts at the threshold, as 0.1996 is read as 0.2. A
// missing action reads as released.
static float read(const Keep<InputAction>& action) { return action ? correctValue(action->value()) : 0; }
// Unlike single values, axes aren't rounded.
static Vector2 read2D(const Keep<InputAction>& action) { return action ? action->value2D() : Vector2(0); }

// A value equal to the threshold counts as pressed, but dropping from exactly this value doesn't set `up`.
static void readAnalogue(const Keep<InputAction>& action, float threshold, float& value, bool& down, bool& up) {
    // Stores the new value and keeps the old one for comparison. With a threshold of 0.2, going
    // from 0.1 to 0.3 sets `down`, staying at 0.3 sets neither flag, and falling back to 0.1 sets
    // `up`.
    float before = std::exchange(value, read(action));
    down = value >= threshold && before < threshold;
    up = value < threshold && before > threshold;
}

static void setButton(bool isPressed, bool& button, bool& down, bool& up) {
    // Both flags compare with the state of the previous update, so `button` must be overwritten
    // last. Controllers and gestures share this function, which gives their buttons the same
    // behaviour.
    down = isPressed && !button;
    up = !isPressed && button;
    button = isPressed;
}

static void readButton(const Keep<InputAction>& action, bool& button, bool& down, bool& up) {
    setButton(read(action) > 0, button, down, up);
}

// Must run at most once a frame. A second call would compare the new values with themselves and
// clear the Down and Up flags before other components have seen them.
void InputBridge::UpdateActionInput() {
    readAnalogue(leftGrip, downThreshold, LeftGrip, LeftGripDown, LeftGripUp);
    readAnalogue(leftTrigger, downThreshold, LeftTrigger, LeftTriggerDown, LeftTriggerUp);
    LeftTriggerNear = read(leftTriggerNear) > 0;
    readAnalogue(rightGrip, downThreshold, RightGrip, RightGripDown, RightGripUp);
    readAnalogue(rightTrigger, downThreshold, RightTrigger, RightTriggerDown, RightTriggerUp);
    RightTriggerNear = read(rightTriggerNear) > 0;

    LeftThumbstickAxis = read2D(leftThumbstick);
    readButton(leftThumbstickDown, LeftThumbstick, LeftThumbstickDown, LeftThumbstickUp);
    LeftThumbNear = read(leftThumbNear) > 0;
    LeftTouchPadAxis = read2D(leftTouchpad);
    RightThumbstickAxis = read2D(rightThumbstick);
    readButton(rightThumbstickDown, RightThumbstick, RightThumbstickDown, RightThumbstickUp);
    RightThumbNear = read(rightThumbNear) > 0;
    RightTouchPadAxis = read2D(rightTouchpad);

    readButton(aButton, AButton, AButtonDown, AButtonUp);
    readButton(bButton, BButton, BButtonDown, BButtonUp);
    readButton(xButton, XButton, XButtonDown, XButtonUp);
    readButton(yButton, YButton, YButtonDown, YButtonUp);
    // Start and Back have no field for their release, so both calls write it to this local, which
    // is never read.
    bool released;
    readButton(startButton, StartButton, StartButtonDown, released);
    readButton(backButton, BackButton, BackButtonDown, released);
}

// --- hands without controllers

void InputBridge::clearChanges() {
    // The flags of the thumbsticks and of A, B, X and Y are missing on purpose:
    // `UpdateHandTracking` rewrites them right afterwards. Held states and analogue values stay as
    // they were, so the first controller update after hand tracking compares with them.
    for (bool* edge : {&LeftGripDown, &LeftGripUp, &RightGripDown, &RightGripUp, &LeftTriggerDown, &LeftTriggerUp,
                       &RightTriggerDown, &RightTriggerUp, &StartButtonDown, &BackButtonDown})
        *edge = false;
}

void InputBridge::UpdateHandTracking() {
    // `UpdateInputs` has already checked this, but the method is also exposed to scripts, which
    // may call it without a tracked hand.
    if (!IsLeftHandTracking() && !IsRightHandTracking()) return;
    auto follow = [&](ControllerBinding binding, bool& button, bool& down, bool& up) {
        // Gestures are looked up by the held binding, such as `AButton`; the Down and Up flags are
        // derived from it. An entry under `AButtonDown` is not used here.
        auto found = handGestures.find(binding);
        // A gesture that lasts three updates sets `down` in the first, keeps `button` true through
        // all three and sets `up` in the fourth. If the entry is missing or null, the button is
        // released without setting `up`.
        if (found != handGestures.end() && found->second) setButton(found->second->m_WasDetected, button, down, up);
        else button = down = up = false;
    };
    // These six bindings are the ones that gestures can drive. Entries for others, such as
    // `LeftGrip`, are ignored, and their fields keep their values.
    follow(ControllerBinding::AButton, AButton, AButtonDown, AButtonUp);
    follow(ControllerBinding::BButton, BButton, BButtonDown, BButtonUp);
    follow(ControllerBinding::XButton, XButton, XButtonDown, XButtonUp);
    follow(ControllerBinding::YButton, YButton, YButtonDown, YButtonUp);
    follow(ControllerBinding::LeftThumbstick, LeftThumbstick, LeftThumbstickDown, LeftThumbstickUp);
    follow(ControllerBinding::RightThumbstick, RightThumbstick, RightThumbstickDown, RightThumbstickUp);
}

}
