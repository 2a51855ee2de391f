/*
 * Holds one set of controller state per world and answers questions about it by enum value, for
 * C++ callers and for scripts. `Instance`, `onCreate` and `onStart` together decide which
 * component owns the world's slot, and enabling or disabling a component switches an action set
 * that several instances may share. The getters read fields that `UpdateInputs` filled, so an
 * answer stays the same until the next update. Device flags are a separate cache:
 * `setDeviceProperties` fills it from the virtual queries, and `GetControllerType` depends on it.
 * The descriptions at the end make fields, events and methods known by name.
 */
#include "game/controls/input_bridge.h"

#include "engine/reflect/any_number.h"
#include "engine/reflect/names.h"
#include "engine/scene/singleton_component.h"
#include "game/scripts/observer.h"

#include <cmath>

using namespace engine;

namespace Hestan {

// --- the world's instance

static SingletonComponent<InputBridge> instance;

// The lookup comes first, so an object is created just when the world has no instance yet. The
// flag set on the new component is what later allows `onCreate` of another instance to destroy it.
InputBridge& InputBridge::Instance() {
    if (!instance.look()) {
        SceneObject& object = World::current().create("InputBridge");
        object.add(classOf<InputBridge>(), [](Component& made) { static_cast<InputBridge&>(made).isTemporary = true; });
    }
    return **instance;
}

void InputBridge::onCreate() {
    // An instance that isn't temporary is left alone here. If it still holds the slot, the
    // newcomer finds out in `onStart` and removes itself there.
    if (Ref<InputBridge> current = *instance; current && current->isTemporary)
        current->object().destroy(); // the rig's instance replaces the temporary one
    instance.take(*this);
}

// Runs at each enabling, so the single actions are built anew each time, while the action set is
// kept and just switched on again.
void InputBridge::onEnable() {
    CreateControllerActions();
    EnableActions();
}

void InputBridge::onStart() {
    // `onCreate` ignores the result of `take`; here a refusal means that another instance owns the
    // slot. Returning at once keeps the loser from setting up its hand tracking.
    if (!instance.take(*this)) return SceneObject::destroy(*this);
    // Replaces any visualizer stored in the field. Without one among the children it becomes null,
    // and both hand tracking queries then answer false.
    handVisualizer = object().inChildren<HandVisualizer>();
    // Gestures put into the map before this point are lost, so scripts have to add theirs after
    // the start.
    handGestures.clear();
}

void InputBridge::onDisable() {
    DisableActions();
    // When one of two instances goes away, the survivor would otherwise be left with a disabled
    // set and no input. The check for `this` keeps an instance from undoing its own disabling, and
    // an inactive survivor must not switch the set on.
    if (Ref<InputBridge> next = *instance; next && next != this && next->isActive())
        next->EnableActions(); // shares the action set that was just disabled
}

// Switches the set as a whole and does nothing without one. The single actions aren't touched
// here, as `CreateInputAction` enables them when they are made.
void InputBridge::EnableActions() {
    if (actionSet) actionSet->enable();
}
void InputBridge::DisableActions() {
    if (actionSet) actionSet->disable();
}

// --- input focus, lost for example to a system menu

void InputBridge::OnInputFocusLost() {
    SceneObject* body = world().find("Boot/MaleContrller/PlayerController/basic_low(Clone)");
    // If focus is lost twice in a row, the second search finds nothing because the body is already
    // inactive. Returning here keeps the reference from the first loss, which is needed to show
    // the body again.
    if (!body) return;
    hiddenBody = body; // an inactive object can't be found by its path again
    body->setActive(false);
}

void InputBridge::OnInputFocusAcquired() {
    // The body is shown before the message goes out, so observers already find it active. Clearing
    // the reference keeps a later call from showing a body that something else has hidden since.
    // The message is sent even if no body was hidden.
    if (hiddenBody) hiddenBody->setActive(true);
    hiddenBody = nullptr;
    constexpr int64_t focusAcquired = 61001;
    Observer::Instance().Dispatch(focusAcquired);
}

// --- reading the fields

bool InputBridge::GetControllerBindingValue(ControllerBinding binding) const {
    // Grips and triggers are stored as analogue values, so their held state is derived here: with
    // the default threshold of 0.2, a trigger at 0.25 gives true and one at 0.1 gives false. Their
    // Down and Up bindings return the flags that the update computed.
    switch (binding) {
    case ControllerBinding::None: return false;
    case ControllerBinding::AButton: return AButton;
    case ControllerBinding::AButtonDown: return AButtonDown;
    case ControllerBinding::BButton: return BButton;
    case ControllerBinding::BButtonDown: return BButtonDown;
    case ControllerBinding::XButton: return XButton;
    case ControllerBinding::XButtonDown: return XButtonDown;
    case ControllerBinding::XButtonUp: return XButtonUp;
    case ControllerBinding::YButton: return YButton;
    case ControllerBinding::YButtonDown: return YButtonDown;
    case ControllerBinding::YButtonUp: return YButtonUp;
    case ControllerBinding::LeftTrigger: return LeftTrigger > downThreshold;
    case ControllerBinding::LeftTriggerDown: return LeftTriggerDown;
    case ControllerBinding::LeftTriggerUp: return LeftTriggerUp;
    case ControllerBinding::LeftGrip: return LeftGrip > downThreshold;
    case ControllerBinding::LeftGripDown: return LeftGripDown;
    case ControllerBinding::LeftGripUp: return LeftGripUp;
    case ControllerBinding::LeftThumbstick: return LeftThumbstick;
    case ControllerBinding::LeftThumbstickDown: return LeftThumbstickDown;
    case ControllerBinding::RightTrigger: return RightTrigger > downThreshold;
    case ControllerBinding::RightTriggerDown: return RightTriggerDown;
    case ControllerBinding::RightTriggerUp: return RightTriggerUp;
    case ControllerBinding::RightGrip: return RightGrip > downThreshold;
    case ControllerBinding::RightGripDown: return RightGripDown;
    case ControllerBinding::RightGripUp: return RightGripUp;
    case ControllerBinding::RightThumbstick: return RightThumbstick;
    case ControllerBinding::RightThumbstickDown: return RightThumbstickDown;
    case ControllerBinding::StartButton: return StartButton;
    case ControllerBinding::StartButtonDown: return StartButtonDown;
    case ControllerBinding::BackButton: return BackButton;
    case ControllerBinding::BackButtonDown: return BackButtonDown;
    }
    // Reached for numbers that match no enumerator, which scripts can pass. With no `default` in
    // the switch, compilers can still warn about an enumerator that has no case.
    return false;
}

bool InputBridge::GetGrabbedControllerBinding(GrabbedControllerBinding binding, ControllerHand hand) const {
    using enum ControllerBinding;
    // Indexed by the numeric values of both enums, so rows must keep the order of
    // `GrabbedControllerBinding`, and columns must be left, then right. `Button1Down` with the
    // right hand selects row 2, column 1, which is `AButtonDown`.
    static constexpr ControllerBinding ofHand[][2] = {{None, None},
                                                      {XButton, AButton},
                                                      {XButtonDown, AButtonDown},
                                                      {YButton, BButton},
                                                      {YButtonDown, BButtonDown},
                                                      {LeftTrigger, RightTrigger},
                                                      {LeftTriggerDown, RightTriggerDown},
                                                      {LeftGrip, RightGrip},
                                                      {LeftGripDown, RightGripDown}};
    // The conversion to `size_t` turns a negative number into a huge one, so a single comparison
    // rejects values on both sides of the table. A hand of `None` has no column and is rejected
    // too.
    if (size_t(binding) >= std::size(ofHand) || (hand != ControllerHand::Left && hand != ControllerHand::Right))
        return false;
    return GetControllerBindingValue(ofHand[size_t(binding)][size_t(hand)]);
}

Vector2 InputBridge::GetInputAxisValue(InputAxis axis) const {
    switch (axis) {
    case InputAxis::LeftThumbStickAxis: return LeftThumbstickAxis;
    case InputAxis::LeftTouchPadAxis: return LeftTouchPadAxis;
    case InputAxis::RightThumbStickAxis: return RightThumbstickAxis;
    case InputAxis::RightTouchPadAxis: return RightTouchPadAxis;
    // `None` and numbers outside the enum read as a centred stick.
    default: return Vector2(0);
    }
}

Vector2 InputBridge::ApplyDeadZones(Vector2 position, float deadZoneX, float deadZoneY) {
    // Each component is judged alone: with both zones at 0.1, (0.05, 0.5) becomes (0, 0.5). A
    // component equal to its zone passes, and what passes isn't rescaled, so the output jumps from
    // 0 to the size of the zone.
    return {std::abs(position.x) < deadZoneX ? 0 : position.x, std::abs(position.y) < deadZoneY ? 0 : position.y};
}

void InputBridge::GetKeyboardInput(Key keyCode, bool& keyDown, bool& keyUp) const {
    const Input& input = world().part<Input>();
    // The range test relies on the letter keys having consecutive values.
    bool isLetter = keyCode >= Key::A && keyCode <= Key::Z;
    // Both outputs are written in every case, so a caller needn't initialise them. A key that
    // isn't a letter gives false twice and logs a warning on each call.
    keyDown = isLetter && input.keys.wentDown(keyCode);
    keyUp = isLetter && input.keys.wentUp(keyCode);
    if (!isLetter) logWarning("GetKeyboardInput: KeyCode not recognized: {0}", nameOf(keyCode));
}

// For scripts, which may also pass numbers that are no binding, axis or key; these count as not pressed.
static bool bindingValue(const InputBridge& input, AnyNumber<ControllerBinding> binding) {
    return input.GetControllerBindingValue(binding.value);
}
static bool grabbedBinding(const InputBridge& input, AnyNumber<GrabbedControllerBinding> binding,
                           AnyNumber<ControllerHand> hand) {
    return input.GetGrabbedControllerBinding(binding.value, hand.value);
}
static Vector2 axisValue(const InputBridge& input, AnyNumber<InputAxis> axis) {
    return input.GetInputAxisValue(axis.value);
}
static void keyboardInput(const InputBridge& input, AnyNumber<Key> keyCode, bool& keyDown, bool& keyUp) {
    input.GetKeyboardInput(keyCode.value, keyDown, keyUp);
}

bool InputBridge::IsLeftHandTracking() const { return handVisualizer && handVisualizer->leftHandTracked(); }
bool InputBridge::IsRightHandTracking() const { return handVisualizer && handVisualizer->rightHandTracked(); }

// --- devices

bool InputBridge::GetSupportsXRInput() const {
    // These are the two sources for which `UpdateInputs` reads no controller.
    return InputSource != XRInputSource::WebXR && InputSource != XRInputSource::None;
}

ControllerType InputBridge::GetControllerType() const {
    // The order decides when several flags are set: a device flagged both as Index and as HTC is
    // reported as `Knuckles`. The flags are the cached ones, so before `setDeviceProperties` has
    // run the result is `Unknown`.
    return isValveIndexController ? ControllerType::Knuckles
           : isTouchFamilyDevice  ? ControllerType::TouchFamily
           : isHTCDevice          ? ControllerType::Wand
                                  : ControllerType::Unknown;
}

void InputBridge::setDeviceProperties() {
    isTouchFamilyDevice = GetIsTouchFamilyDevice();
    isStandaloneTouchHeadset = GetIsStandaloneTouchHeadset();
    isHTCDevice = GetIsHTCDevice();
    isPicoDevice = GetIsPicoDevice();
    isValveIndexController = GetIsValveIndexController();
    loadedSDK = GetLoadedSDK();
    SupportsIndexTouch = GetSupportsIndexTouch();
    SupportsThumbTouch = GetSupportsThumbTouch();
    SupportsBothTouchPadAndJoystick = isValveIndexController;
    // Has to follow the assignments above, since the default `GetControllerType` reads those flags
    // rather than asking the device again.
    ConnectedControllerType = GetControllerType();
    // An empty name stands for no controller. The base class returns an empty name, so the event
    // needs a subclass that overrides `GetControllerName`. It is raised last, when listeners can
    // already read the new properties.
    if (!GetControllerName().empty()) OnControllerFound->raise();
}

void InputBridge::VibrateController(float frequency, float amplitude, float duration, ControllerHand hand) {
    onVibrationRequested.raise(frequency, amplitude, duration, hand);
}
void InputBridge::VibrateControllerPriority(float frequency, float amplitude, float duration, ControllerHand hand,
                                            int) {
    // The priority is accepted but has no effect; the request is passed on like any other.
    VibrateController(frequency, amplitude, duration, hand);
}

}

DESCRIBE_ENUM(Hestan::ControllerHand, Left, Right, None);
DESCRIBE_ENUM(Hestan::ControllerHandedness, Left, Right, None);
DESCRIBE_ENUM(Hestan::TrackableDevice, HMD, LeftController, RightController);
DESCRIBE_ENUM(Hestan::ControllerBinding, None, AButton, AButtonDown, BButton, BButtonDown, XButton, XButtonDown,
              YButton, YButtonDown, LeftTrigger, LeftTriggerDown, LeftTriggerUp, LeftGrip, LeftGripDown, LeftGripUp,
              LeftThumbstick, LeftThumbstickDown, RightTrigger, RightTriggerDown, RightTriggerUp, RightGrip,
              RightGripDown, RightGripUp, RightThumbstick, RightThumbstickDown, StartButton, StartButtonDown,
              BackButton, BackButtonDown, XButtonUp, YButtonUp);
// A value added here also needs a row in the table of `GetGrabbedControllerBinding`; without one
// it is out of range there and reads as not pressed.
DESCRIBE_ENUM(Hestan::GrabbedControllerBinding, None, Button1, Button1Down, Button2, Button2Down, Trigger, TriggerDown,
              Grip, GripDown);
DESCRIBE_ENUM(Hestan::InputAxis, None, LeftThumbStickAxis, LeftTouchPadAxis, RightThumbStickAxis, RightTouchPadAxis);
DESCRIBE_ENUM(Hestan::ControllerType, None, Unknown, TouchFamily, Wand, Knuckles);
DESCRIBE_ENUM(Hestan::SDKProvider, Unknown, HeadsetSdk, OpenVR);
DESCRIBE_ENUM(Hestan::XRInputSource, XRInput, HeadsetSdkInput, SteamVR, Pico, ActionInput, WebXR, None);

DESCRIBE(Hestan::ControllerHandGestureCondition, engine::Record) {
    FIELDS(handPoseSet, controllerBinding, handGesture);
}

// State that matters just while running, such as `isTemporary`, `hiddenBody` and
// `wasHandTracking`, is left out. So are the single actions, which `onEnable` rebuilds.
DESCRIBE(Hestan::InputBridge, engine::Component) {
    PROPERTIES(Instance);
    EVENTS(OnInputsUpdated, OnControllerFound);

    FIELDS(handVisualizer, handGestureConditions, handGestures, InputSource, actionSet, AllowRecenter,
           ThumbstickDeadzoneX, ThumbstickDeadzoneY, LeftGrip, LeftGripDown, LeftGripUp, RightGrip, RightGripDown,
           RightGripUp, LeftTrigger, LeftTriggerNear, LeftTriggerUp, LeftTriggerDown, RightTrigger, RightTriggerUp,
           RightTriggerDown, RightTriggerNear, LeftThumbNear, RightThumbNear, LeftThumbstickDown, LeftThumbstickUp,
           RightThumbstickDown, RightThumbstickUp, LeftThumbstick, RightThumbstick, AButton, AButtonDown, AButtonUp,
           BButton, BButtonDown, BButtonUp, XButton, XButtonDown, XButtonUp, YButton, YButtonDown, YButtonUp,
           StartButton, StartButtonDown, BackButton, BackButtonDown, LeftThumbstickAxis, RightThumbstickAxis,
           LeftTouchPadAxis, RightTouchPadAxis, LeftThumbCurl, LeftIndexCurl, LeftMiddleCurl, LeftRingCurl,
           LeftPinkyCurl, RightThumbCurl, RightIndexCurl, RightMiddleCurl, RightRingCurl, RightPinkyCurl,
           downThreshold);
    PROPERTIES(DownThreshold);
    FIELDS(SteamVRSupport, ConnectedControllerType, HMDActive, staticFrame, DebugHMDActive,
           SupportsBothTouchPadAndJoystick, SupportsIndexTouch, SupportsThumbTouch, ShowInputDebugger);
    PROPERTIES(LoadedSDK, IsTouchFamilyDevice, IsStandaloneTouchHeadset, IsHTCDevice, IsPicoDevice,
               IsValveIndexController);

    // Registers the wrappers under the names of the members they call, so a script sees no
    // difference from a method.
    extension<&Hestan::bindingValue>("GetControllerBindingValue");
    extension<&Hestan::grabbedBinding>("GetGrabbedControllerBinding");
    extension<&Hestan::axisValue>("GetInputAxisValue");
    extension<&Hestan::keyboardInput>("GetKeyboardInput");
    METHODS(IsLeftHandTracking, IsRightHandTracking, UpdateInputs, UpdateSteamInput, UpdateXRInput, UpdateActionInput,
            UpdateHeadsetSdkInput, UpdatePicoInput, UpdateHandTracking, UpdateDeviceActive, CreateControllerActions,
            CreateInputAction, EnableActions, DisableActions, OnInputFocusLost, OnInputFocusAcquired);

    METHODS(GetSupportsXRInput, GetSupportsIndexTouch, GetLoadedSDK, GetSupportsThumbTouch, GetIsTouchFamilyDevice,
            GetIsStandaloneTouchHeadset, GetIsHTCDevice, GetIsPicoDevice, GetControllerType, GetControllerName,
            GetIsValveIndexController, GetHMDName, GetHMDLocalPosition, GetHMDLocalRotation, GetControllerLocalPosition,
            GetControllerLocalRotation, GetControllerVelocity, VibrateController, VibrateControllerPriority,
            IsControllerVibrating);
}
