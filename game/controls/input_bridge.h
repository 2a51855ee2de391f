#pragma once

#include "engine/input/action.h"
#include "game/controls/controller_bindings.h"
#include "game/controls/hand_visualizer.h"

namespace Hestan {

struct ControllerHandGestureCondition {
    engine::Keep<HandPoseSet> handPoseSet;
    ControllerBinding controllerBinding = ControllerBinding::None;
    std::string handGesture; // by its name in the set
};

// Where controller input enters the game: once a frame, ahead of everything that a player moves, it fills these fields.
// On a desktop or a phone the headset emulator then writes what keys, mouse and fingers stand for.
class InputBridge : public engine::Component {
public:
    // Never none: it makes one that serves until the rig brings its own, so ask anew rather than keep what it gave.
    static InputBridge& Instance();

    static inline engine::PerWorld<engine::Event<>> OnInputsUpdated; // after each update
    static inline engine::PerWorld<engine::Event<>> OnControllerFound;

    engine::Ref<HandVisualizer> handVisualizer;
    std::vector<ControllerHandGestureCondition> handGestureConditions;
    std::map<ControllerBinding, engine::Keep<StaticHandGesture>>
        handGestures;                                   // stand in for a button of a tracked hand
    XRInputSource InputSource = XRInputSource::XRInput; // only `ActionInput` reads controllers
    engine::Keep<engine::InputActionSet> actionSet;
    bool AllowRecenter = true;
    float ThumbstickDeadzoneX = 0.001f, ThumbstickDeadzoneY = 0.001f;

    // --- what stands in this frame. Down and Up are true only in the frame in which it changed.
    float LeftGrip = 0; // analogue values 0 to 1
    bool LeftGripDown = false, LeftGripUp = false;
    float RightGrip = 0;
    bool RightGripDown = false, RightGripUp = false;
    float LeftTrigger = 0;
    bool LeftTriggerNear = false, LeftTriggerUp = false, LeftTriggerDown = false; // Near: a finger rests on it
    float RightTrigger = 0;
    bool RightTriggerUp = false, RightTriggerDown = false, RightTriggerNear = false;
    bool LeftThumbNear = false, RightThumbNear = false;
    bool LeftThumbstickDown = false, LeftThumbstickUp = false, RightThumbstickDown = false, RightThumbstickUp = false;
    bool LeftThumbstick = false, RightThumbstick = false; // pressed in
    bool AButton = false, AButtonDown = false, AButtonUp = false;
    bool BButton = false, BButtonDown = false, BButtonUp = false;
    bool XButton = false, XButtonDown = false, XButtonUp = false;
    bool YButton = false, YButtonDown = false, YButtonUp = false;
    bool StartButton = false, StartButtonDown = false;
    bool BackButton = false, BackButtonDown = false;
    engine::Vector2 LeftThumbstickAxis{0}, RightThumbstickAxis{0}; // each part -1 to 1, as the device says it
    engine::Vector2 LeftTouchPadAxis{0}, RightTouchPadAxis{0};

    // For the scripts.
    float LeftThumbCurl = 0, LeftIndexCurl = 0, LeftMiddleCurl = 0, LeftRingCurl = 0, LeftPinkyCurl = 0;
    float RightThumbCurl = 0, RightIndexCurl = 0, RightMiddleCurl = 0, RightRingCurl = 0, RightPinkyCurl = 0;

    float DownThreshold() const { return downThreshold; } // from here on a grip or trigger counts as pressed
    bool SteamVRSupport = false;
    ControllerType ConnectedControllerType = ControllerType::None;
    bool HMDActive = false; // a headset is worn; the emulated one counts
    int staticFrame = 0;
    bool DebugHMDActive = true;
    bool SupportsBothTouchPadAndJoystick = false, SupportsIndexTouch = false, SupportsThumbTouch = false;
    bool ShowInputDebugger = false;
    SDKProvider LoadedSDK() const { return loadedSDK; }
    bool IsTouchFamilyDevice() const { return isTouchFamilyDevice; }
    bool IsStandaloneTouchHeadset() const { return isStandaloneTouchHeadset; }
    bool IsHTCDevice() const { return isHTCDevice; }
    bool IsPicoDevice() const { return isPicoDevice; }
    bool IsValveIndexController() const { return isValveIndexController; }

    // --- questions about the fields above
    bool GetControllerBindingValue(ControllerBinding binding) const;
    bool GetGrabbedControllerBinding(GrabbedControllerBinding binding, ControllerHand hand) const;
    engine::Vector2 GetInputAxisValue(InputAxis axis) const;
    static engine::Vector2 ApplyDeadZones(engine::Vector2 position, float deadZoneX, float deadZoneY);
    void GetKeyboardInput(engine::Key keyCode, bool& keyDown, bool& keyUp) const; // letters only
    bool IsLeftHandTracking() const;
    bool IsRightHandTracking() const;

    // --- the update
    virtual void UpdateInputs();
    virtual void UpdateSteamInput() {}
    virtual void UpdateXRInput() {}
    virtual void UpdateActionInput();
    virtual void CreateControllerActions();
    virtual void EnableActions();
    virtual void DisableActions();
    virtual void UpdateHeadsetSdkInput() {}
    virtual void UpdatePicoInput() {}
    virtual void UpdateDeviceActive();
    void UpdateHandTracking();
    engine::Keep<engine::InputAction> CreateInputAction(const std::string& actionName, const std::string& binding,
                                                        bool valueType);
    void OnInputFocusLost();
    void OnInputFocusAcquired();

    // --- the devices; fixed answers until a vendor's source overrides them
    virtual bool GetSupportsXRInput() const;
    virtual bool GetSupportsIndexTouch() const { return true; }
    virtual SDKProvider GetLoadedSDK() const { return SDKProvider::Unknown; }
    virtual bool GetSupportsThumbTouch() const { return true; }
    virtual bool GetIsTouchFamilyDevice() const { return false; }
    virtual bool GetIsStandaloneTouchHeadset() const { return false; }
    virtual bool GetIsHTCDevice() const { return false; }
    virtual bool GetIsPicoDevice() const { return false; }
    virtual ControllerType GetControllerType() const;
    virtual std::string GetControllerName() const { return {}; }
    virtual bool GetIsValveIndexController() const { return false; }
    std::string GetHMDName() const { return {}; }
    engine::Vector3 GetHMDLocalPosition() const { return engine::Vector3(0); }
    engine::Quaternion GetHMDLocalRotation() const { return engine::noRotation; }
    engine::Vector3 GetControllerLocalPosition(ControllerHand) const { return engine::Vector3(0); }
    engine::Quaternion GetControllerLocalRotation(ControllerHand) const { return engine::noRotation; }
    engine::Vector3 GetControllerVelocity(ControllerHand) const { return engine::Vector3(0); }
    void setDeviceProperties();

    // Vibration: every request is accepted, and none reaches a controller.
    void VibrateController(float frequency, float amplitude, float duration, ControllerHand hand);
    void VibrateControllerPriority(float frequency, float amplitude, float duration, ControllerHand hand, int priority);
    virtual bool IsControllerVibrating(ControllerHand) const { return false; }
    engine::Event<float, float, float, ControllerHand> onVibrationAsked; // frequency, amplitude, duration, hand

    void onCreate() override;
    void onEnable() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

protected:
    // Each from a path of its own; made when the component is switched on.
    engine::Keep<engine::InputAction> leftGrip, leftTrigger, leftTriggerNear, rightGrip, rightTrigger, rightTriggerNear;
    engine::Keep<engine::InputAction> leftThumbstick, leftThumbstickDown, leftThumbNear, leftTouchpad, leftTouchpadDown;
    engine::Keep<engine::InputAction> rightThumbstick, rightThumbstickDown, rightThumbNear, rightTouchpad,
        rightTouchpadDown;
    engine::Keep<engine::InputAction> aButton, bButton, xButton, yButton, startButton, backButton;

private:
    DESCRIBED;
    void clearEdges();

    float downThreshold = 0.2f;
    SDKProvider loadedSDK = SDKProvider::Unknown;
    bool isTouchFamilyDevice = false, isStandaloneTouchHeadset = false, isHTCDevice = false, isPicoDevice = false;
    bool isValveIndexController = false;
    engine::Ref<engine::SceneObject> hiddenBody;
    bool isStandIn = false, wasHandTracking = false;
};

}
