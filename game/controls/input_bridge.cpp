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

InputBridge& InputBridge::Instance() {
    if (!instance.look()) {
        SceneObject& object = World::current().create("InputBridge");
        object.add(classOf<InputBridge>(), [](Component& made) { static_cast<InputBridge&>(made).isTemporary = true; });
    }
    return **instance;
}

void InputBridge::onCreate() {
    if (Ref<InputBridge> current = *instance; current && current->isTemporary)
        current->object().destroy(); // the rig's instance replaces the temporary one
    instance.take(*this);
}

void InputBridge::onEnable() {
    CreateControllerActions();
    EnableActions();
}

void InputBridge::onStart() {
    if (!instance.take(*this)) return SceneObject::destroy(*this);
    handVisualizer = object().inChildren<HandVisualizer>();
    handGestures.clear();
}

void InputBridge::onDisable() {
    DisableActions();
    if (Ref<InputBridge> next = *instance; next && next != this && next->isActive())
        next->EnableActions(); // it uses the same action set
}

void InputBridge::EnableActions() {
    if (actionSet) actionSet->enable();
}
void InputBridge::DisableActions() {
    if (actionSet) actionSet->disable();
}

// --- input focus, lost for example to a system menu

void InputBridge::OnInputFocusLost() {
    SceneObject* body = world().find("Boot/MaleContrller/PlayerController/basic_low(Clone)");
    if (!body) return;
    hiddenBody = body; // an inactive object can't be found by its path again
    body->setActive(false);
}

void InputBridge::OnInputFocusAcquired() {
    if (hiddenBody) hiddenBody->setActive(true);
    hiddenBody = nullptr;
    constexpr int64_t focusAcquired = 61001;
    Observer::Instance().Dispatch(focusAcquired);
}

// --- reading the fields

bool InputBridge::GetControllerBindingValue(ControllerBinding binding) const {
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
    return false;
}

bool InputBridge::GetGrabbedControllerBinding(GrabbedControllerBinding binding, ControllerHand hand) const {
    using enum ControllerBinding;
    static constexpr ControllerBinding ofHand[][2] = {{None, None},
                                                      {XButton, AButton},
                                                      {XButtonDown, AButtonDown},
                                                      {YButton, BButton},
                                                      {YButtonDown, BButtonDown},
                                                      {LeftTrigger, RightTrigger},
                                                      {LeftTriggerDown, RightTriggerDown},
                                                      {LeftGrip, RightGrip},
                                                      {LeftGripDown, RightGripDown}};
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
    default: return Vector2(0);
    }
}

Vector2 InputBridge::ApplyDeadZones(Vector2 position, float deadZoneX, float deadZoneY) {
    return {std::abs(position.x) < deadZoneX ? 0 : position.x, std::abs(position.y) < deadZoneY ? 0 : position.y};
}

void InputBridge::GetKeyboardInput(Key keyCode, bool& keyDown, bool& keyUp) const {
    const Input& input = world().part<Input>();
    bool isLetter = keyCode >= Key::A && keyCode <= Key::Z;
    keyDown = isLetter && input.keys.wentDown(keyCode);
    keyUp = isLetter && input.keys.wentUp(keyCode);
    if (!isLetter) logWarning("GetKeyboardInput: KeyCode not recognized: {0}", nameOf(keyCode));
}

// Returns whether the input of a binding is active; false for a number that is no binding.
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
    return InputSource != XRInputSource::WebXR && InputSource != XRInputSource::None;
}

ControllerType InputBridge::GetControllerType() const {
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
    ConnectedControllerType = GetControllerType();
    if (!GetControllerName().empty()) OnControllerFound->raise();
}

void InputBridge::VibrateController(float frequency, float amplitude, float duration, ControllerHand hand) {
    onVibrationRequested.raise(frequency, amplitude, duration, hand);
}
void InputBridge::VibrateControllerPriority(float frequency, float amplitude, float duration, ControllerHand hand,
                                            int) {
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
DESCRIBE_ENUM(Hestan::GrabbedControllerBinding, None, Button1, Button1Down, Button2, Button2Down, Trigger, TriggerDown,
              Grip, GripDown);
DESCRIBE_ENUM(Hestan::InputAxis, None, LeftThumbStickAxis, LeftTouchPadAxis, RightThumbStickAxis, RightTouchPadAxis);
DESCRIBE_ENUM(Hestan::ControllerType, None, Unknown, TouchFamily, Wand, Knuckles);
DESCRIBE_ENUM(Hestan::SDKProvider, Unknown, HeadsetSdk, OpenVR);
DESCRIBE_ENUM(Hestan::XRInputSource, XRInput, HeadsetSdkInput, SteamVR, Pico, ActionInput, WebXR, None);

DESCRIBE(Hestan::ControllerHandGestureCondition, engine::Record) {
    field<&Self::handPoseSet>("handPoseSet");
    field<&Self::controllerBinding>("controllerBinding");
    field<&Self::handGesture>("handGesture");
}

DESCRIBE(Hestan::InputBridge, engine::Component) {
    property<&Self::Instance>("Instance");
    event<&Self::OnInputsUpdated>("OnInputsUpdated");
    event<&Self::OnControllerFound>("OnControllerFound");

    field<&Self::handVisualizer>("handVisualizer");
    field<&Self::handGestureConditions>("handGestureConditions");
    field<&Self::handGestures>("handGestures");
    field<&Self::InputSource>("InputSource");
    field<&Self::actionSet>("actionSet");
    field<&Self::AllowRecenter>("AllowRecenter");
    field<&Self::ThumbstickDeadzoneX>("ThumbstickDeadzoneX");
    field<&Self::ThumbstickDeadzoneY>("ThumbstickDeadzoneY");
    field<&Self::LeftGrip>("LeftGrip");
    field<&Self::LeftGripDown>("LeftGripDown");
    field<&Self::LeftGripUp>("LeftGripUp");
    field<&Self::RightGrip>("RightGrip");
    field<&Self::RightGripDown>("RightGripDown");
    field<&Self::RightGripUp>("RightGripUp");
    field<&Self::LeftTrigger>("LeftTrigger");
    field<&Self::LeftTriggerNear>("LeftTriggerNear");
    field<&Self::LeftTriggerUp>("LeftTriggerUp");
    field<&Self::LeftTriggerDown>("LeftTriggerDown");
    field<&Self::RightTrigger>("RightTrigger");
    field<&Self::RightTriggerUp>("RightTriggerUp");
    field<&Self::RightTriggerDown>("RightTriggerDown");
    field<&Self::RightTriggerNear>("RightTriggerNear");
    field<&Self::LeftThumbNear>("LeftThumbNear");
    field<&Self::RightThumbNear>("RightThumbNear");
    field<&Self::LeftThumbstickDown>("LeftThumbstickDown");
    field<&Self::LeftThumbstickUp>("LeftThumbstickUp");
    field<&Self::RightThumbstickDown>("RightThumbstickDown");
    field<&Self::RightThumbstickUp>("RightThumbstickUp");
    field<&Self::LeftThumbstick>("LeftThumbstick");
    field<&Self::RightThumbstick>("RightThumbstick");
    field<&Self::AButton>("AButton");
    field<&Self::AButtonDown>("AButtonDown");
    field<&Self::AButtonUp>("AButtonUp");
    field<&Self::BButton>("BButton");
    field<&Self::BButtonDown>("BButtonDown");
    field<&Self::BButtonUp>("BButtonUp");
    field<&Self::XButton>("XButton");
    field<&Self::XButtonDown>("XButtonDown");
    field<&Self::XButtonUp>("XButtonUp");
    field<&Self::YButton>("YButton");
    field<&Self::YButtonDown>("YButtonDown");
    field<&Self::YButtonUp>("YButtonUp");
    field<&Self::StartButton>("StartButton");
    field<&Self::StartButtonDown>("StartButtonDown");
    field<&Self::BackButton>("BackButton");
    field<&Self::BackButtonDown>("BackButtonDown");
    field<&Self::LeftThumbstickAxis>("LeftThumbstickAxis");
    field<&Self::RightThumbstickAxis>("RightThumbstickAxis");
    field<&Self::LeftTouchPadAxis>("LeftTouchPadAxis");
    field<&Self::RightTouchPadAxis>("RightTouchPadAxis");
    field<&Self::LeftThumbCurl>("LeftThumbCurl");
    field<&Self::LeftIndexCurl>("LeftIndexCurl");
    field<&Self::LeftMiddleCurl>("LeftMiddleCurl");
    field<&Self::LeftRingCurl>("LeftRingCurl");
    field<&Self::LeftPinkyCurl>("LeftPinkyCurl");
    field<&Self::RightThumbCurl>("RightThumbCurl");
    field<&Self::RightIndexCurl>("RightIndexCurl");
    field<&Self::RightMiddleCurl>("RightMiddleCurl");
    field<&Self::RightRingCurl>("RightRingCurl");
    field<&Self::RightPinkyCurl>("RightPinkyCurl");
    field<&Self::downThreshold>("downThreshold");
    property<&Self::DownThreshold>("DownThreshold");
    field<&Self::SteamVRSupport>("SteamVRSupport");
    field<&Self::ConnectedControllerType>("ConnectedControllerType");
    field<&Self::HMDActive>("HMDActive");
    field<&Self::staticFrame>("staticFrame");
    field<&Self::DebugHMDActive>("DebugHMDActive");
    field<&Self::SupportsBothTouchPadAndJoystick>("SupportsBothTouchPadAndJoystick");
    field<&Self::SupportsIndexTouch>("SupportsIndexTouch");
    field<&Self::SupportsThumbTouch>("SupportsThumbTouch");
    field<&Self::ShowInputDebugger>("ShowInputDebugger");
    property<&Self::LoadedSDK>("LoadedSDK");
    property<&Self::IsTouchFamilyDevice>("IsTouchFamilyDevice");
    property<&Self::IsStandaloneTouchHeadset>("IsStandaloneTouchHeadset");
    property<&Self::IsHTCDevice>("IsHTCDevice");
    property<&Self::IsPicoDevice>("IsPicoDevice");
    property<&Self::IsValveIndexController>("IsValveIndexController");

    extension<&Hestan::bindingValue>("GetControllerBindingValue");
    extension<&Hestan::grabbedBinding>("GetGrabbedControllerBinding");
    extension<&Hestan::axisValue>("GetInputAxisValue");
    extension<&Hestan::keyboardInput>("GetKeyboardInput");
    method<&Self::IsLeftHandTracking>("IsLeftHandTracking");
    method<&Self::IsRightHandTracking>("IsRightHandTracking");
    method<&Self::UpdateInputs>("UpdateInputs");
    method<&Self::UpdateSteamInput>("UpdateSteamInput");
    method<&Self::UpdateXRInput>("UpdateXRInput");
    method<&Self::UpdateActionInput>("UpdateActionInput");
    method<&Self::UpdateHeadsetSdkInput>("UpdateHeadsetSdkInput");
    method<&Self::UpdatePicoInput>("UpdatePicoInput");
    method<&Self::UpdateHandTracking>("UpdateHandTracking");
    method<&Self::UpdateDeviceActive>("UpdateDeviceActive");
    method<&Self::CreateControllerActions>("CreateControllerActions");
    method<&Self::CreateInputAction>("CreateInputAction");
    method<&Self::EnableActions>("EnableActions");
    method<&Self::DisableActions>("DisableActions");
    method<&Self::OnInputFocusLost>("OnInputFocusLost");
    method<&Self::OnInputFocusAcquired>("OnInputFocusAcquired");

    method<&Self::GetSupportsXRInput>("GetSupportsXRInput");
    method<&Self::GetSupportsIndexTouch>("GetSupportsIndexTouch");
    method<&Self::GetLoadedSDK>("GetLoadedSDK");
    method<&Self::GetSupportsThumbTouch>("GetSupportsThumbTouch");
    method<&Self::GetIsTouchFamilyDevice>("GetIsTouchFamilyDevice");
    method<&Self::GetIsStandaloneTouchHeadset>("GetIsStandaloneTouchHeadset");
    method<&Self::GetIsHTCDevice>("GetIsHTCDevice");
    method<&Self::GetIsPicoDevice>("GetIsPicoDevice");
    method<&Self::GetControllerType>("GetControllerType");
    method<&Self::GetControllerName>("GetControllerName");
    method<&Self::GetIsValveIndexController>("GetIsValveIndexController");
    method<&Self::GetHMDName>("GetHMDName");
    method<&Self::GetHMDLocalPosition>("GetHMDLocalPosition");
    method<&Self::GetHMDLocalRotation>("GetHMDLocalRotation");
    method<&Self::GetControllerLocalPosition>("GetControllerLocalPosition");
    method<&Self::GetControllerLocalRotation>("GetControllerLocalRotation");
    method<&Self::GetControllerVelocity>("GetControllerVelocity");
    method<&Self::VibrateController>("VibrateController");
    method<&Self::VibrateControllerPriority>("VibrateControllerPriority");
    method<&Self::IsControllerVibrating>("IsControllerVibrating");
}
