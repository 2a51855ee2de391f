/*
 * Turns mouse, touch, keyboard and controller input into strokes of a Plastrel_Realtime brush.
 * While a button is held, the brush is told repeatedly to sculpt, and after the release it's told
 * once to stop. Each of the two input components keeps a flag for its running stroke, so that it
 * can also end the stroke when it's disabled. The controller drives a selection ray as well, with
 * or without a brush.
 */
#include "game/sculpt/input_sample.h"

#include "game/controls/input_bridge.h"

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

void Plastrel_InputSample::onCreate() {
    if (!controller) controller = object().get<Plastrel_Realtime>();
}

void Plastrel_InputSample::onStart() {
    if (controller) return;
    Plastrel_Debug::Debug(
        this,
        "Plastrel_Realtime doesn't not exist on the object. Simple input [Plastrel_InputSample] handler is going off...",
        DebugType::Error);
    setEnabled(false);
}

// A text is a mouse button if MouseButton has that name, otherwise a key. Choosing a button clears
// the key, because onFrame prefers a key that is set.
void Plastrel_InputSample::setPcMainInput(const Value& input) {
    bool isText = input.kind() == Value::Kind::Text;
    bool isButton = isText ? enumerationOf(typeid(MouseButton))->find(input.text()) != nullptr
                           : input.isNumber() && input.number() < int(Key::Backspace); // lower numbers: mouse buttons
    mainKey = isButton ? Key::None : TypeOf<Key>::from(input);
    if (isButton) mainButton = TypeOf<MouseButton>::from(input);
}

void Plastrel_InputSample::sculpt() {
    isSculpting = true;
    controller->Kdt_OnProcessSculpting();
}

void Plastrel_InputSample::stop() {
    // Reading the flag also clears it, so only a stroke begun here is ended, and only once.
    if (std::exchange(isSculpting, false) && controller) controller->Kdt_OnStopSculpting();
}

void Plastrel_InputSample::onFrame() {
    if (!sendInputEvents) return stop();
    if (!controller) return;
    Input& input = world().part<Input>();
    if (controller->targetPlatform == Plastrel_Realtime::TargetPlatform::Mobile) {
        if (input.allTouches().empty()) return;
        // Only the first finger counts, and its stroke begins when it's reported as moved or
        // stationary.
        TouchPhase phase = input.allTouches()[0].phase;
        if (phase == TouchPhase::Moved || phase == TouchPhase::Stationary) sculpt();
        if (phase == TouchPhase::Ended || phase == TouchPhase::Canceled) stop();
    }
    if (controller->targetPlatform != Plastrel_Realtime::TargetPlatform::PC) return;
    bool isKey = mainKey != Key::None;
    if (isKey ? input.keys.isHeld(mainKey) : input.mouse.isHeld(mainButton)) sculpt();
    else if (isKey ? input.keys.wentUp(mainKey) : input.mouse.wentUp(mainButton)) stop();
    for (PCKeyEvents& key : pcInputKeyEvents) {
        // Raises at most one event for a key in a frame. The press is tested before the hold, so
        // that the first frame raises OnDownEvent even if the key already counts as held.
        if (input.keys.wentDown(key.eventInput)) key.inputEvents.OnDownEvent.raise();
        else if (input.keys.isHeld(key.eventInput)) key.inputEvents.OnHoldEvent.raise();
        else if (input.keys.wentUp(key.eventInput)) key.inputEvents.OnUpEvent.raise();
    }
}

void Plastrel_InputVR_CorvaneR::onStart() {
    brush = object().get<Plastrel_Realtime>();
    selection = object().get<Plastrel_SelectionHelper>();
    if (brush) return;
    Plastrel_Debug::Debug(this, "The object doesn't contain realtime sculpting component", DebugType::Error);
    setEnabled(false);
}

bool Plastrel_InputVR_CorvaneR::InputVR_GetInputState() {
    // Without this, a call of InputVR_SendInput from elsewhere could sculpt while the component is
    // disabled.
    if (!isEnabled()) return false;
    if (inputButton != Hestan::ControllerBinding::None &&
        Hestan::InputBridge::Instance().GetControllerBindingValue(inputButton))
        return true;
    return UIInputAction && UIInputAction->wasPerformed();
}

void Plastrel_InputVR_CorvaneR::InputVR_SendInput() {
    bool pressed = InputVR_GetInputState();
    if (selection) selection->GlobalReceiver_SetControlInput(pressed);
    if (!brush) return;
    // Here inputState is still that of the previous call, which is how a release is recognised. It
    // has to be updated after this test.
    if (!pressed && inputState) brush->Kdt_OnStopSculpting();
    inputState = pressed;
    if (pressed) brush->Kdt_OnProcessSculpting();
}

void Plastrel_InputVR_CorvaneR::onDisable() {
    if (std::exchange(inputState, false) && brush) brush->Kdt_OnStopSculpting();
}

void Plastrel_SelectionHelper::GlobalReceiver_SetControlInput(bool pressed) {
    if (!pressed) pressRegistered = false;
    Vector3 from = object().position();
    Hit hit = physics().ray(from, object().forward(), unlimited, raycastMask);
    if (targetLineRenderer) {
        targetLineRenderer->setEnabled(bool(hit));
        if (hit) targetLineRenderer->positions = {from, hit.point};
    }
    // The flag is set only when the ray hits something during a press. A press begun in empty
    // space therefore counts at the first object the ray reaches, and that object uses it up even
    // if no name matches.
    if (!hit || !pressed || std::exchange(pressRegistered, true)) return;
    std::string name = hit.object()->name();
    // Goes through a copy, so that a handler can change eventElements while the loop runs.
    for (const EventElement& element : std::vector(eventElements))
        if (element.requiredName == name) element.targetEvent.raise();
}

DESCRIBE(Plastrel_InputSample::InputEvents, Record) { EVENTS(OnDownEvent, OnHoldEvent, OnUpEvent); }
DESCRIBE(Plastrel_InputSample::PCKeyEvents, Record) { FIELDS(eventName, eventInput, inputEvents); }
DESCRIBE(Plastrel_InputSample, Component) {
    FIELDS(controller, sendInputEvents);
    // One value stands for either the button or the key, so it goes through the setter, which
    // tells them apart.
    property<&Self::pcMainInput, &Self::setPcMainInput>("pcMainInput").isStored = true;
    FIELDS(pcInputKeyEvents);
}
DESCRIBE(Plastrel_InputVR_CorvaneR, Component) {
    FIELDS(targetDevice, inputButton, UIInputAction, updateInputEveryFrame);
    // Read-only, because InputVR_SendInput compares it with the new state.
    readOnly<&Self::inputState>("inputState");
    METHODS(InputVR_SendInput, InputVR_GetInputState);
}
DESCRIBE(Plastrel_SelectionHelper::EventElement, Record) {
    FIELDS(requiredName);
    EVENTS(targetEvent);
}
DESCRIBE(Plastrel_SelectionHelper, Component) {
    FIELDS(eventElements, targetLineRenderer, raycastMask);
    METHODS(GlobalReceiver_SetControlInput);
}
